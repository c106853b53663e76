/*
 * Reads loosely typed payload values and words them for the audit view. The readers at the top
 * turn an unknown value into a number, a code or trimmed text and answer undefined when there is
 * none. The functions below build on them and return display text, putting a fixed phrase where a
 * reader found nothing. fromTable and fromCodes make lookups that differ only in how the key is
 * formed, and numbered does the same service for whole numbers.
 */
import { BAD, isObject, readInt } from '@/core/json';
import { count, dateParts, monthsGenitive, targetsWord } from '@/core/text';
import type { Instant } from '@/core/time/instant';
import { parseIso } from '@/core/time/instant';

/** Turns one value of an event's payload into words. */
export type Words = (value: unknown) => string;
type Table = Readonly<Record<string, string>>;
type WordForms = readonly [one: string, few: string, many: string];

// --- Readers that take whatever the server wrote

export const textOf = (value: unknown): string => (value === undefined ? 'null' : String(value));

export const isAbsent = (value: unknown): value is null | undefined => value === undefined || value === null;

/** A fraction is cut off; a text may hold a number too. */
export function wholeNumber(value: unknown): number | undefined {
  // Cuts towards zero: 3.9 gives 3 and -3.9 gives -3. NaN and the infinities count as unreadable.
  if (typeof value === 'number') return Number.isFinite(value) ? Math.trunc(value) : undefined;
  const read = readInt(textOf(value), { numberText: true });
  return read === BAD ? undefined : read;
}

/**
 * Blank text counts as missing: '  ' trims to '' and becomes undefined, which lets callers supply
 * their own phrase with ??.
 */
export function filledText(value: unknown): string | undefined {
  return isAbsent(value) ? undefined : textOf(value).trim() || undefined;
}

/**
 * Accepts true, the number 1 and 'true' in any case. The text '1' is not a yes.
 */
export function isYes(value: unknown): boolean {
  return value === true || value === 1 || textOf(value).toLowerCase() === 'true';
}

/** "hallCalibration" and "hall-calibration" are "hall_calibration". */
export function codeOf(value: unknown): string {
  return textOf(value)
    .trim()
    .replace(/([a-z0-9])([A-Z])/g, '$1_$2')
    .replaceAll('-', '_')
    .toLowerCase();
}

export interface Placement {
  readonly cabinet: number;
  readonly shelf: number;
  readonly position: number;
}

/**
 * All or nothing: a single unreadable part makes the whole place undefined, so a half-known
 * position is not displayed. Each part may come under either of two names.
 */
export function placementOf(value: unknown): Placement | undefined {
  if (!isObject(value)) return undefined;
  const cabinet = wholeNumber(value.cabinet ?? value.cabinet_number);
  const shelf = wholeNumber(value.shelf ?? value.shelf_number);
  const position = wholeNumber(value.position ?? value.target_number);
  if (cabinet === undefined || shelf === undefined || position === undefined) return undefined;
  return { cabinet, shelf, position };
}

// --- Words

/** Looks the value up as it is written. */
export function fromTable(table: Table, other: string | Words): Words {
  return lookUp(table, other, textOf);
}

/** Looks the value up by its code word. */
export function fromCodes(table: Table, other: string | Words): Words {
  return lookUp(table, other, codeOf);
}

/**
 * The Map is built once per table and kept by the returned function. It holds just the table's own
 * keys, so a value such as 'constructor' goes to the fallback. That fallback receives the original
 * value, not the key made from it.
 */
function lookUp(table: Table, other: string | Words, keyOf: (value: unknown) => string): Words {
  const known = new Map(Object.entries(table));
  return (value) => known.get(keyOf(value)) ?? (typeof other === 'string' ? other : other(value));
}

/**
 * Keeps the check for an unreadable number in one place, so a write function can rely on a whole
 * number.
 */
function numbered(write: (n: number) => string, none: string): Words {
  return (value) => {
    const number = wholeNumber(value);
    return number === undefined ? none : write(number);
  };
}

export const counted = (...forms: WordForms): Words => numbered((n) => count(n, ...forms), 'Не указано');
export const lane = numbered((n) => `Рубеж ${n}`, 'Без номера');
export const number = numbered((n) => `№${n}`, 'Не указано');
export const rs485Address = numbered((n) => `№${n}`, 'Не указан');
export const yesNo: Words = (value) => (isYes(value) ? 'Да' : 'Нет');
export const either =
  (yes: string, no: string): Words =>
  (value) =>
    isYes(value) ? yes : no;

