/** Without blanks and without the build mark behind "+". */
export function normalizeFirmwareVersion(version: string): string {
  return (version.trim().split('+')[0] ?? '').trim();
}

function parts(version: string): number[] {
  return normalizeFirmwareVersion(version)
    .split('.')
    .map((part) => Number(part.replace(/\D/g, '') || 0));
}

/** Negative, 0 or positive. Lenient: boards report versions with letters and missing parts. */
export function compareFirmwareVersions(left: string, right: string): number {
  const [a, b] = [parts(left), parts(right)];
  for (let index = 0; index < Math.max(a.length, b.length); index += 1) {
    const difference = (a[index] ?? 0) - (b[index] ?? 0);
    if (difference !== 0) return difference;
  }
  return 0;
}

/** One firmware of the board catalog. */
export class FirmwareRelease {
  readonly version: string;
  readonly uri: string;
  readonly description: string;
  /** The version that the catalog marks as current for the model. */
  readonly catalogLastVersion?: string;

  constructor(fields: {
    readonly version: string;
    readonly uri: string;
    readonly description?: string;
    readonly catalogLastVersion?: string;
  }) {
    this.version = normalizeFirmwareVersion(fields.version);
    this.uri = fields.uri;
    this.description = fields.description ?? '';
    this.catalogLastVersion =
      fields.catalogLastVersion === undefined ? undefined : normalizeFirmwareVersion(fields.catalogLastVersion);
  }

  get isAboveCatalogLastVersion(): boolean {
    return this.catalogLastVersion !== undefined && compareFirmwareVersions(this.version, this.catalogLastVersion) > 0;
  }
}
