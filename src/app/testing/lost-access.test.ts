/*
 * Plays games on simulated guns under fake time, takes the operator's access away in between, and
 * checks which games and shots the server ends up with. In four of the scenarios playTwoGames or
 * suspendWithoutGun sets the scene, the owner changes the membership through a second client on
 * the same server, and the console is woken with resume and given time. The last one only loses
 * the connection. The console lives in one shared variable, so a test must assign it before a
 * helper or the closing hook touches it.
 */
import { TestClient } from '@sim/server/test-client';
import { afterEach, expect, it, onTestFinished } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { done } from '@/features/range/testing/game-tablet';
import { WholeConsole } from './whole-console';

withFakeTime();
let tablet: WholeConsole;
afterEach(() => tablet.end());

/** An operator has sold two games: one while the server was away, and one that still runs. */
async function playTwoGames(): Promise<() => unknown[]> {
  tablet = await WholeConsole.signedIn('operator');
  const { games } = tablet.wire.server.world;
  // The world may hold games already. A Map keeps insertion order, so skipping this many leaves
  // just the games played below.
  const before = games.size;
  tablet.play({ outage: true });
  await passTime(1000);
  await tablet.playOn(1);
  tablet.board(1).fire(20, 100);
  await passTime(60_000);
  await tablet.playOn(2);
  tablet.board(2).fire(5, 100);
  await passTime(2000);
  // Reads the world anew at each call, so a test can poll it. A game with 20 shots on its first
  // lane comes out as ['finished', 20].
  return () => [...games.values()].slice(before).map(({ status, lanes: [lane] }) => [status, lane?.shotsCount]);
}

async function changeOperator(action: string, version: number, change = {}): Promise<void> {
  const owner = await TestClient.signedIn('owner@range.test', tablet.wire.server);
  // The tests pass 1 for the first change of the member and 2 for the restore that follows it.
  const member = { organization_id: 'org_demo', member_id: 'mem_operator', expected_version: version };
  await owner.call(action, { ...member, ...change });
}

/** His second gun is out of reach, and still holds shots. */
async function suspendWithoutGun(): Promise<() => unknown[]> {
  const onServer = await playTwoGames();
  tablet.board(2).moveInRange(false);
  // Fired only once the gun is out of range, so these 3 shots stay in its memory and the server
  // can know of the first 5 at most.
  tablet.board(2).fire(3, 100);
  tablet.play({ outage: false });
  await changeOperator('member.suspend', 1);
  await done(tablet.user.resume());
  // Waits for both games to be on the server, not for their full counts: the 3 late shots are
  // still missing here.
  await until(() => onServer().length === 2, 'the game in the books');
  return onServer;
}

it.each([
  ['is suspended', 'member.suspend', {}, true],
  ['is dismissed, and a board is out of reach', 'member.revoke', {}, false],
  ['moves to another location', 'member.update', { role: 'operator', location_id: 'loc_north' }, true],
])('the games of an operator who %s come into the books', async (_, action, change, isInReach) => {
  const onServer = await playTwoGames();
  tablet.play({ outage: false });
  await changeOperator(action, 1, change);
  // The 5 shots of this gun had two seconds to be read before the power goes, so the dismissed
  // operator's game is still expected with 5.
  tablet.board(2).switchPower(isInReach);
  await done(tablet.user.resume());
  await passTime(120_000);
  expect(onServer()).toEqual([
    ['finished', 20],
    ['finished', 5],
  ]);
});

it('an operator who was suspended for a moment gets the shots of a gun that was out of reach meanwhile', async () => {
  const onServer = await suspendWithoutGun();
  await changeOperator('member.restore', 2);
  tablet.board(2).moveInRange(true);
  await done(tablet.user.workspace.retry());
  await passTime(60_000);
  // The second game has the 5 shots read before the suspension and the 3 fired out of range, 8 in
  // all.
  expect(onServer()).toEqual([
    ['finished', 20],
    ['finished', 8],
  ]);
  expect(tablet.buttonOf(2)).toMatchObject({ testId: 'start-game-button', isEnabled: true });
});

it('a gun that was out of reach when its operator was suspended is sold at the other counter, which keeps it when he is back', async () => {
  await suspendWithoutGun();
  const other = await WholeConsole.signedIn('owner', tablet);
  // The hook after each test ends only the shared console, so this second one needs its own
  // ending.
  onTestFinished(() => other.end());
  tablet.board(2).moveInRange(true);
  // He reads that he has no place to work at.
  tablet.showsEquipment = false;
  tablet.user.equipmentUse.set('look', false);
  await passTime(30_000);
  await other.playOn(2);
  tablet.showsEquipment = true;
  await changeOperator('member.restore', 2);
  await done(tablet.user.workspace.retry());
  await passTime(120_000);
  // The first console may offer a start, but the running game stays with the counter that sold it.
  expect([tablet.buttonOf(2)?.testId, other.buttonOf(2)?.testId]).toEqual(['start-game-button', 'stop-game-button']);
});

it('games that the server refuses to take from a suspended operator are told to them, and to the owner, who lets them go once more', async () => {
  const onServer = await playTwoGames();
  // The connection is back but each import is answered with 409, so both games stay waiting on the
  // console.
  tablet.play({ outage: false, fail: { 'offline.game.import': { status: 409, code: 'offline_grant_revoked' } } });
  await changeOperator('member.suspend', 1);
  await done(tablet.user.resume());
  await until(() => tablet.screen === 'workspace', 'the screen without a location');
  await passTime(120_000);
  const refused = { refusal: 'offline_grant_revoked' };
  expect(tablet.user.waitingGames.own).toMatchObject([refused, refused]);
  await done(tablet.user.logout());

  await tablet.signIn('owner');
  await until(() => tablet.user.waitingGames.left.length > 0, 'the games of the operator');
  const [left] = tablet.user.waitingGames.left;
  expect(left).toMatchObject({ name: 'Олег Зимин', games: [refused, refused] });
  if (left) await done(tablet.user.waitingGames.tryAgain(left));
  await done(tablet.user.logout());

  // Imports are refused up to here, so the owner's attempt above cannot have delivered the games;
  // they arrive after the operator signs in again.
  tablet.play({ fail: {} });
  await tablet.signIn('operator');
  await passTime(60_000);
  expect(onServer()).toHaveLength(2);
  expect(tablet.user.waitingGames.own).toEqual([]);
});

it('whoever signs out without the internet reads of the game that has just ended', async () => {
  tablet = await WholeConsole.signedIn('operator');
  tablet.play({ outage: true });
  await tablet.playOn(1);
  tablet.board(1).fire(2, 100);
  await passTime(1000);
  await done(tablet.location.laneGames.stop(await tablet.seen(1)));
  // The stop alone does not show that the console has noticed the outage, so the lookup waits for
  // the offline session.
  await until(() => tablet.application.session.state === 'signedInOffline', 'a lost server');
  await done(tablet.user.waitingGames.lookForOwn());
  expect(tablet.user.waitingGames.own).toHaveLength(1);
});
