import { readText } from '@/core/json';

export type Json = Readonly<Record<string, unknown>>;

/** The text under the first key that is present, also when that value is of no use: later keys are not asked then. */
export function textOf(json: Json, ...keys: string[]): string | undefined {
  const key = keys.find((candidate) => json[candidate] !== undefined && json[candidate] !== null);
  const text = key && readText(json[key], { trim: true, emptyIsAbsent: true });
  return typeof text === 'string' ? text : undefined;
}
