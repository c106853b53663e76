import type { Watchable } from '@/core/state';
import { GameStatus, type RangeServerGame } from '@/features/range/domain';

/** Tells of which games the hits are still being counted: until then nobody has won, and nobody has drawn. */
export interface HitCounting extends Watchable {
  /** By the id under which the console knows the game. */
  isCounting(gameId: string): boolean;
}

/** The game is over, and its result is not final. */
export function awaitsHits(hits: HitCounting, { id, status }: Pick<RangeServerGame, 'id' | 'status'>): boolean {
  return GameStatus.isTerminal(status) && hits.isCounting(id);
}
