/*
 * Pins down which ISO-8601 texts are read, to what precision, and how instants are written back.
 * Records go through `parseUtcMilliseconds`, which floors to milliseconds, while `parseIso` keeps
 * microseconds.
 */
import { describe, expect, it } from 'vitest';
import { formatUtc, formatUtcMilliseconds, instantFromUs, parseIso, parseUtcMilliseconds } from './instant';

describe('timestamps', () => {
  // Flooring goes towards earlier time before 1970 too: .9999 is 100 µs before zero and becomes -1
  // ms, which reads .999.
  it.each([
    ['2025-01-02T03:04:05.6789Z', '2025-01-02T03:04:05.678Z'],
    [' 2025-01-02T03:04:05 ', '2025-01-02T03:04:05.000Z'],
    ['2025-01-02T05:04:05+02:00', '2025-01-02T03:04:05.000Z'],
    ['2025-01-01 22:34:05 -0430', '2025-01-02T03:04:05.000Z'],
    ['20250102T030405,5z', '2025-01-02T03:04:05.500Z'],
    ['2025-01-02', '2025-01-02T00:00:00.000Z'],
    ['1969-12-31T23:59:59.9999Z', '1969-12-31T23:59:59.999Z'],
  ])('%j reads as %s', (text, expected) => {
    expect(formatUtcMilliseconds(parseUtcMilliseconds(text, 'created_at'))).toBe(expected);
  });

  it.each(['yesterday', '2025-01-02T', '2025-01-02Z', '2025-1-2', '2025-01-02T03:04:05Z!'])('%j is none', (text) => {
    expect(() => parseUtcMilliseconds(text, 'created_at')).toThrow('created_at must be a valid ISO-8601 timestamp.');
  });

  it('keep their microseconds where the record does', () => {
    const text = '2025-01-02T03:04:05.678901Z';
    // Nine fraction digits go in, and those after the sixth are cut, not rounded: 678901999 stays
    // 678901.
    const instant = parseIso(`${text.slice(0, -1)}999Z`, 'local');
    expect(instant).toBe(Date.UTC(2025, 0, 2, 3, 4, 5, 678) * 1000 + 901);
    expect(formatUtc(instant ?? instantFromUs(0))).toBe(text);
    // -1 µs floors to -1 ms with a rest of 999, so both groups of digits read 999.
    expect(formatUtc(instantFromUs(-1))).toBe('1969-12-31T23:59:59.999999Z');
  });

  it('without a zone may mean the clock on the wall', () => {
    // The expected value is built from local fields as well, so this holds in whatever zone the
    // test runs.
    expect(parseIso('2025-07-02T03:04:05', 'local')).toBe(new Date(2025, 6, 2, 3, 4, 5).getTime() * 1000);
  });
});
