/*
 * Turns limits into what is drawn: texts, with a dash for an unknown value and ∞ for an unlimited
 * one, and the filled share of a track.
 */
import { minSec } from '@/core/text';
import { type KeloLimitsSnapshot, maxLimit, unlimited } from '@/features/devices/domain';

/** Without shots an unlimited time is worth nothing. */
export function timeLeft({ shots, timeSeconds }: KeloLimitsSnapshot): number {
  return shots === 0 && timeSeconds === unlimited ? 0 : timeSeconds;
}

export function formatShots(shots: number | undefined): string {
  if (shots === undefined) return '—';
  return shots === unlimited ? '∞' : String(shots);
}

export function formatTime(seconds: number | undefined): string {
  if (seconds === undefined) return '—';
  return seconds === unlimited ? '∞' : minSec(seconds);
}

/** How far a track is filled, 0 to 1. */
export function limitShare(value: number | undefined, maximum: number | undefined): number {
  if (value === undefined) return 0;
  if (value === unlimited) return 1;
  // A maximum that is missing or below 1 gives way to `maxLimit`: 5 of 20 fills 0.25, and 30 of 20
  // is held at 1.
  const full = maximum !== undefined && maximum >= 1 ? maximum : maxLimit;
  return Math.min(Math.max(value / full, 0), 1);
}
