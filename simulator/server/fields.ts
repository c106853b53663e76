/*
 * Reads named fields out of a JSON object or a query and gives back checked values, or refuses the
 * request with the full path of the bad field. The optional readers do the checking; most required
 * ones wrap them and add only the refusal of undefined. Nested objects and list entries become
 * readers of their own with a longer path, so a fault deep inside is named like
 * `lanes[2].device_id`.
 */
import { refuseField } from './server-error';

interface TextRule {
  readonly min?: number;
  readonly max?: number;
  readonly pattern?: RegExp;
}

interface NumberRule {
  readonly min?: number;
  readonly max?: number;
}

type Json = Readonly<Record<string, unknown>>;

const ZONED = /(?:Z|[+-]\d\d:?\d\d)$/i;
const TIMESTAMP = /^\d{4}-\d\d-\d\dT\d\d:\d\d(?::\d\d(?:\.\d{1,9})?)?(?:Z|[+-]\d\d:?\d\d)?$/i;
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;
/**
 * Printable ASCII without the space, 1 to 80 characters.
 */
const CLIENT_ID = /^[\x21-\x7e]{1,80}$/;

/** Milliseconds since 1970 of an ISO-8601 text; without a zone it is UTC. Undefined when it is no instant. */
function parseTimestamp(text: string): number | undefined {
  // The pattern goes first because `Date.parse` alone also takes looser forms, such as a bare
  // date.
  if (!TIMESTAMP.test(text)) return undefined;
  // Without the added `Z` a text with no zone would be read in the machine's local time.
  // `2024-05-01T10:00` gives 10:00 UTC, while `2024-05-01T10:00+03:00` gives 07:00 UTC.
  const value = Date.parse(ZONED.test(text) ? text : `${text}Z`);
  return Number.isNaN(value) ? undefined : value;
}

/**
 * Checked reader of a request's fields. Each `x` refuses the request when the field is missing or malformed,
 * each `optionalX` gives undefined when it is absent or null. Query values arrive as texts, body values typed.
 */
export class Fields {
  readonly raw: Json;
  private readonly path: string;
  /**
   * True for query values, where numbers and flags may come as text. In a body the text "5" is
   * refused as a number.
   */
  private readonly textual: boolean;

  constructor(raw: Json, options: { path?: string; textual?: boolean } = {}) {
    this.raw = raw;
    this.path = options.path ?? '';
    this.textual = options.textual ?? false;
  }

  static fromQuery(query: URLSearchParams): Fields {
    // When a query repeats a name, the last value wins.
    return new Fields(Object.fromEntries(query), { textual: true });
  }

  /** The field was sent, though perhaps as null. */
  sent(name: string): boolean {
    return Object.hasOwn(this.raw, name);
  }

  private value(name: string): unknown {
    // Null turns into undefined here, so the readers treat it as absent. Inherited names such as
    // `toString` are not taken for fields, because `sent` looks at own properties only.
    return this.sent(name) ? (this.raw[name] ?? undefined) : undefined;
  }

  /**
   * Compares with undefined alone, so 0, false and an empty text count as given.
   */
  private required<T>(name: string, value: T | undefined): T {
    return value === undefined ? this.refuse(name, 'missing') : value;
  }

  /**
   * The return type `never` lets callers write `return this.refuse(…)` or put it after `??`
   * without widening their own type.
   */
  refuse(name: string, problem?: string): never {
    refuseField(this.path + name, problem);
  }

  optionalText(name: string, rule: TextRule = {}): string | undefined {
    const value = this.value(name);
    if (value === undefined) return undefined;
    if (typeof value !== 'string') return this.refuse(name);
    // Counts code points, not UTF-16 units: an emoji such as 😀 is 1 here, though its `length` is
    // 2.
    const length = [...value].length;
    if (length < (rule.min ?? 0) || length > (rule.max ?? 5000)) return this.refuse(name, 'length');
    // A rule's pattern must not carry the `g` flag: `test` would then remember its position and
    // could fail the next good value.
    if (rule.pattern && !rule.pattern.test(value)) return this.refuse(name, 'format');
    return value;
  }

  /** At least one character, unless the rule says `min: 0`. */
  text(name: string, rule: TextRule = {}): string {
    return this.required(name, this.optionalText(name, { min: 1, ...rule }));
  }

  /** A server's or local id: 1 to 20 characters. */
  id(name: string): string {
    return this.text(name, { max: 20 });
  }

