import { logFailure } from '@/core/log';
import type { Instant } from '@/core/time/instant';
import type { RangeOutboxService } from '@/features/offline/application/outbox-service';
import type { RangeLocalGameStatisticsRecovery } from '@/features/offline/domain/local-game-recovery';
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
  type RangeStatisticsCalendarInterval,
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
  readonly offlineGames: OfflineGames;
}

/** What the server has told, raised by what it had refused to take. */
export interface ServerStatistics {
  readonly summary: RangeStatisticsSummary;
  readonly games: readonly RangeStatisticsGame[];
  /** The first shots of the interval. */
  readonly shots: readonly RangeShotStatistic[];
  /** There are more shots; they follow the one with this id. */
  readonly shotsNextAfterId?: number;
  readonly recoveries: ReadonlyMap<string, RangeLocalGameStatisticsRecovery>;
}

const nothingTold: ServerStatistics = { summary: emptySummary, games: [], shots: [], recoveries: new Map() };

export type StatisticsOutbox = Pick<RangeOutboxService, 'loadLocalGameStatisticsRecovery'>;
export type OfflineGames = readonly RangeOfflineStatisticsGameSnapshot[];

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
  ofTablet(question: StatisticsQuestion, offlineGames: OfflineGames, known = nothingTold): StatisticsPicture {
    return this.picture(question, { server: known, offlineGames, isOffline: true });
  }

  /** Fails when any of the locations does: a part of the day must not look like the whole. */
  async ofServer(question: StatisticsQuestion, tablet: Promise<OfflineGames | undefined>): Promise<StatisticsPicture> {
    const [server, offlineGames = []] = await Promise.all([this.ask(question), tablet]);
    return this.picture(question, { server, offlineGames, isOffline: false });
  }

  private picture(
    question: StatisticsQuestion,
    known: Pick<StatisticsPicture, 'server' | 'offlineGames' | 'isOffline'>,
  ): StatisticsPicture {
    const { server, offlineGames } = known;
    const games = mergeOfflineGames(server.games, offlineGames);
    const merged = { rows: games, serverRows: server.games, offlineGames };
    const summary = summaryWithOfflineGames(server.summary, merged);
    return { ...known, question, takenAt: this.needs.now(), summary, games };
  }

  private async ask(question: StatisticsQuestion): Promise<ServerStatistics> {
    const { requests } = this.needs;
    const { interval, locations, organizationId } = question;
    const locationIds = locations.map(({ id }) => id);
    const [summary, page, told, recoveries] = await Promise.all([
      requests.summary(interval, question),
      requests.firstShots({ organizationId, locationIds, interval }),
      this.serverGames(question),
      this.recoveries(question),
    ]);
    const games = told.map((row) => {
      const game = gameWithRecovery(row.game, recoveries.get(gameKey(row.locationId, row.game.id)));
      return game === row.game ? row : { ...row, game };
    });
    return {
      summary: summaryWithRecovery(summary, { raised: games, server: told }),
      games,
      shots: page.shots,
      shotsNextAfterId: page.nextAfterId,
      recoveries,
    };
  }

  private async serverGames({ organizationId, locations, interval }: StatisticsQuestion) {
    const rows = await Promise.all(
      locations.map(async ({ id, name }) => {
        const games = await this.needs.catalogs.gamesOf({ organizationId, locationId: id });
        return games.filter(({ startedAt }) => interval.includes(startedAt)).map((game) => serverRow(game, id, name));
      }),
    );
    const byId = new Map<string, RangeStatisticsGame>();
    for (const row of rows.flat()) if (!byId.has(row.game.id)) byId.set(row.game.id, row);
    return [...byId.values()].sort(newestFirst);
  }

  private async recoveries({ organizationId, locations }: StatisticsQuestion) {
    const locationIds = new Set(locations.map(({ id }) => id));
    try {
      const found = await this.outbox?.loadLocalGameStatisticsRecovery({ organizationId, locationIds });
      return new Map(found?.map((recovery) => [gameKey(recovery.locationId, recovery.gameId), recovery]));
    } catch (error) {
      logFailure('read what the server refused for the statistics', error);
      return new Map<string, RangeLocalGameStatisticsRecovery>();
    }
  }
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
