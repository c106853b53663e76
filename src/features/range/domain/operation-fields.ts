import { Fields, operationsFamily } from '@/core/json';

/** An object inside a record of operations; messages name its keys behind its own name. */
export function partOf(record: Fields, key: string, name = key): Fields | undefined {
  if (!record.has(key)) return undefined;
  const { json } = new Fields(record.raw(key), operationsFamily, name);
  return new Fields(json, { ...operationsFamily, nameOf: (inner) => `${name}.${inner}` }, name);
}

export function requiredPartOf(record: Fields, key: string): Fields {
  const part = partOf(record, key);
  if (!part) throw record.fault('object', key);
  return part;
}
