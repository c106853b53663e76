import { sameJson } from '@/core/json';
import { logFailure } from '@/core/log';
import { addMs, type Instant } from '@/core/time/instant';
import type { RangeOutboxService } from '@/features/offline/application/outbox-service';
import type { RangeLocalGameStatisticsRecovery } from '@/features/offline/domain/local-game-recovery';
import { GameStatus } from '@/features/range/domain';
import type { RangeLocation } from '@/features/workspace/domain';
import type { StatisticsRequests } from '../data/statistics-requests';
import {
  emptySummary,
  gameKey,
  gameWithRecovery,
  mergeOfflineGames,
  newestFirst,
  offlineGamesOf,
  type RangeOfflineStatisticsGameSnapshot,
  type RangeOfflineStatisticsSource,
  type RangeShotStatistic,
  RangeStatisticsCalendarInterval,
  type RangeStatisticsGame,
  type RangeStatisticsSummary,
  summaryWithOfflineGames,
  summaryWithRecovery,
} from '../domain';
import type { GameCatalogs } from './game-catalogs';

/** Which statistics are wanted. */
export interface StatisticsQuestion {
  readonly organizationId: string;
  /** Nothing: all locations together. */
  readonly locationId: string | undefined;
  readonly locations: readonly Pick<RangeLocation, 'id' | 'name'>[];
  readonly interval: RangeStatisticsCalendarInterval;
}

/** The statistics of one interval as they can be shown. */
export interface StatisticsPicture {
  readonly question: StatisticsQuestion;
  readonly takenAt: Instant;
  /** Only the games of this tablet: the server could not be asked. */
  readonly isOffline: boolean;
  readonly summary: RangeStatisticsSummary;
  readonly games: readonly RangeStatisticsGame[];
  readonly server: ServerStatistics;
  /** What the server had refused to take, by game. */
  readonly recoveries: Recoveries;
  readonly offlineGames: OfflineGames;
}

/** What the server has told, as it told it. */
export interface ServerStatistics {
  readonly summary: RangeStatisticsSummary;
  readonly games: readonly RangeStatisticsGame[];
  /** The first shots of the interval. */
  readonly shots: readonly RangeShotStatistic[];
  /** There are more shots; they follow the one with this id. */
  readonly shotsNextAfterId?: number;
  /** Of a week or month that is not over yet. */
  readonly past?: PastDays;
}

/** The sums of the days before today: as long as they stay the same, so do the games of these days. */
interface PastDays {
  readonly until: Instant;
  readonly summary: RangeStatisticsSummary;
}

type Sums = readonly [RangeStatisticsSummary, PastDays | undefined];
type Recoveries = ReadonlyMap<string, RangeLocalGameStatisticsRecovery>;

const nothingTold = { server: { summary: emptySummary, games: [], shots: [] }, recoveries: new Map() };

export type StatisticsOutbox = Pick<RangeOutboxService, 'loadLocalGameStatisticsRecovery'>;
export type OfflineGames = readonly RangeOfflineStatisticsGameSnapshot[];

interface Asking {
  readonly tablet: Promise<OfflineGames | undefined>;
  /** What the server told before. It is asked for its sums first, and for the games only when these have changed. */
  readonly known?: ServerStatistics;
  readonly isWanted: () => boolean;
}

/** From the making of a game to its start. */
const usualWaitMs = 3_600_000;

export interface LoaderNeeds {
  readonly requests: StatisticsRequests;
  readonly catalogs: GameCatalogs;
  readonly offline: RangeOfflineStatisticsSource | undefined;
  readonly now: () => Instant;
}

/** Puts the statistics of an interval together. It keeps nothing, so neighbours can be loaded beside the one on screen. */
export class IntervalLoader {
  outbox: StatisticsOutbox | undefined;
  private readonly needs: LoaderNeeds;

  constructor(needs: LoaderNeeds, outbox: StatisticsOutbox | undefined) {
    this.needs = needs;
    this.outbox = outbox;
  }

  /** Nothing when this tablet cannot tell what was played on it. */
  async offlineGames({ organizationId, locations, interval }: StatisticsQuestion): Promise<OfflineGames | undefined> {
    const { offline } = this.needs;
    if (!offline) return undefined;
    const locationIds = new Set(locations.map(({ id }) => id));
    const { startUtc: fromUtc, endUtc: toUtc } = interval;
    try {
      const games = await offline.listTerminalGames({ organizationId, locationIds, fromUtc, toUtc });
      return offlineGamesOf(games, interval, locationIds);
    } catch (error) {
      logFailure('read the games of this tablet for the statistics', error);
      return undefined;
    }
  }

  /** Without the server: the games of this tablet, and whatever the server has told before. */
  ofTablet(
    question: StatisticsQuestion,
    offlineGames: OfflineGames,
    { server, recoveries }: Pick<StatisticsPicture, 'server' | 'recoveries'> = nothingTold,
  ): StatisticsPicture {
    return this.picture(question, { server, recoveries, offlineGames, isOffline: true });
  }

  /** Fails when any of the locations does: a part of the day must not look like the whole. */
  async ofServer(question: StatisticsQuestion, asking: Asking): Promise<StatisticsPicture> {
    const [server, recoveries, offlineGames = []] = await Promise.all([
      this.ask(question, asking),
      this.recoveries(question),
      asking.tablet,
    ]);
    return this.picture(question, { server, recoveries, offlineGames, isOffline: false });
  }

