import type { RangeOfflineScope } from './scope';

/** A game that a tablet has and the server has not. */
export interface WaitingGame {
  readonly scope: RangeOfflineScope;
  /** Why the server has refused it for good. */
  readonly refusal?: string;
}

/** What somebody who is not signed in has left on this tablet. */
export interface LeftGames {
  readonly userId: string;
  readonly name: string;
  readonly games: readonly WaitingGame[];
}
