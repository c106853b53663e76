/*
 * Merges pages of games into one frozen list and keeps the offset at which the next page starts.
 */
import type { RangeGameMutationResult, RangeGamesPage, RangeServerGame } from '@/features/range/domain';

/** The games of the location that were loaded so far, newest first. */
export class LocationGames {
  list: readonly RangeServerGame[] = [];
  hasMore = false;
  nextOffset = 0;

  showFirst(page: RangeGamesPage): void {
    this.show(page, page.games);
  }

  append(page: RangeGamesPage): void {
    this.show(page, [...this.list, ...page.games]);
  }

  apply(result: RangeGameMutationResult): void {
    this.list = Object.freeze(this.list.map((game) => game.withMutation(result)));
  }

  private show(page: RangeGamesPage, games: readonly RangeServerGame[]): void {
    this.list = Object.freeze(games);
    this.nextOffset = page.offset + page.games.length;
    // A full page counts as a sign of more: with 40 games and a limit of 20, a third, empty page
    // ends it.
    this.hasMore = page.games.length === page.limit;
  }
}
