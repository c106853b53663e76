import { ArgumentError, StateError } from '@/core/errors';
import { logFailure } from '@/core/log';
import { serialKey } from '@/features/devices/domain';
import type { BleId } from '@/platform/ports';
import { type BoardPreferences, isLaneNumber } from '../../../data/board-preferences';
import type { BoardLink } from '../board-link';
import { type FleetContext, knownBoard } from '../context';

/** Lane numbers as the operator gave them on this console. */
export class LaneNumbers {
  private readonly fleet: FleetContext;
  private readonly preferences: BoardPreferences;

  constructor(fleet: FleetContext, preferences: BoardPreferences) {
    this.fleet = fleet;
    this.preferences = preferences;
  }

  async load(): Promise<void> {
    if (this.preferences.loaded) return;
    await this.preferences.load();
    for (const link of this.fleet.links.values()) this.adopt(link);
  }

  /** A board is known by its serial number too: another phone's Bluetooth id may differ. */
  adopt(link: BoardLink): void {
    const laneNumber = this.preferences.laneOf(link.snapshot);
    if (laneNumber !== undefined && laneNumber !== link.snapshot.laneNumber) link.update({ laneNumber });
  }

  async set(deviceId: BleId, laneNumber: number | undefined): Promise<void> {
    if (laneNumber !== undefined && !isLaneNumber(laneNumber)) {
      throw new StateError('Номер рубежа должен быть от 1 до 999');
    }
    const link = knownBoard(this.fleet, deviceId);
    const before = link.snapshot.laneNumber;
    try {
      await this.load();
      if (this.preferences.laneOf(link.snapshot) === laneNumber) return;
      link.update({ laneNumber, lanePending: true });
      await this.preferences.setLane(link.snapshot, laneNumber);
      link.update({ lanePending: false });
    } catch (error) {
      logFailure(`persist lane number for ${deviceId}`, error);
      link.update({ laneNumber: before, lanePending: false });
      throw new StateError('Не удалось сохранить номер рубежа');
    }
  }

  async clearSerial(serialNumber: string): Promise<void> {
    const serial = serialKey(serialNumber);
    if (serial === null) throw new ArgumentError('A non-empty serial number is required.', 'serialNumber');
    const links = [...this.fleet.links.values()].filter((link) => serialKey(link.snapshot.serialNumber) === serial);
    await this.preferences.clearSerial(
      serial,
      links.map((link) => link.id),
    );
    for (const link of links) link.update({ laneNumber: undefined });
    if (links.length === 0) this.fleet.changed();
  }
}
