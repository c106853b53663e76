import type { RangeApiResponse } from '@/core/api';
import { ArgumentError, FormatError } from '@/core/errors';
import { answerFamily, Fields } from '@/core/json';

/**
 * Reads the data of an answer. A value that a record refuses is malformed data too: the caller passed
 * nothing wrong, and one bad record must not look like a fault of the console.
 */
export function readAnswer<T>(action: string, response: RangeApiResponse, read: (data: Fields) => T): T {
  try {
    return read(new Fields(response.data, answerFamily, `${action}.data`));
  } catch (error) {
    if (!(error instanceof ArgumentError)) throw error;
    throw new FormatError(`${action}: ${error.argument ?? 'a record'} was refused. ${error.message}`.trim());
  }
}

export function recordAt<T>(data: Fields, key: string, type: { fromJson(json: unknown): T }): T {
  return type.fromJson(data.object(key).json);
}

export function recordsAt<T>(data: Fields, key: string, type: { fromJson(json: unknown): T }): T[] {
  return data.list(key, (item) => type.fromJson(item.json));
}

export function requireConfirmed(confirmed: boolean, message: string): void {
  if (!confirmed) throw new FormatError(message);
}

/** Where the next page of a list begins, when there is one. */
export function nextOffset(data: Fields, received: number): number | undefined {
  const page = data.object('pagination');
  const offset = page.int('offset');
  if (!page.flagOr('has_more', false)) return undefined;
  return page.intOpt('next_offset') ?? offset + received;
}
