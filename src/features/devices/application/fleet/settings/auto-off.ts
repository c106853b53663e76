import { StateError } from '@/core/errors';
import type { BleId } from '@/platform/ports';
import { type FleetContext, knownBoard } from '../context';

/** Keeps a board of this location from switching its Bluetooth off by itself. */
export async function keepBluetoothAvailable(fleet: FleetContext, deviceId: BleId): Promise<void> {
  const session = knownBoard(fleet, deviceId).readySession;
  if (!session) throw new StateError('Плата не подключена');
  const isOn = await session.run(async (connection) => {
    await connection.writeAutoOff(false);
    return connection.readAutoOff();
  });
  if (isOn) throw new StateError('Плата не подтвердила отключение таймера Bluetooth');
}
