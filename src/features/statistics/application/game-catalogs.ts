import { StateError } from '@/core/errors';
import type { RangeGamesSource } from '@/features/range/application/games-source';
import { RangeLocationScope, type RangeServerGame } from '@/features/range/domain';

const gamesPerPage = 100;
const mostPagesAtOnce = 8;

/** All games of each location, which serve every interval until they are asked for anew. */
export class GameCatalogs {
  private readonly source: RangeGamesSource;
  private catalogs = new Map<string, Promise<readonly RangeServerGame[]>>();

  constructor(source: RangeGamesSource) {
    this.source = source;
  }

  /** What was read until now no longer counts, and a reading that is under way ends. */
  renew(): void {
    this.catalogs = new Map();
  }

  /** Callers at one time share the reading. */
  gamesOf(place: {
    readonly organizationId: string;
    readonly locationId: string;
  }): Promise<readonly RangeServerGame[]> {
    const { catalogs } = this;
    const key = `${place.organizationId}\0${place.locationId}`;
    const known = catalogs.get(key);
    if (known) return known;
    const reading = this.readAll(new RangeLocationScope(place), () => this.catalogs === catalogs);
    catalogs.set(key, reading);
    reading.catch(() => catalogs.delete(key));
    return reading;
  }

  /** The list has no other end than a short page. Of a long one ever more pages are read side by side. */
  private async readAll(scope: RangeLocationScope, isWanted: () => boolean): Promise<readonly RangeServerGame[]> {
    const games: RangeServerGame[] = [];
    for (let pagesAtOnce = 1; ; pagesAtOnce = Math.min(2 * pagesAtOnce, mostPagesAtOnce)) {
      const offsets = Array.from({ length: pagesAtOnce }, (_, page) => games.length + page * gamesPerPage);
      const pages = await Promise.all(
        offsets.map((offset) => this.source.listGames(scope, { limit: gamesPerPage, offset })),
      );
      for (const page of pages) {
        games.push(...page.games);
        if (page.games.length < gamesPerPage) return games;
      }
      if (!isWanted()) throw new StateError('The games are being read anew.');
    }
  }
}
