/*
 * Turns one parsed JSON object into typed values, key by key, under the rules of a `Family`.
 * Texts, numbers and flags go through the readers of `./values`, which answer with a value,
 * undefined for absent or `BAD` for a wrong kind. `checked` then settles `BAD`, and `required`
 * settles undefined. Times, objects and lists test the raw value themselves. Nested objects and
 * list items are read under the same family as their parent.
 */
import { FormatError } from '@/core/errors';
import { floorToMs, type Instant, parseIso } from '@/core/time/instant';
import { type Accept, BAD, type Bad, isObject, readFlag, readInt, readReal, readText } from './values';

/**
 * `textOr` and `flagOr` stand apart from `text` and `flag`, so that a read with a default can have
 * its own wording.
 */
export type Fault = 'missing' | 'text' | 'textOr' | 'int' | 'real' | 'flag' | 'flagOr' | 'time' | 'object' | 'list';

/** How one group of records reads its keys, and what it says of a bad one. */
export interface Family extends Accept {
  readonly noZone: 'utc' | 'local';
  /** Instants keep their microseconds; otherwise they are floored to milliseconds. */
  readonly microseconds?: boolean;
  readonly say: Partial<Record<Fault, (name: string) => string>>;
  /** Only an absent value counts as missing; a required text or integer of another kind is told as such. */
  readonly missingIsAbsent?: boolean;
  /** An optional text, number or flag of another kind counts as not sent instead of spoiling the record. */
  readonly badIsAbsent?: boolean;
  /** Name of a key in messages, when it is not the key itself. */
  readonly nameOf?: (key: string) => string;
}

/**
 * Complete, unlike `say`, so `fault` finds a wording whatever the family leaves out.
 */
const plainWords: Record<Fault, (name: string) => string> = {
  missing: (name) => `${name} must be a non-empty string.`,
  text: (name) => `${name} must be a string.`,
  textOr: () => 'Expected a string.',
  int: (name) => `${name} must be an integer.`,
  real: (name) => `${name} must be a finite number.`,
  flag: (name) => `${name} must be a boolean.`,
  flagOr: () => 'Expected a boolean.',
  time: (name) => `${name} must be a valid ISO-8601 timestamp.`,
  object: (name) => `${name} must be an object.`,
  list: (name) => `${name} must be a list.`,
};

/** Reads the keys of one JSON object in the order of the calls; the first bad one throws a FormatError. */
export class Fields {
  readonly json: Readonly<Record<string, unknown>>;
  private readonly family: Family;

  constructor(json: unknown, family: Family, name: string) {
    // Must come before the check: `fault` reads the family to word its message.
    this.family = family;
    if (!isObject(json)) throw this.fault('object', name);
    this.json = json;
  }

  /**
   * Null counts as absent, an empty text as present; `objectOpt` therefore refuses an empty text.
   */
  has(key: string): boolean {
    return this.json[key] !== undefined && this.json[key] !== null;
  }

  raw(key: string): unknown {
    return this.json[key];
  }

  /**
   * A blank text is refused, but the value itself is trimmed only if the family asks for it: " a "
   * otherwise stays " a ".
   */
  text(key: string): string {
    const value = readText(this.json[key], this.family);
    // Has to precede the next test, which would report a wrong kind as missing.
    if (value === BAD && this.family.missingIsAbsent) throw this.fault('text', key);
    if (value === undefined || value === BAD || value.trim() === '') throw this.fault('missing', key);
    return value;
  }

  textOpt(key: string): string | undefined {
    return this.checked(readText(this.json[key], this.family), 'text', key);
  }

  /**
   * The default replaces undefined only; an empty text survives unless the family takes it as
   * absent.
   */
  textOr(key: string, otherwise: string): string {
    return this.checked(readText(this.json[key], this.family), 'textOr', key) ?? otherwise;
  }

  /**
   * `intOpt` has already thrown for a wrong kind, unless `badIsAbsent` turned it into undefined;
   * then it is refused here like an absent one.
   */
  int(key: string): number {
    return this.required(this.intOpt(key), this.family.missingIsAbsent ? 'missing' : 'int', key);
  }

