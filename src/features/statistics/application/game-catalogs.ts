import { SingleFlight } from '@/core/async';
import { StateError } from '@/core/errors';
import { addMs, type Instant } from '@/core/time/instant';
import type { RangeGamesSource } from '@/features/range/application/games-source';
import { RangeLocationScope, type RangeServerGame } from '@/features/range/domain';

const gamesPerPage = 100;
const mostPagesAtOnce = 4;

/** The games of one location from the newest on, read no further back than somebody has asked. */
class GameCatalog {
  private readonly source: RangeGamesSource;
  private readonly scope: RangeLocationScope;
  private readonly games = new Map<string, RangeServerGame>();
  private readonly reading = new SingleFlight<void>();
  private offset = 0;
  private pagesAtOnce = 1;
  private oldest: Instant | undefined;
  private isComplete = false;

  constructor(source: RangeGamesSource, scope: RangeLocationScope) {
    this.source = source;
    this.scope = scope;
  }

  /** All games that were made since then, and some older ones; without an instant, every game. */
  async since(instant: Instant | undefined, isWanted: () => boolean): Promise<readonly RangeServerGame[]> {
    while (!this.reaches(instant)) {
      if (!isWanted()) throw new StateError('Nobody waits for these games any more.');
      await this.reading.run(() => this.readOn());
    }
    return [...this.games.values()];
  }

  private reaches(instant: Instant | undefined): boolean {
    return this.isComplete || (instant !== undefined && this.oldest !== undefined && this.oldest < instant);
  }

  /** The list has no other end than a short page. The further back it goes, the more pages are read side by side. */
  private async readOn(): Promise<void> {
    const { offset, pagesAtOnce, scope } = this;
    const offsets = Array.from({ length: pagesAtOnce }, (_, page) => offset + page * gamesPerPage);
    const pages = await Promise.all(
      offsets.map((at) => this.source.listGames(scope, { limit: gamesPerPage, offset: at })),
    );
    const games = pages.flatMap((page) => page.games);
    for (const game of games) this.games.set(game.id, game);
    this.offset += games.length;
    this.oldest = games.at(-1)?.createdAt;
    this.isComplete = pages.some((page) => page.games.length < gamesPerPage);
    this.pagesAtOnce = Math.min(2 * pagesAtOnce, mostPagesAtOnce);
  }
}

interface KnownCatalog {
  readonly catalog: GameCatalog;
  readonly openedAt: Instant;
}

/** Tablets that were without the server send late what was played on them. */
const usefulForMs = 600_000;

/** The games of each location. One reading serves every interval that was over when it began. */
export class GameCatalogs {
  private readonly source: RangeGamesSource;
  private readonly now: () => Instant;
  private readonly catalogs = new Map<string, KnownCatalog>();

  constructor(source: RangeGamesSource, now: () => Instant) {
    this.source = source;
    this.now = now;
  }

  /** What was read until now no longer counts. */
  renew(): void {
    this.catalogs.clear();
  }

  of(
    place: { readonly organizationId: string; readonly locationId: string },
    { endUtc }: { readonly endUtc: Instant },
  ): GameCatalog {
    const key = `${place.organizationId}\0${place.locationId}`;
    const now = this.now();
    const known = this.catalogs.get(key);
    if (known && known.openedAt >= endUtc && now < addMs(known.openedAt, usefulForMs)) return known.catalog;
    const catalog = new GameCatalog(this.source, new RangeLocationScope(place));
    this.catalogs.set(key, { catalog, openedAt: now });
    return catalog;
  }
}
