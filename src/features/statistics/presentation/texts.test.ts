/*
 * Fixes the exact Russian wording of the statistics: names of intervals, added limits, ratios and
 * the sentence for screen readers. Two tables pair inputs with the expected text, and a last test
 * checks one whole spoken sentence.
 */
import { expect, it } from 'vitest';
import { RangeStatisticsCalendarInterval } from '../domain';
import { at, game, tabletGame } from '../testing/tablet-game';
import { calendarIntervalLabel } from './calendar-labels';
import { addedLimitsLabel, allowanceAmount, metricAllowance, ratioText, spokenGame } from './texts';

// Weeks run from Monday to Sunday, and a month or year shared by both ends is written once. 1
// March 2024 is a Friday, so its week starts on 26 February and both months are named.
it.each([
  ['day', '2024-03-05', '5 марта 2024'],
  ['month', '2024-03-05', 'Март 2024'],
  ['week', '2024-03-05', '4–10 марта 2024'],
  ['week', '2024-03-01', '26 февраля – 3 марта 2024'],
  ['week', '2025-01-01', '30 декабря 2024 – 5 января 2025'],
] as const)('the %s of %s is called %s', (period, date, label) => {
  // Noon UTC is 15:00 in Moscow, the same date, so the time zone cannot shift the case to a
  // neighbouring day.
  const interval = RangeStatisticsCalendarInterval.containing(at(`${date}T12:00:00Z`), period, 'Europe/Moscow');
  expect(calendarIntervalLabel(interval)).toBe(label);
});

/**
 * The adjustment count stays 2 even when both amounts are 0: a game changed by hand with nothing
 * added.
 */
const extended = (extraShotsGranted: number, extraTimeGrantedMs: number) =>
  game('gam_1', { extraShotsGranted, extraTimeGrantedMs, limitAllowanceAdjustmentCount: 2 });

// The calls run while the table is built, so each row already holds the finished text, which also
// names the test. 21 and 11 check the plural: 21 takes the singular form, 11 does not.
it.each([
  [addedLimitsLabel(extended(3, 1500)), 'Добавлено +3 выстрела · +1,5 сек времени'],
  [addedLimitsLabel(extended(21, 0)), 'Добавлено +21 выстрел'],
  [addedLimitsLabel(extended(0, 0)), 'Лимит игры изменён вручную'],
  [allowanceAmount(2, 90_000), '+2 выстрела · +1 мин 30 сек'],
  [allowanceAmount(2, 90_000, { compact: true }), '+2 выстр. · +1 мин 30 сек'],
  [allowanceAmount(0, 0), '—'],
  [metricAllowance(21 * 60_000), '21 минута'],
  [metricAllowance(3000), '3 секунды'],
  [metricAllowance(90_000), '1 мин 30 сек'],
  [ratioText({ hits: 7, shots: 21 }), '7 из 21 выстрела'],
  [ratioText({ hits: 5, shots: 11 }), '5 из 11 выстрелов'],
  [ratioText({ hits: 0, shots: 0 }), 'Нет выстрелов'],
])('%s', (text, expected) => {
  expect(text).toBe(expected);
});

it('a game is read aloud with all that its card shows', () => {
  // The helper keeps the game inside detail; a row of the list has it at the top, so it is lifted
  // out here.
  const [row] = [tabletGame('a', { game: { title: 'Пробная', extraShotsGranted: 5 } })].map(
    ({ detail, ...offline }) => ({
      ...offline,
      game: detail.game,
      isOffline: true,
    }),
  );
  expect(row && spokenGame(row, 75_000)).toBe(
    'Пробная, ЗАВЕРШЕНА, 5 выстрелов, 5 попаданий, длительность 1 мин 15 сек, игра изменена вручную, ' +
      'добавлено 5 выстрелов, ожидает синхронизации',
  );
});
