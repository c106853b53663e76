/*
 * Checks which zone names are accepted, what the errors say, and how a zone converts between local
 * dates and instants. Expected instants are written in UTC, so the offset of the zone shows in
 * them.
 */
import { expect, it } from 'vitest';
import { type Instant, parseIso } from './instant';
import { isValidRangeTimeZone, rangeTimeZoneLocation } from './zones';

const instant = (text: string) => parseIso(text, 'utc') as Instant;

// Spaces around a name are cut off, but case has to match; offsets are no names.
it.each([
  [' Europe/Moscow ', true],
  ['Europe/Kyiv', true],
  ['Asia/Calcutta', true],
  ['UTC', true],
  ['europe/moscow', false],
  ['+03:00', false],
  ['Mars/Olympus', false],
  ['', false],
])('knows whether "%s" is a zone: %s', (name, valid) => {
  expect(isValidRangeTimeZone(name)).toBe(valid);
});

it('tells what is wrong with a name', () => {
  expect(() => rangeTimeZoneLocation('  ')).toThrow('Location timezone is empty.');
  expect(() => rangeTimeZoneLocation(' Mars/Olympus ')).toThrow(/^Unknown location timezone: Mars\/Olympus$/);
});

// Month 13, day 0 goes to January 2026 and one day back: 31 December 2025. Berlin's row is the day
// after the change to summer time, so midnight is 22:00 UTC, not 23:00.
it.each([
  ['Europe/Moscow', [2025, 1, 15], '2025-01-14T21:00:00Z'],
  ['Europe/Moscow', [2025, 13, 0], '2025-12-30T21:00:00Z'],
  ['Europe/Berlin', [2025, 3, 31], '2025-03-30T22:00:00Z'],
  // Clocks went from 23:59 to 01:00: the day began an hour late.
  ['America/Sao_Paulo', [2018, 11, 4], '2018-11-04T03:00:00Z'],
] as const)('finds the start of the day in %s, %j', (name, [year, month, day], start) => {
  expect(rangeTimeZoneLocation(name).startOfDay(year, month, day)).toBe(instant(start));
});

// At +5:30 the evening of the 19th is already 02:00 on Monday the 20th. Microseconds below the
// millisecond are dropped.
it('gives the local date and time', () => {
  const local = rangeTimeZoneLocation('Asia/Kolkata').toLocal(instant('2025-01-19T20:30:05.123456Z'));
  expect(local).toEqual({ year: 2025, month: 1, day: 20, weekday: 1, hour: 2, minute: 0, second: 5, ms: 123 });
});
