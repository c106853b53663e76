import { RangeApiException } from '@/core/api';
import { FormatError } from '@/core/errors';
import type { RangeStatisticsCalendarInterval, RangeStatisticsCalendarPeriod } from '../domain';
import type { StatisticsQuestion } from './statistics-server';

export interface Wish {
  readonly locationId: string | undefined;
  readonly period: RangeStatisticsCalendarPeriod;
  /** Nothing: the one of the present moment. */
  readonly interval?: RangeStatisticsCalendarInterval;
}

/**
 * - `background`: what is on screen stays until there is something newer.
 * - `foreground`: somebody waits for it.
 * - `navigation`: the same, and they may leaf on meanwhile.
 * - `switch`: another period or location, which the arrows have to wait for.
 */
export type LoadKind = 'background' | 'foreground' | 'navigation' | 'switch';

export interface Load {
  readonly wish: Wish;
  readonly kind: LoadKind;
  done: Promise<void>;
}

export interface Failure {
  readonly wish: Wish;
  readonly code: string;
  readonly message: string;
}

/** Somebody has chosen what is being loaded. */
export function isChoice({ kind }: Load): boolean {
  return kind === 'navigation' || kind === 'switch';
}

export function isSameWish(a: Wish, b: Wish): boolean {
  const isSameInterval = a.interval ? a.interval.equals(b.interval) : b.interval === undefined;
  return a.locationId === b.locationId && a.period === b.period && isSameInterval;
}

export function explain(error: unknown, question: StatisticsQuestion | undefined): Pick<Failure, 'code' | 'message'> {
  if (error instanceof RangeApiException) return { code: error.code, message: error.message };
  if (question && error instanceof FormatError) {
    return { code: 'invalid_response', message: 'Сервер вернул некорректную статистику.' };
  }
  return { code: 'statistics_refresh_failed', message: 'Не удалось обновить статистику.' };
}

const waitsMs = { first: 5000, longest: 60_000 };

/** Nobody tells of a server that was away for a moment only: it is asked again, after each failure twice as late. */
export class NextTry {
  private readonly run: () => void;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private waitMs = waitsMs.first;

  constructor(run: () => void) {
    this.run = run;
  }

  plan(): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(this.run, this.waitMs);
    this.waitMs = Math.min(this.waitMs * 2, waitsMs.longest);
  }

  cancel(): void {
    clearTimeout(this.timer);
    this.waitMs = waitsMs.first;
  }
}
