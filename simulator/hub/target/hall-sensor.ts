/*
 * Simulates a magnet sensor whose readings follow the flap position held by the drive, and the two
 * ways to calibrate it. A caller either captures three positions in a fixed order or starts a
 * timed search that runs as an operation of the drive. Both ways end in the same constant
 * calibration. Whether a search still runs is judged by the drive's current operation, not by the
 * stored progress alone.
 */
import type { TargetHallAutoCalibrationStatus, TargetHallCalibration, TargetHallReading } from '@/platform/hub-wire';
import type { TargetDrive } from './target-drive';

const NEUTRAL = { state: 1, adc: 2050 };
const LOCKED = { state: 2, adc: 2960 };
const FREE_ADC = 1130;
const STEP_MS = 60;

const uncalibrated: TargetHallCalibration = {
  stageFlags: 0,
  neutralAdc: 0,
  raisedLockedAdc: 0,
  raisedFreeAdc: 0,
  lowerLimit: 0,
  upperLimit: 0,
  lockedState: 0,
};
/**
 * Each limit lies midway between two readings: (1130 + 2050) / 2 = 1590 and (2050 + 2960) / 2 =
 * 2505. Change a reading and its limit has to move along.
 */
const calibrated: TargetHallCalibration = {
  stageFlags: 15,
  neutralAdc: NEUTRAL.adc,
  raisedLockedAdc: LOCKED.adc,
  raisedFreeAdc: FREE_ADC,
  lowerLimit: 1590,
  upperLimit: 2505,
  lockedState: LOCKED.state,
};
const idle: TargetHallAutoCalibrationStatus = {
  state: 'idle',
  phase: 'idle',
  progressPercent: 0,
  count: 0,
  countLimit: 0,
  adc: NEUTRAL.adc,
  error: 'none',
  stageFlags: 0,
};
const searches = ['findingNeutral', 'findingFirstMagnet', 'findingSecondMagnet', 'confirmingLongNeutral'] as const;
const SEARCH_STEPS = 400;

/** The sensor that sees the drive's two magnets, and what the target has learned of it. */
export class HallSensor {
  broken = false;
  calibration = calibrated;
  private readonly drive: TargetDrive;
  private search = idle;

  constructor(drive: TargetDrive) {
    this.drive = drive;
  }

  get reading(): TargetHallReading {
    const { state, adc } = this.drive.raised ? LOCKED : NEUTRAL;
    return { valid: !this.broken, state, adc };
  }

  /** One position after the other, from neutral on. False: not in this order. */
  capture(stage: 'neutral' | 'locked' | 'free'): boolean {
    // The flags grow 1, 3, 15. Neutral is accepted at any time and discards what was learned; a
    // sensor that is already calibrated stands at 15, so it refuses 'locked' until neutral was
    // captured again.
    const { stageFlags } = this.calibration;
    if (stage === 'neutral') this.calibration = { ...uncalibrated, stageFlags: 1, neutralAdc: NEUTRAL.adc };
    else if (stage === 'locked' && stageFlags === 1)
      this.calibration = { ...this.calibration, stageFlags: 3, raisedLockedAdc: LOCKED.adc };
    else if (stage === 'free' && stageFlags === 3) this.calibration = calibrated;
    else return false;
    return true;
  }

  get autoCalibration(): TargetHallAutoCalibrationStatus {
    // A search that another operation ousted hangs in its pause for good and cannot record its own
    // end, so the abort is derived here.
    const broken = this.search.state === 'running' && this.drive.operation !== 'hallAutoCalibration';
    return broken ? { ...this.search, state: 'aborted' } : this.search;
  }

  calibrate(): void {
    this.drive.perform('hallAutoCalibration', async (pause) => {
      for (const [index, phase] of searches.entries()) {
        // The third phase, index 2, tells 50 percent and 200 of 400 steps.
        const progress = { progressPercent: index * 25, count: index * 100, countLimit: SEARCH_STEPS };
        this.search = { ...idle, state: 'running', phase, ...progress };
        await pause(STEP_MS);
        if (this.broken || this.drive.jammed) {
          this.search = { ...this.search, state: 'failed', error: this.broken ? 'adcUnavailable' : 'searchLimit' };
          return false;
        }
      }
      this.calibration = calibrated;
      // Set before the drive clears its operation; the other way round, a finished search would
      // briefly read as aborted.
      this.search = { ...idle, state: 'complete', phase: 'complete', progressPercent: 100, stageFlags: 15 };
      return true;
    });
  }
}
