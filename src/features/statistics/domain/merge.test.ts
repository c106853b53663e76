/*
 * Checks how games kept on the tablet are joined with what the server reports, without counting
 * anything twice. The first group covers choosing, pairing and adding up the tablet's games and
 * shots; the second covers shots and grants that the server refused and that are laid over its
 * game again. Sums are raised by the difference between the merged rows and the server's own rows.
 */
import { describe, expect, it } from 'vitest';
import {
  RangeGameDetail,
  RangeLimitAllowanceAdjustment,
  type RangeServerGame,
  RangeShotAllowanceAdjustment,
} from '@/features/range/domain';
import { at, game, rubles, shot, tabletGame } from '../testing/tablet-game';
import { RangeStatisticsCalendarInterval } from './calendar';
import type { RangeStatisticsGame } from './game';
import { mergeOfflineGames, mergeOfflineShots, offlineGamesOf, summaryWithOfflineGames } from './offline-merge';
import { detailWithRecovery, gameWithRecovery, shotsWithRecovery, summaryWithRecovery } from './outbox-recovery';
import { emptySummary } from './summary';

/**
 * In UTC this day runs from 4 March 21:00 up to, but not including, 5 March 21:00.
 */
const day = RangeStatisticsCalendarInterval.containing(at('2025-03-05T10:00:00Z'), 'day', 'Europe/Moscow');
const arena = new Set(['loc_arena']);

function serverRow(served: RangeServerGame): RangeStatisticsGame {
  return {
    ...{ game: served, locationId: 'loc_arena', locationName: 'Арена', serverGameId: served.id },
    ...{ isOffline: false, pendingUpload: false, needsAttention: false },
  };
}

describe('games of this tablet', () => {
  it('belong to the day on which they were started, or made when they never were', () => {
    const games = [
      tabletGame('over-midnight', {
        game: { createdAt: at('2025-03-04T20:59:58Z'), startedAt: at('2025-03-04T21:00:01Z') },
      }),
      tabletGame('next-day', { game: { startedAt: at('2025-03-05T21:00:00Z') } }),
      tabletGame('elsewhere', { locationId: 'loc_north' }),
      tabletGame('running', { game: { status: 'running' } }),
    ];
    expect(offlineGamesOf(games, day, arena).map((one) => one.clientGameId)).toEqual(['cgm_over-midnight']);
  });

  it('count when somebody has played them, as at every other tablet; a refused one needs somebody', () => {
    // Without a start, the time of making decides the day. It lies inside, so the game that failed
    // to start is left out for not having been played, not for its date.
    const neverBegun = { status: 'cancelled', startedAt: undefined, createdAt: at('2025-03-05T10:00:00Z') } as const;
    const games = [
      tabletGame('failed-start', { game: neverBegun }),
      tabletGame('refused', { game: neverBegun, needsAttention: true }),
      tabletGame('called-off', { game: { status: 'cancelled' } }),
    ];
    const counted = offlineGamesOf(games, day, arena).map((one) => one.clientGameId);
    expect(counted).toEqual(['cgm_refused', 'cgm_called-off']);
  });

  // In the first two rows the winner has 1 shot against 9, which shows that a refusal or a waiting
  // upload outranks the number of shots. Shots decide only when those are equal.
  it.each([
    ['the refused one', { needsAttention: true, shots: 1 }, { shots: 9 }],
    ['the one that still waits', { shots: 1 }, { pendingUpload: false, shots: 9 }],
    ['the one with more shots', { shots: 6 }, { shots: 5 }],
    ['the first of two that are alike', {}, {}],
  ])('of two accounts of one game %s counts, whichever comes first', (_, better, worse) => {
    // The shared request id is what makes the two accounts one game; their own ids differ.
    const wanted = tabletGame('a', { ...better, clientRequestId: 'order-1', game: { clientRequestId: 'order-1' } });
    const other = tabletGame('b', { ...worse, clientRequestId: 'order-1', game: { clientRequestId: 'order-1' } });
    expect(offlineGamesOf([wanted, other], day, arena)).toEqual([wanted]);
    // Accounts that are alike are settled by order alone, so the reversed list would rightly give
    // the other one.
    if (Object.keys(better).length > 0) expect(offlineGamesOf([other, wanted], day, arena)).toEqual([wanted]);
  });

  it('are one row with the same game on the server, and only what the server lacks is added', () => {
    // The server knows 3 shots and 2 hits of a game for which the tablet has 5 of each. The merged
    // row takes the higher counts and keeps the server's score of 9.
    const half = game('gam_1', {
      ...{ clientRequestId: 'order-a', startedAt: at('2025-03-05T10:00:00Z'), finance: rubles(50_000) },
      ...{ shotsCount: 3, hitsCount: 2, scoreTotal: 9 },
    });
    const offlineGames = [tabletGame('a'), tabletGame('b', { locationId: 'loc_north', locationName: 'Север' })];
    const serverRows = [serverRow(half)];
    const rows = mergeOfflineGames(serverRows, offlineGames);
    expect(rows).toHaveLength(2);
    expect(rows.find(({ serverGameId }) => serverGameId === 'gam_1')).toMatchObject({
      ...{ clientGameId: 'cgm_a', isOffline: true, pendingUpload: true },
      game: { id: 'gam_1', shotsCount: 5, hitsCount: 5, scoreTotal: 9 },
    });
    const told = { ...emptySummary, games: 1, shots: 3, hits: 2, score: 9, locations: 1, devices: 1, players: 1 };
    // Shots: 3 told, 2 missing from the first game and 5 from the second make 10. Hits: 2 + 3 + 5
    // = 10, hence 100 percent. The second game also brings a second location, but no new device or
    // player.
    expect(summaryWithOfflineGames(told, { rows, serverRows, offlineGames })).toMatchObject({
      ...{ games: 2, shots: 10, hits: 10, score: 9, locations: 2, devices: 1, players: 1, accuracyPercent: 100 },
      finance: [{ currency: 'RUB', games: 2, revenueAmountMinor: 100_000 }],
    });
  });

  it('bring no shot that the server has', () => {
    const [known] = mergeOfflineShots([], [tabletGame('a', { shots: 1 })]);
    // The tablet's first shot returns under the server's id 77. It must be recognised although the
    // ids differ, so three tablet shots give three in all, and the two unknown ones keep negative
    // ids.
    const merged = mergeOfflineShots(known ? [{ ...known, id: 77 }] : [], [tabletGame('a', { shots: 3 })]);
    expect(merged.map(({ id }) => id)).toEqual([-2, -1, 77]);
  });
});

