/*
 * Keeps the lane numbers in the board snapshots in step with the stored preferences. Loading
 * copies stored numbers into the known boards. Setting shows the new number as pending before it
 * is stored and puts the old one back on failure, while clearing changes the storage first and the
 * boards afterwards.
 */
import { ArgumentError, StateError } from '@/core/errors';
import { logFailure } from '@/core/log';
import { serialKey } from '@/features/devices/domain';
import type { BleId } from '@/platform/ports';
import { type BoardPreferences, isLaneNumber } from '../../../data/board-preferences';
import { boardsWith, type FleetContext, knownBoard } from '../context';
import type { FleetBoard } from '../fleet-board';

/** Lane numbers as the operator gave them on this console. */
export class LaneNumbers {
  private readonly fleet: FleetContext;
  private readonly preferences: BoardPreferences;

  constructor(fleet: FleetContext, preferences: BoardPreferences) {
    this.fleet = fleet;
    this.preferences = preferences;
  }

  async load(): Promise<void> {
    // Later calls return here, so a board that joins after loading gets its number only through
    // its own `adopt`.
    if (this.preferences.loaded) return;
    await this.preferences.load();
    for (const board of this.fleet.boards.values()) this.adopt(board);
  }

  /** A board is known by its serial number too: another phone's Bluetooth id may differ. */
  adopt(board: FleetBoard): void {
    // Without a stored number the board keeps what it shows, and an equal one causes no update.
    const laneNumber = this.preferences.laneOf(board.snapshot);
    if (laneNumber !== undefined && laneNumber !== board.snapshot.laneNumber) board.update({ laneNumber });
  }

  async set(deviceId: BleId, laneNumber: number | undefined): Promise<void> {
    // Undefined passes the check: it takes the number away.
    if (laneNumber !== undefined && !isLaneNumber(laneNumber)) {
      throw new StateError('Номер рубежа должен быть от 1 до 999');
    }
    const board = knownBoard(this.fleet, deviceId);
    const before = board.snapshot.laneNumber;
    try {
      await this.load();
      // Asked only after loading, since the comparison needs the stored numbers. An equal one is
      // not written again.
      if (this.preferences.laneOf(board.snapshot) === laneNumber) return;
      board.update({ laneNumber, lanePending: true });
      await this.preferences.setLane(board.snapshot, laneNumber);
      board.update({ lanePending: false });
    } catch (error) {
      logFailure(`persist lane number for ${deviceId}`, error);
      board.update({ laneNumber: before, lanePending: false });
      throw new StateError('Не удалось сохранить номер рубежа');
    }
  }

  async clearSerial(serialNumber: string): Promise<void> {
    const serial = serialKey(serialNumber);
    if (serial === null) throw new ArgumentError('A non-empty serial number is required.', 'serialNumber');
    const boards = boardsWith(this.fleet, serialNumber);
    // If this fails, the boards below still show their numbers, as the storage does not confirm
    // the removal.
    await this.preferences.clearSerial(
      serial,
      boards.map((board) => board.id),
    );
    for (const board of boards) board.update({ laneNumber: undefined });
    // No board was updated in this case, so the change has to be announced here.
    if (boards.length === 0) this.fleet.changed();
  }
}
