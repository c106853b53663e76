/*
 * Changes a board's settings and reads its ownership history, both only with the right to
 * configure equipment. An update goes to the server first, so a refused one leaves the shown list
 * untouched.
 */
import type { RangeDeviceOwnershipEvent, RangeDeviceUpdate } from '@/features/range/domain';
import type { OperationsContext } from './context';

export async function updateDevice(
  context: OperationsContext,
  { deviceId, update }: { readonly deviceId: string; readonly update: RangeDeviceUpdate },
): Promise<void> {
  const { access, server, scope, devices } = context;
  access.requireEquipmentEditor();
  await context.requireOnline('Для изменения настроек привода подключитесь к интернету.');
  await server.updateDevice(scope, { deviceId, update });
  // Without a listed record there is nothing to patch, so the whole list is fetched instead.
  if (!devices.withId(deviceId)) return context.reloadDevices();
  await devices.replace(devices.list.map((device) => (device.id === deviceId ? device.withUpdate(update) : device)));
}

export async function deviceOwnershipHistory(
  { access, server, scope }: OperationsContext,
  deviceId: string,
): Promise<readonly RangeDeviceOwnershipEvent[]> {
  access.requireEquipmentEditor();
  return server.deviceOwnershipHistory(scope, deviceId);
}
