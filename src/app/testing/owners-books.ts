import { expect } from 'vitest';
import type { Instant } from '@/core/time/instant';
import { done } from '@/features/range/testing/game-tablet';
import type { WatchedWeapon } from '@/features/range/testing/random-play';
import type { WholeConsole } from './whole-console';

/** What the usual game costs at every location. */
const priceMinor = 50_000;

/**
 * Fails unless the owner finds every shot and every game of these weapons in the statistics of the days since then, each
 * once, and the money for the games in which somebody fired. There must have been no others.
 */
export async function requireTrueBooks(
  tablet: WholeConsole,
  weapons: readonly WatchedWeapon[],
  since: Instant,
): Promise<void> {
  const played = weapons.reduce((sum, weapon) => sum + weapon.playedGames, 0);
  const fired = weapons.reduce((sum, weapon) => sum + weapon.readable, 0);
  expect(await ownersBooks(tablet, since), "the owner's statistics").toEqual({
    shots: fired,
    playedGames: played,
    revenue: played * priceMinor,
    listedTwice: [],
  });
}

async function ownersBooks({ location: { statistics } }: WholeConsole, since: Instant) {
  const books = { shots: 0, playedGames: 0, revenue: 0 };
  const listed: string[] = [];
  await done(statistics.selectLocation(undefined));
  await done(statistics.refresh({ period: 'day' }));
  for (;;) {
    const { summary, games, calendarInterval } = statistics;
    expect(summary?.games, 'games in the sums and in the list').toBe(games.length);
    books.shots += summary?.shots ?? 0;
    for (const { games: paid, revenueAmountMinor } of summary?.finance ?? []) {
      books.playedGames += paid;
      books.revenue += revenueAmountMinor;
    }
    listed.push(...games.map(({ game }) => game.clientRequestId ?? game.id));
    if (!calendarInterval || calendarInterval.startUtc <= since) break;
    await done(statistics.showPreviousInterval());
  }
  return { ...books, listedTwice: listed.filter((id, index) => listed.indexOf(id) !== index) };
}
