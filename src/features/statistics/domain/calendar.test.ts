/*
 * Checks calendar days, weeks and months as pairs of UTC instants, where clock changes, the turn
 * of a year and missing midnights could shift them. Each case builds the interval around an
 * instant and may then move it by some periods.
 */
import { expect, it } from 'vitest';
import { formatUtc, instantFromMs } from '@/core/time/instant';
import { RangeStatisticsCalendarInterval, type RangeStatisticsCalendarPeriod } from './calendar';

const containing = (iso: string, period: RangeStatisticsCalendarPeriod, zone: string) =>
  RangeStatisticsCalendarInterval.containing(instantFromMs(Date.parse(iso)), period, zone);
const bounds = ({ startUtc, endUtc }: RangeStatisticsCalendarInterval) =>
  [startUtc, endUtc].map((instant) => formatUtc(instant).slice(0, 16));

// Berlin's 31 March 2024 lasts 23 hours and its 27 October lasts 25, so adding 24 hours would miss
// the end. December 2024 moved by 13 months is month 25, which carries over to January 2026.
it.each([
  ['2024-03-31T12:00Z', 'day', 'Europe/Berlin', 0, '2024-03-30T23:00', '2024-03-31T22:00'],
  ['2024-10-27T12:00Z', 'day', 'Europe/Berlin', 0, '2024-10-26T22:00', '2024-10-27T23:00'],
  ['2024-03-31T12:00Z', 'week', 'Europe/Berlin', 0, '2024-03-24T23:00', '2024-03-31T22:00'],
  ['2024-12-31T22:30Z', 'day', 'Europe/Moscow', 0, '2024-12-31T21:00', '2025-01-01T21:00'],
  ['2024-12-31T22:30Z', 'week', ' Europe/Moscow ', 0, '2024-12-29T21:00', '2025-01-05T21:00'],
  ['2024-04-03T12:00Z', 'week', 'Europe/Berlin', -1, '2024-03-24T23:00', '2024-03-31T22:00'],
  ['2024-12-15T12:00Z', 'month', 'Europe/Moscow', 13, '2025-12-31T21:00', '2026-01-31T21:00'],
  ['2025-01-31T12:00Z', 'day', 'Europe/Moscow', 1, '2025-01-31T21:00', '2025-02-01T21:00'],
] as const)('%s: the %s in %s, %i later, lasts from %s to %s', (iso, period, zone, count, start, end) => {
  expect(bounds(containing(iso, period, zone).shifted(count))).toEqual([start, end]);
});

it('leafs on past a day whose midnight the zone skips', () => {
  let day = containing('2024-03-09T12:00Z', 'day', 'America/Havana');
  const dates = [0, 1, 1].map((step) => {
    day = day.shifted(step);
    return day.localStart.day;
  });
  expect(dates).toEqual([9, 10, 11]);
  // On 10 March Havana's clocks go from 0:00 to 1:00, so the day begins at 05:00 UTC and lasts 23
  // hours.
  expect(bounds(day.shifted(-1))).toEqual(['2024-03-10T05:00', '2024-03-11T04:00']);
});

it('refuses a zone that nobody knows', () => {
  expect(() => containing('2024-03-09T12:00Z', 'day', 'Mars/Olympus')).toThrow(
    'Unknown location timezone: Mars/Olympus',
  );
});