  private picture(
    question: StatisticsQuestion,
    known: Pick<StatisticsPicture, 'server' | 'recoveries' | 'offlineGames' | 'isOffline'>,
  ): StatisticsPicture {
    const { server, recoveries, offlineGames } = known;
    const raised = server.games.map((row) => {
      if (recoveries.size === 0) return row;
      const game = gameWithRecovery(row.game, recoveries.get(gameKey(row.locationId, row.game.id)));
      return game === row.game ? row : { ...row, game };
    });
    const games = mergeOfflineGames(raised, offlineGames);
    const summary = summaryWithOfflineGames(summaryWithRecovery(server.summary, { raised, server: server.games }), {
      rows: games,
      serverRows: raised,
      offlineGames,
    });
    return { ...known, question, takenAt: this.needs.now(), summary, games };
  }

  private async ask(question: StatisticsQuestion, { known, isWanted }: Asking): Promise<ServerStatistics> {
    const { requests, catalogs } = this.needs;
    const { interval, locations, organizationId } = question;
    const locationIds = locations.map(({ id }) => id);
    const asked = Promise.all([requests.summary(interval, question), this.pastDays(question)]);
    if (known) {
      const [summary, past] = await asked;
      if (hasEnded(known.games) && sameJson(known.summary, summary)) return { ...known, past };
      catalogs.renew();
    }
    const [[summary, past], page, games] = await Promise.all([
      asked,
      requests.firstShots({ organizationId, locationIds, interval }),
      this.serverGames(question, { asked, known, isWanted }),
    ]);
    return { summary, games, shots: page.shots, shotsNextAfterId: page.nextAfterId, past };
  }

  private async pastDays(question: StatisticsQuestion): Promise<PastDays | undefined> {
    const { interval } = question;
    const { startUtc: until } = RangeStatisticsCalendarInterval.containing(this.needs.now(), 'day', interval.timeZone);
    if (until <= interval.startUtc || until >= interval.endUtc) return undefined;
    const summary = await this.needs.requests.summary({ startUtc: interval.startUtc, endUtc: until }, question);
    return { until, summary };
  }

  /**
   * The server lists games by their age alone, so the list is read back to the beginning of the interval, or to what is
   * known. The summary tells how many games there must be: one that was made long before it was started lies further back.
   */
  private async serverGames(
    { organizationId, locations, interval }: StatisticsQuestion,
    { asked, known, isWanted }: Pick<Asking, 'known' | 'isWanted'> & { readonly asked: Promise<Sums> },
  ): Promise<readonly RangeStatisticsGame[]> {
    const catalogs = locations.map(({ id, name }) => ({
      ...{ id, name },
      catalog: this.needs.catalogs.of({ organizationId, locationId: id }, interval),
    }));
    const gamesSince = async (instant?: Instant) => {
      const rows = catalogs.map(async ({ id, name, catalog }) => {
        const games = await catalog.since(instant, isWanted);
        return games.filter(({ startedAt }) => interval.includes(startedAt)).map((game) => serverRow(game, id, name));
      });
      return (await Promise.all(rows)).flat();
    };
    const kept = known ? gamesOfPastDays(known, (await asked)[1]) : [];
    const from = kept.length > 0 && known?.past ? known.past.until : interval.startUtc;
    const games = eachOnce([...(await gamesSince(addMs(from, -usualWaitMs))), ...kept]);
    const [summary] = await asked;
    return games.length < summary.games ? eachOnce(await gamesSince()) : games;
  }

  private async recoveries({ organizationId, locations }: StatisticsQuestion): Promise<Recoveries> {
    const locationIds = new Set(locations.map(({ id }) => id));
    try {
      const found = await this.outbox?.loadLocalGameStatisticsRecovery({ organizationId, locationIds });
      return new Map(found?.map((recovery) => [gameKey(recovery.locationId, recovery.gameId), recovery]));
    } catch (error) {
      logFailure('read what the server refused for the statistics', error);
      return new Map();
    }
  }
}

/** Games that have ended change only together with the sums. */
function hasEnded(games: readonly RangeStatisticsGame[]): boolean {
  return games.every(({ game }) => GameStatus.isTerminal(game.status));
}

function gamesOfPastDays(known: ServerStatistics, past: PastDays | undefined): readonly RangeStatisticsGame[] {
  if (!past || !sameJson(known.past, past)) return [];
  const games = known.games.filter(({ game }) => game.startedAt !== undefined && game.startedAt < past.until);
  return hasEnded(games) ? games : [];
}

function eachOnce(rows: readonly RangeStatisticsGame[]): readonly RangeStatisticsGame[] {
  const byId = new Map<string, RangeStatisticsGame>();
  for (const row of rows) if (!byId.has(row.game.id)) byId.set(row.game.id, row);
  return [...byId.values()].sort(newestFirst);
}

function serverRow(game: RangeStatisticsGame['game'], locationId: string, locationName: string): RangeStatisticsGame {
  return {
    game,
    locationId,
    locationName,
    serverGameId: game.id,
    isOffline: false,
    pendingUpload: false,
    needsAttention: false,
  };
}
