import type { Instant } from '@/core/time/instant';
import type { FinishRule, RangeLimitAllowanceAdjustment, ShotEvent } from '@/features/range/domain';
import type { RangeOfflineScope } from './scope';

export type RangeOfflineGameState = 'prepared' | 'armed' | 'running' | 'paused' | 'stopping' | 'finished' | 'cancelled';

/** `needsAttention`: the server refused the game for good. */
export type RangeOfflineSyncState = 'pending' | 'imported' | 'needsAttention';

/** A game that was started on this device and that the server gets after its end. */
export interface RangeOfflineLocalGame {
  readonly clientGameId: string;
  readonly clientRequestId: string;
  readonly scope: RangeOfflineScope;
  readonly grantId: string;
  /** The installation to which the grant was issued. */
  readonly installationId: string;
  readonly state: RangeOfflineGameState;
  readonly title?: string;
  readonly gameModeId?: string;
  readonly shotLimit?: number;
  readonly timeLimitMs?: number;
  readonly finishRule: FinishRule;
  readonly countdownMs: number;
  readonly priceAmountMinor?: number;
  readonly currency?: string;
  readonly createdAt: Instant;
  readonly startedAt?: Instant;
  readonly armedMonotonicUs?: number;
  readonly pausedAt?: Instant;
  readonly pauseAccumulatedMs: number;
  readonly endedAt?: Instant;
  readonly endReason?: string;
  readonly syncState: RangeOfflineSyncState;
  /** Why the server refused the game. */
  readonly syncErrorCode?: string;
  /** Set once the server has the game. */
  readonly serverGameId?: string;
}

export interface LocalLaneResults {
  readonly shotsCount: number;
  readonly hitsCount: number;
  readonly scoreTotal: number;
}

/** The results are those at the end of the game. */
export interface RangeOfflineLocalLane extends LocalLaneResults {
  readonly clientLaneId: string;
  readonly deviceId: string;
  readonly serialNumber: string;
  readonly deviceDisplayName: string;
  readonly laneNumber: number;
  readonly playerId?: string;
  readonly playerLabel?: string;
  /** The limits that hold for the lane, whether its own or those of the game. */
  readonly shotLimit?: number;
  readonly timeLimitMs?: number;
}

export interface RangeOfflineLocalGameDetail {
  readonly game: RangeOfflineLocalGame;
  readonly lanes: readonly RangeOfflineLocalLane[];
  readonly shotEvents: readonly ShotEvent[];
  readonly adjustments: readonly RangeLimitAllowanceAdjustment[];
}

/** What one run of imports did. */
export interface RangeOfflineSyncSummary {
  readonly imported: number;
  readonly refused: number;
  /** Left for a later run. */
  readonly postponed: number;
}
