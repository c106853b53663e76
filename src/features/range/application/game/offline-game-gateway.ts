import type { Instant } from '@/core/time/instant';
import type {
  RangeDeviceRecord,
  RangeGameDetail,
  RangeGameDraft,
  RangeLimitAllowanceAdjustment,
  ShotEvent,
} from '@/features/range/domain';

/**
 * Runs games that live on this device under the location's signed grant; the server gets them later. Whatever
 * concerns a game goes here exactly when `ownsGame` says so.
 *
 * Every promise resolves when the change is on disk. Refused drafts and missing games fail with a StateError for the
 * operator, refused changes with a RangeOfflineGameError. Instants are those of the server clock.
 */
export interface RangeOfflineGameGateway {
  ownsGame(gameId: string): boolean;
  /** Why the board may not start a local game at that instant, for the operator; nothing when it may. */
  startBlockedReason(ask: { readonly device: RangeDeviceRecord; readonly at: Instant }): string | undefined;

  /** From then on nothing starts unless the server has been asked. */
  startsEndAt(): Instant | undefined;

  /** Stores a new game; its id and those of its lanes are local ones. */
  prepareGame(start: { readonly at: Instant; readonly draft: RangeGameDraft }): Promise<RangeGameDetail>;
  /** The game starts at `at`. Repeating it with the same instant is fine. */
  armGame(start: { readonly game: RangeGameDetail; readonly at: Instant }): Promise<RangeGameDetail>;
  markRunning(gameId: string): Promise<void>;
  /** Ends the game with zero counts; an unknown one is fine. */
  cancelPreparedGame(end: { readonly gameId: string; readonly at: Instant; readonly reason: string }): Promise<void>;

  /** Changes nothing while the game is paused or stopping already. */
  pauseGame(pause: { readonly gameId: string; readonly at: Instant }): Promise<void>;
  resumeGame(resume: { readonly gameId: string; readonly at: Instant }): Promise<void>;
  /** From now on the game can only be ended, also after a restart. */
  markStopping(gameId: string): Promise<void>;
  /** Gives the ended game with the counts of its stored shots. */
  finishGame(end: {
    readonly game: RangeGameDetail;
    readonly at: Instant;
    readonly reason?: string;
    readonly status: 'finished' | 'cancelled';
  }): Promise<RangeGameDetail>;

  /** A game of the server's has ended while that was away: the statistics know it until they are read there. */
  keepEnded(ended: RangeGameDetail): Promise<void>;

  /** The same event again changes nothing. */
  appendShot(shot: { readonly event: ShotEvent; readonly gameId: string }): Promise<void>;
  /** The same adjustment again changes nothing. */
  appendLimitAllowance(allowance: {
    readonly adjustment: RangeLimitAllowanceAdjustment;
    readonly gameId: string;
  }): Promise<void>;

  /** Under which id the server has the ended game; nothing before it does. */
  serverGameId(gameId: string): Promise<string | undefined>;
  /** True when the game was left while it was being ended. */
  requiresTerminalRecovery(gameId: string): Promise<boolean>;
}
