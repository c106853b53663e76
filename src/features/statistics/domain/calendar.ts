import type { Instant } from '@/core/time/instant';
import { rangeTimeZoneLocation, type Zone } from '@/core/time/zones';

export type RangeStatisticsCalendarPeriod = 'day' | 'week' | 'month';

export interface CalendarDate {
  readonly year: number;
  /** 1 to 12. */
  readonly month: number;
  readonly day: number;
}

/** Day 0 and month 13 are carried over. */
function calendarDate(year: number, month: number, day: number): CalendarDate {
  const date = new Date(Date.UTC(year, month - 1, day));
  return { year: date.getUTCFullYear(), month: date.getUTCMonth() + 1, day: date.getUTCDate() };
}

const later: Readonly<Record<RangeStatisticsCalendarPeriod, (from: CalendarDate, count: number) => CalendarDate>> = {
  day: ({ year, month, day }, count) => calendarDate(year, month, day + count),
  week: ({ year, month, day }, count) => calendarDate(year, month, day + 7 * count),
  month: ({ year, month }, count) => calendarDate(year, month + count, 1),
};

/**
 * One calendar day, week or month of a time zone. It keeps the dates, not only the instants: where a zone skips
 * midnight, a day begins at another hour, and counting on from that instant would stay on one day for ever.
 */
export class RangeStatisticsCalendarInterval {
  readonly period: RangeStatisticsCalendarPeriod;
  readonly zone: Zone;
  readonly localStart: CalendarDate;
  /** The first date that no longer belongs to it. */
  readonly localEnd: CalendarDate;
  readonly startUtc: Instant;
  readonly endUtc: Instant;

  private constructor(period: RangeStatisticsCalendarPeriod, zone: Zone, start: CalendarDate) {
    this.period = period;
    this.zone = zone;
    this.localStart = start;
    this.localEnd = later[period](start, 1);
    this.startUtc = startOf(start, zone);
    this.endUtc = startOf(this.localEnd, zone);
  }

  /** Fails with a FormatError when there is no such zone. */
  static containing(
    instant: Instant,
    period: RangeStatisticsCalendarPeriod,
    timeZone: string,
  ): RangeStatisticsCalendarInterval {
    const zone = rangeTimeZoneLocation(timeZone);
    const { year, month, day, weekday } = zone.toLocal(instant);
    const firstDay = { day, week: day - weekday + 1, month: 1 }[period];
    return new RangeStatisticsCalendarInterval(period, zone, calendarDate(year, month, firstDay));
  }

  get timeZone(): string {
    return this.zone.name;
  }

  get lastDate(): CalendarDate {
    return later.day(this.localEnd, -1);
  }

  /** So many periods later, or earlier for a count below 0. */
  shifted(count: number): RangeStatisticsCalendarInterval {
    if (count === 0) return this;
    const { period, zone, localStart } = this;
    return new RangeStatisticsCalendarInterval(period, zone, later[period](localStart, count));
  }

  includes(instant: Instant | undefined): boolean {
    return instant !== undefined && instant >= this.startUtc && instant < this.endUtc;
  }

  equals(other: RangeStatisticsCalendarInterval | undefined): boolean {
    return this.period === other?.period && this.timeZone === other.timeZone && this.startUtc === other.startUtc;
  }
}

function startOf({ year, month, day }: CalendarDate, zone: Zone): Instant {
  return zone.startOfDay(year, month, day);
}
