/*
 * Checks that hallValues places captured readings by their size, not by the order of capture.
 */
import { expect, it } from 'vitest';
import type { TargetHallCalibration } from '../../../hardware/domain';
import { hallValues } from './hall-values';

// The last two rows swap 900 and 3100 between locked and free and expect the same sides.
it.each([
  [1, 0, 0, { neutral: 2048 }],
  [3, 1200, 0, { neutral: 2048, down: 1200 }],
  [3, 3000, 0, { neutral: 2048, up: 3000 }],
  [15, 3100, 900, { neutral: 2048, down: 900, up: 3100 }],
  [15, 900, 3100, { neutral: 2048, down: 900, up: 3100 }],
])('with the stages %i the magnets at %i and %i lie on their sides', (stageFlags, locked, free, shown) => {
  const calibration = { stageFlags, neutralAdc: 2048, raisedLockedAdc: locked, raisedFreeAdc: free };
  expect(hallValues(calibration as TargetHallCalibration)).toEqual(shown);
});
