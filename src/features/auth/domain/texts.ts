import { ArgumentError } from '@/core/errors';
import { readText } from '@/core/json';

export type Json = Readonly<Record<string, unknown>>;

/** The trimmed text, or an ArgumentError naming the field. */
export function requireText(value: string, name: string): string {
  const text = value.trim();
  if (text === '') throw new ArgumentError('must not be empty', name);
  return text;
}

export function textOrNothing(value: string | undefined): string | undefined {
  return value?.trim() || undefined;
}

/** The text under the first key that is present, also when that value is of no use: later keys are not asked then. */
export function textOf(json: Json, ...keys: string[]): string | undefined {
  const key = keys.find((candidate) => json[candidate] !== undefined && json[candidate] !== null);
  const text = key && readText(json[key], { trim: true, emptyIsAbsent: true });
  return typeof text === 'string' ? text : undefined;
}
