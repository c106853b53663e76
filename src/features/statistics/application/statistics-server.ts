import { sameJson } from '@/core/json';
import { addMs, type Instant } from '@/core/time/instant';
import type { RangeGamesSource } from '@/features/range/application/games-source';
import { GameStatus } from '@/features/range/domain';
import type { RangeLocation } from '@/features/workspace/domain';
import type { StatisticsRequests } from '../data/statistics-requests';
import {
  newestFirst,
  type RangeShotStatistic,
  RangeStatisticsCalendarInterval,
  type RangeStatisticsGame,
  type RangeStatisticsSummary,
} from '../domain';
import { GameCatalogs } from './game-catalogs';

/** Which statistics are wanted. */
export interface StatisticsQuestion {
  readonly organizationId: string;
  /** Nothing: all locations together. */
  readonly locationId: string | undefined;
  readonly locations: readonly Pick<RangeLocation, 'id' | 'name'>[];
  readonly interval: RangeStatisticsCalendarInterval;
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

export interface ServerReading {
  /** What the server told before. It is asked for its sums first, and for the games only when these have changed. */
  readonly known?: ServerStatistics;
  readonly isWanted: () => boolean;
}

interface SingleReading extends ServerReading {
  /** Also games that were made long before they began. */
  readonly isThorough?: boolean;
}

/** From the making of a game to its start. */
const usualWaitMs = 3_600_000;

/**
 * What the server knows of an interval. It has no way to ask for the games of one, so as little of its long list as
 * possible is read.
 */
export class StatisticsServer {
  private readonly requests: StatisticsRequests;
  private readonly catalogs: GameCatalogs;
  private readonly now: () => Instant;

  constructor(requests: StatisticsRequests, games: RangeGamesSource, now: () => Instant) {
    this.requests = requests;
    this.catalogs = new GameCatalogs(games, now);
    this.now = now;
  }

  /** What was read until now no longer counts. */
  renew(): void {
    this.catalogs.renew();
  }

  /** Fails when any of the locations does: a part of the day must not look like the whole. */
  async read(question: StatisticsQuestion, reading: ServerReading): Promise<ServerStatistics> {
    const told = await this.readOnce(question, reading);
    if (isWhole(told)) return told;
    // A game may have reached the server days late, or between the sums and the list.
    this.catalogs.renew();
    return this.readOnce(question, { isWanted: reading.isWanted, isThorough: true });
  }

  private async readOnce(question: StatisticsQuestion, reading: SingleReading): Promise<ServerStatistics> {
    const { known } = reading;
    const { requests, catalogs } = this;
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
      this.serverGames(question, { ...reading, asked }),
    ]);
    return { summary, games, shots: page.shots, shotsNextAfterId: page.nextAfterId, past };
  }

  private async pastDays(question: StatisticsQuestion): Promise<PastDays | undefined> {
    const { interval } = question;
    const { startUtc: until } = RangeStatisticsCalendarInterval.containing(this.now(), 'day', interval.timeZone);
    if (until <= interval.startUtc || until >= interval.endUtc) return undefined;
    const summary = await this.requests.summary({ startUtc: interval.startUtc, endUtc: until }, question);
    return { until, summary };
  }

  /**
   * The server lists games by their age alone, so the list is read back to the beginning of the interval, or to what is
   * known. The summary tells how many games there must be: one that was made long before it was started lies further back.
   */
  private async serverGames(
    { organizationId, locations, interval }: StatisticsQuestion,
    { asked, known, isWanted, isThorough }: SingleReading & { readonly asked: Promise<Sums> },
  ): Promise<readonly RangeStatisticsGame[]> {
    const catalogs = locations.map(({ id, name }) => ({
      ...{ id, name },
      catalog: this.catalogs.of({ organizationId, locationId: id }, interval),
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
    if (!isThorough) return games;
    const [summary] = await asked;
    return games.length < summary.games ? eachOnce(await gamesSince()) : games;
  }
}

/** The list and the sums speak of the same games. */
export function isWhole({ summary, games }: ServerStatistics): boolean {
  return games.length === summary.games;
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
