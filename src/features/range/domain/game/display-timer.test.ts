/*
 * Checks on a hand-driven clock that the shown game time runs on from the last server value only
 * while the game runs, and that the remaining time stops at 0.
 */
import { expect, it } from 'vitest';
import { ManualClock } from '@/platform/sim/memory/clock';
import { GameDisplayTimer, StopwatchMonotonicClock } from './display-timer';

it('runs with the game, stands in its pauses and never steps back', () => {
  const clock = new ManualClock();
  const pass = (ms: number) => clock.advance(ms * 1000);
  const timer = new GameDisplayTimer(new StopwatchMonotonicClock(clock), 5000, 'running');
  pass(1500);
  expect(timer.elapsedMilliseconds).toBe(6500);
  expect(timer.remainingMilliseconds(8000)).toBe(1500);
  expect(timer.remainingMilliseconds(6000)).toBe(0);
  expect(timer.remainingMilliseconds(undefined)).toBeUndefined();

  timer.synchronize(6500, 'paused');
  pass(60_000);
  expect(timer.elapsedMilliseconds).toBe(6500);

  timer.synchronize(6500, 'running');
  pass(10);
  expect(timer.elapsedMilliseconds).toBe(6510);
  expect(() => timer.synchronize(-1, 'paused')).toThrow('must not be negative');
  // The refused call above has changed nothing, so the anchor still stands: 10 - 500 gives -490 ms
  // since it, which is clamped to 0.
  pass(-500);
  expect(timer.elapsedMilliseconds).toBe(6500);
});
