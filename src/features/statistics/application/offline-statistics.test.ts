/*
 * Plays games on a simulated tablet and checks what the statistics controller makes of them while
 * their import is lost, repeated or refused. Each test opens its own tablet and statistics, drives
 * the synchronization by hand and refreshes before it reads rows or totals, so an expectation
 * describes one known state of the import. The controller gets the tablet's games through the same
 * adapter as defined in `offlineStatistics`.
 */
import { setSwitches } from '@sim/server/switches';
import { expect, it, vi } from 'vitest';
import { OfflineTablet } from '@/features/offline/testing/offline-tablet';
import { RangeOperationsRepository } from '@/features/range/data/operations-repository';
import { RangeStatisticsController } from '@/features/statistics/application/statistics-controller';
import { RangeWorkspaceController } from '@/features/workspace/application/workspace-controller';
import { offlineStatistics } from './offline-statistics';

/**
 * The workspace is initialized before the controller is built on it. The caller has to dispose of
 * the returned statistics.
 */
async function openStatistics(name: string) {
  const desk = await OfflineTablet.ready(name);
  const { session, platform } = desk.tablet;
  const workspace = new RangeWorkspaceController({ ...platform, session });
  await workspace.initialize();
  const statistics = new RangeStatisticsController({
    session,
    workspace,
    games: new RangeOperationsRepository(session),
    offline: offlineStatistics(desk.coordinator, workspace, () => desk.coordinator.synchronize()),
  });
  return { desk, statistics };
}

it('a game played without the server counts once: before, during and after its import', async () => {
  const { desk, statistics } = await openStatistics('owner');
  const { session, world } = desk.tablet;
  // Refreshes first, so that each comparison sees the current state. A missing summary or currency
  // counts as zero.
  const figures = async () => {
    await statistics.refresh();
    const { games = 0, shots = 0, finance = [] } = statistics.summary ?? {};
    const revenue = finance.find(({ currency }) => currency === 'RUB')?.revenueAmountMinor ?? 0;
    return { rows: statistics.games.length, games, shots, revenue };
  };
  // Refers to `game`, which is declared further down, so it must not be called before that
  // declaration has run.
  const ownRow = () => statistics.games.find(({ clientGameId }) => clientGameId === game.game.id);

  // Taken before the game starts, so the test checks differences and does not depend on what the
  // server already holds.
  const before = await figures();
  const game = await desk.running();
  for (const index of [1, 2, 3]) await desk.shoot(game, index);
  await desk.finish(game);
  const after = {
    rows: before.rows + 1,
    games: before.games + 1,
    shots: before.shots + 3,
    revenue: before.revenue + 50_000,
  };
  expect(await figures()).toEqual(after);
  expect(ownRow()).toMatchObject({ pendingUpload: true, serverGameId: undefined });

  // The server takes the game, and this tablet does not hear of it.
  setSwitches(world, { lose: { 'offline.game.import': 1 } });
  await desk.coordinator.synchronize();
  expect(desk.gamesOnServer).toHaveLength(1);
  await session.revalidate();
  // Server and tablet both have the game now. Counted twice, it would add two rows and six shots
  // instead of one and three.
  expect(await figures()).toEqual(after);
  // The row already carries the server's id, yet it stays pending until the tablet itself learns
  // of the import.
  expect(ownRow()).toMatchObject({ pendingUpload: true, serverGameId: desk.gamesOnServer[0]?.id });

  await desk.coordinator.synchronize({ forcePending: true });
  expect(await figures()).toEqual(after);
  expect(ownRow()).toMatchObject({ pendingUpload: false });
  const row = ownRow();
  // A missing row yields undefined and fails the length check. With a server id and nothing
  // pending, the details are asked of the server first.
  expect(row && (await statistics.gameShots.loadGameDetails(row)).shots).toHaveLength(3);
  statistics.dispose();
});

it.each([
  ['owner', true],
  ['operator', false],
])('a refused game says why; the %s may have it sent once more: %s', async (name, mayTryAgain) => {
  const { desk, statistics } = await openStatistics(name);
  const game = await desk.running();
  await desk.shoot(game, 1);
  await desk.finish(game);
  // Refuses a single import, so the next attempt can get through.
  const refusal = { status: 409, code: 'offline_grant_revoked', times: 1 };
  desk.tablet.play({ fail: { 'offline.game.import': refusal } });
  await desk.coordinator.synchronize();
  await statistics.refresh();
  const row = statistics.games.find(({ clientGameId }) => clientGameId === game.game.id);
  if (!row) throw new Error('The game is not listed.');
  expect(row).toMatchObject({ needsAttention: true, refusal: 'offline_grant_revoked' });
  expect(statistics.refusedGames.mayTryAgain(row)).toBe(mayTryAgain);
  await statistics.refusedGames.tryAgain(row);
  // The adapter starts the handover without waiting for it, so the import may finish after
  // `tryAgain` has returned.
  await vi.waitFor(() => expect(desk.gamesOnServer).toHaveLength(1));
  statistics.dispose();
});
