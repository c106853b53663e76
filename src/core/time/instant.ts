import { FormatError } from '@/core/errors';

/** Integer microseconds since 1970, UTC. Exact in a double until the year 2255. */
export type Instant = number & { readonly instant: unique symbol };

export const usPerMs = 1000;

export function instantFromUs(us: number): Instant {
  return Math.floor(us) as Instant;
}

export function instantFromMs(ms: number): Instant {
  return Math.floor(ms * usPerMs) as Instant;
}

/** Whole milliseconds, floored towards earlier time. */
export function toMs(instant: Instant): number {
  return Math.floor(instant / usPerMs);
}

export function floorToMs(instant: Instant): Instant {
  return (toMs(instant) * usPerMs) as Instant;
}

export function addMs(instant: Instant, ms: number): Instant {
  return (instant + Math.round(ms * usPerMs)) as Instant;
}

const pattern =
  /^([+-]?\d{4,6})-?(\d\d)-?(\d\d)(?:[ T](\d\d)(?::?(\d\d)(?::?(\d\d)(?:[.,](\d+))?)?)?( ?[zZ]| ?([-+])(\d\d)(?::?(\d\d))?)?)?$/;

function microseconds(fraction: string | undefined): number {
  return fraction ? Number(fraction.slice(0, 6).padEnd(6, '0')) : 0;
}

function offsetMinutes(sign: string | undefined, hours: string | undefined, minutes: string | undefined): number {
  const size = Number(hours ?? 0) * 60 + Number(minutes ?? 0);
  return sign === '-' ? -size : size;
}

/**
 * Reads an ISO-8601 text in basic or extended form. `Date.parse` does not do: it refuses the basic
 * form, reads a bare date as UTC in any case and drops the microseconds.
 */
export function parseIso(text: string, noZone: 'utc' | 'local'): Instant | null {
  const match = pattern.exec(text);
  if (!match) return null;
  const [, year, month, day, hour = '0', minute = '0', second = '0', fraction, zone, sign, zoneHour, zoneMinute] =
    match;
  const date = [Number(year), Number(month) - 1, Number(day)] as const;
  const time = [Number(hour), Number(minute), Number(second)] as const;
  const moment = new Date(0);
  if (!zone && noZone === 'local') {
    moment.setFullYear(...date);
    moment.setHours(...time, 0);
  } else {
    moment.setUTCFullYear(...date);
    moment.setUTCHours(...time, 0);
  }
  const ms = moment.getTime() - offsetMinutes(sign, zoneHour, zoneMinute) * 60_000;
  const us = ms * usPerMs + microseconds(fraction);
  return Number.isSafeInteger(us) ? (us as Instant) : null;
}

/** Reads a timestamp of a record: without a zone it is UTC, and it is floored to milliseconds. */
export function parseUtcMilliseconds(value: unknown, field: string): Instant {
  if (typeof value !== 'string' || value.trim() === '') {
    throw new FormatError(`${field} must be a non-empty ISO-8601 string.`);
  }
  const instant = parseIso(value.trim(), 'utc');
  if (instant === null) throw new FormatError(`${field} must be a valid ISO-8601 timestamp.`);
  return floorToMs(instant);
}

/** Always three fraction digits and "Z". */
export function formatUtcMilliseconds(instant: Instant): string {
  return new Date(toMs(instant)).toISOString();
}

/** Three fraction digits, six when the microseconds are not zero. */
export function formatUtc(instant: Instant): string {
  const text = formatUtcMilliseconds(instant);
  const rest = instant - toMs(instant) * usPerMs;
  return rest === 0 ? text : `${text.slice(0, -1)}${String(rest).padStart(3, '0')}Z`;
}
