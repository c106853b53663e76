/*
 * Turns the text of a firmware catalog into checked releases and picks those to offer. Each entry
 * passes `releaseOf`, which checks the types and resolves the address, and then
 * `validateTargetFirmwareRelease`, which checks the values against `supported`. A failure in
 * either throws, so no partial catalog comes out. `releasesFor` filters and sorts the result; both
 * its order and the search for duplicates rest on `compareVersions`.
 */
import { utf8 } from '@/core/bytes';
import { FormatError, parseJson } from '@/core/errors';
import { isObject } from '@/core/json';
import { kept, record, withDefault } from '@/core/record';
import { type Instant, parseIso } from '@/core/time/instant';
import { TargetCatalogVersion } from './target-catalog-version';

export type TargetFirmwareDeviceKind = 'hub' | 'target';

export const maxCatalogBytes = 262_144;
const maxReleases = 512;
/**
 * The target limit is a package header of 128 bytes and two full slots of 20,224: 40,576 in all.
 * The hub limit equals the largest image that `validateTargetHubImage` takes, so the two must
 * change together.
 */
const supported = {
  hub: { hardware: 'esp32s3-n16r8', maxBytes: 3_145_728, extension: '.bin' },
  target: { hardware: 'stm32g031-stepper-v1.1', maxBytes: 40_576, extension: '.fwpkg' },
} as const;

const release = {
  kind: kept<TargetFirmwareDeviceKind>(),
  hardware: kept<string>(),
  version: kept<string>(),
  url: kept<string>(),
  sizeBytes: kept<number>(),
  sha256: kept<string>(),
  channel: kept<string>(),
  description: withDefault(kept<string>(), ''),
  publishedAt: kept<Instant | undefined>(),
};

/** One firmware that can be installed on a hub or on targets. */
export class TargetFirmwareRelease extends record(release) {
  get parsedVersion(): TargetCatalogVersion | undefined {
    return TargetCatalogVersion.tryParse(this.version);
  }

  get isSupportedHardware(): boolean {
    return this.hardware === supported[this.kind].hardware;
  }

  /** It is offered without being asked for. */
  get isAutomaticUpdate(): boolean {
    // A version that cannot be parsed gives undefined here, which is not 0, so it is not offered.
    // Neither is 1.2.0-rc.1, even in the stable channel.
    return this.channel === 'stable' && this.isSupportedHardware && this.parsedVersion?.preRelease.length === 0;
  }
}

export class TargetFirmwareCatalog {
  readonly releases: readonly TargetFirmwareRelease[];

  constructor(releases: readonly TargetFirmwareRelease[]) {
    // Copied before freezing: the caller's array stays changeable, and changes to it do not reach
    // the catalog.
    this.releases = Object.freeze([...releases]);
  }

  /** What is offered for this hardware, the newest first. */
  releasesFor(
    kind: TargetFirmwareDeviceKind,
    { hardware }: { readonly hardware: string } = supported[kind],
  ): readonly TargetFirmwareRelease[] {
    // `filter` gives a new array, so sorting in place does not touch the frozen list.
    return this.releases
      .filter((one) => one.kind === kind && one.hardware === hardware && one.isAutomaticUpdate)
      .sort((a, b) => compareVersions(b, a));
  }
}

function compareVersions(a: TargetFirmwareRelease, b: TargetFirmwareRelease): number {
  const [left, right] = [a.parsedVersion, b.parsedVersion];
  // An unparsable version would equal every other one; the parser therefore validates a release
  // before it compares it.
  return left && right ? left.compareTo(right) : 0;
}

/** Reads the catalog. One faulty release makes all of it suspicious. */
export function parseTargetFirmwareCatalog(text: string, catalogUrl: URL): TargetFirmwareCatalog {
  // Counted in UTF-8 bytes, not characters: a Cyrillic letter takes two. A text over the limit is
  // not parsed at all.
  if (utf8(text).length > maxCatalogBytes) throw new FormatError('Каталог прошивок превышает допустимый размер');
  const document = parseJson(text);
  if (!isObject(document) || document.schema_version !== 1) {
    throw new FormatError('Неподдерживаемый формат каталога прошивок');
  }
  const { releases: entries } = document;
  if (!Array.isArray(entries) || entries.length > maxReleases) {
    throw new FormatError('Неверный список версий прошивок');
  }
  const releases: TargetFirmwareRelease[] = [];
  for (const entry of entries) {
    const found = releaseOf(entry, catalogUrl);
    validateTargetFirmwareRelease(found);
    // The channel and the build text play no part: 1.2.0+a in one channel and 1.2.0+b in another
    // clash when kind and hardware are the same.
    const isSame = (one: TargetFirmwareRelease) =>
      one.kind === found.kind && one.hardware === found.hardware && compareVersions(one, found) === 0;
    if (releases.some(isSame)) throw new FormatError('Версия прошивки неоднозначна в каталоге');
    releases.push(found);
  }
  return new TargetFirmwareCatalog(releases);
}

