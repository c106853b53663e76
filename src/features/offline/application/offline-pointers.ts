import { ArgumentError } from '@/core/errors';
import { logFailure } from '@/core/log';
import {
  GameRuleOverrides,
  GameStatus,
  LaneLimitOverrides,
  laneRuntimeKey,
  type RangeActiveGameStores,
  type RangeGameDetail,
  RangeGameDraft,
  RangeGameFinanceDraft,
  RangeGameLaneDraft,
} from '@/features/range/domain';
import type { RangeOfflineCoordinator } from './offline-coordinator';

interface OfflinePointers {
  /** The local games that still run at the location. */
  readonly games: readonly RangeGameDetail[];
  readonly deviceIds: readonly string[];
  readonly offline: Pick<RangeOfflineCoordinator, 'loadLocalGame'>;
  readonly store: RangeActiveGameStores;
  /** The owner of the location's games of several lanes. */
  readonly locationKey: string;
}

/**
 * Tells the owners of the location's games which local games are theirs to take back. The offline store knows best which
 * of them still run; games of the server are left alone.
 */
export async function restoreOfflineActivePointers(pointers: OfflinePointers): Promise<void> {
  const { games, deviceIds, store, locationKey } = pointers;
  const laneKeys = new Set(deviceIds.map((id) => laneRuntimeKey(locationKey, id)));
  for (const key of [locationKey, ...laneKeys]) await followEnd(pointers, key);
  const running = games.filter(({ game, lanes }) => lanes.length > 0 && !GameStatus.isTerminal(game.status));
  for (const detail of running) {
    const key = ownerOf(detail, locationKey);
    // A start that failed on a full tablet may have left its game beside the one that was sold after it.
    const current = await store.load(key);
    const isPassed = current !== detail.game.id && running.some(({ game }) => game.id === current);
    if (!isPassed) await keepGame(store, key, detail);
  }
}

/** Its guns may have been away when it ended, and still hold shots of it: its owner reads them, and leaves it then. */
async function followEnd({ games, offline, store }: OfflinePointers, key: string): Promise<void> {
  const gameId = await store.load(key);
  if (!gameId?.startsWith('cgm_') || games.some(({ game }) => game.id === gameId)) return;
  const known = await offline.loadLocalGame(gameId);
  if (!known) await store.clear(key);
  else if (GameStatus.isTerminal(known.game.status)) await store.saveSnapshot(key, known);
}

function ownerOf({ lanes: [first, ...others] }: RangeGameDetail, locationKey: string): string {
  return first && others.length === 0 ? laneRuntimeKey(locationKey, first.deviceId) : locationKey;
}

/** Mostly all of it is stored already. A tablet without room must still open the location: its guns may be live. */
async function keepGame(store: RangeActiveGameStores, key: string, detail: RangeGameDetail): Promise<void> {
  try {
    await writeGame(store, key, detail);
  } catch (error) {
    logFailure('write down a local game that still runs', error);
  }
}

async function writeGame(store: RangeActiveGameStores, key: string, detail: RangeGameDetail): Promise<void> {
  await store.save(key, detail.game.id);
  await store.saveSnapshot(key, detail);
  const stored = await store.loadDraft(key);
  if (stored && isDraftOf(stored, detail)) return;
  const draft = draftOf(detail);
  if (draft) await store.saveDraft(key, draft);
}

function isDraftOf({ clientRequestId, lanes }: RangeGameDraft, detail: RangeGameDetail): boolean {
  const deviceIds = new Set(lanes.map(({ deviceId }) => deviceId));
  return (
    clientRequestId === requestIdOf(detail) &&
    lanes.length === detail.lanes.length &&
    detail.lanes.every(({ deviceId }) => deviceIds.has(deviceId))
  );
}

/** A game goes on without its draft; one that cannot be written down must not keep the location closed. */
function draftOf(detail: RangeGameDetail): RangeGameDraft | undefined {
  const { game, lanes } = detail;
  const finance = lanes.length > 1 ? game.finance : undefined;
  try {
    return new RangeGameDraft({
      clientRequestId: requestIdOf(detail),
      title: game.title,
      rules: new GameRuleOverrides(game),
      finance: finance && new RangeGameFinanceDraft(finance),
      lanes: lanes.map((lane) => new RangeGameLaneDraft({ ...lane, limits: new LaneLimitOverrides(lane) })),
    });
  } catch (error) {
    if (!(error instanceof ArgumentError)) throw error;
    logFailure('write down the draft of a local game', error);
    return undefined;
  }
}

function requestIdOf({ game }: RangeGameDetail): string {
  return game.clientRequestId ?? game.id;
}
