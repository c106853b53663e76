/*
 * Builds finished games as the statistics receive them from a tablet, with defaults that a test
 * overrides only where it matters. `tabletGame` puts a server game, one lane and its shots into a
 * snapshot, and `TabletGames` hands such snapshots out as an offline source. Identifiers derive
 * from the given name, so two games of one test need different names.
 */
import { instantFromMs } from '@/core/time/instant';
import {
  RangeGameDetail,
  RangeGameFinance,
  RangeServerGame,
  RangeServerGameLane,
  ShotEvent,
} from '@/features/range/domain';
import { RangeOfflineStatisticsGameSnapshot, type RangeOfflineStatisticsSource } from '../domain';

type GameInit = ConstructorParameters<typeof RangeServerGame>[0];
type SnapshotInit = ConstructorParameters<typeof RangeOfflineStatisticsGameSnapshot>[0];

export const at = (iso: string) => instantFromMs(Date.parse(iso));

/**
 * `init` comes last and wins over each default, the id included.
 */
export function game(id: string, init: Partial<GameInit> = {}): RangeServerGame {
  return new RangeServerGame({ id, status: 'finished', finishRule: 'firstLimit', laneCount: 1, ...init });
}

/**
 * The event id depends on the index alone: shot 1 of two different games is `event-1` in both.
 */
export function shot(index: number, shotAt = at('2025-03-05T10:00:10Z')): ShotEvent {
  return new ShotEvent({ clientEventId: `event-${index}`, gameLaneId: 'lan_1', shotIndex: index, shotAt, hit: true });
}

/**
 * Amounts are in kopecks, and the price counts as fully paid: 50,000 stands for 500 rubles.
 */
export const rubles = (amountMinor: number) =>
  new RangeGameFinance({
    currency: 'RUB',
    priceAmountMinor: amountMinor,
    paidAmountMinor: amountMinor,
    refundedAmountMinor: 0,
  });

/** A game of five shots that a tablet has played by itself. */
export function tabletGame(
  name: string,
  { game: init, shots = 5, ...more }: { game?: Partial<GameInit>; shots?: number } & Partial<SnapshotInit> = {},
): RangeOfflineStatisticsGameSnapshot {
  // One moment serves as the start, the creation and the time of each shot, so a game moved to
  // another day takes its shots along.
  const startedAt = init?.startedAt ?? at('2025-03-05T10:00:00Z');
  const lane = new RangeServerGameLane({
    ...{ id: 'lan_1', deviceId: 'dev_1', serialNumber: 'PLX-0001', deviceDisplayName: 'Привод 1' },
    ...{ laneNumber: 1, status: 'finished', playerLabel: 'Гость' },
  });
  // `init` may override the counts, but the list of shots follows `shots` alone: `hitsCount: 3`
  // still leaves five events, all of them hits.
  const played = game(`cgm_${name}`, {
    ...{ clientRequestId: `order-${name}`, startedAt, createdAt: startedAt, shotsCount: shots, hitsCount: shots },
    finance: rubles(50_000),
    ...init,
  });
  // `more` replaces whole fields: a `detail` given there drops the game and the lane built above.
  return new RangeOfflineStatisticsGameSnapshot({
    ...{
      clientGameId: `cgm_${name}`,
      clientRequestId: `order-${name}`,
      locationId: 'loc_arena',
      locationName: 'Арена',
    },
    detail: new RangeGameDetail({ game: played, lanes: [lane] }),
    shotEvents: Array.from({ length: shots }, (_, index) => shot(index + 1, startedAt)),
    pendingUpload: true,
    needsAttention: false,
    ...more,
  });
}

/** The games that the tablet of the test has played, whatever is asked for. */
export class TabletGames implements RangeOfflineStatisticsSource {
  /**
   * A test assigns a new list here; both lookups read it at the time of the call.
   */
  games: readonly RangeOfflineStatisticsGameSnapshot[] = [];
  listTerminalGames = async () => this.games;
  handOverAgain = async () => undefined;
  loadGameDetails = async ({ clientGameId }: { readonly clientGameId: string }) =>
    this.games.find((game) => game.clientGameId === clientGameId);
}
