/*
 * Asks the server for summaries and shots and turns the answers into domain objects. Every request
 * runs through get, which wraps the data in Fields so that reading errors are worded the same way.
 * Shots come in pages with a cursor: firstShots merges one page per location into a single one,
 * while gameShots follows the cursor to the end of a game.
 */
import type { QueryValue, RangeServerCalls } from '@/core/api';
import { FormatError } from '@/core/errors';
import { type Family, Fields } from '@/core/json';
import { formatUtcMilliseconds } from '@/core/time/instant';
import type { RangeLocationScope } from '@/features/range/domain';
import {
  type RangeShotStatistic,
  type RangeStatisticsCalendarInterval,
  type RangeStatisticsSummary,
  readShot,
  readSummary,
  statisticsFamily,
} from '../domain';

/** What is asked for at several locations of one organisation. */
interface StatisticsPlaces {
  readonly organizationId: string;
  readonly locationIds: readonly string[];
  readonly interval: RangeStatisticsCalendarInterval;
}

type Bounds = Pick<RangeStatisticsCalendarInterval, 'startUtc' | 'endUtc'>;

interface ShotsPage {
  readonly shots: readonly RangeShotStatistic[];
  /** There are more shots; they follow the one with this id. */
  readonly nextAfterId?: number;
}

/**
 * Serves both as the limit per location and as the size of the merged page. That suffices because
 * a shot among the first 100 of all is also among the first 100 of its own location.
 */
const firstShots = 100;
const gameShotsAtOnce = 500;

const answerFamily: Family = {
  ...statisticsFamily,
  say: { ...statisticsFamily.say, list: () => 'shots is not a list.' },
};

/** The statistics of the range server. A malformed answer is a FormatError. */
export class StatisticsRequests {
  private readonly server: RangeServerCalls;

  constructor(server: RangeServerCalls) {
    this.server = server;
  }

  /** Without a location, of the whole organisation. */
  async summary(
    interval: Bounds,
    { organizationId, locationId }: { readonly organizationId: string; readonly locationId?: string },
  ): Promise<RangeStatisticsSummary> {
    const query = { organization_id: organizationId, location_id: locationId, ...boundsOf(interval) };
    return readSummary(await this.get('stats.summary', query));
  }

  /** The first shots that all the locations together have. */
  async firstShots({ organizationId, locationIds, interval }: StatisticsPlaces): Promise<ShotsPage> {
    const pages = await Promise.all(
      locationIds.map((id) =>
        this.shots({
          organization_id: organizationId,
          location_id: id,
          ...boundsOf(interval),
          limit: firstShots,
          after_id: 0,
        }),
      ),
    );
    // Cursors start after id 0, so only positive ids can take part in the paging.
    const all = uniqueById(pages.flatMap((page) => page.shots.filter(({ id }) => id > 0)));
    const shots = all.sort((a, b) => a.id - b.id).slice(0, firstShots);
    // Two locations with 70 shots each report no further page, yet 140 merged shots exceed 100, so
    // the cut itself also means that there is more.
    const hasMore = all.length > firstShots || pages.some(({ nextAfterId }) => nextAfterId !== undefined);
    // The cursor is the last id kept, not one from a page. If a page went up to id 900 but the cut
    // fell at 400, its own cursor would skip the shots between them.
    return { shots, nextAfterId: hasMore ? shots.at(-1)?.id : undefined };
  }

  /** Every shot of one game, in the order in which they were fired. */
  async gameShots(scope: RangeLocationScope, gameId: string): Promise<readonly RangeShotStatistic[]> {
    const query = { ...scope.toParameters(), game_id: gameId, limit: gameShotsAtOnce };
    const all: RangeShotStatistic[] = [];
    let afterId: number | undefined = 0;
    while (afterId !== undefined) {
      const page: ShotsPage = await this.shots({ ...query, after_id: afterId });
      // The whole page is checked before it is added, so a foreign shot fails the call instead of
      // mixing into the game.
      if (page.shots.some((shot) => shot.gameId !== gameId)) {
        throw new FormatError('stats.shots returned a shot from another game.');
      }
      all.push(...page.shots);
      // A page that is not full ends the loop whatever cursor it carries: 1200 shots take three
      // requests, with 500, 500 and 200. A full page without a cursor ends it as well.
      afterId = page.shots.length < gameShotsAtOnce ? undefined : advanced(afterId, page.nextAfterId);
    }
    // Pages arrive by id, but firing order goes by time; the id only decides between shots of the
    // same instant.
    return uniqueById(all).sort((a, b) => a.shotAt - b.shotAt || a.id - b.id);
  }

  private async shots(query: Readonly<Record<string, QueryValue>>): Promise<ShotsPage> {
    const data = await this.get('stats.shots', query);
    return { shots: data.list('shots', readShot), nextAfterId: data.intOpt('next_after_id') };
  }

  private async get(action: string, query: Readonly<Record<string, QueryValue>>): Promise<Fields> {
    return new Fields((await this.server.authorizedGet(action, query)).data, answerFamily, 'data');
  }
}

/** A server that repeats a cursor would keep the console asking for ever. */
function advanced(from: number, next: number | undefined): number | undefined {
  if (next !== undefined && next <= from) throw new FormatError('Invalid stats.shots cursor.');
  return next;
}

function boundsOf({ startUtc, endUtc }: Bounds) {
  return { from: formatUtcMilliseconds(startUtc), to: formatUtcMilliseconds(endUtc) };
}

/**
 * The first copy of an id wins and the order of arrival is kept. The result is a new array, which
 * callers may sort in place.
 */
function uniqueById(shots: readonly RangeShotStatistic[]): RangeShotStatistic[] {
  const seen = new Map<number, RangeShotStatistic>();
  for (const shot of shots) if (!seen.has(shot.id)) seen.set(shot.id, shot);
  return [...seen.values()];
}
