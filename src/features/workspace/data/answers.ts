/*
 * Reads a named list out of an answer; one item that `read` refuses fails it whole.
 */
import { FormatError } from '@/core/errors';

export function listAt<T>(data: Readonly<Record<string, unknown>>, key: string, read: (item: unknown) => T): T[] {
  const list = data[key];
  if (!Array.isArray(list)) throw new FormatError(`${key} is not a list.`);
  return list.map(read);
}
