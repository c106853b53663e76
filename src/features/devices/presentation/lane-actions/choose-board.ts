/*
 * Lets the operator pick a board by hand and, for those who may not add boards, says so when the
 * picked one is new to the location. For that it waits for the serial and compares it with the
 * devices already bound.
 */
import { pollUntil } from '@/core/async';
import { showSnack } from '@/core/ui';
import { serialKey } from '@/features/devices/domain';
import type { DeviceList } from '../device-list/device-list';

const identity = { everyMs: 250, withinMs: 20_000 };

type ChooserList = Pick<DeviceList, 'fleet' | 'operations' | 'canConfigureEquipment'>;

/** Where the machine does not search by itself. Whoever may not add a board learns who may. */
export async function chooseBoard({ fleet, operations, canConfigureEquipment }: ChooserList): Promise<void> {
  const chosen = await fleet.chooseBoard();
  if (chosen === undefined || canConfigureEquipment) return;
  const tellSerial = () => serialKey(fleet.devices.find(({ id }) => id === chosen)?.serialNumber) ?? undefined;
  // The serial may come only some time after the choice. If it stays away for 20 seconds nothing
  // is said, as the board cannot be called new without it.
  const serial = await pollUntil(tellSerial, identity).catch(() => undefined);
  if (!serial || operations.devices.some(({ serialNumber }) => serialKey(serialNumber) === serial)) return;
  showSnack(
    'Это новая плата. Добавить её на точку может владелец или техник: пусть откроет «Управление» на своём планшете',
    {
      tone: 'error',
    },
  );
}
