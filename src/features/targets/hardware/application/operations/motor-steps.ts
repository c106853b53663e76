/*
 * Moves a target's motor for a test, either to the position a setting of steps would give or one
 * step further. Both public methods check their arguments and then share `move`, which starts the
 * motion in a turn, polls the status until the motion is over and accepts only a successful end
 * with the motor off. The setting itself is not written here.
 */
import { ArgumentError } from '@/core/errors';
import { type MotorTuning, targetCapabilities } from '@/platform/hub-wire';
import { type TargetConfigField, TargetHubException } from '../../domain';
import type { HubParts } from '../hub/hub-parts';
import { CalibratedTarget } from './calibrated-target';
import type { QuickCommands } from './quick-commands';

/**
 * The only settings with a position to show, each with the `mode` that is sent for it. Both public
 * methods refuse a field that is absent here.
 */
const positionModes: Readonly<Partial<Record<TargetConfigField, number>>> = {
  hallExtraStepsAfterFirst: 1,
  hallExtraStepsAfterSecond: 2,
  lowerBatchSteps: 3,
};
/**
 * The same for every field: in a jog the field only serves the check and the audit's details.
 */
const jogMode = 4;

const motion = {
  everyMs: 120,
  withinMs: 45_000,
  late: 'Тестовое движение не завершилось вовремя. Двигатель остановлен.',
};

const stopped = 'Тестовое движение остановлено.';

/** Shows on the target itself where a setting of steps brings it. */
export class MotorSteps {
  private readonly hub: HubParts;
  private readonly commands: QuickCommands;

  constructor(hub: HubParts, commands: QuickCommands) {
    this.hub = hub;
    this.commands = commands;
  }

  /** Moves the motor to where a setting of steps would bring it. */
  async positionTargetMotorSetting(address: number, field: TargetConfigField, steps: number): Promise<void> {
    // Checked before `move`, so a wrong field reaches neither the audit nor the target.
    const mode = positionModes[field];
    if (mode === undefined) throw new ArgumentError('has no position of its own', 'field', field);
    await this.move(address, { stage: 'position', field, steps }, { mode, steps });
  }

  /** One step further; `delta` can only be 1. */
  async jogTargetMotorSetting(address: number, field: TargetConfigField, delta: number): Promise<void> {
    if (delta !== 1) throw new ArgumentError('must be 1', 'delta', delta);
    if (positionModes[field] === undefined) throw new ArgumentError('has no position of its own', 'field', field);
    await this.move(address, { stage: 'jog', field, delta }, { mode: jogMode, steps: 1 });
  }

  private move(address: number, details: Record<string, unknown>, tuning: MotorTuning): Promise<void> {
    const order = { address, details, occupies: 'calibration' } as const;
    return this.hub.door.audited({ kind: 'configuration', ...order }, async () => {
      const target = new CalibratedTarget(this.hub, this.commands, address);
      target.require(targetCapabilities.motorTuning, 'Обновите прошивку мишени для тестовой настройки двигателя.');
      await target.turn(async () => {
        // The board and the idle motor are checked in the same turn as the start, so that nothing
        // is set in motion on another board or on top of a running movement.
        await target.requireSameBoard();
        await target.requireIdleMotor();
        await target.begin(() => target.session.targets.motorTuning(address, tuning), stopped);
      });
      // Starting gives no status to begin with, so the first value is `undefined`, which the
      // condition counts as still moving; at least one status is therefore read. The cast lets the
      // type hold both.
      const status = await target.follow(
        undefined as Awaited<ReturnType<typeof target.status>> | undefined,
        motion,
        (now) => now === undefined || now.operation === 'motorTuning',
        () => target.status(),
      );
      // Polling also ends when the target has gone over to some other operation, so the end must
      // be told from a mere change. After this check `status` is certainly defined.
      if (status?.operation !== 'none' || status.motorEnabled) {
        throw new TargetHubException('Мишень перешла к другому движению. Тест остановлен.');
      }
      if (status.lastResult !== 'success') {
        throw new TargetHubException('Не удалось выполнить тестовое движение. Проверьте датчики.');
      }
      // The final status was read outside the usual polling, so it is handed to the node list
      // before the news tells others to look.
      this.hub.nodes.heardStatus(address, status);
      this.hub.news.changed();
    });
  }
}
