/*
 * Looks for the shortest pause after a raise with which a target still stays up, by running real
 * cycles on it. The search goes down the list of waits to the first failure, and the verification
 * then asks for a row of good cycles, going back to longer waits if one fails. A trial writes its
 * settings, brings the target down and watches one cycle. Whatever the end, the operator's own
 * configuration is written back, with the new wait in it if one was found. The settings count as
 * owed to the target until that has succeeded.
 */
import { sleep } from '@/core/async';
import { logFailure } from '@/core/log';
import { CycleCount, targetCommands } from '@/platform/hub-wire';
import {
  type TargetConfiguration,
  TargetHubException,
  type TargetMotorSpeedCalibrationStatus,
  type TargetStatus,
  trialFields,
} from '../../domain';
import type { CalibratedTarget } from './calibrated-target';
import { type OwedSettings, trialHoldMs } from './owed-settings';

/** From the longest wait, which every target in order stands, to the shortest. */
const candidatesMs = [300, 250, 200, 150, 100, 80, 60, 50];
/**
 * They have to come in a row: one failure during the verification sets the count back to 0.
 */
const goodTrials = 5;
const longerByMs = 50;
const raisedAndWaiting = 6;
const pollEveryMs = 120;
const loweredWithinMs = 30_000;
const cycleWithinMs = 45_000;
/**
 * When this time is over, the waiting ends without an error, and the caller goes on as if the
 * motor stood.
 */
const haltedWithinMs = 5000;
/** A target that fails now and then would be tried for ever. */
const wholeWithinMs = 1_200_000;

/**
 * The movements that the search starts itself. On a failure it may stop these; an operation begun
 * by somebody else is waited for instead.
 */
const ownOperations: readonly TargetStatus['operation'][] = ['cycle', 'lower'];

export const stopped = 'Калибровка скорости остановлена.';

/** Finds the shortest wait after a raise at which the target reliably stays up, by raising and lowering it. */
export class StabilizationSearch {
  private readonly target: CalibratedTarget;
  private readonly original: TargetConfiguration;
  private readonly speed: TargetMotorSpeedCalibrationStatus;
  private readonly onProgress: (status: TargetMotorSpeedCalibrationStatus) => void;
  private readonly owed: OwedSettings;
  private readonly start = performance.now();

  constructor(
    target: CalibratedTarget,
    configuration: TargetConfiguration,
    speed: TargetMotorSpeedCalibrationStatus,
    { onProgress, owed }: { onProgress: (status: TargetMotorSpeedCalibrationStatus) => void; owed: OwedSettings },
  ) {
    this.target = target;
    // The base of the trials and of the restoring. Settings left over from an earlier trial must
    // not get in here, or they would be written back as the operator's own.
    this.original = owed.corrected(target.uidHex, configuration);
    this.speed = speed;
    this.onProgress = onProgress;
    this.owed = owed;
  }

  run(): Promise<TargetMotorSpeedCalibrationStatus> {
    return this.owed.during(this.target.address, this.original, async () => {
      try {
        const bestMs = await this.verify(await this.search());
        await this.leaveWith(this.original.updating('hallStabilizeMs', bestMs));
        const isStored = { state: 'complete', stored: true, selectedStabilizationMs: bestMs } as const;
        return this.progress('stabilizationVerify', bestMs, goodTrials, isStored);
      } catch (error) {
        // If the restoring fails too, its error is thrown in place of this one and carries the
        // first reason in its text.
        await this.restore(error);
        throw error;
      }
    });
  }

  private async leaveWith(configuration: TargetConfiguration): Promise<void> {
    await this.write(configuration);
    // Reached only when the target has confirmed the configuration. If the write throws, the
    // settings remain owed.
    await this.owed.settle(this.target.uidHex);
  }

  private async search(): Promise<number> {
    let bestMs = 0;
    for (const candidate of candidatesMs) {
      this.progress('stabilizationSearch', candidate, 0);
      // The first failure ends the search, since the waits get shorter from here. If 150 holds and
      // 100 does not, the result is 150; if 300 already fails, it stays 0 and is refused below.
      if (!(await this.trial(candidate))) break;
      bestMs = candidate;
    }
    if (bestMs === 0) throw new TargetHubException('Мишень не удерживается даже после стабилизации 300 мс.');
    return bestMs;
  }

  private async verify(firstMs: number): Promise<number> {
    let bestMs = firstMs;
    for (let passed = 0; passed < goodTrials; ) {
      this.progress('stabilizationVerify', bestMs, passed);
      if (await this.trial(bestMs)) {
        passed += 1;
      } else {
        // Goes one step back to the longer wait: after 150 comes 200. Before 300 there is nothing
        // in the list, so 350 follows, then 400, and so on. The list sets no upper end to this;
        // the time limit in trial does.
        bestMs = candidatesMs[candidatesMs.indexOf(bestMs) - 1] ?? bestMs + longerByMs;
        passed = 0;
      }
    }
    return bestMs;
  }

  /** One cycle with the given wait: true when the target stayed up. */
  private async trial(stabilizeMs: number): Promise<boolean> {
    // Looked at between trials, so a cycle that is under way is not cut short by it.
    if (performance.now() - this.start > wholeWithinMs) {
      throw new TargetHubException('Калибровка скорости не завершилась вовремя. Двигатель остановлен.');
    }
    // Built from the original and not from the last trial, so that nothing but these two values
    // differs from what the operator set. It is written before any movement, because a running
    // motor would keep the target from taking it.
    await this.write(
      this.original.updating('hallStabilizeMs', stabilizeMs).updating('cycleAfterRaiseWaitMs', trialHoldMs),
    );
    // The cycle has to begin with the target down; otherwise it would not test the raise.
    await this.lower();
    await this.move(targetCommands.cycle, CycleCount.encode(1));
    return this.cycleSucceeds();
  }