  optionalId(name: string): string | undefined {
    return this.optionalText(name, { min: 1, max: 20 });
  }

  /** `client_request_id`, `client_event_id`. */
  clientId(name: string): string {
    return this.text(name, { pattern: CLIENT_ID });
  }

  /** In lower case, as accounts are kept. */
  email(name: string): string {
    return this.text(name, { max: 254, pattern: EMAIL }).toLowerCase();
  }

  oneOf<T extends string>(name: string, values: readonly T[]): T {
    return this.required(name, this.optionalOneOf(name, values));
  }

  optionalOneOf<T extends string>(name: string, values: readonly T[]): T | undefined {
    const value = this.optionalText(name);
    if (value === undefined) return undefined;
    // `find` gives the value back with the narrow type T. An empty text is refused too, unless the
    // list holds it.
    return values.find((allowed) => allowed === value) ?? this.refuse(name);
  }

  optionalNumber(name: string, rule: NumberRule = {}): number | undefined {
    const value = this.value(name);
    if (value === undefined) return undefined;
    // Blank text stays a text and is refused below; `Number('')` would have made it 0.
    const number = this.textual && typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
    if (typeof number !== 'number' || !Number.isFinite(number)) return this.refuse(name);
    // Both ends belong to the range.
    if (number < (rule.min ?? -Infinity) || number > (rule.max ?? Infinity)) return this.refuse(name, 'range');
    return number;
  }

  number(name: string, rule?: NumberRule): number {
    return this.required(name, this.optionalNumber(name, rule));
  }

  optionalInt(name: string, rule?: NumberRule): number | undefined {
    const value = this.optionalNumber(name, rule);
    // The range is checked before this. 2.5 is refused here, and so are whole numbers beyond 2^53
    // - 1, which a double cannot hold exactly.
    return value === undefined || Number.isSafeInteger(value) ? value : this.refuse(name);
  }

  int(name: string, rule?: NumberRule): number {
    return this.required(name, this.optionalInt(name, rule));
  }

  optionalFlag(name: string): boolean | undefined {
    const value = this.value(name);
    if (value === undefined || typeof value === 'boolean') return value;
    // Only these two spellings count; `1` or `TRUE` in a query is refused.
    if (this.textual && (value === 'true' || value === 'false')) return value === 'true';
    return this.refuse(name);
  }

  flag(name: string): boolean {
    return this.required(name, this.optionalFlag(name));
  }

  /** Milliseconds since 1970. */
  optionalInstant(name: string): number | undefined {
    const text = this.optionalText(name);
    // `??` lets 0 through, which is the first instant of 1970. An empty text is refused, not taken
    // as absent.
    return text === undefined ? undefined : (parseTimestamp(text) ?? this.refuse(name));
  }

  instant(name: string): number {
    return this.required(name, this.optionalInstant(name));
  }

  optionalObject(name: string): Fields | undefined {
    const value = this.value(name);
    if (value === undefined) return undefined;
    return isJsonObject(value) ? new Fields(value, { path: `${this.path}${name}.` }) : this.refuse(name);
  }

  object(name: string): Fields {
    return this.required(name, this.optionalObject(name));
  }

  /** The objects of a list; an absent list is refused unless `optional`. */
  objects(name: string, rule: { min?: number; max?: number; optional?: boolean } = {}): Fields[] {
    const value = this.value(name);
    // An absent optional list skips the `min` of the rule; an empty list that was sent does not.
    if (value === undefined && rule.optional) return [];
    if (!Array.isArray(value)) return this.refuse(name, value === undefined ? 'missing' : 'invalid');
    if (value.length < (rule.min ?? 0) || value.length > (rule.max ?? Infinity)) return this.refuse(name, 'length');
    return value.map((entry, index) =>
      isJsonObject(entry)
        ? new Fields(entry, { path: `${this.path}${name}[${index}].` })
        : this.refuse(`${name}[${index}]`),
    );
  }

  texts(name: string): string[] {
    const value = this.value(name);
    // An empty list passes. The result is the request's own array, not a copy, so callers should
    // not change it.
    if (!Array.isArray(value) || !value.every((entry) => typeof entry === 'string')) return this.refuse(name);
    return value;
  }
}

/**
 * `typeof` says "object" for null and for arrays as well, hence the two further tests.
 */
export function isJsonObject(value: unknown): value is Json {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
