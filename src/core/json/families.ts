/*
 * Sets how tolerant each group of JSON records is and how its faults are worded; `Fields` consults
 * these objects while it reads. An option left out means the strict reading, and a fault left out
 * of `say` gets the default wording. The functions at the end open nested objects under the rules
 * for operations.
 */
import { type Family, Fields } from './fields';

/**
 * The words "true" and "false" are still refused as flags; only "1", "0", 1 and 0 are added.
 */
const lenient = { numberText: true, flagText: 'digits', flagNumber: true } as const;
const expectedString = () => 'Expected a string.';
const invalid = (name: string) => `${name} is invalid.`;

/** Games, devices, drafts, players and their details as the server sends them. */
export const recordFamily: Family = { ...lenient, emptyIsAbsent: true, noZone: 'utc', say: {} };

/** The frame around the records in an answer. */
export const answerFamily: Family = {
  ...lenient,
  emptyIsAbsent: 'flag',
  noZone: 'utc',
  say: { flagOr: (name) => `${name} must be a boolean.` },
};

export const shotFamily: Family = { flagNumber: true, noZone: 'utc', say: { text: expectedString } };

/** Documents that the console itself has stored. */
export const storedFamily: Family = {
  noZone: 'utc',
  microseconds: true,
  say: { missing: invalid, text: expectedString, int: () => 'Expected an integer.' },
};

/**
 * With `missingIsAbsent`, an `id` of 5 is told as "id must be a string.", an absent or blank one
 * as "id is required."
 */
export const resolutionFamily: Family = {
  ...lenient,
  emptyIsAbsent: true,
  trim: true,
  noZone: 'local',
  missingIsAbsent: true,
  say: { missing: (name) => `${name} is required.`, time: (name) => `${name} must be a date.` },
};

/**
 * Only `timeOpt` takes an empty text as absent here; `textOpt` gives it back as an empty text.
 */
export const layoutFamily: Family = { emptyIsAbsent: 'time', noZone: 'utc', say: { text: expectedString } };
export const targetFamily: Family = { emptyIsAbsent: 'time', flagNumber: true, noZone: 'utc', say: {} };

export const operationsFamily: Family = {
  ...lenient,
  emptyIsAbsent: true,
  trim: true,
  noZone: 'local',
  say: { text: expectedString, time: (name) => `${name} must be a date.` },
};

const required = (name: string) => `${name} is required.`;
/**
 * `badIsAbsent` spares optional texts, numbers and flags only; a malformed time, object or list
 * still throws.
 */
export const workspaceFamily: Family = {
  ...lenient,
  emptyIsAbsent: true,
  trim: true,
  badIsAbsent: true,
  noZone: 'utc',
  say: { missing: required },
};

export const profileFamily: Family = {
  ...lenient,
  noZone: 'utc',
  // The root object is itself named "profile", and would otherwise be reported as
  // "profile.profile".
  nameOf: (key) => (key === 'profile' ? key : `profile.${key}`),
  say: {},
};

export const checkpointFamily: Family = {
  noZone: 'utc',
  say: { missing: invalid, text: invalid, int: invalid, real: invalid, flag: invalid, time: invalid, object: invalid },
};

/** An object inside a record of operations; messages name its keys behind its own name. */
export function partOf(record: Fields, key: string, name = key): Fields | undefined {
  if (!record.has(key)) return undefined;
  // Checked first under the plain family, so that a non-object is reported as `name`; the family
  // of the next line would say `name.name`.
  const { json } = new Fields(record.raw(key), operationsFamily, name);
  return new Fields(json, { ...operationsFamily, nameOf: (inner) => `${name}.${inner}` }, name);
}

export function requiredPartOf(record: Fields, key: string): Fields {
  const part = partOf(record, key);
  // `partOf` gives undefined for null too, so both end here, worded by the family of `record`.
  if (!part) throw record.fault('object', key);
  return part;
}
