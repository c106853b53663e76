import type { BoardFirmwareType } from './board-firmware-catalog';
import { compareFirmwareVersions, type FirmwareRelease } from './firmware-release';

interface FirmwareSubject {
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

/** By the exact model: firmware of a similar one could end the board. A board that tells none has it in its name. */
function typeOf(types: readonly BoardFirmwareType[], { model, name }: FirmwareSubject): BoardFirmwareType | undefined {
  const told = wordsOf(model ?? '');
  if (told !== '') return types.find((type) => wordsOf(type.model) === told);
  return types
    .filter((type) => wordsOf(type.model) !== '' && ` ${wordsOf(name)} `.includes(` ${wordsOf(type.model)} `))
    .sort((a, b) => b.model.length - a.model.length)[0];
}

function wordsOf(text: string): string {
  return text.trim().toLowerCase().replace(/\s+/g, ' ');
}
