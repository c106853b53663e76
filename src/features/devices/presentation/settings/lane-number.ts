import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';
import { type RangeDeviceRecord, RangeDeviceUpdate } from '@/features/range/domain';
import { editDeviceSetting } from './device-setting-dialog';

interface LaneEdit {
  readonly fleet: MultiKeloFleetController;
  readonly operations: RangeOperationsController;
  readonly board: KeloDeviceSnapshot;
  /** The lane of a board that the server knows is kept there, that of any other one on this console. */
  readonly record: RangeDeviceRecord | undefined;
}

/** Gives what to tell the operator, if anything. */
export async function editLaneNumber(edit: LaneEdit): Promise<string | undefined> {
  const { operations, record } = edit;
  if (record && !operations.mayBeOnline) {
    return 'Для изменения номера рубежа нужен интернет. Сохранённый номер доступен офлайн.';
  }
  const saved = await editDeviceSetting({
    title: 'Номер рубежа',
    label: 'Рубеж',
    value: String(shownLane(edit) ?? ''),
    hint: 'Например, 12',
    note: 'Оставьте поле пустым, чтобы вернуть «-».',
    maxLength: 3,
    digitsOnly: true,
    fault: laneNumberFault,
    save: (text) => saveLane(edit, laneOf(text)),
  });
  return saved === undefined ? undefined : `Рубеж ${laneOf(saved) ?? '-'} сохранён`;
}

export function shownLane({ board, record }: Pick<LaneEdit, 'board' | 'record'>): number | undefined {
  return record ? record.laneNumber : board.laneNumber;
}

/** An empty text takes the lane away. */
export function laneNumberFault(text: string): string | undefined {
  const lane = laneOf(text);
  return lane === undefined || (lane >= 1 && lane <= 999) ? undefined : 'Введите число от 1 до 999';
}

function laneOf(text: string): number | undefined {
  return text === '' ? undefined : Number(text);
}

function saveLane({ fleet, operations, board, record }: LaneEdit, laneNumber: number | undefined): Promise<void> {
  if (!record) return fleet.setLaneNumber(board.id, laneNumber);
  const { id, displayName, firmwareVersion, status } = record;
  const update = new RangeDeviceUpdate({ displayName, firmwareVersion, status, laneNumber });
  return operations.updateDevice({ deviceId: id, update });
}