  private async cycleSucceeds(): Promise<boolean> {
    const start = performance.now();
    while (performance.now() - start < cycleWithinMs) {
      const status = await this.nextStatus();
      if (status.operation === 'none') {
        // Nobody else would have ended it: the motor must not start again after the operator's stop.
        if (status.lastResult === 'aborted') throw new TargetHubException(stopped);
        // Any other result is a failed trial and not an error: the search ends there, or the
        // verification goes to a longer wait.
        return status.lastResult === 'success';
      }
      if (status.operation !== 'cycle') {
        throw new TargetHubException('Во время калибровки началась другая операция.');
      }
      // The target should be up in this phase and is not. The wait was too short, so the cycle is
      // stopped at once and not watched to its end.
      if (status.motionPhase === raisedAndWaiting && !status.raised) {
        await this.halt();
        return false;
      }
    }
    await this.halt();
    throw new TargetHubException('Цикл калибровки стабилизации не завершился вовремя.');
  }

  /** Our own stop, until the motor stands. */
  private async halt(): Promise<void> {
    await this.target.send(targetCommands.stop);
    await this.standsStill();
  }

  private async standsStill(): Promise<void> {
    const start = performance.now();
    // The loop needs no body: nextStatus sleeps for 120 ms before it asks.
    while ((await this.nextStatus()).operation !== 'none' && performance.now() - start < haltedWithinMs);
  }

  private async move(command: number, payload?: Uint8Array): Promise<void> {
    const { address, session } = this.target;
    const options = payload && { payload };
    // The text for a stopped calibration is handed on, so that a movement prevented by the
    // operator's stop can be reported in the same words as one broken off.
    await this.target.turn(() => this.target.begin(() => session.command(address, command, options), stopped));
  }

  private async lower(): Promise<void> {
    let status = await this.target.status();
    if (status.operation !== 'none') throw new TargetHubException('Мишень занята другой операцией.');
    if (!status.raised) return;
    await this.move(targetCommands.lower);
    const start = performance.now();
    // The status is read after a pause, so the one from before the command, still 'none', is not
    // taken for the end of the movement.
    do {
      if (performance.now() - start >= loweredWithinMs) {
        await this.halt();
        throw new TargetHubException('Мишень не опустилась перед проверочным циклом.');
      }
      status = await this.nextStatus();
    } while (status.operation !== 'none');
    if (status.lastResult === 'aborted') throw new TargetHubException(stopped);
    if (status.lastResult !== 'success' || status.raised) {
      throw new TargetHubException('Не удалось установить мишень в исходное опущенное положение.');
    }
  }

  private async nextStatus(): Promise<TargetStatus> {
    await sleep(pollEveryMs);
    return this.target.status();
  }

  private async write(configuration: TargetConfiguration): Promise<void> {
    const { address, session } = this.target;
    await this.target.turn(async () => {
      await this.target.ask(() => session.targets.setConfiguration(address, configuration));
      const stored = await this.target.ask(() => session.targets.getConfiguration(address));
      // An accepted write is not enough: the fields that the trials change are read back and
      // compared. A trial with the old wait would otherwise be credited to the new one.
      const isStored = trialFields.every((field) => stored.value(field) === configuration.value(field));
      if (!isStored) throw new TargetHubException('Мишень не подтвердила время стабилизации.');
    });
  }

  /** The trials' settings are not the operator's: the next calibration would take them for what was wanted. */
  private async restore(reason: unknown): Promise<void> {
    try {
      // A target takes no settings while its motor runs.
      const { operation } = await this.target.status();
      if (ownOperations.includes(operation)) await this.halt();
      else if (operation !== 'none') await this.standsStill();
      await this.leaveWith(this.original);
    } catch (error) {
      logFailure('give a target its settings back', error, '[TargetHub] ');
      // A subclass does not count: only the text of a plain TargetHubException is shown as it is,
      // and other errors become a general sentence.
      const isForOperator = reason instanceof TargetHubException && reason.constructor === TargetHubException;
      const message = isForOperator ? reason.message : 'Калибровка прервана.';
      // The message gets exactly one full stop before the next sentence, whether or not it already
      // ended with one.
      throw new TargetHubException(`${message.replace(/\.?$/, '.')} Прежние настройки мишени ещё не восстановлены.`);
    }
  }

  private progress(
    stage: TargetMotorSpeedCalibrationStatus['stage'],
    candidateMs: number,
    passed: number,
    end: Partial<TargetMotorSpeedCalibrationStatus> = {},
  ): TargetMotorSpeedCalibrationStatus {
    // The selected wait stays 0 while trials run. `end` is spread last, so the final report can
    // replace that and the state with the real result.
    const status: TargetMotorSpeedCalibrationStatus = {
      ...this.speed,
      state: stage === 'stabilizationVerify' ? 'verifying' : 'testing',
      confirmedCycles: passed,
      requiredCycles: goodTrials,
      testSpeed: this.speed.selectedSpeed,
      stage,
      testStabilizationMs: candidateMs,
      selectedStabilizationMs: 0,
      ...end,
    };
    this.onProgress(status);
    return status;
  }
}
