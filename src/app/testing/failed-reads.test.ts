/*
 * Restarts a console in the middle of a game, with the server away and the first read of every
 * storage key failing. The game has to be picked up again from local storage, run to its limit,
 * and reach the server as one game with all its shots. The storage readers are replaced before the
 * crash, so that the restarted console meets the failures.
 */
import { afterEach, expect, it } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { WholeConsole } from './whole-console';

withFakeTime();
let tablet: WholeConsole;
afterEach(() => tablet.end());

/** For each key, the first time that anybody asks for it. */
function failOnce<T>(read: (key: string) => Promise<T>): (key: string) => Promise<T> {
  // Keys are remembered separately: the first read of a key throws, and later reads of that key go
  // to the real storage.
  const known = new Set<string>();
  return async (key) => {
    if (known.has(key)) return read(key);
    known.add(key);
    throw new Error('disk I/O error');
  };
}

it('a game goes on without the server and loses no shot when a restarted console can read nothing at the first attempt', async () => {
  tablet = await WholeConsole.signedIn('operator');
  const { games, shots } = tablet.wire.server.world;
  // Counts from before the game, since the world may already hold records; the last check compares
  // only the growth.
  const known = [games.size, shots.length] as const;
  await tablet.playOn(1);
  tablet.board(1).fire(12, 200);
  await passTime(1000);
  tablet.play({ outage: true });
  const { preferences, secure } = tablet.platform;
  // The wrapper calls the reader as a plain function, so it is bound first to keep its object.
  preferences.get = failOnce(preferences.get.bind(preferences));
  secure.read = failOnce(secure.read.bind(secure));
  await tablet.crash();
  await until(() => tablet.screen === 'shell', 'the shell');
  const board = await tablet.seen(1);
  await until(() => tablet.location.laneGames.isRunning(board), 'the game');
  await passTime(5000);
  // The 12 shots from before the crash still count against the game's 20, which leaves 8.
  expect(tablet.board(1).limits.shots).toBe(8);
  tablet.board(1).fire(8, 200);
  await until(() => !tablet.location.laneGames.hasActiveGameForDevice(board), 'the end of the game');
  tablet.play({ outage: false });
  await passTime(60_000);
  expect([games.size - known[0], shots.length - known[1]]).toEqual([1, 20]);
});
