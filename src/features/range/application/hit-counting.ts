import type { Watchable } from '@/core/state';

/** Tells of which games the hits are still being counted: until then nobody has won, and nobody has drawn. */
export interface HitCounting extends Watchable {
  /** By the id under which the console knows the game. */
  isCounting(gameId: string): boolean;
}
