/*
 * Runs a whole simulated console whose server session ends while a gun on lane 1 is in a game, and
 * checks that the gun gets blocked and that a paid game keeps its shots. Time is faked, so waiting
 * goes through passTime and until. The set-up signs a person in, starts play on lane 1 and fires
 * three shots. The helpers then end the session, let two more shots fall out of reach, and take
 * the game up again, which is where the expected total of 3 + 2 = 5 comes from.
 */
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { done } from '@/features/range/testing/game-tablet';
import { WholeConsole } from '../testing/whole-console';

let tablet: WholeConsole;

withFakeTime();

beforeEach(async () => {
  tablet = await WholeConsole.signedIn();
  await tablet.playOn(1);
  tablet.board(1).fire(3, 100);
  await passTime(2000);
});
afterEach(() => tablet.end());

/** The server ends the session: the console learns it with its next question. */
async function endSession(): Promise<void> {
  tablet.play({ session: 'revoke' });
  // A rejected refresh is swallowed, because the sign-in page awaited next is what proves that the
  // session has ended.
  await tablet.location.operations.refresh().catch(() => undefined);
  await until(() => tablet.screen === 'signIn', 'the sign-in page');
  await passTime(5000);
}

/** Two shots fall while nobody is signed in. Gives what the gun had left before them. */
async function shootOutOfReach(): Promise<number> {
  tablet.board(1).moveInRange(false);
  await endSession();
  // Read after the session has ended and before the two shots, so that callers can expect this
  // number less two.
  const { shots } = tablet.board(1).limits;
  tablet.board(1).fire(2, 100);
  await passTime(1000);
  tablet.board(1).moveInRange(true);
  await until(() => tablet.isBlocked(1), 'a blocked gun behind the sign-in page');
  return shots;
}

/** The person is back and goes on with what is left. */
async function resumeGame(): Promise<KeloDeviceSnapshot> {
  await tablet.signIn('owner');
  await tablet.atLocation('loc_arena');
  const board = await tablet.seen(1);
  await until(() => tablet.location.laneGames.canResume(board), 'the game of before');
  await done(tablet.location.laneGames.resume(board));
  return board;
}

it('blocks a gun that was out of reach when the session ended, and the paid game keeps its shots', async () => {
  const shots = await shootOutOfReach();

  const board = await resumeGame();
  expect(tablet.board(1).limits.shots).toBe(shots - 2);
  const { laneGames } = tablet.location;
  await done(laneGames.stop(board));
  await done(tablet.user.reconnect());
  const { games, shots: stored } = tablet.wire.server.world;
  // This test starts no second game, so the last entry is the one from the set-up.
  const game = [...games.values()].at(-1);
  expect(game).toMatchObject({ status: 'finished', price: { amountMinor: 50_000 } });
  expect(stored.filter(({ gameId }) => gameId === game?.id)).toHaveLength(5);
});

it('leaves a gun that does not come back to the fleet of the next person, whoever that is', async () => {
  tablet.board(1).moveInRange(false);
  await endSession();
  await tablet.signIn('tech');
  await tablet.atLocation('loc_arena');
  tablet.board(1).moveInRange(true);
  await until(() => tablet.isBlocked(1), 'a blocked gun');
});

it('blocks a gun whose page was reloaded after the server had ended the session', async () => {
  tablet.play({ session: 'revoke' });
  await tablet.crash();
  const { shots } = tablet.board(1).limits;
  await until(() => tablet.screen === 'signIn' && tablet.isBlocked(1), 'a blocked gun behind the sign-in page');
  await resumeGame();
  // No shot is fired between the reload and this line, so the limit must be unchanged, without the
  // minus two of the tests that shoot out of reach.
  expect(tablet.board(1).limits.shots).toBe(shots);
});

it('keeps the shots of a paid game that were fired out of reach, though the next person sells on its lane first', async () => {
  const shots = await shootOutOfReach();

  await tablet.signIn('operator');
  await tablet.atLocation('loc_arena');
  await tablet.playOn(1);
  tablet.board(1).fire(1, 100);
  await passTime(1000);
  await done(tablet.user.logout());

  const board = await resumeGame();
  expect(tablet.board(1).limits.shots).toBe(shots - 2);
  await done(tablet.location.laneGames.stop(board));
  await done(tablet.user.reconnect());
  const { games, shots: stored } = tablet.wire.server.world;
  // Counts the stored shots of the two newest games: one for the operator's game, then 3 + 2 for
  // the first person's.
  const ofGames = [...games.values()].slice(-2).map(({ id }) => stored.filter(({ gameId }) => gameId === id).length);
  // What the first person has sold reaches the server last.
  expect(ofGames).toEqual([1, 5]);
});
