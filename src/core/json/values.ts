/** Present, but not of the asked kind. */
export const BAD: unique symbol = Symbol('bad value');
export type Bad = typeof BAD;

/** What a reader takes besides the plain JSON type. */
export interface Accept {
  /** Numbers written as text. */
  readonly numberText?: boolean;
  /** Flags written as text: "1" and "0", or the words "true" and "false". */
  readonly flagText?: 'digits' | 'words';
  /** The numbers 1 and 0 for flags. */
  readonly flagNumber?: boolean;
  /** An empty text means that nothing was sent: for every kind, or for this one alone. */
  readonly emptyIsAbsent?: boolean | 'flag' | 'time';
  readonly trim?: boolean;
}

const integerText = /^([+-]?)(\d+|0[xX][0-9a-fA-F]+)$/;
const realText = /^[+-]?(\d+\.?\d*|\.\d+)([eE][+-]?\d+)?$/;

function isAbsent(value: unknown, accept: Accept, kind: 'flag' | 'other'): boolean {
  if (value === undefined || value === null) return true;
  if (value !== '') return false;
  return accept.emptyIsAbsent === true || (accept.emptyIsAbsent === 'flag' && kind === 'flag');
}

export function readText(value: unknown, accept: Accept = {}): string | undefined | Bad {
  if (isAbsent(value, accept, 'other')) return undefined;
  if (typeof value !== 'string') return BAD;
  const text = accept.trim ? value.trim() : value;
  return text === '' && accept.emptyIsAbsent === true ? undefined : text;
}

function integerOfText(text: string): number | Bad {
  const match = integerText.exec(text.trim());
  if (!match) return BAD;
  const size = Number(match[2]);
  const value = match[1] === '-' ? -size : size;
  return Number.isSafeInteger(value) ? value + 0 : BAD;
}

/** `Number("")` is 0 and `parseInt` takes junk behind the digits, hence the pattern. */
export function readInt(value: unknown, accept: Accept = {}): number | undefined | Bad {
  if (isAbsent(value, accept, 'other')) return undefined;
  if (typeof value === 'number') return Number.isSafeInteger(value) ? value : BAD;
  return typeof value === 'string' && accept.numberText ? integerOfText(value) : BAD;
}

export function readReal(value: unknown, accept: Accept = {}): number | undefined | Bad {
  if (isAbsent(value, accept, 'other')) return undefined;
  if (typeof value === 'number') return Number.isFinite(value) ? value : BAD;
  if (typeof value !== 'string' || !accept.numberText || !realText.test(value.trim())) return BAD;
  const parsed = Number(value);
  return Number.isFinite(parsed) ? parsed : BAD;
}

const flagTexts = {
  digits: new Map([
    ['1', true],
    ['0', false],
  ]),
  words: new Map([
    ['true', true],
    ['false', false],
  ]),
};

export function readFlag(value: unknown, accept: Accept = {}): boolean | undefined | Bad {
  if (isAbsent(value, accept, 'flag')) return undefined;
  if (typeof value === 'boolean') return value;
  if (accept.flagNumber && (value === 1 || value === 0)) return value === 1;
  if (typeof value === 'string' && accept.flagText) return flagTexts[accept.flagText].get(value) ?? BAD;
  return BAD;
}

export function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** Writes an optional value; an absent one stays absent, and JSON leaves its key out. */
export function ifSet<T, R>(value: T | undefined, write: (value: T) => R): R | undefined {
  return value === undefined ? undefined : write(value);
}