function releaseOf(entry: unknown, catalogUrl: URL): TargetFirmwareRelease {
  if (!isObject(entry)) throw new FormatError('Неверная запись каталога прошивок');
  const text = (name: string) => {
    const value = entry[name];
    if (typeof value === 'string' && value !== '' && value === value.trim()) return value;
    throw new FormatError(`Неверное поле ${name} в каталоге прошивок`);
  };
  const kind = text('kind');
  if (kind !== 'hub' && kind !== 'target') throw new FormatError('Неизвестный тип прошивки');
  const { size_bytes: sizeBytes, description } = entry;
  if (!isInteger(sizeBytes)) throw new FormatError('size_bytes должен быть целым числом');
  const url = text('url');
  // Tested first so that a bad address ends in a FormatError and not in the TypeError of `new
  // URL`. A relative address is resolved against the catalog's own.
  if (!URL.canParse(url, catalogUrl)) throw new FormatError('Неверное поле url в каталоге прошивок');
  // Only null and a missing field stand for an empty description; 0 or false is refused.
  if (typeof (description ?? '') !== 'string') throw new FormatError('description должен быть строкой');
  return new TargetFirmwareRelease({
    kind,
    sizeBytes,
    url: new URL(url, catalogUrl).href,
    description: description ? String(description) : undefined,
    publishedAt: publicationOf(entry.published_at),
    hardware: text('hardware'),
    version: text('version'),
    channel: text('channel'),
    sha256: text('sha256').toLowerCase(),
  });
}

function isInteger(value: unknown): value is number {
  return Number.isSafeInteger(value);
}

function publicationOf(value: unknown): Instant | undefined {
  if (value === undefined || value === null) return undefined;
  // A time without Z or an offset such as +03:00 names no definite instant, so it is refused
  // rather than read as UTC.
  const hasZone = typeof value === 'string' && /(Z|[+-]\d\d:\d\d)$/.test(value);
  const instant = hasZone ? parseIso(value, 'utc') : null;
  if (instant === null) throw new FormatError('Неверная дата публикации прошивки');
  return instant;
}

/** Where its file may lie is for the update server to say. */
export function validateTargetFirmwareRelease(release: TargetFirmwareRelease): void {
  const { kind, version, channel, sizeBytes, sha256, url, parsedVersion } = release;
  const { maxBytes, extension } = supported[kind];
  // `parsedVersion` ignores spaces around the text, so they are looked for separately; this
  // function can also be called with releases that did not come from `releaseOf`.
  if (!parsedVersion || version !== version.trim() || !/^[a-z][a-z0-9_-]{0,31}$/.test(channel)) {
    throw new FormatError('Неверная версия или канал прошивки');
  }
  if (!release.isSupportedHardware) throw new FormatError('Прошивка предназначена для другого оборудования');
  // A target packs each number into one byte. 1.256.0 would come to 65,536 + 65,536 = 131,072, the
  // same as 2.0.0.
  if (kind === 'target' && parsedVersion.numbers.some((part) => part > 255)) {
    throw new FormatError('Версия STM32 не помещается в формат TFW1');
  }
  // Only lower-case digits pass; `releaseOf` has already lowered those from a catalog.
  if (sizeBytes <= 0 || sizeBytes > maxBytes || !/^[0-9a-f]{64}$/.test(sha256)) {
    throw new FormatError('Неверный размер или SHA-256 прошивки');
  }
  // The path alone is looked at, so a query after the file name does not hide the extension.
  if (!new URL(url).pathname.toLowerCase().endsWith(extension)) {
    throw new FormatError('Неверное расширение файла прошивки');
  }
}