/**
 * filledText only decides whether there is something to show; the text itself is returned
 * untrimmed.
 */
export const plain: Words = (value) => (filledText(value) === undefined ? 'Не указано' : textOf(value));

/**
 * Text within the limit is left alone. With a limit of 120, a text of 200 characters keeps its
 * first 117 and gets the ellipsis.
 */
function shortened(text: string, most: number): string {
  return text.length <= most ? text : `${text.slice(0, most - 3)}…`;
}

export const failure: Words = (value) => shortened(filledText(value) ?? 'Причина не указана', 255);

/**
 * Missing values are handled first because typeof null is 'object' and null would otherwise read
 * 'Параметры сохранены'. Objects are not printed, since their String form would say nothing.
 */
export const anyValue: Words = (value) => {
  if (isAbsent(value)) return 'Не указано';
  if (typeof value === 'boolean') return yesNo(value);
  if (typeof value === 'object') return 'Параметры сохранены';
  return shortened(filledText(value) ?? 'Не указано', 120);
};

/** 5 марта 2025, 09:07:03 */
export function rangeAuditDateTime(instant: Instant): string {
  const { year, month, day, hour, minute, second } = dateParts(instant, 'phone');
  // Number drops the leading zero from the day, while the time keeps its zeros. Months count from
  // 1 and the list from 0, so March is entry 2.
  return `${Number(day)} ${monthsGenitive[Number(month) - 1]} ${Number(year)}, ${hour}:${minute}:${second}`;
}

/**
 * Called once with the phrase for a missing date and returns the wording function, so a table of
 * rows needs date() and not date.
 */
export const date =
  (none = 'Не указан'): Words =>
  (value) => {
    const text = filledText(value);
    if (text === undefined) return none;
    const instant = parseIso(text, 'local');
    return instant === null ? 'Не указан' : rangeAuditDateTime(instant);
  };

export const duration: Words = (value) => {
  const ms = wholeNumber(value);
  // A negative length makes no sense and is treated like an unreadable one.
  if (ms === undefined || ms < 0) return 'Не указана';
  if (ms < 1000) return `${ms} мс`;
  // Short times get two decimals and those from ten seconds on get one: 1500 gives '1.50 с' and
  // 12345 gives '12.3 с'.
  return `${(ms / 1000).toFixed(ms < 10_000 ? 2 : 1)} с`;
};

export const version: Words = (value) => {
  const text = filledText(value);
  if (text === undefined) return 'Не указана';
  // Leaves an existing prefix in either case alone: '1.4' becomes 'v1.4', while 'V2' stays 'V2'.
  return /^v/i.test(text) ? text : `v${text}`;
};

export const placement: Words = (value) => {
  const place = placementOf(value);
  return place ? placeText(place) : 'Размещение сохранено';
};

export function placeText({ cabinet, shelf, position }: Placement): string {
  return `Шкаф ${cabinet} · полка ${shelf} · позиция ${position}`;
}

/**
 * The order is that of the printed text, and the length is what layoutTemplate takes for a
 * complete structure.
 */
const layoutParts: readonly [key: string, forms: WordForms][] = [
  ['cabinets', ['шкаф', 'шкафа', 'шкафов']],
  ['shelves', ['полка', 'полки', 'полок']],
  ['targets', targetsWord],
];

function layoutCounts(value: Record<string, unknown>): string[] {
  return layoutParts.flatMap(([key, forms]) => {
    const size = wholeNumber(value[key]);
    // An unreadable part gives an empty list, which flatMap drops, so the result can be shorter
    // than layoutParts.
    return size === undefined ? [] : [count(size, ...forms)];
  });
}

export const layout: Words = (value) =>
  isObject(value) ? layoutCounts(value).join(' · ') || 'Параметры сохранены' : plain(value);

/** The asked structure multiplies: every cabinet has the shelves, every shelf the targets. */
export const layoutTemplate: Words = (value) => {
  const counts = isObject(value) ? layoutCounts(value) : [];
  // The product is written only when all the parts are known; otherwise layout lists what there
  // is, separated by dots.
  return counts.length === layoutParts.length ? counts.join(' × ') : layout(value);
};
