import type { RangeGameMutationResult, RangeGamesPage, RangeServerGame } from '@/features/range/domain';

/** The games of the location that were loaded so far, newest first. */
export class ListedGames {
  list: readonly RangeServerGame[] = [];
  hasMore = false;
  nextOffset = 0;

  showFirst(page: RangeGamesPage): void {
    this.show(page, page.games);
  }

  /** A game that was created since the page before has moved the others on: the first of them come again. */
  append(page: RangeGamesPage): void {
    const shown = new Set(this.list.map((game) => game.id));
    this.show(page, [...this.list, ...page.games.filter((game) => !shown.has(game.id))]);
  }

  apply(result: RangeGameMutationResult): void {
    this.list = Object.freeze(this.list.map((game) => game.withMutation(result)));
  }

  /** It has ended here, and the server does not know yet. */
  showEnded(ended: RangeServerGame): void {
    this.list = Object.freeze(this.list.map((game) => (game.id === ended.id ? ended : game)));
  }

  private show(page: RangeGamesPage, games: readonly RangeServerGame[]): void {
    this.list = Object.freeze(games);
    this.nextOffset = page.offset + page.games.length;
    this.hasMore = page.games.length === page.limit;
  }
}
