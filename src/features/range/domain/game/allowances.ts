import type { Fields } from '@/core/json';

/** What operators gave on top of a game's or a lane's limits, and in how many steps. */
export interface Allowances {
  readonly extraShotsGranted: number;
  readonly shotAllowanceAdjustmentCount: number;
  readonly extraTimeGrantedMs: number;
  readonly timeAllowanceAdjustmentCount: number;
  readonly limitAllowanceAdjustmentCount: number;
}

/** The counters rebuilt from recorded shots and allowances. */
export interface StatisticsOverlay extends Allowances {
  readonly shotsCount: number;
}

export function readAllowances(f: Fields) {
  return {
    extraShotsGranted: f.intOr('extra_shots_granted', 0),
    shotAllowanceAdjustmentCount: f.intOr('shot_allowance_adjustment_count', 0),
    extraTimeGrantedMs: f.intOr('extra_time_granted_ms', 0),
    timeAllowanceAdjustmentCount: f.intOr('time_allowance_adjustment_count', 0),
    limitAllowanceAdjustmentCount: isSent(f, 'limit_allowance_adjustment_count')
      ? f.intOr('limit_allowance_adjustment_count', 0)
      : undefined,
  };
}

/** Null counts as sent, unlike a missing key. */
export function isSent(f: Fields, key: string): boolean {
  return f.raw(key) !== undefined;
}

/** Servers that know no common counter send one for shots and one for time. */
export function limitAdjustmentCount(given: Partial<Allowances>): number {
  return (
    given.limitAllowanceAdjustmentCount ??
    (given.shotAllowanceAdjustmentCount ?? 0) + (given.timeAllowanceAdjustmentCount ?? 0)
  );
}

export function withAllowanceAdded(now: Allowances, shots: number, timeMs: number): Allowances {
  return {
    extraShotsGranted: now.extraShotsGranted + shots,
    shotAllowanceAdjustmentCount: now.shotAllowanceAdjustmentCount + (shots > 0 ? 1 : 0),
    extraTimeGrantedMs: now.extraTimeGrantedMs + timeMs,
    timeAllowanceAdjustmentCount: now.timeAllowanceAdjustmentCount + (timeMs > 0 ? 1 : 0),
    limitAllowanceAdjustmentCount: now.limitAllowanceAdjustmentCount + 1,
  };
}
