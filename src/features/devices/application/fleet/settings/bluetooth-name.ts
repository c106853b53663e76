/*
 * Renames a board over its ready link and takes the new name over only after the board has
 * returned it. All checks come before the write: no firmware update may be running, the typed text
 * must give a valid name, and the link must allow both writing and reading it. The snapshot
 * changes last, so a rename that fails leaves the shown name as it was.
 */
import { textOfUtf8, utf8 } from '@/core/bytes';
import { FormatError, StateError } from '@/core/errors';
import { logFailure, logLine } from '@/core/log';
import { KeloDeviceFilter, nameOfOtherEquipment } from '@/features/devices/domain';
import type { BoardLink } from '../board-link';
import { anyUpdating, type FailureTexts, type FleetContext, inWords } from '../context';
import type { FleetBoard } from '../fleet-board';

const longestSuffix = 14;
/**
 * Counts UTF-8 bytes, while the limit above counts characters. A Cyrillic letter takes two bytes:
 * with the 5 bytes of "Kelo ", seven of them give 19 and pass, eight give 21 and are refused.
 */
const longestNameBytes = 20;
const failures: FailureTexts = {
  disconnected: 'Плата отключилась во время переименования',
  timeout: 'Плата не ответила при изменении имени Bluetooth',
  otherwise: 'Не удалось изменить имя Bluetooth',
};

export async function renameBluetoothDevice(fleet: FleetContext, board: FleetBoard, suffix: string): Promise<void> {
  if (anyUpdating(fleet)) throw new StateError('Переименование недоступно во время обновления прошивки');
  const link = board.readyLink;
  if (!link) throw new StateError('Для переименования дождитесь подключения платы');
  const name = fullName(suffix);
  requireNameAccess(link);
  await writeName(link, name);
  // Renamed twice, it still advertises the first name.
  const advertised = board.outdatedName ?? board.snapshot.name;
  // After renaming A to B and then to C this stays A; renaming back to A clears it.
  board.outdatedName = advertised === name ? undefined : advertised;
  board.update({ name });
}

/** "Kelo " and what the operator typed, with or without the brand. */
function fullName(typed: string): string {
  // The brand goes in any letter case, with or without a space: "KELO7", "kelo 7" and "7" all give
  // "Kelo 7".
  const suffix = typed
    .trim()
    .replace(/^kelo\s*/i, '')
    .trim();
  // Spreading splits by code points, so an emoji outside the basic plane counts as one character,
  // not two.
  const codePoints = [...suffix];
  if (suffix === '') throw new StateError('Введите имя Bluetooth-устройства');
  if (codePoints.some(isControl)) throw new StateError('Имя Bluetooth не должно содержать управляющие символы');
  if (codePoints.length > longestSuffix) throw new StateError('Имя после «Kelo» должно быть не длиннее 14 символов');
  const name = `Kelo ${suffix}`;
  if (utf8(name).length > longestNameBytes) {
    throw new StateError('Полное имя Bluetooth должно занимать не более 20 байт');
  }
  if (!KeloDeviceFilter.acceptsNames([name])) throw new StateError(nameOfOtherEquipment);
  return name;
}

function isControl(character: string): boolean {
  const code = character.codePointAt(0) ?? 0;
  return code <= 31 || (code >= 127 && code <= 159);
}

/**
 * Reading is required too, because `writeName` confirms the new name by reading it back.
 */
function requireNameAccess({ connection }: BoardLink): void {
  const { present, read, write } = connection.nameAccess;
  if (!present) throw new StateError('Плата не поддерживает изменение имени Bluetooth');
  if (!write) throw new StateError('Имя Bluetooth этой платы недоступно для записи');
  if (!read) throw new StateError('Плата не позволяет подтвердить новое имя Bluetooth');
}

async function writeName(link: BoardLink, name: string): Promise<void> {
  try {
    await link.run((connection) => connection.writeName(utf8(name)));
    const read = textOfUtf8(await link.run((connection) => connection.readName()));
    // Zero bytes and outer spaces in the answer do not count as a difference; `name` itself has
    // neither.
    if (read.replaceAll('\0', '').trim() !== name) throw new StateError('Плата не подтвердила новое имя Bluetooth');
  } catch (error) {
    // The mismatch above is already worded for the operator. Without this line it would be logged
    // and replaced by the general text.
    if (error instanceof StateError) throw error;
    if (error instanceof FormatError) {
      logLine(`Invalid Device Name response from ${link.connection.id}: ${error}`);
      throw new StateError('Плата вернула некорректное имя Bluetooth');
    }
    logFailure(`rename Bluetooth device ${link.connection.id}`, error);
    throw inWords(error, failures);
  }
}
