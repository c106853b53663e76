import { logFailure } from '@/core/log';
import type { Instant } from '@/core/time/instant';
import {
  ended,
  hasEnded,
  type RangeOfflineLocalGame,
  type RangeOfflineLocalGameDetail,
  type RangeOfflineScope,
  type RecordedEnd,
  serverDetail,
  stopping,
} from '@/features/offline/domain';
import type { LocalGameStore } from '../data/local-game-store';

export async function endLeftGames(
  store: LocalGameStore,
  isClosed: (scope: RangeOfflineScope) => boolean,
): Promise<void> {
  for (const { clientGameId, scope } of await store.unended()) {
    const left = isClosed(scope) && (await store.load(clientGameId));
    if (left) await endLeftGame(store, left);
  }
}

/**
 * Nobody can go on with it: it ends at the last moment that is known of it. Whoever fired has paid; a game without a
 * shot did not take place.
 */
async function endLeftGame(
  store: LocalGameStore,
  {
    game: { clientGameId, createdAt, startedAt = createdAt, pausedAt = startedAt },
    shotEvents,
  }: RangeOfflineLocalGameDetail,
): Promise<void> {
  const at = Math.max(startedAt, pausedAt, ...shotEvents.map(({ shotAt }) => shotAt)) as Instant;
  const end: RecordedEnd =
    shotEvents.length > 0
      ? { status: 'finished', at, reason: 'restored_terminal_recovery' }
      : { status: 'cancelled', at, reason: 'recovered_incomplete_start' };
  await store.change(clientGameId, { change: (local) => ended(local, end), countShots: true });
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
    if (!detail || hasEnded(detail.game)) continue;
    if (canGoOn(detail)) recovered.push(detail);
    else await endLeftGame(store, detail);
  }
  return recovered;
}

/** One that storage has damaged must not keep the location closed. The server gets what is left of it. */
function canGoOn(detail: RangeOfflineLocalGameDetail): boolean {
  try {
    const { game, lanes } = serverDetail(detail);
    return Boolean(game.status) && lanes.length > 0;
  } catch (error) {
    logFailure('read a local game', error);
    return false;
  }
}
