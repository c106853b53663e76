import { logError } from '@/core/log';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import type { RangeDeviceRecord } from '@/features/range/domain';
import { currentDevice, type DeviceList, isGameBusy } from '../device-list/device-list';
import { showGameMessage } from '../device-list/messages';

/** Nothing when the board may leave the location now. */
export function deviceDetachBlockedReason(
  list: DeviceList,
  board: KeloDeviceSnapshot,
  record: RangeDeviceRecord,
): string | undefined {
  const { canConfigureEquipment, operations } = list;
  const current = currentDevice(list, board);
  if (!canConfigureEquipment || !operations.canConfigureEquipment) {
    return 'Отвязать устройство может только владелец или техник.';
  }
  if (!operations.mayBeOnline) return 'Для отвязки устройства подключитесь к интернету.';
  if (record.bindingState === 'handoverPending') return 'Сначала отмените начатую передачу устройства.';
  if (list.laneGames.hasActiveGameForDevice(current)) return 'Сначала остановите активную игру на этом приводе.';
  const isBusy = isGameBusy(list, current) || operations.isMutating;
  return isBusy ? 'Дождитесь завершения текущей операции.' : undefined;
}

/** The server's refusal reaches the caller. */
export async function detachDevice(list: DeviceList, record: RangeDeviceRecord): Promise<void> {
  const isLaneForgotten = await detachFromLocation(list, record);
  if (isLaneForgotten) showGameMessage(list, 'Привод отвязан от точки. История игр сохранена.');
  else showGameMessage(list, 'Привод отвязан. При повторном добавлении проверьте номер рубежа.', { isError: true });
}

type Places = Pick<DeviceList, 'fleet' | 'operations'>;

/** False: the board is detached, but this console still remembers its lane. */
export async function detachFromLocation({ fleet, operations }: Places, record: RangeDeviceRecord): Promise<boolean> {
  await operations.detachDevice(record);
  return forgetSavedLane(fleet, record, 'detached');
}

/**
 * The board has changed its location, and the lane that this console remembers belongs to the old one. Works also for a
 * board that is out of reach. Never fails: the change itself is done. False: the lane must be checked by hand.
 */
export async function forgetSavedLane(
  fleet: DeviceList['fleet'],
  { id, serialNumber }: RangeDeviceRecord,
  change: 'detached' | 'moved' | 'accepted' | 'added',
): Promise<boolean> {
  try {
    await fleet.clearSavedLaneNumberForSerial(serialNumber);
    return true;
  } catch (error) {
    logError(`Device ${id} was ${change}, but its local lane could not be cleared`, error);
    return false;
  }
}
