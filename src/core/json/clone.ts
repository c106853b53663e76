import { ArgumentError } from '@/core/errors';
import { isObject } from './values';

function refuse(field: string, found: string): never {
  throw new ArgumentError(`Converting object to an encodable object failed: ${found}`, field);
}

/** `JSON.stringify` drops functions and writes null for NaN; here both are refused. */
function copy(value: unknown, field: string, parents: readonly unknown[]): unknown {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return value;
  if (typeof value === 'number') return Number.isFinite(value) ? value : refuse(field, String(value));
  if (parents.includes(value)) refuse(field, 'a cycle');
  const inside = [...parents, value];
  if (Array.isArray(value)) return value.map((item) => copy(item, field, inside));
  if (!isObject(value)) refuse(field, typeof value);
  const entries = Object.entries(value).filter(([, item]) => item !== undefined);
  return Object.fromEntries(entries.map(([key, item]) => [key, copy(item, field, inside)]));
}

/** A deep copy of a JSON value; an ArgumentError names `field` when it holds anything else. */
export function cloneJson<T>(value: T, field: string): T {
  return copy(value, field, []) as T;
}

/** RFC 8785: keys in UTF-16 order, no blanks, numbers as the language writes them. */
export function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map((item) => canonicalJson(item ?? null)).join(',')}]`;
  if (!isObject(value)) return JSON.stringify(value);
  const keys = Object.keys(value).filter((key) => value[key] !== undefined);
  return `{${keys
    .sort()
    .map((key) => `${JSON.stringify(key)}:${canonicalJson(value[key])}`)
    .join(',')}}`;
}

export function sameJson(a: unknown, b: unknown): boolean {
  return canonicalJson(a) === canonicalJson(b);
}
