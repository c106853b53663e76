import { floorToMs, type Instant } from '@/core/time/instant';
import { boundedInt, boundedReal, optionalText, requiredText } from './checks';

/** Refuses a value with an ArgumentError that names the field, or gives what the record holds. */
export type Check<In, Out = In> = (value: In, name: string) => Out;
type Checks = Record<string, Check<never, unknown>>;
type Given<C> = C extends Check<infer In, unknown> ? In : never;
type OptionalKey<C> = { [K in keyof C]: undefined extends Given<C[K]> ? K : never }[keyof C];

export type RecordInit<C> = { readonly [K in Exclude<keyof C, OptionalKey<C>>]: Given<C[K]> } & {
  readonly [K in OptionalKey<C>]?: Given<C[K]>;
};
/** What the constructor of a record takes. */
export type InitOf<R extends new (init: never) => unknown> = ConstructorParameters<R>[0];
/** All of these fields under the names that they have in JSON. */
export type WireFields<Field extends string> = Readonly<Record<WireName<Field>, unknown>>;
type WireName<Field extends string> = Field extends `${infer First}${infer Rest}`
  ? `${First extends Lowercase<First> ? First : `_${Lowercase<First>}`}${WireName<Rest>}`
  : '';
export type RecordValues<C extends Checks> = { readonly [K in keyof C]: ReturnType<C[K]> };

/**
 * Base class of an immutable record, made from the table of its fields. The constructor takes them by
 * name and checks them in the order of the table.
 */
export function record<C extends Checks>(checks: C): new (init: RecordInit<C>) => RecordValues<C> {
  const table = Object.entries(checks) as [string, Check<unknown, unknown>][];
  class CheckedRecord {
    constructor(init: Readonly<Record<string, unknown>>) {
      const values = this as Record<string, unknown>;
      for (const [name, check] of table) values[name] = check(init[name], name);
    }
  }
  return CheckedRecord as unknown as new (
    init: RecordInit<C>,
  ) => RecordValues<C>;
}

/** A field that takes every value of its type. */
export function kept<T>(): Check<T> {
  return (value) => value;
}

export function optional<In, Out>(check: Check<In, Out>): Check<In | undefined, Out | undefined> {
  return (value, name) => (value === undefined ? undefined : check(value, name));
}

export function withDefault<In, Out>(check: Check<In, Out>, otherwise: NoInfer<In>): Check<In | undefined, Out> {
  return (value, name) => check(value ?? otherwise, name);
}

export function text(max: number): Check<string> {
  return (value, name) => requiredText(value, max, name);
}

export function textOpt(max: number): Check<string | undefined> {
  return (value, name) => optionalText(value, max, name);
}

export function int(min: number, max: number | bigint): Check<number> {
  return (value, name) => boundedInt(value, min, max, name);
}

export function intOpt(min: number, max: number | bigint): Check<number | undefined> {
  return optional(int(min, max));
}

export function realOpt(min: number, max: number): Check<number | undefined> {
  return optional((value: number, name) => boundedReal(value, min, max, name));
}

/** Records hold points in time to the millisecond. */
export const instant: Check<Instant> = floorToMs;
export const instantOpt = optional(instant);

export function list<T>(): Check<readonly T[]> {
  return (items) => Object.freeze([...items]);
}
