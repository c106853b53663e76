/*
 * Checks the text helpers of this folder against tables of input and expected wording: word forms,
 * amounts, durations, limits, lanes and names. Functions that share a table take different units,
 * so a row carries its function along with the number.
 */
import { expect, it } from 'vitest';
import {
  allowance,
  clockUp,
  compact,
  count,
  initial,
  lanesText,
  limitLabel,
  money,
  oneDecimal,
  onLanes,
  orDash,
  personName,
  roundHalfAway,
  shooting,
  shotsWord,
} from '.';

it.each([
  [1, '1 выстрел'],
  [3, '3 выстрела'],
  [5, '5 выстрелов'],
  [11, '11 выстрелов'],
  [21, '21 выстрел'],
  [112, '112 выстрелов'],
  [122, '122 выстрела'],
])('%i shots are counted in their own word form', (n, text) => {
  expect(count(n, ...shotsWord)).toBe(text);
});

// 123456705 splits into 1234567 units and 5 cents, padded to `05`; 0 reads `0 RUB` because this
// style has no `free` text.
it.each([
  [0, '\u2009', '0 RUB'],
  [150_000, '\u2009', '1\u2009500 RUB'],
  [123_456_705, '\u00A0', '1\u00A0234\u00A0567,05 RUB'],
  [100_050, '', '1000,50 RUB'],
] as const)('%i minor units, grouped by %j, read %s', (minor, group, text) => {
  expect(money(minor, 'RUB', { group })).toBe(text);
});

// `clockUp` and `allowance` take milliseconds, `compact` and `limitLabel` seconds. 1 ms already
// shows as a second on `clockUp`, while `shooting` drops the last 999 ms and keeps 62 minutes
// instead of turning to hours.
it.each([
  [clockUp, 0, '00:00'],
  [clockUp, 1, '00:01'],
  [clockUp, 3_600_000, '01:00:00'],
  [clockUp, 360_000_000, '99:59:59'],
  [compact, 254, '4 мин 14 сек'],
  [compact, 120, '2 мин'],
  [allowance, 0, '0 сек'],
  [allowance, 1500, '1,5 сек'],
  [allowance, 90_500, '90,5 сек'],
  [allowance, 90_000, '1 мин 30 сек'],
  [limitLabel, 59, '59 сек.'],
  [limitLabel, 60, '1 мин.'],
  [limitLabel, 254, '4:14 мин.'],
  [shooting, 3_725_999, '62 мин 05 сек'],
  [oneDecimal, 33.333, '33.3'],
  [oneDecimal, 50, '50'],
  [roundHalfAway, -2.5, -3],
] as [(n: number) => unknown, number, unknown][])('%o of %d is %s', (write, n, text) => {
  expect(write(n)).toBe(text);
});

// Lanes given as 3, 2 are named in rising order; one without a number goes by its quoted name.
it.each([
  [[{ laneNumber: 2, name: 'a' }], 'рубеж 2', 'на рубеже 2'],
  [[{ name: 'Kelo 1' }], 'рубеж «Kelo 1»', 'на рубеже «Kelo 1»'],
  [[3, 2].map((laneNumber) => ({ laneNumber, name: 'a' })), 'рубежи 2 и 3', 'на рубежах 2 и 3'],
  [[1, 2, 4].map((laneNumber) => ({ laneNumber, name: 'a' })), 'рубежи 1, 2 и 4', 'на рубежах 1, 2 и 4'],
])('%o are called so', (lanes, which, where) => {
  expect([lanesText(lanes), onLanes(lanes)]).toEqual([which, where]);
});

it('people and missing texts', () => {
  expect(personName(' Анна ', undefined)).toBe('Анна');
  expect(personName('Анна', 'Ким')).toBe('Анна Ким');
  // The emoji is several code points joined into one visible character, so cutting after the first
  // would break it.
  expect(initial(' 👩‍🚀анна')).toBe('👩‍🚀');
  expect(orDash(' ')).toBe('—');
});
