/*
 * Edits the lane number of a board and stores it with its owner: the server when there is a
 * record, the console's fleet otherwise. The field's text becomes a number or undefined in
 * `laneOf`, which the check, the saving and the final message share.
 */
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';
import { type RangeDeviceRecord, RangeDeviceUpdate } from '@/features/range/domain';
import { editDeviceSetting } from './device-setting-dialog';

/** The lane of a board that the server knows is kept there, that of any other one on this console. */
type LaneOwner =
  { readonly board: KeloDeviceSnapshot; readonly record: undefined } | { readonly record: RangeDeviceRecord };

type LaneEdit = LaneOwner & {
  readonly fleet: Pick<MultiKeloFleetController, 'setLaneNumber'>;
  readonly operations: Pick<RangeOperationsController, 'mayBeOnline' | 'updateDevice'>;
};

/** Gives what to tell the operator, if anything. */
export async function editLaneNumber(edit: LaneEdit): Promise<string | undefined> {
  const { operations, record } = edit;
  // Only a record needs the network. Asking before the dialog opens spares the operator typing a
  // number that could not be sent.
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

export function shownLane(owner: LaneOwner): number | undefined {
  return owner.record ? owner.record.laneNumber : owner.board.laneNumber;
}

/** An empty text takes the lane away. */
export function laneNumberFault(text: string): string | undefined {
  // Text that is no number becomes NaN, fails both comparisons and so is refused as well.
  const lane = laneOf(text);
  return lane === undefined || (lane >= 1 && lane <= 999) ? undefined : 'Введите число от 1 до 999';
}

function laneOf(text: string): number | undefined {
  // The empty text needs its own case, since `Number('')` is 0 and not "no lane". Leading zeros
  // vanish: "007" is lane 7.
  return text === '' ? undefined : Number(text);
}

function saveLane({ fleet, operations, ...owner }: LaneEdit, laneNumber: number | undefined): Promise<void> {
  if (!owner.record) return fleet.setLaneNumber(owner.board.id, laneNumber);
  const { id, displayName, firmwareVersion, status } = owner.record;
  // The record's name, firmware version and status go along as they are; only the lane differs.
  const update = new RangeDeviceUpdate({ displayName, firmwareVersion, status, laneNumber });
  return operations.updateDevice({ deviceId: id, update });
}
