/*
 * Drives a game timer with a hand-moved clock through running, pausing and resuming.
 */
import { expect, it } from 'vitest';
import { GameDisplayTimer } from './display-timer';

it('runs with the game, stands in its pauses and never steps back', () => {
  let now = 100;
  const timer = new GameDisplayTimer({ nowMilliseconds: () => now }, 5000, 'running');
  // 5000 + 1500 gives 6500 elapsed. That leaves 1500 of 8000, and 0 rather than -500 of 6000.
  now += 1500;
  expect(timer.elapsedMilliseconds).toBe(6500);
  expect(timer.remainingMilliseconds(8000)).toBe(1500);
  expect(timer.remainingMilliseconds(6000)).toBe(0);
  expect(timer.remainingMilliseconds(undefined)).toBeUndefined();

  timer.synchronize(6500, 'paused');
  now += 60_000;
  expect(timer.elapsedMilliseconds).toBe(6500);

  timer.synchronize(6500, 'running');
  now += 10;
  expect(timer.elapsedMilliseconds).toBe(6510);
  expect(() => timer.synchronize(-1, 'paused')).toThrow('must not be negative');
  // The clock now stands 490 before the last synchronization, yet the time stays at the
  // synchronized 6500.
  now -= 500;
  expect(timer.elapsedMilliseconds).toBe(6500);
});