  intOpt(key: string): number | undefined {
    return this.checked(readInt(this.json[key], this.family), 'int', key);
  }

  /**
   * Unlike `textOr` and `flagOr`, a bad value is reported with the wording of the plain read.
   */
  intOr(key: string, otherwise: number): number {
    return this.intOpt(key) ?? otherwise;
  }

  real(key: string): number {
    return this.required(this.realOpt(key), 'real', key);
  }

  realOpt(key: string): number | undefined {
    return this.checked(readReal(this.json[key], this.family), 'real', key);
  }

  flag(key: string): boolean {
    return this.required(this.flagOpt(key), 'flag', key);
  }

  flagOpt(key: string): boolean | undefined {
    return this.checked(readFlag(this.json[key], this.family), 'flag', key);
  }

  flagOr(key: string, otherwise: boolean): boolean {
    return this.checked(readFlag(this.json[key], this.family), 'flagOr', key) ?? otherwise;
  }

  /**
   * Takes text only, so a numeric timestamp is refused even where `numberText` is set. Blanks
   * around it are dropped whatever `trim` says.
   */
  time(key: string): Instant {
    const value = this.json[key];
    if (typeof value !== 'string' || value.trim() === '') throw this.timeMissing(key);
    const instant = parseIso(value.trim(), this.family.noZone);
    if (instant === null) throw this.fault('time', key);
    return this.family.microseconds ? instant : floorToMs(instant);
  }

  timeOpt(key: string): Instant | undefined {
    const { emptyIsAbsent } = this.family;
    if (!this.has(key)) return undefined;
    // Tested here because the readers of `./values` do not know the setting "time". Only the exact
    // empty text is let off; " " goes on to `time` and throws.
    if (this.json[key] === '' && (emptyIsAbsent === true || emptyIsAbsent === 'time')) return undefined;
    return this.time(key);
  }

  /**
   * The child keeps the family but not the path: a bad `id` inside `parent` is reported as "id".
   */
  object(key: string): Fields {
    return new Fields(this.json[key], this.family, key);
  }

  objectOpt(key: string): Fields | undefined {
    return this.has(key) ? this.object(key) : undefined;
  }

  /**
   * The first bad item ends the reading. Items bear the key of the list, without an index: [1]
   * under `lanes` gives "lanes must be an object."
   */
  list<T>(key: string, each: (item: Fields) => T): T[] {
    const value = this.json[key];
    if (!Array.isArray(value)) throw this.fault('list', key);
    return value.map((item) => each(new Fields(item, this.family, key)));
  }

  listOpt<T>(key: string, each: (item: Fields) => T): T[] | undefined {
    return this.has(key) ? this.list(key, each) : undefined;
  }

  /**
   * Returns the error instead of throwing it, so the `throw` stays visible at the call and ends
   * the branch there.
   */
  fault(fault: Fault, key: string): FormatError {
    const name = this.family.nameOf?.(key) ?? key;
    return new FormatError((this.family.say[fault] ?? plainWords[fault])(name));
  }

  /**
   * A family with its own words for a time uses them for an absent one too; otherwise absent and
   * malformed times are told apart.
   */
  private timeMissing(key: string): FormatError {
    if (this.family.say.time) return this.fault('time', key);
    return new FormatError(`${this.family.nameOf?.(key) ?? key} must be a non-empty ISO-8601 string.`);
  }

  /**
   * Lets undefined through, since only the caller knows whether the key is required.
   */
  private checked<T>(value: T | undefined | Bad, fault: Fault, key: string): T | undefined {
    if (value !== BAD) return value as T | undefined;
    if (this.family.badIsAbsent) return undefined;
    throw this.fault(fault, key);
  }

  private required<T>(value: T | undefined, fault: Fault, key: string): T {
    // Compares with undefined alone, so 0 and false pass as values.
    if (value === undefined) throw this.fault(fault, key);
    return value;
  }
}
