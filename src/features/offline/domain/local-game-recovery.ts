import type { RangeLimitAllowanceAdjustment, RangeShotAllowanceAdjustment, ShotEvent } from '@/features/range/domain';

/** What the server refused to count for one of its games; the statistics add it to the server's figures. */
export interface RangeLocalGameStatisticsRecovery {
  readonly locationId: string;
  readonly gameId: string;
  readonly shotAllowanceAdjustments: readonly RangeShotAllowanceAdjustment[];
  readonly limitAllowanceAdjustments: readonly RangeLimitAllowanceAdjustment[];
  readonly shotEvents: readonly ShotEvent[];
}
