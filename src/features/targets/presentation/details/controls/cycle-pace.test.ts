/*
 * Checks observeCycles by replaying lists of reports through it and reading the pace that is left
 * at the end.
 */
import { expect, it } from 'vitest';
import { type CyclePace, observeCycles } from './cycle-pace';

const heard = (...reports: readonly (readonly [atMs: number, completed: number, requested?: number])[]) =>
  reports.reduce<CyclePace | undefined>(
    (pace, [at, completed, requested = 100]) => observeCycles(pace, { completed, requested }, at),
    undefined,
  )?.measuredMs;

it('the pace of test cycles is measured from one finished cycle to the next', () => {
  expect(heard([0, 0], [30_000, 1])).toBe(30_000);
  // Two cycles in 120 000 ms give a sample of 60 000, which smoothing turns into (60 000 + 2 · 30
  // 000) / 3 = 40 000.
  expect(heard([0, 0], [30_000, 1], [150_000, 3])).toBe(40_000);
  // When the last cycle of a series ended that was found running is not known.
  expect(heard([0, 40], [1000, 41])).toBeUndefined();
  expect(heard([0, 40], [1000, 41], [9000, 42])).toBe(8000);
  expect(heard([0, 0], [30_000, 1], [31_000, 1, 500])).toBeUndefined();
  expect(heard([0, 0], [30_000, 1], [31_000, 0], [41_000, 1])).toBe(10_000);
});
