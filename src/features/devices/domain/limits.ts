import { ArgumentError } from '@/core/errors';
import type { BoardLimits, BoardStatistics } from '@/platform/board-connection';
import type { BleId } from '@/platform/ports';

/** Remaining shots and seconds, 0 to 255 each; 255 is unlimited, 0/0 is blocked. */
export type KeloLimitsSnapshot = BoardLimits;
export type KeloStatsSnapshot = BoardStatistics;

export const unlimited = 255;
export const maxLimit = 254;
/** Why a counter cannot be raised so far. */
export const aboveMaxLimit: Readonly<Record<keyof KeloLimitsSnapshot, string>> = {
  shots: `Остаток выстрелов на плате не может превышать ${maxLimit}.`,
  timeSeconds: 'Остаток времени на плате не может превышать 4 мин 14 сек.',
};
export const blockedLimits: KeloLimitsSnapshot = { shots: 0, timeSeconds: 0 };

export function isBlocked(limits: KeloLimitsSnapshot): boolean {
  return limits.shots === 0 && limits.timeSeconds === 0;
}

/** What a board allows by itself once it is switched on, or is left of that. */
export function isFromPowerOn({ shots, timeSeconds }: KeloLimitsSnapshot, initialShots: number | null): boolean {
  return timeSeconds === unlimited && shots <= (initialShots ?? 0);
}

export function sameLimits(a: KeloLimitsSnapshot, b: KeloLimitsSnapshot): boolean {
  return a.shots === b.shots && a.timeSeconds === b.timeSeconds;
}

/**
 * `verifiedReadback`: written limits can be read back. `firmwareUpdateRequired`: they can only be written.
 * `unavailable`: the board has none.
 */
export type KeloLimitsSafetyCapability = 'unknown' | 'verifiedReadback' | 'firmwareUpdateRequired' | 'unavailable';

/** Shots and seconds to add to a running game. */
export class KeloLimitAllowanceChange {
  readonly shots: number;
  readonly timeSeconds: number;

  constructor({ shots = 0, timeSeconds = 0 }: { readonly shots?: number; readonly timeSeconds?: number }) {
    requireAllowance(shots, 'shots');
    requireAllowance(timeSeconds, 'timeSeconds');
    if (shots === 0 && timeSeconds === 0) throw new ArgumentError('At least one limit allowance must be added');
    this.shots = shots;
    this.timeSeconds = timeSeconds;
  }
}

function requireAllowance(value: number, name: string): void {
  if (Number.isInteger(value) && value >= 0 && value <= maxLimit) return;
  throw new ArgumentError(`must be between 0 and ${maxLimit}`, name, value);
}

/** `after` is exactly `before` plus the change, whatever ran down meanwhile. */
export interface KeloLimitAllowanceAdjustmentResult {
  readonly before: KeloLimitsSnapshot;
  readonly change: KeloLimitAllowanceChange;
  readonly after: KeloLimitsSnapshot;
}

export type KeloInitialShotsSettingPhase = 'unavailable' | 'loading' | 'ready' | 'saving' | 'failed';

export interface KeloInitialShotsSettingSnapshot {
  readonly phase: KeloInitialShotsSettingPhase;
  /** Shots that the board allows when it is switched on: 0 blocked, 255 unlimited. */
  readonly value?: number;
  readonly text?: string;
}

export interface KeloShotLimitDecreaseEvent {
  readonly deviceId: BleId;
  readonly previousShots: number;
  readonly shots: number;
}
