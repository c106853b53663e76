import { targetCommands } from '@/platform/hub-wire';
import { hallStage, type TargetHallCalibration } from '../../../hardware/domain';
import type { TargetDetails } from '../target-details';
import type { HallCapture } from '../target-tuning';

interface CaptureStep {
  readonly command: HallCapture;
  readonly name: string;
  /** What must have been captured before, no less and no more. */
  readonly after?: number;
  readonly instruction: string;
}

export const captureSteps: readonly [CaptureStep, CaptureStep, CaptureStep] = [
  {
    command: targetCommands.captureHallNeutral,
    name: 'neutral',
    instruction: 'Установите кривую подъёма так, чтобы магниты смотрели вниз.',
  },
  {
    command: targetCommands.captureHallLocked,
    name: 'position-1',
    after: hallStage.neutral,
    instruction: 'Установите кривую подъёма так, чтобы мишень была зафиксирована в поднятом состоянии.',
  },
  {
    command: targetCommands.captureHallFree,
    name: 'position-2',
    after: hallStage.neutral | hallStage.raisedLocked,
    instruction: 'Установите кривую подъёма так, чтобы мишень была в свободном состоянии.',
  },
];

/** Where a calibration goes on. One that has all its positions starts over. */
export function nextCaptureStep(calibration: TargetHallCalibration | undefined): number {
  const at = captureSteps.findIndex(({ after }) => after !== undefined && after === calibration?.stageFlags);
  return Math.max(at, 0);
}

export function isHallStored(calibration: TargetHallCalibration | undefined): boolean {
  const both = hallStage.raisedFree | hallStage.stored;
  return calibration !== undefined && (calibration.stageFlags & both) === both;
}

/** It has begun and is of no use yet: the former one is lost. */
export function isHallHalfDone(calibration: TargetHallCalibration | undefined): boolean {
  const { stageFlags = 0 } = calibration ?? {};
  return (stageFlags & hallStage.neutral) !== 0 && (stageFlags & hallStage.raisedFree) === 0;
}

/** Why a position cannot be captured just now, for the operator. */
export function captureObstacle(details: TargetDetails, step: CaptureStep, isOffered: boolean): string | undefined {
  const { target, readings } = details;
  const { sensors, isFresh, isIdle } = readings;
  if (!target.isOpen) return 'Окно мишени закрыто.';
  if (!isFresh) return 'Подождите обновления показаний.';
  if (!sensors?.hall.valid) return 'Нет показаний датчика Холла.';
  if (!isOffered || !target.hasConfigureRight) return 'Калибровка недоступна.';
  if (!isIdle) return 'Остановите двигатель.';
  return step.after !== undefined && !sensors.status.raised ? 'Сначала поднимите мишень.' : undefined;
}
