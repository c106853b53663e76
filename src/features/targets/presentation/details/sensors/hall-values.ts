import { hallStage, type TargetHallCalibration } from '../../../hardware/domain';

interface HallValues {
  readonly down?: number;
  readonly neutral?: number;
  readonly up?: number;
}

/** What was captured so far, by the side on which it lies. With both magnets known their order is certain. */
export function hallValues(calibration: TargetHallCalibration | undefined): HallValues {
  if (!calibration) return {};
  const { stageFlags, neutralAdc, raisedLockedAdc: locked, raisedFreeAdc: free } = calibration;
  const neutral = stageFlags & hallStage.neutral ? neutralAdc : undefined;
  if (stageFlags & hallStage.raisedFree) {
    return { neutral, down: Math.min(locked, free), up: Math.max(locked, free) };
  }
  if (!(stageFlags & hallStage.raisedLocked)) return { neutral };
  return neutral !== undefined && locked < neutral ? { neutral, down: locked } : { neutral, up: locked };
}
