/*
 * Plays a whole console against a simulated server that is slow, failing or away, and checks what
 * the person at the tablet still gets: games that go on, finished games delivered before a
 * sign-out, and right prices. tablet.play sets how the server behaves from then on, passTime and
 * until move the simulated clock, and the result is read from the console or from the server's
 * world. Prices and statistics depend on repeated requests, so the lengths of the waits are part
 * of what is tested.
 */
import { catalogueOf } from '@sim/server/games/presets';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import type { RangeDeviceResolution } from '@/features/range/domain';
import { done } from '@/features/range/testing/game-tablet';
import { WholeConsole } from './whole-console';

let tablet: WholeConsole;

withFakeTime();

beforeEach(async () => {
  tablet = await WholeConsole.signedIn();
});
afterEach(() => tablet.end());

it('lets a board that a person brought here play without the server at once', async () => {
  tablet.board(6).switchPower(true);
  await tablet.seen(6);
  const { operations } = tablet.location;
  await until(() => operations.pendingDeviceResolutions.length > 0, 'the question whether to move the board');
  const [resolution] = operations.pendingDeviceResolutions;
  // The two seconds run beside the move, because its answer arrives only while simulated time
  // passes.
  await Promise.all([operations.moveDeviceHere(resolution as RangeDeviceResolution), passTime(2000)]);

  // The outage begins soon after the move, so whatever playing on board 6 needs must have been
  // fetched by then.
  tablet.play({ outage: true });
  await passTime(1000);
  await tablet.playOn(6);
});

it('goes on with a duel of an earlier run while the server is away, and when it is back', async () => {
  await tablet.playDuel(10);
  const phase = () => tablet.location.orchestrator.phase;
  tablet.play({ outage: true });
  await tablet.crash();
  await until(() => tablet.screen === 'shell' && phase() === 'running', 'the duel that goes on');
  tablet.play({ outage: false });
  // A minute with the server back gives the console time to compare its duel with the server's;
  // neither lane may be stopped by that.
  await passTime(60_000);
  expect([phase(), tablet.isBlocked(1), tablet.isBlocked(2)]).toEqual(['running', false, false]);
});

it.each([
  { when: 'while the server is slow', outage: false },
  { when: 'right after an outage', outage: true },
])('has the games that a sign-out has ended before the person is gone, $when', async ({ outage }) => {
  const { games } = tablet.wire.server.world;
  const before = games.size;
  await tablet.playOn(1);
  tablet.board(1).fire(2, 100);
  await passTime(1000);
  tablet.play({ outage });
  if (outage) await done(tablet.user.reconnect());
  // Now the server answers again, but each request takes 300 ms. The sign-out has to wait for the
  // delivery of the game, as nothing is awaited between it and the look at the world.
  tablet.play({ outage: false, delay: { '*': 300 } });
  await done(tablet.user.logout());
  expect(tablet.screen).toBe('signIn');
  expect([...games.values()].slice(before)).toMatchObject([{ status: 'finished', price: { amountMinor: 50_000 } }]);
});

it('reads the statistics after a game only while somebody looks at them', async () => {
  const { statistics, laneGames } = tablet.location;
  const questionsDuringGame = async () => {
    const { requests } = tablet.wire.server.world;
    await passTime(10_000);
    // Emptied in place, since the server goes on writing to this same array. The ten seconds
    // before let requests of an earlier round run out, so that they are not counted here.
    requests.length = 0;
    await tablet.playOn(1);
    tablet.board(1).fire(2, 100);
    await passTime(1000);
    await done(laneGames.stop(await tablet.seen(1)));
    await passTime(20_000);
    return requests.filter(({ action }) => action.startsWith('stats.')).length;
  };
  // look returns the function that ends the looking. The same game is played twice, and only this
  // differs.
  const leave = statistics.look();
  expect(await questionsDuringGame()).toBeGreaterThan(0);
  leave();
  expect(await questionsDuringGame()).toBe(0);
});

it('sells nothing for nothing at a location that is new to the tablet, though its prices come late', async () => {
  // The list takes three seconds, longer than a quick change of location. The default profile must
  // have its real price as soon as the location is open, not 0 or none.
  tablet.play({ delay: { 'gameProfile.list': 3000 } });
  await done(tablet.user.workspace.selectLocation('loc_north'));
  await tablet.atLocation('loc_north');
  expect(tablet.location.gameProfiles.defaultProfile?.priceAmountMinor).toBe(50_000);
});

it('sells no game there while its prices are unknown, and asks for them until the server tells', async () => {
  tablet.play({ fail: { 'gameProfile.list': { status: 500, code: 'internal_error' } } });
  await done(tablet.user.workspace.selectLocation('loc_north'));
  await tablet.atLocation('loc_north');
  await passTime(60_000);
  const { gameProfiles } = tablet.location;
  expect(gameProfiles.forSale).toEqual([]);
  tablet.play({ fail: {} });
  // After a minute of failures the next attempt must still come within 31 seconds; a pause that
  // grows without limit would fail here.
  await passTime(31_000);
  // The 0 is a price that the server has told, unlike the unknown ones above, so this profile is
  // for sale.
  expect(gameProfiles.forSale.map(({ priceAmountMinor }) => priceAmountMinor)).toEqual([50_000, 60_000, 100_000, 0]);
});

it('sells at the price that somebody else has set a minute ago, though nothing has happened here since', async () => {
  const { gameProfiles } = tablet.location;
  await passTime(60_000);
  const { world } = tablet.wire.server;
  const known = catalogueOf(world, 'loc_arena');
  const presets = known.presets.map((preset) => ({ ...preset, price: { ...preset.price, amountMinor: 77_700 } }));
  // Written straight into the world with a higher version, as if from another console. No action
  // here prompts a request, so the console has to ask by itself within the next minute.
  world.presets.set('loc_arena', { ...known, presets, version: known.version + 1 });
  await passTime(60_000);
  expect(gameProfiles.defaultProfile?.priceAmountMinor).toBe(77_700);
});
