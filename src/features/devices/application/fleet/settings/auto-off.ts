import { StateError } from '@/core/errors';
import type { BleId } from '@/platform/ports';
import type { BoardSession } from '../board-session';
import { type FleetContext, knownBoard } from '../context';
import { isAtHand } from '../reasons';

/** Keeps a board of this location from switching its Bluetooth off by itself. One at rest is told over its next link. */
export async function keepBluetoothAvailable(fleet: FleetContext, deviceId: BleId): Promise<void> {
  const link = knownBoard(fleet, deviceId);
  link.isKeptAvailable = true;
  if (isAtHand(fleet, link)) return;
  if (!link.readySession) throw new StateError('Плата не подключена');
  await switchAutoOffOff(link.readySession);
}

export async function switchAutoOffOff(session: BoardSession): Promise<void> {
  const isOn = await session.run(async (connection) => {
    await connection.writeAutoOff(false);
    return connection.readAutoOff();
  });
  if (isOn) throw new StateError('Плата не подтвердила отключение таймера Bluetooth');
}
