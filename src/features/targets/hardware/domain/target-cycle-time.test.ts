/*
 * Checks the estimate of a cycle against sums worked out by hand, the choice between measured and
 * estimated time, and the rounding of the displayed text.
 */
import { expect, it } from 'vitest';
import { TargetConfiguration } from './target-configuration';
import { estimatedTargetCycleMs, formatTargetCycleTime, remainingTargetCycleTime } from './target-cycle-time';

/**
 * Settings that are not written below stay zero and so add nothing to the sums.
 */
const block = new Uint8Array(36);
const view = new DataView(block.buffer);
for (const [offset, value] of [
  [0, 1000],
  [2, 500],
  [4, 100],
  [8, 1],
  [10, 20],
  [12, 20],
  [16, 200],
  [24, 1],
  [34, 400],
] as const) {
  // The last argument writes the value little-endian.
  view.setUint16(offset, value, true);
}

it('estimates a cycle from the steps and the speeds of the motor', () => {
  const configuration = TargetConfiguration.fromBytes(block);
  // 100 + 100 + 20 + 20 steps at 1000 per second, 50 search steps at 500 and 200 lowering steps at
  // 400.
  expect(estimatedTargetCycleMs(configuration)).toBe(240 + 100 + 500);
  // Without fast steps one is still counted: 41 steps at full speed, then 1 + 20 at search speed.
  expect(estimatedTargetCycleMs(configuration.updating('raiseFastSteps', 0))).toBe(41 + 42 + 500);
});

it('prefers the measured cycle for the time that is left', () => {
  expect(remainingTargetCycleTime({ completed: 4, total: 10, estimatedMs: 840, measuredMs: 1000 })).toBe(6000);
  expect(remainingTargetCycleTime({ completed: 4, total: 10, estimatedMs: 840, measuredMs: 0 })).toBe(5040);
  expect(remainingTargetCycleTime({ completed: 4, total: 10 })).toBeUndefined();
});

it.each([
  [0, 'меньше минуты'],
  [999, 'меньше минуты'],
  [60_999, '1 мин'],
  [61_000, '2 мин'],
  [3_600_000, '1 ч'],
  [3_900_000, '1 ч 5 мин'],
])('%i ms reads as "%s"', (ms, text) => {
  expect(formatTargetCycleTime(ms)).toBe(text);
});
