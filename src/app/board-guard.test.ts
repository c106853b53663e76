/*
 * Checks that a gun left armed when a session ends gets blocked, whether it was out of reach, is
 * met by another person or the page was reloaded. Each test starts with a game on board 1 that has
 * three shots.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { done } from '@/features/range/testing/game-tablet';
import { WholeConsole } from './testing/whole-console';

let tablet: WholeConsole;

beforeEach(async () => {
  // Whatever is not listed, setImmediate among others, stays real, so work outside the simulated
  // clock still completes.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'] });
  tablet = await WholeConsole.signedIn();
  await tablet.playOn(1);
  tablet.board(1).fire(3, 100);
  await passTime(2000);
});
afterEach(async () => {
  // Ended while the fake clock is in place, because the console's timers belong to it.
  await tablet.end();
  vi.useRealTimers();
});

/** The server ends the session: the console learns it with its next question. */
async function endSession(): Promise<void> {
  tablet.play({ session: 'revoke' });
  // The refresh may fail because of the ended session; the sign-in page is the proof that counts.
  await tablet.location.operations.refresh().catch(() => undefined);
  await until(() => tablet.screen === 'signIn', 'the sign-in page');
  await passTime(5000);
}

it('blocks a gun that was out of reach when the session ended, and the paid game keeps its shots', async () => {
  tablet.board(1).moveInRange(false);
  await endSession();
  // Fired out of reach, after the session: with the three from the setup the server must finally
  // have five.
  tablet.board(1).fire(2, 100);
  await passTime(1000);
  tablet.board(1).moveInRange(true);
  await until(() => tablet.isBlocked(1), 'a blocked gun behind the sign-in page');

  await tablet.signIn('owner');
  await tablet.atLocation('loc_arena');
  const board = await tablet.seen(1);
  const { laneGames } = tablet.location;
  await until(() => laneGames.canResume(board), 'the game of before');
  await done(laneGames.resume(board));
  await done(laneGames.stop(board));
  await done(tablet.user.reconnect());
  const { games, shots } = tablet.wire.server.world;
  const game = [...games.values()].at(-1);
  expect(game).toMatchObject({ status: 'finished', price: { amountMinor: 50_000 } });
  expect(shots.filter(({ gameId }) => gameId === game?.id)).toHaveLength(5);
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
  // No refresh before the crash: the reloaded console meets the ended session while restoring,
  // with no person's runtime to stop the gun.
  tablet.play({ session: 'revoke' });
  await tablet.crash();
  await until(() => tablet.screen === 'signIn' && tablet.isBlocked(1), 'a blocked gun behind the sign-in page');
});
