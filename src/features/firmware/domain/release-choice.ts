import type { BoardFirmwareType } from './board-firmware-catalog';
import { compareFirmwareVersions, type FirmwareRelease } from './firmware-release';

export interface FirmwareSubject {
  readonly name: string;
  readonly model?: string;
  readonly firmwareVersion?: string;
}

/** Every release for the board's model, one of each version, the newest first. */
export function releasesFor(types: readonly BoardFirmwareType[], board: FirmwareSubject): FirmwareRelease[] {
  const releases = [...(typeOf(types, board)?.releases ?? [])];
  releases.sort((a, b) => compareFirmwareVersions(b.version, a.version));
  return releases.filter(({ version }, index) => {
    const newer = releases[index - 1];
    return newer === undefined || compareFirmwareVersions(newer.version, version) !== 0;
  });
}

/** Releases newer than the board's firmware that the catalog already recommends. */
export function updatesFor(types: readonly BoardFirmwareType[], board: FirmwareSubject): FirmwareRelease[] {
  const { firmwareVersion } = board;
  if (!firmwareVersion) return [];
  return releasesFor(types, board).filter(
    (release) => !release.isAboveCatalogLastVersion && compareFirmwareVersions(release.version, firmwareVersion) > 0,
  );
}

/** The board says more than the catalog ("Palvex v3 rev B"): the longest name found in it is meant. */
function typeOf(types: readonly BoardFirmwareType[], { model, name }: FirmwareSubject): BoardFirmwareType | undefined {
  const described = (model?.trim() || name.trim()).toLowerCase();
  return types
    .filter((type) => type.model.trim() !== '' && described.includes(type.model.trim().toLowerCase()))
    .sort((a, b) => b.model.trim().length - a.model.trim().length)[0];
}
