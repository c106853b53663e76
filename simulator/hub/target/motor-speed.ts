/*
 * Plays a motor speed calibration as a timed series of states on the drive and writes the chosen
 * speed into the target's settings at the end. The outcome is fixed: only a jam or an interruption
 * keeps it from completing. Status readers get the latest recorded state, corrected when the drive
 * has turned to other work.
 */
import type { TargetConfiguration, TargetMotorSpeedCalibrationStatus } from '@/platform/hub-wire';
import type { TargetDrive } from './target-drive';

const STEP_MS = 60;
const SPEEDS = [800, 1000, 1200, 1400];
const SAFE_SPEED = 1200;
const CONFIRMATIONS = 5;
const CYCLE_STEPS = 840;

const idle: TargetMotorSpeedCalibrationStatus = {
  state: 'idle',
  confirmedCycles: 0,
  requiredCycles: CONFIRMATIONS,
  stored: false,
  testSpeed: 0,
  selectedSpeed: 0,
  lastCycleSteps: 0,
  referenceSteps: CYCLE_STEPS,
  stage: 'speed',
  testStabilizationMs: 0,
  selectedStabilizationMs: 0,
};

/** The search for the highest speed at which the motor loses no step. */
export class MotorSpeedSearch {
  private readonly drive: TargetDrive;
  private readonly save: (change: (settings: TargetConfiguration) => TargetConfiguration) => void;
  private latest = idle;

  constructor(drive: TargetDrive, save: MotorSpeedSearch['save']) {
    this.drive = drive;
    this.save = save;
  }

  get status(): TargetMotorSpeedCalibrationStatus {
    // An ousted run stays frozen in its last state, for instance 'testing', so any unfinished
    // state without the matching drive operation is told as aborted.
    const isOpen = !['idle', 'complete', 'failed'].includes(this.latest.state);
    return isOpen && this.drive.operation !== 'motorSpeedCalibration'
      ? { ...this.latest, state: 'aborted' }
      : this.latest;
  }

  start(): void {
    this.drive.perform('motorSpeedCalibration', async (pause) => {
      // Records the state first and waits afterwards, so that each state can be polled for 60 ms.
      // A full run takes 1 + 4 + 5 + 1 = 11 steps, about 660 ms.
      const step = async (change: Partial<TargetMotorSpeedCalibrationStatus>) => {
        this.latest = { ...this.latest, ...change };
        await pause(STEP_MS);
      };
      // Steps merge into the latest status, so without this reset the values of an earlier run
      // would show through.
      this.latest = idle;
      await step({ state: 'positioning' });
      if (this.drive.jammed) {
        this.latest = { ...this.latest, state: 'failed' };
        return false;
      }
      for (const testSpeed of SPEEDS) await step({ state: 'testing', testSpeed, lastCycleSteps: CYCLE_STEPS });
      // Counts cycles already confirmed: 0 to 4 while verifying, and 5 only from the saving step
      // on.
      for (let confirmedCycles = 0; confirmedCycles < CONFIRMATIONS; confirmedCycles += 1) {
        await step({ state: 'verifying', testSpeed: SAFE_SPEED, selectedSpeed: SAFE_SPEED, confirmedCycles });
      }
      await step({ state: 'saving', confirmedCycles: CONFIRMATIONS });
      // Takes a function instead of finished settings, so the change applies to whatever the
      // target holds at this moment.
      this.save((settings) =>
        settings.updating('motorMaxSpeedSps', SAFE_SPEED).updating('motorLowSpeedSps', SAFE_SPEED),
      );
      this.latest = { ...this.latest, state: 'complete', stored: true, selectedStabilizationMs: 300 };
      return true;
    });
  }
}
