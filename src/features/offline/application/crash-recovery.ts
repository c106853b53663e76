import type { Instant } from '@/core/time/instant';
import {
  ended,
  hasEnded,
  type RangeOfflineLocalGame,
  type RangeOfflineLocalGameDetail,
  type RangeOfflineScope,
  type RecordedEnd,
  stopping,
} from '@/features/offline/domain';
import type { LocalGameStore } from '../data/local-game-store';

/**
 * Ends games that nobody can go on with, at the last moment that is known of them. Whoever fired has paid; a game
 * without a shot did not take place.
 */
export async function endLeftGames(
  store: LocalGameStore,
  isClosed: (scope: RangeOfflineScope) => boolean,
): Promise<void> {
  for (const { clientGameId, scope } of await store.unended()) {
    const { game, shotEvents = [] } = (isClosed(scope) && (await store.load(clientGameId))) || {};
    if (!game) continue;
    const { createdAt, startedAt = createdAt, pausedAt = startedAt } = game;
    const at = Math.max(startedAt, pausedAt, ...shotEvents.map(({ shotAt }) => shotAt)) as Instant;
    const end: RecordedEnd =
      shotEvents.length > 0
        ? { status: 'finished', at, reason: 'restored_terminal_recovery' }
        : { status: 'cancelled', at, reason: 'recovered_incomplete_start' };
    await store.change(clientGameId, { change: (local) => ended(local, end), countShots: true });
  }
}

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
    await store.change(clientGameId, { change: settle });
    const detail = await store.load(clientGameId);
    if (detail && !hasEnded(detail.game)) recovered.push(detail);
  }
  return recovered;
}
