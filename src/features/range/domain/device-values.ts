import { ArgumentError } from '@/core/errors';

const longestText = 5000;

/** A text that must be there; it is kept trimmed. The argument's name says all, so there is no message. */
export function presentValue(value: string, name: string): string {
  const text = value.trim();
  if (!text) throw new ArgumentError('', name, value);
  return text;
}

/** A blank text counts as none. */
export function freeText(value: string | undefined, name: string): string | undefined {
  const text = value?.trim();
  if (text && text.length > longestText) throw new ArgumentError('', name, value);
  return text || undefined;
}
