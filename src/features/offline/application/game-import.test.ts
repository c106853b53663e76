/*
 * Checks how games played offline reach the server, through the coordinator of a simulated tablet.
 * The import tests play games to their end, make the server refuse, fail or lose an answer,
 * synchronize, and compare the summary with what the server and the local statistics hold. In that
 * summary, postponed counts games left for a later run and refused those given up for good. Each
 * test begins with a tablet of its own.
 */
import { SEED_PASSWORD } from '@sim/server/seed/accounts';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { addMs, type Instant } from '@/core/time/instant';
import { RangeDeviceRecord } from '@/features/range/domain';
import { OfflineTablet } from '../testing/offline-tablet';

const day = 86_400;
let range: OfflineTablet;

beforeEach(async () => {
  range = await OfflineTablet.ready();
});
afterEach(() => range.coordinator.close());

const fail = (code: string, status: number, times?: number) =>
  range.tablet.play({ fail: { 'offline.game.import': { status, code, times } } });
const statisticsGame = async (clientGameId: string) =>
  (await range.coordinator.loadLocalStatsDetailScoped({ clientGameId, ...range.scope }))?.game;

async function played(shots: number) {
  const game = await range.running();
  await Promise.all(Array.from({ length: shots }, (_, index) => range.shoot(game, index + 1)));
  range.pass(1);
  await range.finish(game);
  return game;
}

it('puts a game aside that the server refuses for good, and goes on with the next', async () => {
  const refused = await played(1);
  const other = await played(2);
  fail('offline_grant_revoked', 409, 1);
  expect(await range.coordinator.synchronizeAll()).toEqual({ imported: 1, refused: 1, postponed: 0 });
  expect(await statisticsGame(refused.game.id)).toMatchObject({
    syncState: 'needsAttention',
    syncErrorCode: 'offline_grant_revoked',
  });
  expect(await statisticsGame(other.game.id)).toMatchObject({
    syncState: 'imported',
    serverGameId: range.gamesOnServer[0]?.id,
  });
  // Neither game is pending any more, so even a forced run finds nothing and returns undefined.
  expect(await range.coordinator.synchronizeAll({ forcePending: true })).toBeUndefined();
});

it.each([
  ['internal_error', 500],
  ['unknown_action', 404],
])('tries again later after "%s", at once when it is told to', async (code, status) => {
  await played(1);
  fail(code, status, 1);
  expect(await range.coordinator.synchronize()).toEqual({ imported: 0, refused: 0, postponed: 1 });
  // The failure has paused this game in the backoff, so none is due; forcePending passes over the
  // pause.
  expect(await range.coordinator.synchronize()).toBeUndefined();
  expect(await range.coordinator.synchronize({ forcePending: true })).toMatchObject({ imported: 1 });
});

it('asks once and waits when the server cannot be reached', async () => {
  await played(1);
  await played(1);
  range.tablet.play({ outage: true });
  // The first game meets the outage and stops the run; the second is not tried but counts as
  // postponed too. No pause is set, so the next run needs no force.
  expect(await range.coordinator.synchronize()).toEqual({ imported: 0, refused: 0, postponed: 2 });
  range.tablet.play({ outage: false });
  expect(await range.coordinator.synchronize()).toMatchObject({ imported: 2 });
});

it('brings a shot that was read after the server had the game and its answer was lost', async () => {
  const game = await played(2);
  range.tablet.play({ lose: { 'offline.game.import': 1 } });
  await range.coordinator.synchronize();
  const late = range.shot(game, 3, { shotAt: game.game.startedAt });
  await range.coordinator.appendShot({ gameId: game.game.id, event: late });
  expect(await range.coordinator.synchronize()).toMatchObject({ imported: 1 });
  expect(range.gamesOnServer).toMatchObject([{ lanes: [{ shotsCount: 3 }] }]);
  expect(range.shotsOnServer(range.gamesOnServer[0])).toEqual([1, 2, 3]);
});

it('lets a late shot that the server refuses cost neither the game nor the shots beside it', async () => {
  const game = await played(1);
  range.tablet.play({ lose: { 'offline.game.import': 1 } });
  await range.coordinator.synchronize();
  const startedAt = game.game.startedAt as Instant;
  // Shots 2 and 4 are dated at the start of the game, shot 3 an hour later, which the server
  // refuses. When three shots are refused together they are split into 2 and 1, then the pair once
  // more, until shot 3 stands alone and is given up.
  for (const [index, shotAt] of [startedAt, addMs(startedAt, 3_600_000), startedAt].entries()) {
    await range.shoot(game, index + 2, { shotAt });
  }
  expect(await range.coordinator.synchronize()).toMatchObject({ imported: 1 });
  expect(range.shotsOnServer(range.gamesOnServer[0])).toEqual([1, 2, 4]);
});

