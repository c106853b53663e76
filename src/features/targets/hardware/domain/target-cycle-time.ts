/*
 * Estimates one raise-and-lower cycle from the motor settings, works out how long a series of
 * cycles still has to run, and words a duration in Russian. The estimate serves the remaining time
 * as a fallback while no cycle has been measured. Where no usable figure exists, both calculations
 * give undefined, which callers must handle.
 */
import type { TargetConfiguration } from '@/platform/hub-wire';

/** How long a target takes to rise and to be lowered again; nothing without a working speed. */
export function estimatedTargetCycleMs(configuration: TargetConfiguration | undefined): number | undefined {
  if (!configuration) return undefined;
  const fast = configuration.value('motorMaxSpeedSps');
  const search = configuration.value('motorLowSpeedSps');
  const lowering = configuration.value('motorLowerSpeedSps');
  // The speeds are divisors in motorMs; a zero would make the sum Infinity or NaN.
  if (fast <= 0 || search <= 0 || lowering <= 0) return undefined;

  const fastSteps = configuration.value('raiseFastSteps');
  // Differs from fastSteps only when that is 0; the one step then also counts at search speed.
  const leastFastSteps = Math.max(fastSteps, 1);
  const afterFirst = configuration.value('hallExtraStepsAfterFirst');
  const afterSecond = configuration.value('hallExtraStepsAfterSecond');
  // With 100 fast steps and 20 after the first magnet this is 50; with 0 and 20 it is 20.
  const searchSteps = Math.max(Math.floor(fastSteps / 2), afterFirst);
  return (
    motorMs(fastSteps + leastFastSteps + afterFirst + afterSecond, fast) +
    motorMs(leastFastSteps - fastSteps + searchSteps, search) +
    motorMs(configuration.value('lowerBatchSteps'), lowering) +
    configuration.value('hallStabilizeMs') +
    configuration.value('lowerCheckAfterBatchMs') +
    configuration.value('cycleAfterRaiseWaitMs') +
    configuration.value('cycleAfterLowerPauseMs')
  );
}

function motorMs(steps: number, stepsPerSecond: number): number {
  return Math.ceil((steps * 1000) / stepsPerSecond);
}

interface CycleSeries {
  readonly completed: number;
  readonly total: number;
  readonly estimatedMs?: number;
  readonly measuredMs?: number;
}

/** Milliseconds until a running series of cycles ends, as measured so far or else as estimated. */
export function remainingTargetCycleTime(series: CycleSeries): number | undefined {
  const { completed, total, estimatedMs, measuredMs } = series;
  // A measurement of 0 counts as none yet.
  const perCycle = measuredMs !== undefined && measuredMs > 0 ? measuredMs : estimatedMs;
  if (total <= 0 || perCycle === undefined || perCycle <= 0) return undefined;
  // More cycles completed than planned leave 0, not a negative time.
  return perCycle * Math.max(total - completed, 0);
}

/**
 * Cuts to whole seconds, then rounds minutes up: 60,999 ms is 1 minute, 61,000 ms already 2.
 * Rounding before hours are split off turns 3,599,000 ms into 1 hour, not 60 minutes.
 */
export function formatTargetCycleTime(ms: number): string {
  const seconds = Math.floor(ms / 1000);
  if (seconds <= 0) return 'меньше минуты';
  const minutes = Math.ceil(seconds / 60);
  if (minutes < 60) return `${minutes} мин`;
  const rest = minutes % 60;
  const hours = `${Math.floor(minutes / 60)} ч`;
  return rest === 0 ? hours : `${hours} ${rest} мин`;
}
