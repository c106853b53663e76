/*
 * Reads the status, sensors and configuration of a target and changes one configuration field at a
 * time. Each operation makes a `SettingsTarget`, which pins the board and checks the pin, the hub
 * and the radio around each question. Readings go through `connection.exchange`, changes through
 * the hub's door with an audit entry. A change reads the whole configuration, replaces one field,
 * writes it all and accepts it only when the board reads back the same.
 */
import { StateError } from '@/core/errors';
import { instantFromMs } from '@/core/time/instant';
import { hallStage, targetCapabilities, targetCommands } from '@/platform/hub-wire';
import {
  type TargetConfigField,
  type TargetConfiguration,
  TargetHubException,
  TargetIdentity,
  type TargetLifetimeStatistics,
  type TargetSensorSnapshot,
  type TargetSettingsData,
  TargetStatus,
  targetConfigWords,
} from '../../domain';
import type { HubParts } from '../hub/hub-parts';
import { type PinnedTarget, pinTarget } from '../hub/pinned-target';
import type { OwedSettings } from './owed-settings';

const changed = 'Подключение изменилось. Откройте мишень заново.';
const busy = 'Оборудование сейчас занято.';
/** The calibration of the sensor sets them. */
const hallFields: ReadonlySet<TargetConfigField> = new Set([
  'hallLowThreshold',
  'hallHighThreshold',
  'firstMagnetIsHigh',
]);

/** Reads the settings of a target, and changes them one at a time. */
export class TargetSettings {
  private readonly hub: HubParts;
  private readonly owed: OwedSettings;

  constructor(hub: HubParts, owed: OwedSettings) {
    this.hub = hub;
    this.owed = owed;
  }

  async readTargetStatus(address: number): Promise<TargetStatus> {
    // `status` has already told the node list the new status; the cycles and the notice to
    // listeners are added only here, not when sensors or settings are read.
    const status = await this.read(address, (target) => this.status(target));
    this.hub.nodes.heardCycles(address, status);
    this.hub.news.changed();
    return status;
  }

  readTargetSensors(address: number): Promise<TargetSensorSnapshot> {
    return this.read(address, (target) => this.sensors(target));
  }

  readTargetSettings(address: number): Promise<TargetSettingsData> {
    return this.read(address, async (target) => {
      const { targets } = target.session;
      const configuration = await target.ask(() => targets.getConfiguration(address));
      const isCalibrated = target.offers(targetCapabilities.hallCalibration);
      // A board without this capability is not asked, and its calibration stays `undefined` in the
      // result.
      const hallCalibration = isCalibrated ? await target.ask(() => targets.getHallCalibration(address)) : undefined;
      return { configuration, hallCalibration, sensors: await this.sensors(target) };
    });
  }

  readTargetLifetimeStatistics(address: number): Promise<TargetLifetimeStatistics> {
    return this.read(address, (target) => target.ask(() => target.session.targets.getLifetimeStatistics(address)));
  }

  /** Gives the configuration that the target holds now. */
  updateTargetConfiguration(address: number, field: TargetConfigField, value: number): Promise<TargetConfiguration> {
    const { label, unit } = targetConfigWords[field];
    // A field without a unit leaves the `unit` key out of the details altogether.
    const details = { field, field_label: label, value, ...(unit && { unit }) };
    return this.hub.door.audited({ kind: 'configuration', address, details }, async () => {
      // The board is pinned before the door is entered, so one exchanged in between fails the
      // first check instead of receiving the value.
      const target = new SettingsTarget(this.hub, address);
      return this.hub.door.enter(address, () => this.write(target, field, value));
    });
  }

  private async write(target: SettingsTarget, field: TargetConfigField, value: number): Promise<TargetConfiguration> {
    const { address, session } = target;
    const { targets } = session;
    // Identity and motor are checked before the configuration is read, so nothing is worked out
    // for a wrong or moving target.
    await target.requireSameBoard();
    await target.requireIdleMotor();
    const current = await target.ask(() => targets.getConfiguration(address));
    if (target.offers(targetCapabilities.hallCalibration) && hallFields.has(field)) {
      // The flags are bits. Once the neutral stage is set, the three Hall fields are refused here;
      // before that they can still be changed by hand.
      const { stageFlags } = await target.ask(() => targets.getHallCalibration(address));
      if (stageFlags & hallStage.neutral) {
        throw new TargetHubException('Пороги и полярность задаются калибровкой Hall.');
      }
    }
    // The comparison is with what the board really holds. If `corrected` differs from that, the
    // difference is written along with the field, even when the field already had the wanted
    // value.
    const stored = await target.change(current, this.owed.corrected(target.uidHex, current).updating(field, value));
    // Settled only after the board has confirmed the configuration; a failed change leaves the
    // owed settings as they were.
    await this.owed.settle(target.uidHex);
    return stored;
  }

