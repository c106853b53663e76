import type { Watchable } from '@/core/state';
import { GameStatus, type HitTally, type RangeServerGame } from '@/features/range/domain';

/** What this console knows of the hits of its games. Each is named by the id under which the console knows it. */
export interface HitCounting extends Watchable {
  /** Until then nobody has won, and nobody has drawn: not all hits are with the server, or the score was not read since. */
  isCounting(gameId: string): boolean;
  /** What the score lacks, once everything is counted. Nothing when that was done at another console. */
  tallyOf(gameId: string): HitTally | undefined;
}

/** The game is over, and its result is not final. */
export function awaitsHits(hits: HitCounting, { id, status }: Pick<RangeServerGame, 'id' | 'status'>): boolean {
  return GameStatus.isTerminal(status) && hits.isCounting(id);
}
