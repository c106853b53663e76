import type { Instant } from '@/core/time/instant';
import {
  ended,
  hasEnded,
  type RangeOfflineLocalGame,
  type RangeOfflineLocalGameDetail,
  type RangeOfflineScope,
  stopping,
} from '@/features/offline/domain';
import type { LocalGameStore } from '../data/local-game-store';

/**
 * Settles the games of a location that a restart has cut off, and gives those that go on. One that was never armed did
 * not take place; the boards of one that was being armed may hold its limits, so it has to be ended like a running one.
 */
export async function recoverLocalGames(
  store: LocalGameStore,
  scope: RangeOfflineScope,
  at: Instant,
): Promise<RangeOfflineLocalGameDetail[]> {
  const settle = (game: RangeOfflineLocalGame) => {
    if (game.state === 'prepared') return ended(game, { status: 'cancelled', at, reason: 'interrupted_start' });
    return game.state === 'armed' ? stopping(game) : game;
  };
  const recovered: RangeOfflineLocalGameDetail[] = [];
  for (const { clientGameId } of await store.unended(scope)) {
    const detail = await store.change(clientGameId, { change: settle });
    if (detail && !hasEnded(detail.game)) recovered.push(detail);
  }
  return recovered;
}
