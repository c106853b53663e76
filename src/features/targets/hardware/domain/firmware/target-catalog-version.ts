/**
 * Parses and orders semantic versions. The constructor is private, so instances come from
 * `tryParse`, which answers a bad text with undefined instead of throwing. `compareTo` goes by the
 * three numbers, then by the pre-release parts through `compareIdentifiers`. Build text after the
 * plus is matched but not captured: 1.0.0+a and 1.0.0+b compare as equal though their `text`
 * differs.
 */
const identifiers = '[0-9A-Za-z-]+(?:\\.[0-9A-Za-z-]+)*';
const number = '(0|[1-9][0-9]*)';
const pattern = new RegExp(`^${number}\\.${number}\\.${number}(?:-(${identifiers}))?(?:\\+${identifiers})?$`);
const longest = 128;

/** A version of target or hub firmware as the catalog writes it: 1.2.3-rc.1+build */
export class TargetCatalogVersion {
  readonly text: string;
  readonly major: number;
  readonly minor: number;
  readonly patch: number;
  readonly preRelease: readonly string[];

  private constructor(text: string, numbers: readonly number[], preRelease: readonly string[]) {
    const [major = 0, minor = 0, patch = 0] = numbers;
    this.text = text;
    this.major = major;
    this.minor = minor;
    this.patch = patch;
    this.preRelease = preRelease;
  }

  static tryParse(given: string): TargetCatalogVersion | undefined {
    if (given.length > longest) return undefined;
    const match = pattern.exec(given.trim());
    if (!match) return undefined;
    const numbers = match.slice(1, 4).map(Number);
    const preRelease = match[4]?.split('.') ?? [];
    // Numbers too large to be held exactly would compare wrongly. The pattern lets a pre-release
    // part such as 01 through, so it is refused here; 0 and 0a pass.
    if (!numbers.every(Number.isSafeInteger) || preRelease.some((part) => /^0\d+$/.test(part))) return undefined;
    return new TargetCatalogVersion(match[0], numbers, preRelease);
  }

  get numbers(): readonly [number, number, number] {
    return [this.major, this.minor, this.patch];
  }

  /** A release stands above its own pre-releases. */
  compareTo(other: TargetCatalogVersion): number {
    const byNumber = this.major - other.major || this.minor - other.minor || this.patch - other.patch;
    if (byNumber !== 0) return byNumber;
    if (this.preRelease.length === 0 || other.preRelease.length === 0) {
      // 1.0.0 against 1.0.0-rc gives 1 - 0 = 1; two plain releases give 0.
      return Number(this.preRelease.length === 0) - Number(other.preRelease.length === 0);
    }
    for (const [index, part] of this.preRelease.entries()) {
      const rival = other.preRelease[index];
      // All parts so far were equal and the rival has no more: rc.1 stands above rc.
      if (rival === undefined) return 1;
      if (part !== rival) return compareIdentifiers(part, rival);
    }
    return this.preRelease.length - other.preRelease.length;
  }
}

/** Numbers, of any length, stand below words. */
function compareIdentifiers(a: string, b: string): number {
  const [isNumber, isRivalNumber] = [a, b].map((part) => /^\d+$/.test(part));
  if (isNumber !== isRivalNumber) return isNumber ? -1 : 1;
  // Without leading zeros the longer number is the greater, so 10 beats 9 with no conversion that
  // could lose digits. At equal length the text order is the numeric one.
  if (isNumber && a.length !== b.length) return a.length - b.length;
  return a < b ? -1 : 1;
}
