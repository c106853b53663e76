import { looksOffline, RangeApiException } from '@/core/api';
import { BoundedMap, Limiter } from '@/core/async';
import { FormatError, StateError } from '@/core/errors';
import { logFailure } from '@/core/log';
import { ChangeNotifier, type Unsubscribe } from '@/core/state';
import type { RangeGamesSource } from '@/features/range/application/games-source';
import { awaitsHits, type HitCounting } from '@/features/range/application/hit-counting';
import { RangeLocationScope } from '@/features/range/domain';
import type { StatisticsRequests } from '../data/statistics-requests';
import {
  detailWithRecovery,
  gameKey,
  type RangeOfflineStatisticsGameSnapshot,
  type RangeOfflineStatisticsSource,
  type RangeShotStatistic,
  type RangeStatisticsGame,
  type RangeStatisticsGameDetails,
  shotsOfOfflineGame,
  shotsWithRecovery,
} from '../domain';
import type { StatisticsPicture } from './interval-loader';

type Shots = readonly RangeShotStatistic[];

interface GameShotsNeeds {
  readonly requests: StatisticsRequests;
  readonly games: RangeGamesSource;
  readonly offline: RangeOfflineStatisticsSource | undefined;
  readonly hits: HitCounting | undefined;
  /** The server knows all hits of a game on screen now. */
  readonly counted: () => void;
  /** What is on screen. */
  readonly picture: () => StatisticsPicture | undefined;
}

/** The hits of older ones are known; a busy month has thousands of them. */
const latestGames = 50;
const keptLists = 100;
const keptDurations = 20_000;
const loadsAtOnce = 4;

/**
 * The shots of single games, and how long the shooting took. What was found stays true for as long as the game's own
 * figures stay the same, whatever is reloaded meanwhile.
 */
export class GameShots extends ChangeNotifier {
  private readonly needs: GameShotsNeeds;
  private readonly limiter = new Limiter(loadsAtOnce);
  private readonly lists = new BoundedMap<string, Shots>(keptLists);
  private readonly loads = new Map<string, Promise<Shots>>();
  /** In milliseconds; nothing where it cannot be told. */
  private readonly durations = new BoundedMap<string, number | undefined>(keptDurations);
  private readonly failed = new Set<string>();
  private readonly leaveHits: Unsubscribe | undefined;
  /** Games on screen whose hits are not all known yet. */
  private counting: ReadonlySet<string> = new Set();

  constructor(needs: GameShotsNeeds) {
    super();
    this.needs = needs;
    this.leaveHits = needs.hits?.listen(() => this.followHits());
  }

  override dispose(): void {
    this.leaveHits?.();
    this.limiter.close();
    super.dispose();
  }

  /** What this console knows of the hits of its own games. */
  get hits(): HitCounting | undefined {
    return this.needs.hits;
  }

  /** Not all hits of the game are known yet. */
  isCounting({ clientGameId, game }: RangeStatisticsGame): boolean {
    const { hits } = this.needs;
    return hits !== undefined && awaitsHits(hits, { id: clientGameId ?? game.id, status: game.status });
  }

  private followHits(): void {
    const wasCounting = this.counting;
    this.counting = this.countingNow();
    if ([...wasCounting].some((id) => !this.counting.has(id))) this.needs.counted();
    this.notify();
  }

  private countingNow(): ReadonlySet<string> {
    const latest = this.needs.picture()?.games.slice(0, latestGames) ?? [];
    return new Set(latest.filter((row) => this.isCounting(row)).map(({ game }) => game.id));
  }

  /** There are new figures. A failure says nothing of the game: it is asked for again. */
  followPicture(): void {
    this.counting = this.countingNow();
    if (this.failed.size === 0) return;
    this.failed.clear();
    this.notify();
  }

  /** From the start to the last shot, in milliseconds; nothing when it is not known. */
  gameShotDuration(row: RangeStatisticsGame): number | undefined {
    return this.durations.get(stateKey(row));
  }

  isGameShotDurationResolved(row: RangeStatisticsGame): boolean {
    const key = stateKey(row);
    return !mayHaveDuration(row) || this.durations.has(key) || this.failed.has(key);
  }

  /** `isWanted` is asked when its turn comes: until then somebody may have scrolled on. */
  async loadGameShotDuration(row: RangeStatisticsGame, isWanted = () => true): Promise<void> {
    if (this.isGameShotDurationResolved(row)) return;
    const key = stateKey(row);
    try {
      const shots = await this.limiter.run(async () => (isWanted() ? this.timedShots(row) : undefined));
      if (!shots) return;
      this.durations.set(key, shootingTime(row, shots));
    } catch (error) {
      if (!(error instanceof RangeApiException || error instanceof FormatError)) throw error;
      this.failed.add(key);
    }
    this.notify();
  }

