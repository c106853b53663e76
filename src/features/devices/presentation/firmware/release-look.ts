/*
 * Turns a release and its place in the list into a badge, a tone, an outline and an installed
 * flag, so that the tile drawing it needs no version logic. The release is first compared with the
 * board's firmware and with the catalog's current version. The resulting flags then go through
 * short chains of checks where the first match wins, so the order of the lines is part of the
 * rule.
 */
import type { StatusTone } from '@/core/theme/app-theme';
import { compareFirmwareVersions, type FirmwareRelease, normalizeFirmwareVersion } from '@/features/firmware/domain';

/** The newer releases that the catalog recommends, or every release for the board's model. */
export type OfferedReleases = 'updates' | 'all';

export interface ReleaseLook {
  readonly badge?: string;
  readonly tone: StatusTone;
  /** Nothing: a faint one. */
  readonly outline?: StatusTone;
  /** The board has it already. */
  readonly isInstalled: boolean;
}

/**
 * Being first matters for the badge and the outline, so it has to follow the order in which the
 * list is shown.
 */
interface ReleasePlace {
  readonly offer: OfferedReleases;
  readonly isFirst: boolean;
  /** On the board. */
  readonly installedVersion: string | undefined;
}

/** How a release stands to the board's firmware and to the one that the catalog marks as current. */
export function releaseLook(release: FirmwareRelease, place: ReleasePlace): ReleaseLook {
  const standing = standingOf(release, place.installedVersion);
  const outline = outlineOf(standing, place.isFirst);
  // Among the updates only the first release gets a badge, and the installed flag is false without
  // a look at the standing. The caller is expected to pass only releases newer than the board's.
  if (place.offer === 'updates') {
    return { badge: place.isFirst ? 'РЕКОМЕНДУЕМАЯ' : undefined, tone: 'info', outline, isInstalled: false };
  }
  const badge = badgeOf(standing, place.isFirst);
  return { badge, tone: toneOf(standing), outline, isInstalled: standing.isInstalled };
}

/**
 * The flags are not exclusive: a release can be installed and current, or older than the board's
 * and current.
 */
interface Standing {
  readonly isInstalled: boolean;
  readonly isOlder: boolean;
  readonly isCurrent: boolean;
  readonly isAboveCurrent: boolean;
  readonly hasCurrent: boolean;
}

function standingOf(release: FirmwareRelease, installedVersion: string | undefined): Standing {
  const { version, catalogLastVersion, isAboveCatalogLastVersion } = release;
  const installed = normalizeFirmwareVersion(installedVersion ?? '');
  // With no installed version to compare, the order is taken as 1, as if the release were newer.
  // No release then shows as installed or older.
  const order = installed ? compareFirmwareVersions(version, installed) : 1;
  return {
    isInstalled: order === 0,
    isOlder: order < 0,
    isCurrent: catalogLastVersion !== undefined && compareFirmwareVersions(version, catalogLastVersion) === 0,
    isAboveCurrent: isAboveCatalogLastVersion,
    hasCurrent: catalogLastVersion !== undefined,
  };
}

/**
 * Combined cases stand before the single ones, or they would never be reached. With 2.0 on the
 * board and 1.8 current in the catalog, release 2.0 is both installed and above current and takes
 * the first line. "Newest in the catalog" is said only of the first release, and only when the
 * catalog marks no current version.
 */
function badgeOf({ isInstalled, isOlder, isCurrent, isAboveCurrent, hasCurrent }: Standing, isFirst: boolean): string {
  if (isInstalled && isAboveCurrent) return 'УСТАНОВЛЕНА · ВЫШЕ АКТУАЛЬНОЙ';
  if (isInstalled && isCurrent) return 'УСТАНОВЛЕНА · АКТУАЛЬНАЯ';
  if (isInstalled) return 'УСТАНОВЛЕНА';
  if (isAboveCurrent) return 'ВЫШЕ АКТУАЛЬНОЙ';
  if (isCurrent) return 'АКТУАЛЬНАЯ';
  if (isFirst && !hasCurrent) return 'САМАЯ НОВАЯ В КАТАЛОГЕ';
  return isOlder ? 'ПРЕДЫДУЩАЯ ВЕРСИЯ' : 'ДОСТУПНА';
}

/**
 * Being current plays no part here: a current release older than the board's firmware is badged as
 * current but keeps the neutral tone.
 */
function toneOf({ isInstalled, isOlder, isAboveCurrent }: Standing): StatusTone {
  if (isInstalled) return 'success';
  if (isAboveCurrent) return 'warning';
  return isOlder ? 'neutral' : 'info';
}

/**
 * Undefined stands for the faint outline. The first release is outlined even when it is neither
 * installed nor current, so the top of the list stands out.
 */
function outlineOf({ isInstalled, isCurrent, isAboveCurrent }: Standing, isFirst: boolean): StatusTone | undefined {
  if (isInstalled) return 'success';
  if (isAboveCurrent) return 'warning';
  return isCurrent || isFirst ? 'info' : undefined;
}
