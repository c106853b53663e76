import type { Instant } from '@/core/time/instant';
import type { RangeGameDetail, RangeServerGame } from '@/features/range/domain';
import type { RangeShotStatistic } from './shot';

/** One game of the list. */
export interface RangeStatisticsGame {
  readonly game: RangeServerGame;
  readonly locationId: string;
  readonly locationName: string;
  /** The tablet's own id of a game that was played without the server. */
  readonly clientGameId?: string;
  /** Missing until the server has the game. */
  readonly serverGameId?: string;
  /** This tablet holds the game, whether the server has it too or not. */
  readonly isOffline: boolean;
  readonly pendingUpload: boolean;
  /** The server has refused the game for good. */
  readonly needsAttention: boolean;
  /** Why, by the server's code. */
  readonly refusal?: string;
}

export interface RangeStatisticsGameDetails {
  readonly detail: RangeGameDetail;
  readonly shots: readonly RangeShotStatistic[];
}

export function gameKey(locationId: string, gameId: string): string {
  return `${locationId}\0${gameId}`;
}

/** When a game counts: when it was started, or made when it never was. */
export function gameTime({ startedAt, createdAt }: RangeServerGame): Instant | undefined {
  return startedAt ?? createdAt;
}

/** Games without any time come last. */
export function newestFirst({ game: a }: RangeStatisticsGame, { game: b }: RangeStatisticsGame): number {
  return (gameTime(b) ?? 0) - (gameTime(a) ?? 0) || (a.id < b.id ? 1 : a.id > b.id ? -1 : 0);
}
