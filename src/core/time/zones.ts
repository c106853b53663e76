import { Temporal } from 'temporal-polyfill';
import { FormatError } from '@/core/errors';
import { ianaZoneNames } from './iana-zones';
import { type Instant, instantFromMs, toMs } from './instant';

interface LocalTime {
  readonly year: number;
  readonly month: number;
  readonly day: number;
  /** 1 is Monday, 7 is Sunday. */
  readonly weekday: number;
  readonly hour: number;
  readonly minute: number;
  readonly second: number;
  readonly ms: number;
}

export interface Zone {
  readonly name: string;
  /** The first instant of a date, also where midnight is skipped. Day 0 and month 13 are carried over. */
  startOfDay(year: number, month: number, day: number): Instant;
  toLocal(instant: Instant): LocalTime;
}

function dateOf(year: number, month: number, day: number): Temporal.PlainDate {
  return Temporal.PlainDate.from({ year, month: 1, day: 1 })
    .add({ months: month - 1 })
    .add({ days: day - 1 });
}

function makeZone(name: string): Zone {
  return {
    name,
    startOfDay: (year, month, day) => instantFromMs(dateOf(year, month, day).toZonedDateTime(name).epochMilliseconds),
    toLocal(instant) {
      const local = Temporal.Instant.fromEpochMilliseconds(toMs(instant)).toZonedDateTimeISO(name);
      const { year, month, day, hour, minute, second, millisecond } = local;
      return { year, month, day, weekday: local.dayOfWeek, hour, minute, second, ms: millisecond };
    },
  };
}

const zones = new Map<string, Zone>();

/** The zone of an IANA name, compared exactly: the engine itself would take "europe/moscow" and "+03:00". */
export function rangeTimeZoneLocation(name: string): Zone {
  const trimmed = name.trim();
  if (trimmed === '') throw new FormatError('Location timezone is empty.');
  if (!ianaZoneNames.has(trimmed)) throw new FormatError(`Unknown location timezone: ${trimmed}`);
  const zone = zones.get(trimmed) ?? makeZone(trimmed);
  zones.set(trimmed, zone);
  return zone;
}

export function isValidRangeTimeZone(name: string): boolean {
  try {
    rangeTimeZoneLocation(name);
    return true;
  } catch (error) {
    if (error instanceof FormatError) return false;
    throw error;
  }
}

/** Where this tablet stands, as far as it knows. */
export function tabletTimeZone(): string {
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  return isValidRangeTimeZone(timeZone) ? timeZone : 'UTC';
}

export const timeZoneHint = 'Например, Europe/Moscow или Asia/Tbilisi';
