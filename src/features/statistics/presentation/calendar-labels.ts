/*
 * Puts a calendar interval into Russian words, with one format for each kind of period, and names
 * the buttons that step to the neighbouring one.
 */
import { monthsGenitive, monthsNominative } from '@/core/text';
import type { CalendarDate, RangeStatisticsCalendarInterval, RangeStatisticsCalendarPeriod } from '../domain';

/**
 * Months count from 1 and the names from 0, so month 3 reads index 2.
 */
const dayAndMonth = ({ day, month }: CalendarDate) => `${day} ${monthsGenitive[month - 1]}`;
const fullDate = (date: CalendarDate) => `${dayAndMonth(date)} ${date.year}`;

const labels: Readonly<Record<RangeStatisticsCalendarPeriod, (first: CalendarDate, last: CalendarDate) => string>> = {
  day: fullDate,
  week: weekLabel,
  month: ({ month, year }) => `${monthsNominative[month - 1]} ${year}`,
};

/** 5 марта 2024, 4–10 марта 2024, Март 2024 */
export function calendarIntervalLabel({ period, localStart, lastDate }: RangeStatisticsCalendarInterval): string {
  return labels[period](localStart, lastDate);
}

/**
 * The left date names only what differs from the right one: 30 декабря 2024 – 5 января 2025, 26
 * февраля – 3 марта 2024, 4–10 марта 2024.
 */
function weekLabel(first: CalendarDate, last: CalendarDate): string {
  if (first.year !== last.year) return `${fullDate(first)} – ${fullDate(last)}`;
  if (first.month !== last.month) return `${dayAndMonth(first)} – ${fullDate(last)}`;
  return `${first.day}–${fullDate(last)}`;
}

export const stepLabels: Readonly<Record<RangeStatisticsCalendarPeriod, { back: string; forward: string }>> = {
  day: { back: 'Предыдущий день', forward: 'Следующий день' },
  week: { back: 'Предыдущая неделя', forward: 'Следующая неделя' },
  month: { back: 'Предыдущий месяц', forward: 'Следующий месяц' },
};
