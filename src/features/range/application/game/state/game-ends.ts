import type { Work } from '@/core/async';
import type { QueuedTransition } from '../collaborators';

/** Ends that were begun and are not confirmed yet, and whether the game may still end by itself. */
export class GameEnds {
  private begun: BegunEnd | undefined;
  /** By game and action: a repeat sends the same again. */
  private readonly unconfirmed = new Map<string, QueuedTransition>();
  private automatic: 'allowed' | 'running' | 'failed' = 'allowed';

  /** Neither the local store nor the server will take anything else of this game. */
  begin(gameId: string, end: GameEnd): void {
    this.begun = { gameId, end };
  }

  /** How the game is to end, once that was begun. */
  begunOf(gameId: string | undefined): GameEnd | undefined {
    return gameId === this.begun?.gameId ? this.begun?.end : undefined;
  }

  /** The same request as before when this end was asked for already. */
  requestOf({ gameId, action }: EndKey, create: () => QueuedTransition): QueuedTransition {
    const key = `${gameId} ${action}`;
    const request = this.unconfirmed.get(key) ?? create();
    this.unconfirmed.set(key, request);
    return request;
  }

  refused({ gameId, action }: EndKey): void {
    this.unconfirmed.delete(`${gameId} ${action}`);
    this.begun = undefined;
  }

  /** The game is over. */
  recorded(): void {
    this.unconfirmed.clear();
    this.allowAutomatic();
  }

  // --- By itself

  get runsAutomatically(): boolean {
    return this.automatic === 'running';
  }

  get mayRunAutomatically(): boolean {
    return this.automatic === 'allowed';
  }

  /** The limits changed, or somebody has taken the end in hand. */
  allowAutomatic(): void {
    if (this.automatic === 'failed') this.automatic = 'allowed';
  }

  /** When it fails it is not tried again by itself: the operator decides. */
  async automatically(end: Work<void>): Promise<void> {
    this.automatic = 'running';
    try {
      await end();
      this.automatic = 'allowed';
    } catch (error) {
      this.automatic = 'failed';
      throw error;
    }
  }
}

export interface GameEnd {
  /** A cancelled game did not take place. */
  readonly status: 'finished' | 'cancelled';
  readonly reason: string;
}

interface BegunEnd {
  readonly gameId: string;
  readonly end: GameEnd;
}

interface EndKey {
  readonly gameId: string;
  readonly action: QueuedTransition['action'];
}