  /** Reads beside the operations on targets, never during one. */
  private async read<T>(address: number, work: (target: SettingsTarget) => Promise<T>): Promise<T> {
    const target = new SettingsTarget(this.hub, address, { isReading: true });
    try {
      return await this.hub.connection.exchange(target.session, () => work(target));
    } catch (error) {
      // If the board or the connection has changed, that explains the failure better than the
      // error itself, so the pin speaks first.
      target.requireUnchanged();
      // A lost link shows first as the failure of whatever was being written.
      if (error instanceof StateError) throw new TargetHubException(changed);
      throw error;
    }
  }

  private async status(target: SettingsTarget): Promise<TargetStatus> {
    const { address, session } = target;
    const reply = await target.ask(() => session.command(address, targetCommands.getStatus, { ttlMs: 500 }));
    const status = TargetStatus.fromStatusPayload(reply.payload);
    // Reached only after `ask` has proved that the answer came from the pinned board, so no other
    // board's status lands at this address.
    this.hub.nodes.heardStatus(address, status);
    return status;
  }

  private async sensors(target: SettingsTarget): Promise<TargetSensorSnapshot> {
    const status = await this.status(target);
    const hall = await target.ask(() => target.session.targets.getHallSensor(target.address));
    // The time is taken after both answers, so it marks the end of the reading.
    return { status, hall, readAt: instantFromMs(Date.now()) };
  }
}

/** The target whose settings somebody opened. Each question is followed by the proof that it is still the same one. */
export class SettingsTarget {
  private readonly hub: HubParts;
  private readonly pin: PinnedTarget;
  private readonly isReading: boolean;

  constructor(hub: HubParts, address: number, { isReading = false } = {}) {
    this.hub = hub;
    this.pin = pinTarget(hub, address, { unidentified: 'Мишень не идентифицирована.', changed });
    this.isReading = isReading;
  }

  get address(): number {
    return this.pin.address;
  }

  get uidHex(): string {
    return this.pin.uidHex;
  }

  get session() {
    return this.pin.session;
  }

  /** One of `targetCapabilities`. */
  offers(capability: number): boolean {
    // The pin is checked first, so the capabilities are those of the same board. With capabilities
    // 6, asking for 2 gives true and asking for 1 gives false.
    return (this.pin.require().identity.capabilities & capability) !== 0;
  }

  requireUnchanged(): void {
    this.pin.require();
  }

  /**
   * Takes a function and not a promise, so that nothing is sent before the first check has passed.
   * The second check discards an answer that arrives after the board or the hub has changed.
   */
  async ask<T>(question: () => Promise<T>): Promise<T> {
    this.check();
    const answer = await question();
    this.check();
    return answer;
  }

  check(): void {
    const { connection, traffic, options } = this.hub;
    this.pin.require();
    if (connection.phase !== 'ready') throw new TargetHubException(changed);
    // Only a reading gives way to a target that is busy. A change is itself an operation on a
    // target, so it does not count that as an obstacle.
    const isTaken = this.isReading && traffic.busyTargetAddress !== undefined;
    if (traffic.isFirmwareAtWork || options.maintenanceGate.held || isTaken) throw new TargetHubException(busy);
    traffic.requireRadio();
  }

  /** Gives what the target holds then. */
  async change(present: TargetConfiguration, wanted: TargetConfiguration): Promise<TargetConfiguration> {
    // If nothing differs, the board is neither written nor asked again.
    if (wanted.equals(present)) return present;
    const { address, session } = this.pin;
    // The reply to the write is ignored; what the board reads back afterwards decides whether the
    // change counts.
    await this.ask(() => session.targets.setConfiguration(address, wanted));
    const stored = await this.ask(() => session.targets.getConfiguration(address));
    if (stored.equals(wanted)) return stored;
    throw new TargetHubException('Мишень не подтвердила новые настройки. Обновите показания.');
  }

  /** The board itself says who it is: somebody may have exchanged it without the hub's notice. */
  async requireSameBoard(): Promise<void> {
    const { session, address, uidHex } = this.pin;
    const { payload } = await this.ask(() => session.command(address, targetCommands.getInfo));
    if (TargetIdentity.fromInfoPayload(address, payload).uidHex === uidHex) return;
    throw new TargetHubException('По этому адресу отвечает другая мишень. Обновите список устройств.');
  }

  async requireIdleMotor({ isRaisedNeeded = false } = {}): Promise<TargetStatus> {
    const { session, address } = this.pin;
    const { payload } = await this.ask(() => session.command(address, targetCommands.getStatus));
    const status = TargetStatus.fromStatusPayload(payload);
    // Both signs must be quiet: a motor that is still enabled is refused even if the operation is
    // already `none`. The status is asked from the board, since the one in the node list may be
    // out of date.
    if (status.operation !== 'none' || status.motorEnabled) {
      throw new TargetHubException('Дождитесь остановки мотора перед изменением настроек.');
    }
    if (isRaisedNeeded && !status.raised) {
      throw new TargetHubException('Для этой точки калибровки поднимите мишень вручную.');
    }
    return status;
  }
}
