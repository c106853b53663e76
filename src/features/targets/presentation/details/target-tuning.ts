/*
 * Sends the opened target its changes: single settings, motor moves, speed and hall calibration.
 * All of these pass through `configure`, which lets the opened target perform the work as a
 * configuring action and gives back a boolean. What the hub answers to a save or a hall command
 * goes into the shared readings at once, and a refresh that nobody awaits follows, after failures
 * too. The state that changes here is the hall progress, and each change of it notifies the
 * listeners.
 */
import { ChangeNotifier } from '@/core/state';
import type { targetCommands } from '@/platform/hub-wire';
import type {
  TargetConfigField,
  TargetHallAutoCalibrationStatus,
  TargetMotorSpeedCalibrationStatus,
} from '../../hardware/domain';
import type { OpenedTarget } from './opened-target';
import type { TargetReadings } from './target-readings';

export type HallCapture =
  | typeof targetCommands.captureHallNeutral
  | typeof targetCommands.captureHallLocked
  | typeof targetCommands.captureHallFree;

/** Changes how the opened target moves and what it feels. Everything gives whether it is certain to have happened. */
export class TargetTuning extends ChangeNotifier {
  /** Of the calibration that runs, or that ran last. */
  hallProgress: TargetHallAutoCalibrationStatus | undefined;
  private readonly target: OpenedTarget;
  private readonly readings: TargetReadings;

  constructor(target: OpenedTarget, readings: TargetReadings) {
    super();
    this.target = target;
    this.readings = readings;
  }

  /**
   * The constructor subscribes to nothing, so the owner has to call this and keep the returned
   * function to end the listening. Without it the hall progress of an earlier run would still be
   * shown after the target was renewed.
   */
  open(): () => void {
    return this.target.renewed.listen(() => this.showHallProgress(undefined));
  }

  /** The sheet is free and the target stands still, as far as was just seen. */
  get canWrite(): boolean {
    // The configuration is undefined until it has been read, so nothing can be written before the
    // present settings are known.
    return this.target.canConfigure && this.readings.isIdle && this.readings.configuration !== undefined;
  }

  async save(field: TargetConfigField, value: number): Promise<boolean> {
    const isSaved = await this.configure(async ({ hub, address }) => {
      // The readings take the configuration that the hub returns, not the value that was asked
      // for, so they show what it reports after the write.
      this.readings.learn({
        configuration: await hub.targets.settings.updateTargetConfiguration(address, field, value),
      });
    });
    void this.readings.refresh();
    return isSaved;
  }

  position(field: TargetConfigField, steps: number): Promise<boolean> {
    return this.move(({ hub, address }) => hub.targets.steps.positionTargetMotorSetting(address, field, steps));
  }

  stepFurther(field: TargetConfigField): Promise<boolean> {
    return this.move(({ hub, address }) => hub.targets.steps.jogTargetMotorSetting(address, field, 1));
  }

  async calibrateSpeed(
    onProgress: (status: TargetMotorSpeedCalibrationStatus) => void,
  ): Promise<TargetMotorSpeedCalibrationStatus | undefined> {
    // Filled from inside the closure, as `configure` itself gives back no more than a boolean.
    let result: TargetMotorSpeedCalibrationStatus | undefined;
    const isDone = await this.configure(async ({ hub, address }) => {
      result = await hub.targets.speed.autoCalibrateTargetMotorSpeed(address, onProgress);
    });
    // It changes the time of stabilisation as well, also when it fails later.
    this.readAgain();
    // A status may have arrived although the action as a whole is not certain; it is withheld
    // then, so that undefined stands for every doubtful end.
    return isDone ? result : undefined;
  }

  async calibrateHall(): Promise<boolean> {
    // Wipes the end state of the previous run before the new one sends its first status.
    this.showHallProgress(undefined);
    const isDone = await this.configure(async ({ hub, address }) => {
      const progress = (status: TargetHallAutoCalibrationStatus) => this.showHallProgress(status);
      this.readings.learn({ hallCalibration: await hub.targets.hall.autoCalibrateTargetHall(address, progress) });
    });
    this.readAgain();
    return isDone;
  }

  async captureHall(stage: HallCapture): Promise<boolean> {
    const isDone = await this.configure(async ({ hub, address }) => {
      this.readings.learn({ hallCalibration: await hub.targets.hall.captureTargetHallCalibration(address, stage) });
    });
    this.readAgain();
    return isDone;
  }

  stopCalibration(): Promise<boolean> {
    return this.target.stop('Не удалось остановить калибровку');
  }

  /**
   * The sensor values are dropped whatever the outcome: an uncertain command may still have moved
   * the motor, and the old values would describe the former position. Unlike `readAgain`, it does
   * not ask for a full refresh.
   */
  private async move(work: (target: OpenedTarget) => Promise<void>): Promise<boolean> {
    const isDone = await this.configure(work);
    this.readings.forgetSensors();
    void this.readings.refresh();
    return isDone;
  }

  private configure(work: (target: OpenedTarget) => Promise<void>): Promise<boolean> {
    return this.target.perform(() => work(this.target), { configure: true });
  }

  /**
   * For calibrations and captures: they can alter stored settings besides the sensor values, hence
   * the full refresh.
   */
  private readAgain(): void {
    this.readings.forgetSensors();
    void this.readings.refresh({ full: true });
  }

  private showHallProgress(status: TargetHallAutoCalibrationStatus | undefined): void {
    this.hallProgress = status;
    this.notify();
  }
}
