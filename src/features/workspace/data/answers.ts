import type { RangeApiResponse } from '@/core/api';
import { FormatError } from '@/core/errors';
import { isObject } from '@/core/json';

type Json = Readonly<Record<string, unknown>>;

export function dataOf({ data }: RangeApiResponse, action: string): Json {
  if (!isObject(data)) throw new FormatError(`${action} must be an object.`);
  return data;
}

export function listAt<T>(data: Json, key: string, read: (item: unknown) => T): T[] {
  const list = data[key];
  if (!Array.isArray(list)) throw new FormatError(`${key} is not a list.`);
  return list.map(read);
}
