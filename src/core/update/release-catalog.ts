import { FormatError } from '@/core/errors';
import { isObject } from '@/core/json';

/** One published release of the console. */
export class RangeAppRelease {
  readonly version: string;
  readonly buildNumber: number;
  readonly link: URL;
  readonly description: string;

  constructor(release: Pick<RangeAppRelease, 'version' | 'buildNumber' | 'link' | 'description'>) {
    this.version = release.version;
    this.buildNumber = release.buildNumber;
    this.link = release.link;
    this.description = release.description;
  }

  get displayVersion(): string {
    return displayVersion(this.version, this.buildNumber);
  }
}

export function displayVersion(version: string, buildNumber: number): string {
  return `${version} (${buildNumber})`;
}

export interface RangeReleaseCatalog {
  /** The release that the publisher calls the present one. */
  readonly latest: RangeAppRelease | undefined;
  /** Newest first. */
  readonly releases: readonly RangeAppRelease[];
}

type IsTrusted = (link: URL) => boolean;

/** Reads the catalog for this console. An entry that breaks a rule is left out; a catalog without the console is refused. */
export function readReleaseCatalog(json: unknown, isTrusted: IsTrusted): RangeReleaseCatalog {
  const applications = isObject(json) ? json.applications : json;
  if (!Array.isArray(applications)) throw new FormatError('Unexpected release catalog root.');
  const entry = applications.filter(isObject).find(({ app_id }) => text(app_id) === 'kelo_range');
  if (!entry) throw new FormatError('Kelo Range catalog entry is absent.');
  if ((entry.platform ?? 'android') !== 'android') return { latest: undefined, releases: [] };

  const versions = Array.isArray(entry.versions) ? entry.versions : [];
  const releases = versions.flatMap((version) => readRelease(version, isTrusted) ?? []).sort(newestFirst);
  const version = text(entry.last_version);
  const build = wholeNumber(entry.last_build_number);
  const isLatest = (release: RangeAppRelease) =>
    release.version === version && (build === 0 || release.buildNumber === build);
  return { latest: releases.find(isLatest), releases };
}

function readRelease(json: unknown, isTrusted: IsTrusted): RangeAppRelease | undefined {
  if (!isObject(json)) return undefined;
  const version = text(json.version).trim();
  const buildNumber = wholeNumber(json.build_number);
  const address = text(json.link).trim();
  if (version === '' || buildNumber < 1 || !URL.canParse(address)) return undefined;
  const link = new URL(address);
  if (!isTrusted(link)) return undefined;
  return new RangeAppRelease({ version, buildNumber, link, description: text(json.description).trim() });
}

function newestFirst(a: RangeAppRelease, b: RangeAppRelease): number {
  return b.buildNumber - a.buildNumber || rangeCompareAppVersions(b.version, a.version);
}

const folder = '/programm_update/app/range/';

/** The catalog decides what the operator is told to install: only the console's own folder on the update server counts. */
export function isTrustedDownload(link: URL, updateOrigin: string): boolean {
  return (
    link.protocol === 'https:' &&
    link.hostname === new URL(updateOrigin).hostname &&
    link.username === '' &&
    link.password === '' &&
    !link.href.includes('#') &&
    link.pathname.startsWith(folder) &&
    // Some servers take these for the slashes that lead out of the folder.
    !/%2f|%5c/i.test(link.pathname) &&
    link.pathname.toLowerCase().endsWith('.apk')
  );
}

/** Compares every run of digits in turn; a missing one counts as 0. */
export function rangeCompareAppVersions(a: string, b: string): -1 | 0 | 1 {
  const numbers = (version: string) => (version.match(/\d+/g) ?? []).map(BigInt);
  const [left, right] = [numbers(a), numbers(b)];
  for (let at = 0; at < Math.max(left.length, right.length); at += 1) {
    const [x, y] = [left[at] ?? 0n, right[at] ?? 0n];
    if (x !== y) return x < y ? -1 : 1;
  }
  return 0;
}

const text = (value: unknown): string => (value === undefined || value === null ? '' : String(value));

/** Whatever is no whole number of at least 0 counts as 0. */
export function wholeNumber(value: unknown): number {
  const digits = text(value).trim();
  const number = /^\+?\d+$/.test(digits) ? Number(digits) : 0;
  return Number.isSafeInteger(number) ? number : 0;
}
