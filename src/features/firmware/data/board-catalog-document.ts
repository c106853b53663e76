/*
 * Turns the parsed catalog into board types with their releases. Only a document that is no list
 * throws; unusable types and versions drop out one by one.
 */
import { FormatError } from '@/core/errors';
import { isObject, readText } from '@/core/json';
import { type BoardFirmwareType, FirmwareRelease } from '@/features/firmware/domain';

/** Reads the catalog document. A faulty entry is left out: it must not hide the others. */
export function readBoardCatalog(document: unknown, root: URL): readonly BoardFirmwareType[] {
  if (!Array.isArray(document)) throw new FormatError('The board firmware catalog must be a list.');
  return document.filter(isObject).flatMap((type) => {
    const model = text(type.model);
    if (!model || !Array.isArray(type.versions)) return [];
    const catalogLastVersion = text(type.last_version);
    const releases = type.versions.filter(isObject).flatMap((entry) => releaseOf(entry, root, catalogLastVersion));
    // A model whose versions were all left out stays, with an empty list.
    return [{ model, releases }];
  });
}

function releaseOf(entry: Record<string, unknown>, root: URL, catalogLastVersion?: string): FirmwareRelease[] {
  const version = text(entry.version);
  const link = text(entry.link);
  // Relative links count from `root`. One that leads to another place passes here and is refused
  // at the download.
  if (!version || !link || !URL.canParse(link, root)) return [];
  const uri = new URL(link, root).href;
  return [new FirmwareRelease({ version, uri, description: text(entry.description), catalogLastVersion })];
}

/**
 * Makes missing, blank and non-text values alike: undefined.
 */
function text(value: unknown): string | undefined {
  const read = readText(value, { trim: true });
  return typeof read === 'string' && read !== '' ? read : undefined;
}
