/*
 * Checks the statistics against a second, independent count. For each place and each kind of
 * period the test leafs back through the intervals, and compares every one with figures counted by
 * hand from the games and shots in the simulated server. Games already matched to an interval are
 * taken out of the remainder, so the walk ends only when each started game has been found.
 */
import type { SimGame } from '@sim/server/games/game-records';
import { expect, it } from 'vitest';
import type { RangeStatisticsCalendarPeriod } from '../domain';
import { StatisticsDesk } from '../testing/statistics-desk';

/**
 * The combined view follows the Moscow calendar, also for games in the north. One started there at
 * 20:30 UTC belongs to the next day for loc_north, where it is 01:30, but to the same day for
 * "all", where it is 23:30.
 */
const zones = { loc_arena: 'Europe/Moscow', loc_north: 'Asia/Yekaterinburg', all: 'Europe/Moscow' } as const;
type Place = keyof typeof zones;

/** The date on a calendar that hangs there, as "2025-03-05". */
function dateAt(place: Place, ms: number): string {
  // Swedish dates are written as year, month and day with hyphens, which lets sheetOf cut and
  // parse them like ISO dates.
  return new Intl.DateTimeFormat('sv-SE', { timeZone: zones[place] }).format(ms);
}

/** Names the day, the week by its Monday, or the month. */
function sheetOf(date: string, period: RangeStatisticsCalendarPeriod): string {
  if (period === 'month') return date.slice(0, 7);
  if (period === 'day') return date;
  const day = new Date(`${date}T12:00:00Z`);
  // Goes back by the days since Monday. Sunday is 0 and gives 6; Wednesday is 3 and gives 2, so
  // 2025-03-05 becomes 2025-03-03.
  day.setUTCDate(day.getUTCDate() - ((day.getUTCDay() + 6) % 7));
  return day.toISOString().slice(0, 10);
}

/** The same figures counted from the single shots that the server holds. */
function countByHand({ world }: StatisticsDesk, games: readonly SimGame[]) {
  const ids = new Set(games.map(({ id }) => id));
  const shots = world.shots.filter(({ gameId }) => ids.has(gameId));
  const revenue = new Map<string, number>();
  for (const { id, price } of games) {
    // A game brings revenue only if at least one shot was fired in it, so the copies without shots
    // raise the number of games but not the money.
    if (price && shots.some(({ gameId }) => gameId === id))
      revenue.set(price.currency, (revenue.get(price.currency) ?? 0) + price.amountMinor);
  }
  return {
    games: games.length,
    shots: shots.length,
    hits: shots.filter(({ hit }) => hit).length,
    devices: new Set(games.flatMap(({ lanes }) => lanes.map(({ deviceId }) => deviceId))).size,
    adjustedGames: games.filter(({ adjustments }) => adjustments.length > 0).length,
    revenue: [...revenue].sort(),
  };
}

/** Every game was begun once before, and ended without a shot. */
function sellByMistake({ world }: StatisticsDesk): void {
  // The values are copied first, because a Map also visits entries that are added while it is
  // being iterated, and the loop would never end.
  for (const game of [...world.games.values()]) {
    const id = `${game.id}_0`;
    const lanes = game.lanes.map((lane) => ({
      ...lane,
      id: `${lane.id}_0`,
      shotsCount: 0,
      hitsCount: 0,
      scoreTotal: 0,
    }));
    world.games.set(id, { ...game, id, clientRequestId: id, status: 'cancelled', lanes, adjustments: [] });
  }
}

it.each(['loc_arena', 'loc_north', 'all'] as const)(
  'every day, week and month of %s agrees with the single shots on the server',
  async (place) => {
    const desk = await StatisticsDesk.open();
    const { statistics } = desk;
    sellByMistake(desk);
    const own = [...desk.world.games.values()].filter((game) => place === 'all' || game.locationId === place);
    if (place !== 'all') await statistics.selectLocation(place);
    for (const [period, least] of [
      ['day', 27],
      ['week', 4],
      ['month', 1],
    ] as const) {
      await statistics.refresh({ period });
      // A game that never started belongs to no interval. Left in, it would keep the loop below
      // running for ever.
      let left = own.filter(({ startedAt }) => startedAt !== undefined);
      let seen = 0;
      while (left.length > 0) {
        const { summary, calendarInterval, games } = statistics;
        const { year, month, day } = calendarInterval?.localStart ?? { year: 0, month: 0, day: 0 };
        const sheet = sheetOf(new Date(Date.UTC(year, month - 1, day)).toISOString().slice(0, 10), period);
        const isOnSheet = ({ startedAt = 0 }: SimGame) => sheetOf(dateAt(place, startedAt), period) === sheet;
        const expected = countByHand(desk, left.filter(isOnSheet));
        const { finance = [], ...figures } = summary ?? {};
        const revenue = finance.map(({ currency, revenueAmountMinor }) => [currency, revenueAmountMinor]);
        // The sheet stands on both sides so that a failure names the interval. Intervals without
        // games are compared too.
        expect({ sheet, ...figures, revenue }).toMatchObject({ sheet, ...expected });
        expect(games).toHaveLength(expected.games);
        left = left.filter((game) => !isOnSheet(game));
        seen += 1;
        await statistics.showPreviousInterval();
      }
      expect(seen).toBeGreaterThanOrEqual(least);
    }
  },
);
