import { RangeApiException } from '@/core/api';
import { logFailure } from '@/core/log';
import { Broadcast } from '@/core/state';
import { GameStatus, type RangeGameDetail, type RangeServerGame } from '@/features/range/domain';
import type { LanesContext } from './lanes-context';

/**
 * Ends count as soon as they are on disk. Somebody has to know when the server refuses one later: there the game goes
 * on, and its lanes stay busy. Where only a right was missing it is sent until it is taken: rights come back.
 */
export class RefusedEnds {
  /** Each game once. */
  readonly news = new Broadcast<RangeServerGame>();
  private readonly lanes: LanesContext;
  private readonly told = new Set<string>();

  constructor(lanes: LanesContext) {
    this.lanes = lanes;
  }

  async tell(): Promise<void> {
    const { games, collaborators } = this.lanes;
    const { operations } = collaborators;
    const { outbox } = games;
    if (!outbox || !operations.canPerformServerMutations) return;
    try {
      for (const { id, gameId, lacksRight } of await outbox.refusedEnds(operations.scope)) {
        // It can still be ended from its lane, where the reason stands.
        if (games.all.some((game) => game.hasActiveGame && game.activeGame?.game.id === gameId)) continue;
        const detail = await this.findGame(gameId);
        const goesOn = detail !== undefined && !GameStatus.isTerminal(detail.game.status);
        await (goesOn && lacksRight ? outbox.sendAgain([id]) : outbox.discardNeedsAttention([id]));
        if (!goesOn || this.told.has(gameId)) continue;
        this.told.add(gameId);
        this.news.emit(detail.game);
      }
    } catch (error) {
      logFailure('look for ends that the server has refused', error);
    }
  }

  private async findGame(gameId: string): Promise<RangeGameDetail | undefined> {
    const { operations, serverGate } = this.lanes.collaborators;
    try {
      return await serverGate.run(() => operations.loadGameDetailInBackground(gameId));
    } catch (error) {
      if (error instanceof RangeApiException && error.code === 'game_not_found') return undefined;
      throw error;
    }
  }
}