it('brings more shots than fit into one request', async () => {
  await played(1700);
  expect(await range.coordinator.synchronize()).toMatchObject({ imported: 1 });
  expect(range.gamesOnServer).toMatchObject([{ lanes: [{ shotsCount: 1700 }] }]);
  expect(range.shotsOnServer(range.gamesOnServer[0])).toHaveLength(1700);
});

it('builds a request anew that storage has damaged', async () => {
  await played(2);
  // The failure leaves the game pending with its request stored, so there is a body to damage; a
  // lone brace is not valid JSON.
  fail('internal_error', 500, 1);
  await range.coordinator.synchronize();
  await range.alterStorage("UPDATE range_offline_imports SET body = '{'");
  expect(await range.coordinator.synchronize({ forcePending: true })).toMatchObject({ imported: 1 });
  expect(range.shotsOnServer(range.gamesOnServer[0])).toEqual([1, 2]);
});

it('hands over the games beside one that storage has damaged', async () => {
  const damaged = await played(1);
  const other = await played(2);
  await range.alterStorage(
    `UPDATE range_offline_games SET organization_id = ' ' WHERE client_game_id = '${damaged.game.id}'`,
  );
  expect(await range.coordinator.synchronizeAll()).toEqual({ imported: 1, refused: 0, postponed: 1 });
  expect(await statisticsGame(other.game.id)).toMatchObject({ syncState: 'imported' });
});

it('hands over a whole evening and keeps each game three months longer', async () => {
  // More than the 25 games of one part, so the run takes two parts: 25 and 5.
  const evening = await Promise.all(Array.from({ length: 30 }, () => played(1)));
  expect(await range.coordinator.synchronize()).toEqual({ imported: 30, refused: 0, postponed: 0 });
  expect(range.gamesOnServer).toHaveLength(30);
  const [old, older] = evening.map(({ game }) => game.id) as [string, string];
  // Moves the end of a game back. The column counts microseconds: 90 days are 90 * 86,400 *
  // 1,000,000 = 7,776,000,000,000.
  const age = (id: string, days: number) =>
    `UPDATE range_offline_games SET ended_at = ended_at - ${days * day * 1_000_000} WHERE client_game_id = '${id}'`;
  await range.alterStorage(age(old, 90), age(older, 93));
  // Old games are forgotten only after a run that has imported something, so one more game is
  // needed. The limit is 92 days: the one of 90 stays, the one of 93 goes.
  await played(1);
  await range.coordinator.synchronize();
  expect(await statisticsGame(old)).toBeDefined();
  expect(await statisticsGame(older)).toBeUndefined();
});

it('hands each game over once when two runs begin together, and none for another user', async () => {
  await played(1);
  const requests = await range.tablet.actionsDuring(() =>
    Promise.all([
      range.coordinator.synchronize(),
      range.coordinator.recoverAfterCrash(),
      range.coordinator.synchronizeAll(),
    ]),
  );
  // The runs wait for each other, and a later one finds the game no longer pending.
  expect(requests).toEqual(['offline.game.import']);
  await played(1);
  const { session } = range.tablet;
  await session.logout();
  await session.login({ email: 'admin@range.test', password: SEED_PASSWORD });
  // The game belongs to the user who has logged out, so the run stops before any request and
  // leaves it for later.
  expect(await range.coordinator.synchronizeAll()).toEqual({ imported: 0, refused: 0, postponed: 1 });
  expect(range.gamesOnServer).toHaveLength(1);
});

it('a late shot whose way is cut off just after its game has arrived comes with the next try', async () => {
  const game = await range.running();
  await range.shoot(game, 1);
  range.pass(1);
  await range.finish(game);
  range.tablet.play({ lose: { 'offline.game.import': 1 } });
  await range.coordinator.synchronize();
  await range.shoot(game, 2, { shotAt: game.game.startedAt });
  range.tablet.play({ fail: { 'shots.batch': { status: 503, code: 'internal_error', times: 1 } } });
  await range.coordinator.synchronize({ forcePending: true });
  // The run before delivers the game but fails at the batch of shots; that failure pauses the
  // game, hence the force here.
  await range.coordinator.synchronize({ forcePending: true });
  expect(range.shotsOnServer(range.gamesOnServer[0])).toEqual([1, 2]);
});

// startBlockedReason gives undefined for a gun that may be sold and otherwise the text for the
// operator.
it('a gun that has gone to repair since the tablet got its grant is not sold', () => {
  const gun = (status: string) =>
    RangeDeviceRecord.fromJson({ id: 'dev_1', serial_number: 'PLX-0001', display_name: 'Привод 1', status });
  const blocked = (status: string) => range.coordinator.startBlockedReason({ device: gun(status), at: range.now });
  expect([blocked('active'), blocked('maintenance')]).toEqual([
    undefined,
    'Для этого устройства офлайн-запуск запрещён.',
  ]);
});