  /**
   * A game that the server has is read there: only it knows the hits. The tablet's own account serves the others, and all
   * while the server cannot be reached. Fails with the server's RangeApiException, a FormatError, or a StateError for a
   * game that is gone.
   */
  async loadGameDetails(row: RangeStatisticsGame): Promise<RangeStatisticsGameDetails> {
    const isWithServer = row.serverGameId !== undefined && !row.pendingUpload;
    const mayAsk = isWithServer && this.needs.picture()?.isOffline !== true;
    const own = mayAsk ? undefined : await this.ownAccount(row);
    if (own) return own;
    if (row.isOffline && row.serverGameId === undefined) {
      throw new StateError('Локальная история игры недоступна.');
    }
    try {
      return await this.serverAccount(row);
    } catch (error) {
      const instead = looksOffline(error) ? await this.ownAccount(row) : undefined;
      if (instead) return instead;
      throw error;
    }
  }

  private async ownAccount(row: RangeStatisticsGame): Promise<RangeStatisticsGameDetails | undefined> {
    const offline = await this.offlineGame(row);
    return offline && { detail: offline.detail, shots: shotsOfOfflineGame(offline, row.game.id) };
  }

  private async serverAccount(row: RangeStatisticsGame): Promise<RangeStatisticsGameDetails> {
    const [detail, shots] = await Promise.all([
      this.needs.games.gameDetail(this.scopeOf(row), row.serverGameId ?? row.game.id),
      this.shotsOf(row),
    ]);
    return { detail: detailWithRecovery(detail, this.recoveryOf(row)), shots };
  }

  private shotsOf(row: RangeStatisticsGame): Promise<Shots> {
    const key = stateKey(row);
    const known = this.lists.get(key);
    if (known) return Promise.resolve(known);
    const running = this.loads.get(key);
    if (running) return running;
    const load = this.loadShots(row)
      .then((shots) => {
        this.lists.set(key, shots);
        return shots;
      })
      .finally(() => this.loads.delete(key));
    this.loads.set(key, load);
    return load;
  }

  private async loadShots(row: RangeStatisticsGame): Promise<Shots> {
    const shots = await this.needs.requests.gameShots(this.scopeOf(row), row.serverGameId ?? row.game.id);
    return shotsWithRecovery(shots, this.recoveryOf(row), row.game.id);
  }

  /** When each shot was fired this tablet knows of its own games as well as the server. */
  private async timedShots(row: RangeStatisticsGame): Promise<Shots> {
    const own = await this.ownAccount(row);
    if (own) return own.shots;
    return row.isOffline && row.serverGameId === undefined ? [] : this.shotsOf(row);
  }

  /** The tablet's own account of a game that it has played. One that is gone from the tablet is read from the server. */
  private async offlineGame(row: RangeStatisticsGame): Promise<RangeOfflineStatisticsGameSnapshot | undefined> {
    const { clientGameId, locationId } = row;
    if (!row.isOffline || clientGameId === undefined) return undefined;
    const { organizationId } = this.scopeOf(row);
    const listed = this.needs.picture()?.offlineGames.find((game) => game.clientGameId === clientGameId);
    const shown = listed?.pendingUpload ? listed : undefined;
    try {
      return (await this.needs.offline?.loadGameDetails({ clientGameId, locationId, organizationId })) ?? shown;
    } catch (error) {
      logFailure('read a game of this tablet for the statistics', error);
      return shown;
    }
  }

  private recoveryOf({ locationId, game }: RangeStatisticsGame) {
    return this.needs.picture()?.recoveries.get(gameKey(locationId, game.id));
  }

  private scopeOf({ locationId }: RangeStatisticsGame): RangeLocationScope {
    const organizationId = this.needs.picture()?.question.organizationId;
    if (organizationId === undefined) throw new StateError('Organization is not selected.');
    return new RangeLocationScope({ organizationId, locationId });
  }
}

function mayHaveDuration({ game }: RangeStatisticsGame): boolean {
  return game.startedAt !== undefined && game.shotsCount > 0;
}

/** From the start to the last shot, when every shot is there. */
function shootingTime({ game }: RangeStatisticsGame, shots: Shots): number | undefined {
  const last = shots.at(-1);
  if (!last || game.startedAt === undefined || shots.length !== game.shotsCount) return undefined;
  return last.shotAt < game.startedAt ? undefined : (last.shotAt - game.startedAt) / 1000;
}

/** They change when a game is played on, corrected, or its hits are found. */
const figures = [
  'status',
  'shotsCount',
  'hitsCount',
  'endedAt',
  'extraShotsGranted',
  'extraTimeGrantedMs',
  'limitAllowanceAdjustmentCount',
] as const;

function stateKey({ locationId, game }: RangeStatisticsGame): string {
  return [gameKey(locationId, game.id), ...figures.map((figure) => game[figure])].join('\0');
}
