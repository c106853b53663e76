/*
 * Finds a target's motor speed and then its stabilization wait, both within one audited order. The
 * target does the first search itself while `findSpeed` polls it and passes each status on. The
 * configuration is then read back, and only if it holds the speed found does `StabilizationSearch`
 * take over with the same progress callback. A failure in any step ends the whole operation.
 */
import { targetCapabilities, targetCommands } from '@/platform/hub-wire';
import { TargetHubException, type TargetMotorSpeedCalibrationStatus, type TargetStatus } from '../../domain';
import type { HubParts } from '../hub/hub-parts';
import { CalibratedTarget } from './calibrated-target';
import type { OwedSettings } from './owed-settings';
import type { QuickCommands } from './quick-commands';
import { StabilizationSearch, stopped } from './stabilization-search';

/**
 * The limit is 20 minutes, far more than for other movements, since the target tries its speeds on
 * its own in that time.
 */
const search = {
  everyMs: 250,
  withinMs: 1_200_000,
  late: 'Калибровка скорости не завершилась вовремя. Двигатель остановлен.',
};

/**
 * The states in which the target is still at work. Any state not listed ends the polling, so a new
 * working state has to be added here or it is taken for a failure.
 */
const busyStates: readonly string[] = ['positioning', 'testing', 'verifying', 'saving'];

type OnSpeedProgress = (status: TargetMotorSpeedCalibrationStatus) => void;

/** The target looks for its highest safe speed; then the console for the shortest wait after which it stays up. */
export class MotorSpeedCalibration {
  private readonly hub: HubParts;
  private readonly commands: QuickCommands;
  /**
   * Not used here, only handed on to the search that tries out settings.
   */
  private readonly owed: OwedSettings;

  constructor(hub: HubParts, commands: QuickCommands, owed: OwedSettings) {
    this.hub = hub;
    this.commands = commands;
    this.owed = owed;
  }

  autoCalibrateTargetMotorSpeed(
    address: number,
    onProgress: OnSpeedProgress,
  ): Promise<TargetMotorSpeedCalibrationStatus> {
    const order = { address, details: { stage: 'motor_speed_automatic' }, occupies: 'calibration' } as const;
    return this.hub.door.audited({ kind: 'configuration', ...order }, async () => {
      const target = new CalibratedTarget(this.hub, this.commands, address);
      target.require(targetCapabilities.motorSpeedCalibration, 'Обновите прошивку мишени для калибровки скорости.');
      const found = await this.findSpeed(target, onProgress);
      const { targets } = target.session;
      const configuration = await target.poll(() => targets.getConfiguration(address));
      // Both speeds must equal the one found: if 900 was selected and the target holds 900 and
      // 800, the calibration fails before the second search begins.
      const speeds = [configuration.value('motorMaxSpeedSps'), configuration.value('motorLowSpeedSps')];
      if (speeds.some((speed) => speed !== found.selectedSpeed)) {
        throw new TargetHubException('Мишень не подтвердила сохранение найденной скорости.');
      }
      return new StabilizationSearch(target, configuration, found, { onProgress, owed: this.owed }).run();
    });
  }

  private async findSpeed(
    target: CalibratedTarget,
    onProgress: OnSpeedProgress,
  ): Promise<TargetMotorSpeedCalibrationStatus> {
    const { address } = target;
    const { targets } = target.session;
    const started = await target.turn(async () => {
      // The inner `await` runs first: the target is checked, and the status from that check tells
      // `clearFault` whether there is anything to clear. The search starts only after both.
      await this.clearFault(target, await target.requireReadyToMeasure());
      return target.begin(() => targets.startMotorSpeedCalibration(address), stopped);
    });
    onProgress(started);
    const end = await target.follow(
      started,
      search,
      ({ state }) => busyStates.includes(state),
      async () => {
        const status = await target.poll(() => targets.getMotorSpeedCalibration(address));
        onProgress(status);
        return status;
      },
    );
    // Only a completed run gets out of here, so the caller can rely on `selectedSpeed`.
    if (end.state === 'complete') return end;
    throw new TargetHubException(
      end.state === 'aborted' ? stopped : 'Не удалось определить безопасную скорость. Проверьте привод и датчик Hall.',
    );
  }

  private async clearFault(target: CalibratedTarget, { fault }: TargetStatus): Promise<void> {
    if (fault === 'none') return;
    await target.ask(() => target.session.command(target.address, targetCommands.clearFault));
    // The answer to the command does not prove that the fault is gone, so the status is read anew.
    // The target must also stand idle with its motor off, as the search is started right after
    // this.
    const status = await target.readStatus();
    if (status.fault === 'none' && status.operation === 'none' && !status.motorEnabled) return;
    throw new TargetHubException('Не удалось сбросить ошибку привода перед калибровкой.');
  }
}
