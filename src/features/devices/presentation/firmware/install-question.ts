/*
 * Decides, without any UI, what the operator reads before an install: title, button text, board
 * details and warnings. Two facts steer it: whether the release is older than the board's
 * firmware, and whether it is above the version that the catalog marks as current. They are
 * independent, so one release can be both. The title then names just one of them, while the
 * warnings cover both.
 */
import { orDash } from '@/core/text';
import type { StatusTone } from '@/core/theme/app-theme';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import { compareFirmwareVersions, type FirmwareRelease } from '@/features/firmware/domain';
import { firmwareVersionLabel, modelLabel } from './board-labels';

interface InstallQuestion {
  readonly title: string;
  readonly confirm: string;
  readonly details: readonly InstallDetail[];
  readonly warnings: readonly InstallWarning[];
}

/**
 * Without a tone the value is shown as ordinary text; here only the chosen version gets one.
 */
export interface InstallDetail {
  readonly label: string;
  readonly value: string;
  readonly tone?: StatusTone;
}

/**
 * The sign picks the icon and also identifies the warning in the list, so a question carries each
 * sign at most once.
 */
export interface InstallWarning {
  readonly sign: 'power' | 'older' | 'untested' | 'game' | 'signal';
  readonly tone: StatusTone;
  readonly text: string;
}

/**
 * In dBm, where values nearer to zero are stronger. The comparison is strict: -75 gives no
 * warning, -76 does.
 */
const weakSignalBelow = -75;

/** What the operator is told before a board gets another firmware. */
export function installQuestion(
  board: KeloDeviceSnapshot,
  release: FirmwareRelease,
  hasGame: boolean,
): InstallQuestion {
  const isDowngrade = isOlderThanInstalled(release, board);
  // Reinstalling the version already on the board is not a downgrade, so it counts as usual unless
  // it is above the catalog's version.
  const isUsual = !isDowngrade && !release.isAboveCatalogLastVersion;
  return {
    ...wording(isDowngrade, release.isAboveCatalogLastVersion),
    details: [
      { label: 'Рубеж', value: String(board.laneNumber ?? '—') },
      { label: 'Модель', value: modelLabel(board) },
      { label: 'Серийный номер', value: orDash(board.serialNumber) },
      { label: 'Текущая версия', value: firmwareVersionLabel(board.firmwareVersion) },
      {
        label: isUsual ? 'Новая версия' : 'Выбранная версия',
        value: release.version,
        tone: isUsual ? 'success' : 'warning',
      },
    ],
    warnings: [...warnings(board, release, { isDowngrade, hasGame })],
  };
}

/**
 * A missing or blank installed version gives false before anything is compared: with nothing to
 * compare to, the install is not called a downgrade.
 */
function isOlderThanInstalled({ version }: FirmwareRelease, { firmwareVersion }: KeloDeviceSnapshot): boolean {
  return Boolean(firmwareVersion?.trim()) && compareFirmwareVersions(version, firmwareVersion ?? '') < 0;
}

/**
 * The downgrade comes first and wins. With 3.0 on the board, 1.0 current in the catalog and 2.0
 * chosen, the title asks about a previous version, though 2.0 is also above the catalog's.
 */
function wording(isDowngrade: boolean, isAboveCurrent: boolean): Pick<InstallQuestion, 'title' | 'confirm'> {
  if (isDowngrade) return { title: 'Установить предыдущую версию?', confirm: 'Понизить версию' };
  if (isAboveCurrent) return { title: 'Установить версию выше актуальной?', confirm: 'Установить' };
  return { title: 'Обновить прошивку?', confirm: 'Обновить' };
}

/**
 * Yields in the order shown. The power warning comes every time, and the rest are separate checks
 * rather than alternatives: the 2.0 release from the example above gets both "older" and
 * "untested".
 */
function* warnings(
  { rssi }: KeloDeviceSnapshot,
  { isAboveCatalogLastVersion, catalogLastVersion }: FirmwareRelease,
  { isDowngrade, hasGame }: { isDowngrade: boolean; hasGame: boolean },
): Generator<InstallWarning> {
  yield {
    sign: 'power',
    tone: 'info',
    text: 'Не выключайте плату и телефон, не закрывайте приложение до завершения обновления.',
  };
  if (isDowngrade) {
    yield {
      sign: 'older',
      tone: 'warning',
      text: 'Это более ранняя версия. Возможности и настройки из новой прошивки могут стать недоступны.',
    };
  }
  if (isAboveCatalogLastVersion) {
    yield {
      sign: 'untested',
      tone: 'warning',
      text: `В каталоге актуальной отмечена версия ${catalogLastVersion}. Выбранная версия новее и может быть тестовой.`,
    };
  }
  if (hasGame) {
    yield {
      sign: 'game',
      tone: 'warning',
      text: 'Останавливать игру заранее не нужно. Во время установки плата перезапустится, поэтому текущая игра на этом приводе прервётся.',
    };
  }
  // Compared with undefined, not by truthiness, so only a missing reading skips the check. A
  // reading of -80 is below -75 and appears in the text as "-80 dBm".
  if (rssi !== undefined && rssi < weakSignalBelow) {
    yield {
      sign: 'signal',
      tone: 'error',
      text: `Слабый сигнал: ${rssi} dBm. Перед обновлением поднесите телефон ближе к плате.`,
    };
  }
}
