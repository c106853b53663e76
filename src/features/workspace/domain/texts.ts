import { ArgumentError } from '@/core/errors';

/** The trimmed text of a field that a record cannot do without. */
export function filledText(value: string, name: string): string {
  const text = value.trim();
  if (text === '') throw new ArgumentError('must not be empty', name, value);
  return text;
}

export function textOrNothing(value: string | undefined): string | undefined {
  return value?.trim() || undefined;
}
