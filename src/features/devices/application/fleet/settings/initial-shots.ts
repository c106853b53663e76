/*
 * Reads and writes how many shots a board allows after power-on, and shows each step as a phase of
 * `initialShots` in the snapshot. A refresh goes through loading and reports its failures only
 * there; a save goes through saving and also throws. Both need a ready link, new enough firmware
 * and read-write access to the limits. A save counts only once the board has returned the same
 * number.
 */
import { StateError } from '@/core/errors';
import { logFailure } from '@/core/log';
import type { KeloInitialShotsSettingSnapshot } from '@/features/devices/domain';
import { compareFirmwareVersions } from '@/features/firmware/domain';
import { BoardLinkError } from '@/platform/board-connection';
import type { BoardLink } from '../board-link';
import { anyUpdating, type FleetContext } from '../context';
import type { FleetBoard } from '../fleet-board';

/**
 * The operator's text in `linkForSetting` repeats this version and has to change with it.
 */
const firstFirmware = '10.6.1';

/**
 * An unknown version counts as too old, so nothing is read or written until it is known.
 */
function knowsSetting({ snapshot }: FleetBoard): boolean {
  return (
    snapshot.firmwareVersion !== undefined && compareFirmwareVersions(snapshot.firmwareVersion, firstFirmware) >= 0
  );
}

function isRefreshing({ snapshot }: FleetBoard): boolean {
  return snapshot.initialShots.phase === 'loading';
}

/** Never fails: the outcome shows in the snapshot. */
export async function refreshInitialShots(board: FleetBoard): Promise<void> {
  const link = board.readyLink;
  if (!link || board.busy || isRefreshing(board) || !knowsSetting(board)) return;
  const { value } = board.snapshot.initialShots;
  if (link.connection.limitsAccess !== 'readWrite') return board.update({ initialShots: { phase: 'unavailable' } });
  // This phase also serves as a lock: until it changes, `isRefreshing` makes another refresh
  // return and a save fail. It is set before the first await, so two calls cannot both get past
  // the check.
  board.update({ initialShots: { phase: 'loading', value } });
  try {
    const read = await readSetting(link);
    // Only null means that there is no such setting; 0 is a proper value and becomes ready.
    board.update({ initialShots: read === null ? { phase: 'unavailable' } : { phase: 'ready', value: read } });
  } catch (error) {
    logFailure(`refresh initial shots for ${board.id}`, error);
    board.update({ initialShots: afterFailure(link, value, 'Не удалось обновить значение с платы') });
  }
}

/** The old value stays. Without a link it is not the setting that failed. */
function afterFailure(link: BoardLink, value: number | undefined, text: string): KeloInitialShotsSettingSnapshot {
  // With an old value of 5, an open link gives failed with 5 and the text, a closed one gives
  // ready with 5 and no text.
  if (value === undefined) return { phase: 'unavailable' };
  return link.open ? { phase: 'failed', value, text } : { phase: 'ready', value };
}

async function readSetting(link: BoardLink): Promise<number | null> {
  return (await link.run((connection) => connection.readLimits())).initialShots;
}

/** How many shots the board allows after it is switched on; takes effect at the next power-on. */
export async function setInitialShots(fleet: FleetContext, board: FleetBoard, value: number): Promise<void> {
  // Both ends are valid. Fractions and NaN fail the integer test, and nothing has been sent by
  // then.
  if (!Number.isInteger(value) || value < 0 || value > 255) {
    throw new StateError('Количество выстрелов должно быть от 0 до 255');
  }
  const link = linkForSetting(fleet, board);
  const before = board.snapshot.initialShots.value;
  await board.command(async () => {
    board.update({ initialShots: { phase: 'saving', value: before } });
    let written = false;
    try {
      await link.run((connection) => {
        // Set just before the write starts, so it tells a link lost earlier from one lost later.
        // True means that the write was tried, not that the board has stored it.
        written = true;
        return connection.writeInitialShots(value);
      });
      // Thrown into the catch below, so a board that keeps another number is treated like a failed
      // write and the old value is shown again.
      if ((await readSetting(link)) !== value) throw new BoardLinkError('rejected', 'The board kept another value.');
    } catch (error) {
      logFailure(`save initial shots for ${board.id}`, error);
      board.update({ initialShots: afterFailure(link, before, 'Настройка не сохранена') });
      if (link.open) {
        throw new StateError('Настройка не сохранена. Проверьте подключение и попробуйте ещё раз.');
      }
      throw new StateError(written ? 'Плата отключилась во время сохранения' : 'Плата отключилась до сохранения');
    }
    const text = 'Сохранено. Настройка применится после следующего включения.';
    board.update({ initialShots: { phase: 'ready', value, text } });
  });
}

function linkForSetting(fleet: FleetContext, board: FleetBoard): BoardLink {
  if (anyUpdating(fleet)) throw new StateError('Настройка недоступна во время обновления прошивки');
  const link = board.readyLink;
  if (!link) throw new StateError('Подключите плату по Bluetooth');
  if (!knowsSetting(board)) throw new StateError('Требуется прошивка 10.6.1 или новее');
  if (board.busy || isRefreshing(board)) throw new StateError('Команда для этой платы уже выполняется');
  // Compared with undefined, so that a known value of 0 can still be changed.
  if (board.snapshot.initialShots.value === undefined) {
    throw new StateError('Плата не подтвердила поддержку этой настройки');
  }
  if (link.connection.limitsAccess !== 'readWrite') {
    throw new StateError('Плата не поддерживает подтверждаемую настройку');
  }
  return link;
}
