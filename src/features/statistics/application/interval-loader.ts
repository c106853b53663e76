/*
 * Builds one picture of an interval from three sources: the server's answer, the games this tablet
 * has played and what the server had refused. The tablet's games and the refusals are extras: when
 * reading them fails, the failure is logged and the picture does without them, whereas a failed
 * server read rejects the whole load. With or without the server, loading ends in the same
 * assembly step, which corrects the server's rows before the tablet's games are merged in.
 */
import { logFailure } from '@/core/log';
import type { Instant } from '@/core/time/instant';
import type { RangeOutboxService } from '@/features/offline/application/outbox-service';
import type { RangeLocalGameStatisticsRecovery } from '@/features/offline/domain/local-game-recovery';
import {
  emptySummary,
  gameKey,
  gameWithRecovery,
  mergeOfflineGames,
  offlineGamesOf,
  type RangeOfflineStatisticsGameSnapshot,
  type RangeOfflineStatisticsSource,
  type RangeStatisticsGame,
  type RangeStatisticsSummary,
  summaryWithOfflineGames,
  summaryWithRecovery,
} from '../domain';
import type { ServerReading, ServerStatistics, StatisticsQuestion, StatisticsServer } from './statistics-server';

/** The statistics of one interval as they can be shown. */
export interface StatisticsPicture {
  readonly question: StatisticsQuestion;
  readonly takenAt: Instant;
  /** Only the games of this tablet: the server could not be asked. */
  readonly isOffline: boolean;
  readonly summary: RangeStatisticsSummary;
  readonly games: readonly RangeStatisticsGame[];
  /**
   * The answer as the server gave it, without corrections or tablet games. It must stay that way,
   * because a later load may receive it as what is already known, and an offline picture is built
   * on it again.
   */
  readonly server: ServerStatistics;
  /** What the server had refused to take, by game. */
  readonly recoveries: Recoveries;
  readonly offlineGames: OfflineGames;
}

type Recoveries = ReadonlyMap<string, RangeLocalGameStatisticsRecovery>;

/**
 * One object shared by every offline picture that has no earlier answer to build on, so neither
 * its arrays nor its map may be changed in place.
 */
const nothingTold = { server: { summary: emptySummary, games: [], shots: [] }, recoveries: new Map() };

export type StatisticsOutbox = Pick<RangeOutboxService, 'loadLocalGameStatisticsRecovery'>;
export type OfflineGames = readonly RangeOfflineStatisticsGameSnapshot[];

interface LoaderNeeds {
  readonly server: StatisticsServer;
  readonly offline: RangeOfflineStatisticsSource | undefined;
  readonly now: () => Instant;
}

/** Puts the statistics of an interval together. It keeps nothing, so neighbours can be loaded beside the one on screen. */
export class IntervalLoader {
  /**
   * Read anew by each server load, so a replacement takes effect from the next one. While it is
   * undefined, pictures carry no recoveries.
   */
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
      // Undefined keeps "cannot tell" apart from an empty list, which means that nothing was
      // played here.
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

  async ofServer(
    question: StatisticsQuestion,
    { tablet, ...reading }: ServerReading & { readonly tablet: Promise<OfflineGames | undefined> },
  ): Promise<StatisticsPicture> {
    // The caller has already started `tablet`, so all three reads overlap. The default turns an
    // undefined tablet answer into no offline games.
    const [server, recoveries, offlineGames = []] = await Promise.all([
      this.needs.server.read(question, reading),
      this.recoveries(question),
      tablet,
    ]);
    return this.picture(question, { server, recoveries, offlineGames, isOffline: false });
  }

  private picture(
    question: StatisticsQuestion,
    known: Pick<StatisticsPicture, 'server' | 'recoveries' | 'offlineGames' | 'isOffline'>,
  ): StatisticsPicture {
    const { server, recoveries, offlineGames } = known;
    // A row without a correction keeps its identity, and the server's own rows are not modified,
    // since both versions are needed for the summary below.
    const raised = server.games.map((row) => {
      if (recoveries.size === 0) return row;
      const game = gameWithRecovery(row.game, recoveries.get(gameKey(row.locationId, row.game.id)));
      return game === row.game ? row : { ...row, game };
    });
    const games = mergeOfflineGames(raised, offlineGames);
    // The totals are adjusted in two steps: first by comparing corrected rows with the server's,
    // then by comparing merged rows with corrected ones. Passing the wrong pair of lists would
    // count a difference twice or miss it.
    const summary = summaryWithOfflineGames(summaryWithRecovery(server.summary, { raised, server: server.games }), {
      rows: games,
      serverRows: raised,
      offlineGames,
    });
    // The time is taken once everything has arrived, so the age that the picture cache checks does
    // not include the loading.
    return { ...known, question, takenAt: this.needs.now(), summary, games };
  }

  private async recoveries({ organizationId, locations }: StatisticsQuestion): Promise<Recoveries> {
    const locationIds = new Set(locations.map(({ id }) => id));
    try {
      const found = await this.outbox?.loadLocalGameStatisticsRecovery({ organizationId, locationIds });
      // The key joins location and game, as in the lookup above. Should two recoveries share a
      // key, the later one wins; without an outbox the map is empty.
      return new Map(found?.map((recovery) => [gameKey(recovery.locationId, recovery.gameId), recovery]));
    } catch (error) {
      logFailure('read what the server refused for the statistics', error);
      return new Map();
    }
  }
}
