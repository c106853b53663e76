/*
 * Turns instants into Russian-style date and time texts. `dateParts` resolves an instant in a zone
 * and pads the numbers, and `dateText` wraps a small template into a function that does this
 * before writing. The month names stand apart and are not used by these formats.
 */
import { type Instant, toMs } from '@/core/time/instant';
import type { Zone } from '@/core/time/zones';

interface DateParts {
  readonly year: string;
  readonly month: string;
  readonly day: string;
  readonly hour: string;
  readonly minute: string;
  readonly second: string;
  readonly ms: string;
}

/**
 * `width` is a minimum: 5 becomes `05`, while a longer number is left uncut.
 */
const padded = (n: number, width = 2) => String(n).padStart(width, '0');

/** The parts of an instant in a location's zone, or in the phone's own. */
export function dateParts(instant: Instant, zone: Zone | 'phone'): DateParts {
  // With `phone`, the same instant can read differently on devices set to different zones.
  const local = zone === 'phone' ? phoneParts(new Date(toMs(instant))) : zone.toLocal(instant);
  return {
    year: padded(local.year, 4),
    month: padded(local.month),
    day: padded(local.day),
    hour: padded(local.hour),
    minute: padded(local.minute),
    second: padded(local.second),
    ms: padded(local.ms, 3),
  };
}

/**
 * `Date` counts months from 0, so March arrives as 2 and needs the `+ 1` to be written as `03`.
 */
function phoneParts(date: Date) {
  return {
    year: date.getFullYear(),
    month: date.getMonth() + 1,
    day: date.getDate(),
    hour: date.getHours(),
    minute: date.getMinutes(),
    second: date.getSeconds(),
    ms: date.getMilliseconds(),
  };
}

type DateText = (instant: Instant, zone: Zone | 'phone') => string;

function dateText(write: (parts: DateParts) => string): DateText {
  return (instant, zone) => write(dateParts(instant, zone));
}

/** 05.03.2026 */
export const dayText = dateText((d) => `${d.day}.${d.month}.${d.year}`);
/** 05.03 */
export const shortDayText = dateText((d) => `${d.day}.${d.month}`);
/** 07:08 */
export const timeText = dateText((d) => `${d.hour}:${d.minute}`);
/** 05.03.2026, 09:07 */
export const dayAndTimeText = dateText((d) => `${d.day}.${d.month}.${d.year}, ${d.hour}:${d.minute}`);
/** 05.03.2025 09:07 */
export const dayTimeText = dateText((d) => `${d.day}.${d.month}.${d.year} ${d.hour}:${d.minute}`);
/** 05.03 в 09:07 */
export const shortDayAtTimeText = dateText((d) => `${d.day}.${d.month} в ${d.hour}:${d.minute}`);

/** 05.03.2024 · 10:08:09.012 */
export const exactTimeText = dateText(
  (d) => `${d.day}.${d.month}.${d.year} · ${d.hour}:${d.minute}:${d.second}.${d.ms}`,
);

/**
 * For use after a day number, as in «5 марта». Indexes start at 0, so month 3 is found at index 2.
 */
export const monthsGenitive = [
  'января',
  'февраля',
  'марта',
  'апреля',
  'мая',
  'июня',
  'июля',
  'августа',
  'сентября',
  'октября',
  'ноября',
  'декабря',
] as const;

/**
 * For a month standing without a day, in the same order and with the same indexes as the genitive
 * list.
 */
export const monthsNominative = [
  'Январь',
  'Февраль',
  'Март',
  'Апрель',
  'Май',
  'Июнь',
  'Июль',
  'Август',
  'Сентябрь',
  'Октябрь',
  'Ноябрь',
  'Декабрь',
] as const;
