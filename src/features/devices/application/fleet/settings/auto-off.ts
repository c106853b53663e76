import { StateError } from '@/core/errors';
import type { BleId } from '@/platform/ports';
import type { BoardLink } from '../board-link';
import { type FleetContext, knownBoard } from '../context';
import { isAtHand } from '../shown';

/** Keeps a board of this location from switching its Bluetooth off by itself. Each new link tells it by itself. */
export async function keepBluetoothAvailable(fleet: FleetContext, deviceId: BleId): Promise<void> {
  const board = knownBoard(fleet, deviceId);
  const isTold = board.isKeptAvailable;
  board.isKeptAvailable = true;
  if (isTold || isAtHand(fleet, board)) return;
  if (!board.readyLink) throw new StateError('Плата не подключена');
  await switchAutoOffOff(board.readyLink);
}

export async function switchAutoOffOff(link: BoardLink): Promise<void> {
  const isOn = await link.run(async (connection) => {
    await connection.writeAutoOff(false);
    return connection.readAutoOff();
  });
  if (isOn) throw new StateError('Плата не подтвердила отключение таймера Bluetooth');
}
