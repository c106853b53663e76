/*
 * Turns what is known of a board into the words that the operator reads. `recordOf` pairs a board
 * with the server's record, and the labels then read that record, the signal strength or the
 * setting of the first shots. Nothing here keeps state or changes a board.
 */
import { count, shotsWord } from '@/core/text';
import { isUpdating, type KeloDeviceSnapshot, serialKey, unlimited } from '@/features/devices/domain';
import type { RangeDeviceOwnershipState, RangeDeviceRecord } from '@/features/range/domain';
import { type SignalBand, signalBand } from '../card/connection-status';

/** What the server knows of the board. */
export function recordOf(
  records: readonly RangeDeviceRecord[],
  { serialNumber }: KeloDeviceSnapshot,
): RangeDeviceRecord | undefined {
  const serial = serialKey(serialNumber);
  // Records whose own key is null would match a board without a serial, so a null key ends the
  // search before it starts.
  return serial === null ? undefined : records.find((record) => serialKey(record.serialNumber) === serial);
}

const signalWords: Readonly<Record<SignalBand, string>> = {
  excellent: 'отличный',
  good: 'хороший',
  weak: 'слабый',
  poor: 'очень слабый',
};

export function signalLabel(rssi: number | undefined): string {
  // The dash stands for a missing reading only; an rssi of 0 still gets its band.
  return rssi === undefined ? '—' : `${rssi} dBm · ${signalWords[signalBand(rssi)]}`;
}

export const bindingLabels: Readonly<Record<RangeDeviceOwnershipState, string>> = {
  bound: 'Закреплён',
  handoverPending: 'Ожидает передачи',
  unassigned: 'Не закреплён',
};

export function gameAccessLabel({ readyForGame, gameReadiness }: RangeDeviceRecord): string {
  return readyForGame ? 'Разрешён' : (gameReadiness.firstMessage ?? 'Не разрешён');
}

export function initialShotsLabel(value: number): string {
  if (value === 0) return 'Заблокировано до запуска игры';
  // Zero and `unlimited` are sorted out before anything is counted, since neither is to be read as
  // a number of shots.
  return value === unlimited ? 'Без ограничений' : `Доступно ${count(value, ...shotsWord)}`;
}

/** How the setting of the first shots is doing, or why it cannot be changed. */
export function initialShotsNote(board: KeloDeviceSnapshot): string {
  // The link comes first, then the update, so the phase of the setting is read only for a board
  // that is ready and not updating.
  if (board.isCachedRecord || board.phase !== 'ready') return 'Подключите устройство по Bluetooth';
  if (isUpdating(board)) return 'Недоступно во время обновления прошивки';
  const { phase, text } = board.initialShots;
  switch (phase) {
    case 'unavailable':
      return 'Настройка недоступна';
    case 'loading':
      return 'Читаем значение с платы…';
    case 'ready':
      return 'Применится после следующего включения';
    case 'saving':
      return 'Сохраняем на плате…';
    case 'failed':
      return text ?? 'Настройка не сохранена';
  }
}
