/*
 * Calibrates the Hall sensor of one target in two ways: the target searches by itself and is
 * polled until it stops running, or somebody puts it into three positions and each is captured by
 * a command. Both ways go through the hub's audited door and work on a `CalibratedTarget` made for
 * the address. Both read the calibration back from the target and return it only when that reading
 * confirms the result. What was read also goes to `HallStates`, from which `isMissing` answers.
 */
import { ArgumentError } from '@/core/errors';
import { hallStage, targetCapabilities, targetCommands } from '@/platform/hub-wire';
import { type TargetHallAutoCalibrationStatus, type TargetHallCalibration, TargetHubException } from '../../domain';
import type { HubParts } from '../hub/hub-parts';
import { CalibratedTarget } from './calibrated-target';
import { HallStates } from './hall-states';
import type { QuickCommands } from './quick-commands';

const automatic = {
  everyMs: 300,
  withinMs: 120_000,
  late: 'Автокалибровка не завершилась вовремя. Двигатель остановлен.',
};

const stopped = 'Автокалибровка остановлена.';

/**
 * The `Record` covers every error of the status, so a new one in the domain does not compile until
 * it has a text here. `none` needs one too: a run can end neither complete nor aborted and still
 * name no error.
 */
const failures: Readonly<Record<TargetHallAutoCalibrationStatus['error'], string>> = {
  none: 'Автокалибровка не завершена.',
  adcUnavailable: 'Датчик Холла недоступен. Проверьте питание и подключение.',
  searchLimit: 'За один проход не удалось уверенно найти оба магнита.',
  invalidSignal: 'Сигналы магнитов недостаточно различаются с нейтралью.',
  storage: 'Не удалось сохранить калибровку в памяти мишени.',
};

/**
 * Bits of `stageFlags`, to be joined with `|` and tested with `&`.
 */
const { neutral, raisedLocked, raisedFree, stored } = hallStage;

/** The points that are captured by hand, with what must have been captured before; the neutral one begins anew. */
const points: ReadonlyMap<number, { readonly stage: string; readonly after?: number }> = new Map([
  [targetCommands.captureHallNeutral, { stage: 'neutral' }],
  [targetCommands.captureHallLocked, { stage: 'raised_locked', after: neutral }],
  [targetCommands.captureHallFree, { stage: 'raised_free', after: neutral | raisedLocked }],
]);

/** Teaches a target's magnetic sensor where the target stands. */
export class HallCalibration {
  private readonly hub: HubParts;
  private readonly commands: QuickCommands;
  /**
   * Asks targets on its own as well; both calibrations write to it, so that `isMissing` is right
   * at once and not only after the next asking.
   */
  private readonly states: HallStates;

  constructor(hub: HubParts, commands: QuickCommands) {
    this.hub = hub;
    this.commands = commands;
    this.states = new HallStates(hub);
  }

  /** The target does not know its positions: it was never calibrated, or somebody has left off in the middle. */
  isMissing(uid: string): boolean {
    // A target that has not been asked, or did not tell, does not count as missing; only a known
    // calibration without the `raisedFree` bit does.
    return this.states.isMissing(uid);
  }

  /** The target finds its magnets by itself. */
  autoCalibrateTargetHall(
    address: number,
    onProgress: (status: TargetHallAutoCalibrationStatus) => void,
  ): Promise<TargetHallCalibration> {
    const order = { address, details: { stage: 'automatic' }, occupies: 'calibration' } as const;
    return this.hub.door.audited({ kind: 'hallCalibration', ...order }, async () => {
      const target = new CalibratedTarget(this.hub, this.commands, address);
      const { targets } = target.session;
      target.require(targetCapabilities.hallAutoCalibration, 'Обновите прошивку мишени для автоматической калибровки.');
      // The readiness check stands in the same turn as the start and before it, so a target that
      // is not ready is never told to search. The long polling comes after the turn.
      const started = await target.turn(async () => {
        await target.requireReadyToMeasure();
        return target.begin(() => targets.startHallAutoCalibration(address), stopped);
      });
      // The polling below reports only the statuses it fetches itself, so the first one is
      // reported here.
      onProgress(started);
      const end = await target.follow(
        started,
        automatic,
        ({ state }) => state === 'running',
        async () => {
          const status = await target.poll(() => targets.getHallAutoCalibration(address));
          onProgress(status);
          return status;
        },
      );
      // An aborted run has a text of its own, so it is sorted out before the error is looked up.
      // Every other state except `complete` counts as a failure.
      if (end.state === 'aborted') throw new TargetHubException(stopped);
      if (end.state !== 'complete') throw new TargetHubException(failures[end.error]);
      const calibration = await target.poll(() => targets.getHallCalibration(address));
      // Learnt before the check, so `isMissing` follows what the target really holds even when the
      // operation then fails.
      this.states.learn(target.uidHex, calibration);
      // Both bits have to be there, hence the comparison with `wanted` and not with 0: with
      // `stored` alone the `&` gives `stored`, which is not 0 but is not enough either.
      const wanted = stored | raisedFree;
      if ((calibration.stageFlags & wanted) === wanted) return calibration;
      throw new TargetHubException('Мишень не подтвердила сохранение калибровки.');
    });
  }

  /**
   * Somebody has put the target into the position that belongs to the command: 9 takes the neutral one, 10 the raised and
   * locked one, 11 the raised and free one.
   */
  captureTargetHallCalibration(address: number, command: number): Promise<TargetHallCalibration> {
    const point = points.get(command);
    const details = { stage: point?.stage ?? 'unknown' };
    return this.hub.door.audited({ kind: 'hallCalibration', address, details }, async () => {
      // Refused inside the audited work and not before it, so a wrong command passes through the
      // audit as well, with the stage `unknown`.
      if (!point) throw new ArgumentError('names no point of the calibration', 'command', command);
      const target = new CalibratedTarget(this.hub, this.commands, address);
      return target.turn(() => this.capturePoint(target, command, point.after));
    });
  }

  private async capturePoint(
    target: CalibratedTarget,
    command: number,
    after: number | undefined,
  ): Promise<TargetHallCalibration> {
    const { address } = target;
    const { targets } = target.session;
    target.require(targetCapabilities.hallCalibration, 'Эта прошивка не поддерживает калибровку Hall.');
    // Only the neutral point has no `after`, so the other two alone ask for a raised target.
    await target.requireReadyToMeasure({ isRaisedNeeded: after !== undefined });
    const present = await target.ask(() => targets.getHallCalibration(address));
    // The flags must match exactly; more than needed is refused too. Command 11 wants `neutral |
    // raisedLocked`: with only `neutral` a step is missing, and with `raisedFree` already set the
    // round is over and has to begin again at the neutral point.
    if (after !== undefined && present.stageFlags !== after) {
      throw new TargetHubException('Пройдите калибровку по порядку, начиная с нейтрали.');
    }
    const captured = await target.ask(() => targets.captureHallCalibration(address, command));
    // The answer to the capture is not enough: the calibration is fetched once more, and the two
    // must agree.
    const verified = await target.ask(() => targets.getHallCalibration(address));
    this.states.learn(target.uidHex, verified);
    if (isSame(captured, verified)) return verified;
    throw new TargetHubException('Не удалось подтвердить результат калибровки.');
  }
}

/**
 * Goes through the keys of `a` and compares with `===`, which suits plain numbers, strings and
 * flags; a nested object would count as different even with equal content.
 */
function isSame(a: TargetHallCalibration, b: TargetHallCalibration): boolean {
  return (Object.keys(a) as (keyof TargetHallCalibration)[]).every((key) => a[key] === b[key]);
}
