/*
 * Takes a simulated tablet, with its disk, its server and its time, through the life of offline
 * games and checks what the coordinator reports. The longest test leads one game from preparation
 * to delivery and restarts the tablet in between; the others repeat calls, send them late, damage
 * stored rows or let the disk fail. Expectations are read from three places: the answers of the
 * coordinator, the games that a restart brings back, and the games and shots that the server holds
 * at the end. Time moves by explicit steps, so instants can be compared exactly.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { addMs, toMs } from '@/core/time/instant';
import { GameRuleOverrides, type RangeGameDetail, RangeGameLaneDraft, ShotEvent } from '@/features/range/domain';
import { OfflineTablet, offlineNorth } from '../testing/offline-tablet';
import { GameImport } from './game-import';

let range: OfflineTablet;

beforeEach(async () => {
  range = await OfflineTablet.ready();
});
// The coordinator is looked up when the hook runs, so the one in use at the end of the test is
// closed, which need not be the one it began with.
afterEach(() => range.coordinator.close());

describe('a paid game while the server is cut off', () => {
  it('survives a restart at every step and reaches the server once, whole', async () => {
    range.tablet.play({ outage: true });
    const prepared = await range.prepare();
    const startedAt = range.now;
    const game = await range.coordinator.armGame({ game: prepared, at: startedAt });
    await range.coordinator.markRunning(game.game.id);
    expect(await range.crash()).toMatchObject([{ game: { id: game.game.id, status: 'running', startedAt } }]);
    // LocalGames holds ownership in memory and fills it only in prepareGame and
    // requiresTerminalRecovery, so the answer has to hold after the restart too.
    expect(range.coordinator.ownsGame(game.game.id)).toBe(true);

    for (const index of [1, 2, 3]) await range.shoot(game, index);
    const pausedAt = range.now;
    await range.coordinator.pauseGame({ gameId: game.game.id, at: pausedAt });
    expect(await range.crash()).toMatchObject([{ game: { status: 'paused', pausedAt, shotsCount: 3 } }]);

    // The 60 seconds that pass here come back as pauseAccumulatedMs 60_000, both after the next
    // restart and on the server.
    range.pass(60);
    await range.coordinator.resumeGame({ gameId: game.game.id, at: range.now });
    await range.coordinator.appendLimitAllowance({ gameId: game.game.id, adjustment: range.fiveShots(game) });
    expect(await range.crash()).toMatchObject([
      { game: { status: 'running', pauseAccumulatedMs: 60_000, extraShotsGranted: 5 }, lanes: [{ shotLimit: 20 }] },
    ]);
    // The only shot given a hit and a score. The end result of 4 shots, 1 hit and 9 points
    // therefore shows that shots from before and after the restarts were added up.
    await range.shoot(game, 4, { hit: true, score: 9 });
    expect(await range.coordinator.requiresTerminalRecovery(game.game.id)).toBe(false);
    await range.coordinator.markStopping(game.game.id);
    // The detail still shows a stopping game as running. After a restart only
    // requiresTerminalRecovery tells the two apart: false before markStopping, true after it.
    expect(await range.crash()).toMatchObject([{ game: { status: 'running' } }]);
    expect(await range.coordinator.requiresTerminalRecovery(game.game.id)).toBe(true);

    // Five more seconds separate the stop from the end, so endedAt cannot be mistaken for the
    // moment of markStopping.
    range.pass(5);
    const endedAt = range.now;
    const ended = await range.finish(game);
    expect(ended.game).toMatchObject({ id: game.game.id, status: 'finished', endedAt, shotsCount: 4, scoreTotal: 9 });
    expect(await range.crash()).toEqual([]);
    // An ended game is no longer recovered, but it still waits for delivery: the outage goes on,
    // so it counts as postponed, not as refused.
    expect(await range.coordinator.synchronizeAll()).toEqual({ imported: 0, refused: 0, postponed: 1 });

    // The connection is back, but one import is set to be lost. The game must not count as
    // delivered then, which is why the sync after the restart still reports one import.
    range.tablet.play({ outage: false, lose: { 'offline.game.import': 1 } });
    await range.coordinator.synchronizeAll({ forcePending: true });
    await range.crash();
    expect(await range.coordinator.synchronizeAll()).toEqual({ imported: 1, refused: 0, postponed: 0 });
    // With nothing left to deliver the result is undefined, not an object of zeros.
    expect(await range.coordinator.synchronizeAll()).toBeUndefined();
    // toMatchObject also compares the length of arrays, so a list of one proves that the repeated
    // import made no second game.
    expect(range.gamesOnServer).toMatchObject([
      {
        clientRequestId: prepared.game.clientRequestId,
        status: 'finished',
        price: { amountMinor: 50_000, currency: 'RUB' },
        startedAt: toMs(startedAt),
        endedAt: toMs(endedAt),
        pauseAccumulatedMs: 60_000,
        endReason: 'manual',
        adjustments: [{ shotsAmount: 5 }],
        lanes: [{ deviceId: 'dev_1', shotsCount: 4, hitsCount: 1, scoreTotal: 9, shotLimit: 20 }],
      },
    ]);
    expect(range.shotsOnServer(range.gamesOnServer[0])).toEqual([1, 2, 3, 4]);
  });

  it('did not take place when it was cut off before its boards were armed', async () => {
    await range.prepare();
    // A game that was only prepared is not brought back, yet the sync still tells the server of
    // it, as cancelled and without a start.
    expect(await range.crash()).toEqual([]);
    await range.coordinator.synchronizeAll();
    expect(range.gamesOnServer).toMatchObject([{ status: 'cancelled', startedAt: undefined }]);
  });

  it('can only be ended when it was cut off while its boards were being armed', async () => {
    // markRunning is left out on purpose: the restart falls between arming and running.
    const game = await range.coordinator.armGame({ game: await range.prepare(), at: range.now });
    expect(await range.crash()).toMatchObject([{ game: { status: 'running', countdownMs: 3000 } }]);
    // Nobody called markStopping, but LocalGames answers true only for the state 'stopping'. That
    // is also why the resumption below is an invalid transition.
    expect(await range.coordinator.requiresTerminalRecovery(game.game.id)).toBe(true);
    const resumption = range.coordinator.resumeGame({ gameId: game.game.id, at: range.now });
    await expect(resumption).rejects.toMatchObject({ code: 'invalid_transition' });
  });
});

describe('a new game', () => {
  const lane = (deviceId: string, laneNumber?: number) => new RangeGameLaneDraft({ deviceId, laneNumber });

  it('has ids that every store takes, resolved limits, and no lane that stands for that of another board', async () => {
    // Only dev_2 asks for a number. It gets lane 3, so dev_3, although first in the draft, gets 4
    // instead of 3, and dev_1 gets 1.
    const lanes = [lane('dev_3'), lane('dev_1'), lane('dev_2', 3)];
    const game = await range.prepare(range.draft({ lanes }));
    expect(game.game).toMatchObject({ id: expect.stringMatching(/^cgm_[\w-]{16}$/), status: 'created', laneCount: 3 });
    expect(game.lanes).toMatchObject([
      { deviceId: 'dev_3', laneNumber: 4, shotLimit: 20, serialNumber: 'PLX-0003' },
      { deviceId: 'dev_1', laneNumber: 1 },
      { deviceId: 'dev_2', laneNumber: 3, id: expect.stringMatching(/^cln_[\w-]{16}$/) },
    ]);
  });

  // Each row holds the words for the title, the changes to the draft and the exact text of the
  // refusal. In the last row the game would finish at its first limit but has neither a shot limit
  // nor a time limit.
  it.each([
    ['another game mode', { gameModeId: 'gone' }, 'Игровой режим отсутствует в офлайн-снимке.'],
    ['a board of another place', { lanes: [lane('dev_6')] }, 'Устройство отсутствует в офлайн-снимке.'],
    [
      'nothing that would end it',
      { gameModeId: 'gm_free', rules: new GameRuleOverrides({ finishRule: 'firstLimit' }) },
      'Для игры нужен лимит выстрелов или времени.',
    ],
  ])('is refused with %s', async (_, init, message) => {
    await expect(range.prepare(range.draft(init))).rejects.toMatchObject({ name: 'StateError', message });
  });

  it('is refused after the access was withdrawn', async () => {
    // prepareGame stores a game only after its checks, so a refused start leaves no row behind.
    await range.coordinator.deactivateBootstrapOnLogout(range.scope);
    await expect(range.prepare()).rejects.toThrow('Нет подтверждённого офлайн-доступа. Подключитесь к интернету.');
  });
});

describe('repeated and late calls', () => {
  let game: RangeGameDetail;
  // It has the form of a real id, cgm_ and sixteen characters, but no game was stored under it.
  const unknown = 'cgm_0000000000000000';

  beforeEach(async () => {
    game = await range.running();
  });

  it('take the same twice and refuse something else', async () => {
    const { coordinator, now } = range;
    // A repeated arming is taken only with the very instant of the first one; a single millisecond
    // more makes it a conflict.
    const at = game.game.startedAt ?? now;
    await expect(coordinator.armGame({ game, at })).resolves.toMatchObject({ game: { status: 'running' } });
    await expect(coordinator.armGame({ game, at: addMs(at, 1) })).rejects.toMatchObject({
      code: 'transition_conflict',
    });
    // The same end is sent twice and taken twice. Adding a reason makes it another end, which is
    // refused although instant and status agree.
    const end = { game, at: now, status: 'finished' } as const;
    await coordinator.finishGame(end);
    await coordinator.finishGame(end);
    await expect(coordinator.finishGame({ ...end, reason: 'manual' })).rejects.toMatchObject({
      code: 'terminal_conflict',
    });
  });

  it('know that a game is not there', async () => {
    const { coordinator, now } = range;
    // Resolves without a game, because cancelPreparedGame does not require one; markStopping does,
    // and fails for the same id.
    await coordinator.cancelPreparedGame({ gameId: unknown, at: now, reason: 'client_start_rollback' });
    await expect(coordinator.markStopping(unknown)).rejects.toThrow('Локальная игра не найдена.');
    expect(await coordinator.loadLocalGame(unknown)).toBeUndefined();
  });

  it('end a game whose start failed with nothing', async () => {
    // This shot is there to be ignored: the rollback leaves shotsCount at 0, whereas finishGame
    // would count it.
    await range.shoot(game, 1);
    const { id } = game.game;
    await range.coordinator.cancelPreparedGame({ gameId: id, at: range.now, reason: 'client_start_rollback' });
    expect(await range.coordinator.loadLocalGame(id)).toMatchObject({
      game: { status: 'cancelled', endReason: 'client_start_rollback', shotsCount: 0 },
    });
  });

  it('store shots that come together, and refuse only the wrong ones', async () => {
    const event = range.shot(game, 1);
    // Three ways to be wrong: clash has the index of the first shot under another event id,
    // changed has its event id with another score, and stranger names a lane that the game does
    // not have.
    const clash = new ShotEvent({ ...event, clientEventId: 'other' });
    const changed = new ShotEvent({ ...event, score: 1 });
    const stranger = range.shot(game, 2, { gameLaneId: 'cln_stranger' });
    const append = (one: ShotEvent) => range.coordinator.appendShot({ gameId: game.game.id, event: one });
    // The calls start together without waiting for each other. allSettled keeps the results in the
    // order of the calls, so each code can be matched to its shot.
    const results = await Promise.allSettled([event, event, clash, changed, stranger, range.shot(game, 3)].map(append));
    expect(results.map((result) => (result.status === 'rejected' ? result.reason.code : 'stored'))).toEqual([
      'stored',
      'stored',
      'shot_index_conflict',
      'event_conflict',
      'lane_mismatch',
      'stored',
    ]);
    // Of three stored answers two belong to the same event, so the count is 2. The indexes are 1
    // and 3: a gap does not prevent counting.
    expect(await range.finish(game)).toMatchObject({ game: { shotsCount: 2 } });
  });

  it('tell a disk that fails, and go on after it', async () => {
    range.tablet.platform.sqlite.failNextStatement(new Error('disk full'));
    await expect(range.shoot(game, 1)).rejects.toThrow('disk full');
    // The same index is taken now, so the failed write left nothing that would conflict with it,
    // and the count stays at 1.
    await range.shoot(game, 1);
    expect(await range.finish(game)).toMatchObject({ game: { shotsCount: 1 } });
  });

  it('take shots after the end until the server has the game, and known ones also then', async () => {
    await range.shoot(game, 1);
    await range.finish(game);
    // Sent twice: before the sync as a new shot, which raises the count of the finished game to 2,
    // and after it as a known one, which is still accepted. Shot 3 is new after the sync and is
    // refused.
    const late = { gameId: game.game.id, event: range.shot(game, 2) };
    await range.coordinator.appendShot(late);
    expect(await range.coordinator.loadLocalGame(game.game.id)).toMatchObject({ game: { shotsCount: 2 } });
    await range.coordinator.synchronize();
    await range.coordinator.appendShot(late);
    await expect(range.shoot(game, 3)).rejects.toMatchObject({ code: 'game_not_recording' });
    // A game that was prepared but not armed takes no shots either.
    await expect(range.shoot(await range.prepare(), 1)).rejects.toMatchObject({ code: 'game_not_recording' });
  });
});

// Each row pairs the SQL that damages a game with its expected fate. With a bad paused_at the game
// goes on, unless its state is prepared; then it is handed over.
it.each([
  ["organization_id = ''", 'waits'],
  ["location_id = ''", 'waits'],
  ['shot_limit = -1', 'waits'],
  ["state = 'x'", 'is handed over'],
  ["paused_at = 'x'", 'goes on'],
  ["paused_at = 'x', state = 'prepared'", 'is handed over'],
])('a game whose row storage has damaged (%s) %s, and keeps no other from going on', async (damage, fate) => {
  const other = await range.running();
  const game = await range.running();
  await range.shoot(game, 1);
  await range.alterStorage(`UPDATE range_offline_games SET ${damage} WHERE client_game_id = '${game.game.id}'`);
  const { coordinator } = range;
  const recovered = (await coordinator.recoverAfterCrash()).map(({ game: { id } }) => id);
  // The undamaged game must come back in every case, whatever happens to its neighbour.
  expect(recovered).toContain(other.game.id);

  await coordinator.endLeftGames(({ locationId }) => locationId !== 'loc_arena');
  await coordinator.synchronizeAll();
  range.pass(1);
  // The three outcomes exclude each other: all start as false and the computed key turns just the
  // expected one to true, so a game that both waits and is handed over fails the test.
  expect({
    'goes on': recovered.includes(game.game.id),
    waits: (await coordinator.waitingGames(range.now)).length === 1,
    'is handed over': range.shotsOnServer(range.gamesOnServer[0]).length === 1,
  }).toEqual({ 'goes on': false, waits: false, 'is handed over': false, [fate]: true });
});

it('finds a game by itself, but recovers only those of the current location', async () => {
  const game = await range.running();
  // The location changes before the restart, so the game is neither recovered nor reported as
  // needing an end. finishGame looks it up by id alone and still works.
  range.scope = offlineNorth;
  expect(await range.crash()).toEqual([]);
  expect(await range.coordinator.requiresTerminalRecovery(game.game.id)).toBe(false);
  expect(await range.finish(game, 'emergency')).toMatchObject({ game: { status: 'finished' } });
});

describe('statistics', () => {
  it('hold ended games of the interval, also those that were created just before it', async () => {
    const before = range.now;
    const prepared = await range.prepare();
    // The game is created 3 seconds before midnight and armed exactly at it, so creation and start
    // fall on different sides of the boundary.
    range.pass(3);
    const midnight = range.now;
    const game = await range.coordinator.armGame({ game: prepared, at: midnight });
    await range.coordinator.markRunning(game.game.id);
    await range.shoot(game, 1);
    range.pass(60);
    await range.finish(game);
    // A second game that is still running; it must not appear in the lists below.
    await range.running();
    const { organizationId, locationId } = range.scope;
    // The defaults are evaluated at each call, so toUtc follows the time of the tablet.
    const list = (fromUtc = before, toUtc = range.now) =>
      range.coordinator.listLocalStatsDetails({ organizationId, locationIds: new Set([locationId]), fromUtc, toUtc });
    expect(await list(midnight)).toMatchObject([
      { game: { clientGameId: game.game.id }, shotEvents: [{ shotIndex: 1 }] },
    ]);
    // The interval up to midnight holds the game as well. One that begins a millisecond after
    // midnight does not, although the game ended a minute later.
    expect(await list(before, midnight)).toHaveLength(1);
    expect(await list(addMs(midnight, 1))).toEqual([]);
    await expect(list(midnight, midnight)).rejects.toThrow('fromUtc must be earlier than toUtc.');
    const wanted = { clientGameId: game.game.id, organizationId, locationId };
    await range.coordinator.synchronize();
    // After delivery the list keeps the counts of the lanes but comes without shots; loading the
    // single game still gives them.
    expect(await list()).toMatchObject([{ lanes: [{ shotsCount: 1 }], shotEvents: [] }]);
    expect(await range.coordinator.loadLocalStatsDetailScoped(wanted)).toMatchObject({
      shotEvents: [{ shotIndex: 1 }],
    });
    // Another location of the same organisation gives nothing, while another organisation is an
    // error.
    expect(await range.coordinator.loadLocalStatsDetailScoped({ ...wanted, locationId: 'loc_north' })).toBeUndefined();
    const foreign = range.coordinator.loadLocalStatsDetailScoped({ ...wanted, organizationId: 'org_other' });
    await expect(foreign).rejects.toThrow('Statistics from another organization are forbidden.');
  });
});

it('opens at the second try when the disk fails at the first', async () => {
  await range.coordinator.close();
  // The spy sits on the prototype because the next start makes its own instance. It rejects once
  // and then lets the real method through.
  vi.spyOn(GameImport.prototype, 'recallNames').mockRejectedValueOnce(new Error('disk I/O error'));
  await expect(range.start()).rejects.toThrow('disk I/O error');
  await range.start();
  expect(await range.coordinator.recoverAfterCrash()).toEqual([]);
});
