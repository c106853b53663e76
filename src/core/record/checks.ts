import { ArgumentError } from '@/core/errors';

/** Refuses a field's value, or gives what the record keeps of it. */

/** An id given by the server. The record keeps it trimmed. */
export function publicId(value: string, name: string): string {
  const id = value.trim();
  if (id.length < 1 || id.length > 20) throw new ArgumentError('must contain 1 to 20 chars', name, value);
  return id;
}

/** An id given by the server, kept and counted as it was sent. */
export function rawId(value: string, name: string): string {
  if (value.trim() === '' || value.length > 20) throw new ArgumentError('must contain 1 to 20 chars', name, value);
  return value;
}

const visibleAscii = /^[\x21-\x7e]{1,80}$/;

export function isClientId(value: string): boolean {
  return visibleAscii.test(value);
}

/** An id made by the console. */
export function clientId(value: string, name: string): string {
  if (!isClientId(value)) throw new ArgumentError('must be visible ASCII and at most 80 chars', name, value);
  return value;
}

export function currencyCode(value: string, name = 'currency'): string {
  const code = value.trim().toUpperCase();
  if (!/^[A-Z]{3}$/.test(code)) throw new ArgumentError('must contain exactly three Latin letters', name, value);
  return code;
}

export function rgbColor(value: string, name = 'color'): string {
  const color = value.trim().toUpperCase();
  if (!/^#[0-9A-F]{6}$/.test(color)) throw new ArgumentError('must use #RRGGBB format', name, value);
  return color;
}

export function requiredText(value: string, max: number, name: string): string {
  const text = value.trim();
  if (text.length < 1 || text.length > max) throw new ArgumentError(`must contain 1 to ${max} chars`, name, value);
  return text;
}

/** A blank text counts as none. */
export function optionalText(value: string | undefined, max: number, name: string): string | undefined {
  const text = value?.trim();
  if (text && text.length > max) throw new ArgumentError(`must not exceed ${max} chars`, name, value);
  return text || undefined;
}

/** Bounds beyond the exact integers of a double are given as bigint, so that the message names them exactly. */
export function boundedInt(value: number, min: number, max: number | bigint, name: string): number {
  if (!Number.isInteger(value) || value < min || value > max) {
    throw new ArgumentError(`must be between ${min} and ${max}`, name, value);
  }
  return value;
}

export function boundedReal(value: number, min: number, max: number, name: string): number {
  if (!Number.isFinite(value) || value < min || value > max) {
    throw new ArgumentError(`must be finite and between ${min.toFixed(1)} and ${max.toFixed(1)}`, name, value);
  }
  return value;
}

/** A text that must be there; it is kept trimmed. */
export function presentValue(value: string, name: string): string {
  const text = value.trim();
  if (!text) throw new ArgumentError('must not be empty', name);
  return text;
}

export function textOrNothing(value: string | undefined): string | undefined {
  return value?.trim() || undefined;
}

const longestFreeText = 5000;

/** A blank text counts as none. */
export function freeText(value: string | undefined, name: string): string | undefined {
  const text = value?.trim();
  if (text && text.length > longestFreeText) throw new ArgumentError('', name, value);
  return text || undefined;
}