describe('what the server has refused', () => {
  const served = game('gam_1', { shotLimit: 10, shotsCount: 10, hitsCount: 5 });
  // Both adjustments below are built from this one grant and share its id, which is how they can
  // be recognised as the same gift of 3 shots.
  const grant = {
    id: 'grant-1',
    gameLaneId: 'lan_1',
    reason: 'operator_correction',
    occurredAt: at('2025-03-05T10:00:00Z'),
  };
  // The events are shots 11 to 13, directly after the 10 that the server has counted.
  const recovery = {
    ...{ locationId: 'loc_arena', gameId: 'gam_1' },
    shotAllowanceAdjustments: [
      new RangeShotAllowanceAdjustment({ ...grant, amount: 3, remainingBefore: 1, remainingAfter: 4 }),
    ],
    limitAllowanceAdjustments: [
      new RangeLimitAllowanceAdjustment({ ...grant, shotsAmount: 3, remainingShotsBefore: 1, remainingShotsAfter: 4 }),
    ],
    shotEvents: [shot(11), shot(12), shot(13)],
  };

  it('raises the game and the summary, and one grant counts once', () => {
    const raised = gameWithRecovery(served, recovery);
    // Ten shots and three refused ones make 13. The grant appears in both lists but gives 3 extra
    // shots, not 6.
    expect(raised).toMatchObject({
      shotsCount: 13,
      extraShotsGranted: 3,
      limitAllowanceAdjustmentCount: 1,
      isModified: true,
    });
    const summary = { ...emptySummary, shots: 10, hits: 5 };
    // The summary needs the rows before and after: 13 - 10 = 3 shots are added to the 10 it
    // already has.
    const rows = { raised: [serverRow(raised)], server: [serverRow(served)] };
    expect(summaryWithRecovery(summary, rows)).toMatchObject({ shots: 13, adjustedGames: 1, extraShotsGranted: 3 });
    const detail = detailWithRecovery(new RangeGameDetail({ game: served, lanes: [] }), recovery);
    expect(detail.limitAllowanceAdjustments).toHaveLength(1);
  });

  it('takes more shots than were sold for given ones only where one lane was played', () => {
    const shotsAlone = { ...recovery, shotAllowanceAdjustments: [], limitAllowanceAdjustments: [] };
    // With no grant recorded, 13 shots against a limit of 10 imply 3 given ones. In the duel 23
    // shots stand against the same limit, but with two lanes the surplus says nothing about gifts.
    expect(gameWithRecovery(served, shotsAlone).extraShotsGranted).toBe(3);
    const duel = game('gam_1', { shotLimit: 10, shotsCount: 20, laneCount: 2 });
    expect(gameWithRecovery(duel, shotsAlone)).toMatchObject({ shotsCount: 23, extraShotsGranted: 0 });
  });

  it('adds its shots to those of the game, each once', () => {
    const all = shotsWithRecovery([], recovery, 'gam_1');
    const [first] = all;
    // Shots that the server lacks get ids counting down from -1, which cannot collide with its
    // positive ids, and keep their index within the game.
    expect(all.map(({ id, shotIndex }) => [id, shotIndex])).toEqual([
      [-1, 11],
      [-2, 12],
      [-3, 13],
    ]);
    // The server's copy of shot 11 has id 5 here and takes the place of the refused one, so there
    // are still three.
    expect(shotsWithRecovery(first ? [{ ...first, id: 5 }] : [], recovery, 'gam_1')).toHaveLength(3);
  });
});
