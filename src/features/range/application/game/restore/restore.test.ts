/*
 * Plays games on simulated boards, server and tablet, and checks what a restore makes of them. The
 * first group calls the restore on the console that is still playing; the second lets a new
 * orchestrator take over after a restart or crash, and a last case damages the stored checkpoints.
 * A case typically fires shots, disturbs a board, the server or the tablet, restores, and then
 * compares the phase, the limits on the boards and the number of stored shots. Steps are ordered
 * so that the disturbance falls before, during or after the takeover, and moving one may test
 * something else.
 */
import { describe, expect, it, vi } from 'vitest';
import { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { GameStage } from '@/features/range/testing/game-stage';
import { done, failureOf } from '@/features/range/testing/game-tablet';
import { weathers } from '@/platform/sim/weather';

/**
 * Shared by all cases here. Some of them put a new orchestrator into on.game, so read it through
 * the stage at the moment of use; a copy taken before a restart would still point to the old one.
 */
const on = GameStage.forEachTest();
/**
 * Serves both as the expected limits of a stopped board and as the value written to a board to
 * block it from outside. Both numbers have to be zero for the exact comparison.
 */
const blocked = { shots: 0, timeSeconds: 0 };

describe('a restore while the game is played', () => {
  // Lane 1 is already out of shots when the restore comes, lane 2 has fired none. Only if lane 2
  // keeps its five does the game finish, and the total is 5 + 5 = 10.
  it('takes no shots from the player who is still at it', async () => {
    await on.start({ boards: [1, 2], shotLimit: 5, timeLimitMs: 200_000 });
    await on.shoot(1, 5);
    await done(on.game.restoreActiveGame());
    expect(on.game.phase).toBe('running');
    await on.shoot(2, 5);
    await on.becomes('finished');
    // Shots travel through the outbox, so it is emptied before the stored shots are counted.
    await done(on.console_.outbox.synchronize());
    expect(on.storedShots).toBe(10);
  });

  it('does not wait for a game that is being started, which would look busy afterwards', async () => {
    // Not awaited on purpose: the restore has to come in during the countdown. The promise is
    // awaited at the end, so the start does not run on into the next case.
    const start = on.start();
    await until(() => on.game.phase === 'countdown', 'the countdown');
    await done(on.game.restoreActiveGame());
    expect(on.game.phase).toBe('countdown');
    await start;
  });

  it('leaves the time for a correction open', async () => {
    await on.start({ shotLimit: 5 });
    await on.shoot(1, 5);
    await until(() => on.game.shotCorrectionWindow !== undefined, 'the correction window');
    await done(on.game.restoreActiveGame());
    expect(on.game.phase).toBe('running');
    expect(on.game.shotCorrectionWindow?.remainingSeconds).toBeGreaterThan(25);
  });

  // Board 1 has 20 - 6 = 14 shots left. None of 0, 5 and 30 equals 14, so the final check can only
  // pass when the shots come from what the console knows, not from what the board shows after its
  // battery change.
  it.each([0, 5, 30])(
    'leaves it alone while a board gets a new battery: it comes back with %i shots',
    async (shots) => {
      await on.start({ boards: [1, 2], shotLimit: 20 });
      await on.shoot(1, 6);
      on.board(1).initialShots = shots;
      on.board(1).switchPower(false);
      await passTime(2000);
      await done(on.game.restoreActiveGame());
      await passTime(3000);
      on.board(1).switchPower(true);
      await on.becomes('paused');
      // Board 2 had its power all the time, yet it is blocked as well: a duel rests as a whole
      // until somebody resumes it.
      expect([on.board(1).limits, on.board(2).limits]).toEqual([blocked, blocked]);
      await done(on.game.resume());
      expect([on.board(1).limits.shots, on.board(2).limits.shots]).toEqual([14, 20]);
    },
  );

  it('ends it when it has ended elsewhere', async () => {
    await on.start();
    await on.shoot(1, 3);
    // Changes the status on the server only. The console learns of it through the restore that
    // follows.
    on.onServer.status = 'cancelled';
    await done(on.game.restoreActiveGame());
    expect(on.game).toMatchObject({ phase: 'finished', activeGame: { game: { status: 'cancelled' } } });
    expect(on.board(1).limits).toEqual(blocked);
    // A further restart must find nothing to take back, otherwise the ended game would occupy the
    // lane again.
    await on.restart();
    expect(on.game.phase).toBe('idle');
  });
});

describe('a restart', () => {
  it('goes on with a duel in which one player is done', async () => {
    await on.start({ boards: [1, 2], shotLimit: 5, timeLimitMs: 200_000 });
    await on.shoot(1, 5);
    await on.restart(1, 2);
    expect(on.game.phase).toBe('running');
    await on.shoot(2, 5);
    await on.becomes('finished');
    expect(on.onServer.endReason).toBe('limits_reached');
    expect(on.storedShots).toBe(10);
  });

  // The window was opened before the restart, and goOn refuses one for a lane out of shots only if
  // it had not been opened yet. The five seconds that passed first show that the remaining time is
  // carried over and does not begin anew.
  it('goes on with the time for a correction until it is over', async () => {
    await on.start({ shotLimit: 5 });
    await on.shoot(1, 5);
    await until(() => on.game.shotCorrectionWindow !== undefined, 'the correction window');
    await passTime(5000);
    await on.restart(1);
    expect(on.game.phase).toBe('running');
    expect(on.game.shotCorrectionWindow?.remainingSeconds).toBeLessThan(26);
    await on.becomes('finished');
    expect(on.onServer.endReason).toBe('shot_limit');
  });

  it('ends a game that ran out meanwhile', async () => {
    await on.start({ shotLimit: 5 });
    on.board(1).fire(5, 1000);
    await on.console_.crash();
    await passTime(10_000);
    on.game = on.console_.orchestrator();
    await done(on.game.restoreActiveGame());
    expect(on.game.phase).toBe('finished');
    // The reason differs from the usual shot_limit, because here the restore finds the limit
    // reached and no running console has seen it.
    expect(on.onServer).toMatchObject({ status: 'finished', endReason: 'restored_terminal_recovery' });
    expect(on.storedShots).toBe(5);
  });

  it('blocks the board of a paused game again that has unlocked itself, and keeps what was left', async () => {
    await on.start({ boards: [1, 2], shotLimit: 20 });
    await on.shoot(1, 6);
    await done(on.game.pause());
    on.board(1).initialShots = 30;
    on.board(1).powerCycle();
    await on.restart(1, 2);
    expect(on.game.phase).toBe('paused');
    // Blocking the board again may still be under way when the restart returns, so its limits are
    // compared only once the game can be resumed.
    await until(() => on.game.canResume, 'a game that can go on');
    expect(on.board(1).limits).toEqual(blocked);
    await done(on.game.resume());
    expect([on.board(1).limits.shots, on.board(2).limits.shots]).toEqual([14, 20]);
  });

  // Only board 1 loses its power, also in the duel. Each board has fired 6 of 20, so both must end
  // up blocked and then get 14 back, whatever number board 1 woke up with.
  it.each([
    ['one lane', [1], 0],
    ['one lane', [1], 5],
    ['a duel', [1, 2], 0],
    ['a duel', [1, 2], 30],
  ])('pauses %s whose board %j was without power meanwhile and has %i shots', async (_, boards, shots) => {
    await on.start({ boards, shotLimit: 20 });
    for (const board of boards) await on.shoot(board, 6);
    // The crash comes before the power cycle, so that the old console cannot react to it. The new
    // orchestrator is made only when the boards are ready again.
    await on.console_.crash();
    on.board(1).initialShots = shots;
    on.board(1).powerCycle();
    await on.console_.boards.ready(...boards);
    on.game = on.console_.orchestrator();
    await done(on.game.restoreActiveGame());
    await on.becomes('paused');
    expect(boards.map((board) => on.board(board).limits)).toEqual(boards.map(() => blocked));
    await done(on.game.resume());
    expect(boards.map((board) => on.board(board).limits.shots)).toEqual(boards.map(() => 14));
  });

  it('leaves a player his shots when his board was blocked before and the server is away', async () => {
    await on.start();
    await on.shoot(1, 6);
    on.console_.killAfter(0);
    await until(() => on.console_.isKilled, 'the end of the page');
    on.board(1).writeLimits(blocked, false);
    on.console_.tablet.play({ outage: true });
    await on.restart(1);
    // Whether this pause fails is not checked. What counts is that the game becomes paused by
    // itself once the server is back, with 20 - 6 = 14 shots still to be given.
    await failureOf(on.game.pause());
    on.console_.tablet.play({ outage: false });
    await on.becomes('paused');
    await done(on.game.resume());
    expect(on.board(1).limits.shots).toBe(14);
  });

  it('pauses a game whose board somebody has played with meanwhile on another console', async () => {
    await on.start();
    await on.shoot(1, 6);
    await on.console_.crash();
    // The board now holds a session that is not the game's, and zero limits on top. Its own
    // counters say nothing about this player, so the 14 must come from what was known before the
    // crash.
    on.board(1).openSession();
    on.board(1).writeLimits(blocked, false);
    await on.console_.boards.ready(1);
    on.game = on.console_.orchestrator();
    await done(on.game.restoreActiveGame());
    await on.becomes('paused');
    await done(on.game.resume());
    expect(on.board(1).limits.shots).toBe(14);
  });

  // The six shots are fired while the board is out of range, so the console can learn of them only
  // from the board afterwards. The lost write is set up before the board returns, to hit the first
  // one sent to it.
  it('takes the game back by itself though the first word to its board was lost', async () => {
    await on.start({ shotLimit: 20, timeLimitMs: 90_000 });
    on.board(1).moveInRange(false);
    await passTime(3000);
    await on.shoot(1, 6);
    await on.restart();
    on.board(1).faults.loseWrites = 1;
    on.board(1).moveInRange(true);
    await until(() => on.game.phase !== 'error', 'the game');
    // Either phase is accepted after the retry; a paused game has its limits at zero and must be
    // resumed before the 14 can be seen.
    if (on.game.phase === 'paused') await done(on.game.resume());
    expect(on.board(1).limits.shots).toBe(14);
  });

  it('waits for a board that is away, and goes on with all its shots when it comes', async () => {
    await on.start();
    await on.shoot(1, 6);
    on.board(1).moveInRange(false);
    await on.restart(2);
    expect(on.game.phase).toBe('error');
    expect(on.game.isHardwareRecoveryPending).toBe(true);
    // Fired while the new console waits for the board. They have to be read on its return: 6 + 2 =
    // 8.
    await on.shoot(1, 2);
    on.board(1).moveInRange(true);
    await on.becomes('running');
    await done(on.game.finish());
    expect(on.storedShots).toBe(8);
  });

  // The two delays place the stop right at the moment the gun is ready and shortly after it, when
  // taking the game back may still be under way. The stop must succeed in both.
  it.each([0, 300])('ends it for whoever stops it %i ms after its gun is back', async (ms) => {
    await on.startLocal();
    await on.shoot(1, 3);
    on.board(1).moveInRange(false);
    await on.restart();
    on.console_.tablet.world.usualWeather = weathers.ordinary;
    on.board(1).moveInRange(true);
    const { boards } = on.console_;
    await until(() => boards.isReady(1), 'the gun');
    await passTime(ms);
    const failure = await failureOf(on.game.finish());
    await on.becomes('finished');
    expect([failure, on.board(1).limits]).toEqual([undefined, blocked]);
  });

  it('ends a duel for whoever stops it while one of its guns is still being read', async () => {
    await on.start({ boards: [1, 2], shotLimit: 20 });
    for (const number of [1, 2]) on.board(number).moveInRange(false);
    await on.shoot(2, 3);
    await on.restart();
    // The slow answers keep board 2 in readingInfo while board 1 is ready. Its three shots were
    // fired out of range, so finishing must wait for them to be read.
    on.board(2).faults.answerDelayMs = 300;
    for (const number of [1, 2]) on.board(number).moveInRange(true);
    const { boards } = on.console_;
    await until(() => boards.isReady(1) && boards.device(2).phase === 'readingInfo', 'the first gun');
    expect(await failureOf(on.game.finish())).toBeUndefined();
    expect([on.game.phase, on.storedShots]).toEqual(['finished', 3]);
  });

  it('reads the last shots of a board though all lanes are stopped before the game was taken back', async () => {
    await on.start();
    await on.shoot(1, 3);
    on.board(1).moveInRange(false);
    await on.restart();
    expect(on.game.phase).toBe('error');
    await on.shoot(1, 4);
    // The board is away and cannot be blocked yet, so the outcome of the stop is not checked. Its
    // return must bring both the block and the four unread shots: 3 + 4 = 7.
    await failureOf(on.game.emergencyStop('operator_stop_all'));
    on.board(1).moveInRange(true);
    await passTime(10_000);
    await on.settles();
    expect(on.board(1).limits).toEqual(blocked);
    await done(on.console_.outbox.synchronize());
    expect(on.storedShots).toBe(7);
  });

  it('reads the last shots also when the link broke while it was tried again to take the game back', async () => {
    await on.start();
    await on.shoot(1, 3);
    const { prototype } = MultiKeloFleetController;
    // Taken before the spy replaces it, so that the second attempt can run the real method. The
    // spy sits on the prototype because the restart brings a controller that does not exist yet.
    const prepare = prototype.prepareSourceShotCapture;
    const attempts = vi.spyOn(prototype, 'prepareSourceShotCapture');
    // The first attempt fails so that there has to be a second, and that one loses its link just
    // after it has begun. Later calls go through to the real method again.
    attempts.mockRejectedValueOnce(new Error('The board does not answer.'));
    attempts.mockImplementationOnce(function (this: MultiKeloFleetController, request) {
      const preparing = prepare.call(this, request);
      on.board(1).moveInRange(false);
      return preparing;
    });
    await on.restart(1);
    await until(() => attempts.mock.calls.length > 1, 'the next attempt');
    attempts.mockRestore();
    await on.shoot(1, 4);
    await failureOf(on.game.emergencyStop('operator_stop_all'));
    on.board(1).moveInRange(true);
    await on.becomes('finished');
    await done(on.console_.outbox.synchronize());
    expect(on.storedShots).toBe(7);
  });

  it('lets nobody play on alone while the gun of the other player is away', async () => {
    await on.start({ boards: [1, 2], shotLimit: 5 });
    await on.shoot(1, 1);
    await on.shoot(2, 2);
    on.board(1).moveInRange(false);
    await on.restart(2);
    // Board 1 is still away here, so the zero shows that board 2 was stopped without it. After the
    // resume each gets its own rest: 5 - 1 = 4 and 5 - 2 = 3.
    await until(() => on.board(2).limits.shots === 0, 'a gun that rests');
    on.board(1).moveInRange(true);
    await on.becomes('paused');
    await done(on.game.resume());
    expect([on.board(1).limits.shots, on.board(2).limits.shots]).toEqual([4, 3]);
  });

  // The trouble is not lifted before the end, so both the restore and the finish have to work
  // without those answers.
  it.each([
    ['the server is away', { outage: true }],
    ['the server does not tell its boards', { fail: { 'device.list': { status: 400, code: 'bad_request' } } }],
  ])('goes on with a running duel though %s', async (_, trouble) => {
    await on.start({ boards: [1, 2], shotLimit: 5 });
    on.console_.tablet.play(trouble);
    await on.restart(1, 2);
    await on.becomes('running');
    for (const board of [1, 2]) await on.shoot(board, 5);
    await on.becomes('finished');
  });

  it.each([
    ['one lane', [1]],
    ['a duel', [1, 2]],
  ])('ends the stop that the console was in: %s', async (_, boards) => {
    await on.start({ boards, shotLimit: 20 });
    for (const board of boards) await on.shoot(board, 6);
    on.board(1).moveInRange(false);
    await on.becomes('error');
    await on.restart();
    await on.shoot(1, 2);
    on.board(1).moveInRange(true);
    await on.becomes('paused');
    await done(on.game.resume());
    // Board 1 fired two more while it was away: 20 - 6 - 2 = 12. Board 2 keeps 20 - 6 = 14, and
    // the slice drops it when there is one lane.
    expect(boards.map((board) => on.board(board).limits.shots)).toEqual([12, 14].slice(0, boards.length));
    // Board 1 is asked for 14 but has only 12 left, so the surplus must not count: 6 + 2 + 12 = 20
    // for its lane.
    for (const board of boards) await on.shoot(board, 14);
    await on.becomes('finished');
    await done(on.console_.outbox.synchronize());
    expect(on.storedShots).toBe(20 * boards.length);
  });

  it.each(['running', 'paused'])(
    'frees the lane of a %s game that has ended elsewhere, though its board has forgotten everything',
    async (phase) => {
      await on.start();
      await on.shoot(1, 3);
      if (phase === 'paused') await done(on.game.pause());
      on.onServer.status = 'finished';
      on.board(1).initialShots = 30;
      on.board(1).powerCycle();
      await on.restart(1);
      await on.becomes('finished');
      expect(on.board(1).limits).toEqual(blocked);
    },
  );

  it('frees it also when the tablet was full for some seconds while the board was read', async () => {
    await on.start();
    on.board(1).moveInRange(false);
    on.onServer.status = 'cancelled';
    await on.restart();
    on.board(1).moveInRange(true);
    // Lets the reading of the board begin before storage fills up. The failure may only delay the
    // end, which is tried again afterwards.
    await passTime(400);
    on.console_.fillStorage(5000);
    await on.becomes('finished');
  });

  it('reads each board of a duel as soon as it is back: while the other is awaited it may lose its power', async () => {
    await on.start({ boards: [1, 2], shotLimit: 28 });
    for (const number of [1, 2]) on.board(number).moveInRange(false);
    await on.shoot(1, 12);
    await on.restart();
    on.board(1).moveInRange(true);
    await passTime(10_000);
    // Wipes what board 1 held. Its 12 shots survive only if readReturnedBoards has fetched them
    // during the ten seconds in which board 2 was still missing.
    on.board(1).powerCycle();
    on.board(2).moveInRange(true);
    await on.becomes('paused');
    await done(on.game.finish());
    expect(on.storedShots).toBe(12);
  });

  it('writes nothing to a board that is bound to another place now', async () => {
    await on.start();
    on.onServer.status = 'cancelled';
    Object.assign(on.console_.tablet.world.devices.get('dev_1') ?? {}, { locationId: 'loc_north' });
    await on.restart(1, 2);
    expect(on.game.phase).toBe('error');
    // The game is cancelled, which would normally block the board. The untouched 20 proves that
    // nothing was written.
    expect(on.board(1).limits.shots).toBe(20);
  });

  // Both answers are failures, but they mean different things: after a 503 the stored game runs on
  // with its limits untouched, while a 404 for the game ends in idle with the board blocked.
  it.each([
    ['cannot be asked', { fail: { 'game.detail': { status: 503, code: 'unavailable' } } }, 'running'],
    ['no longer knows the game', { fail: { 'game.detail': { status: 404, code: 'game_not_found' } } }, 'idle'],
  ])('uses the stored game when the server %s', async (_, fault, phase) => {
    await on.start();
    await on.console_.crash(1);
    on.console_.tablet.play(fault);
    on.game = on.console_.orchestrator();
    await done(on.game.restoreActiveGame());
    expect(on.game.phase).toBe(phase);
    expect(on.board(1).limits).toEqual(phase === 'idle' ? blocked : { shots: 20, timeSeconds: 255 });
  });

  it('ends the local game whose end had begun', async () => {
    await on.startLocal();
    await on.shoot(1, 3);
    const id = on.game.activeGame?.game.id ?? '';
    // Leaves the mark of an end that had begun, without carrying it out. The restart has to
    // complete it and keep the three shots.
    await on.console_.coordinator.markStopping(id);
    await on.restart(1);
    expect(on.game).toMatchObject({ phase: 'finished', activeGame: { game: { shotsCount: 3, status: 'finished' } } });
    expect(on.board(1).limits).toEqual(blocked);
  });

  it('ends it also when its board got a new battery meanwhile: nobody could sell the lane again', async () => {
    await on.startLocal();
    await on.shoot(1, 3);
    await on.console_.coordinator.markStopping(on.game.activeGame?.game.id ?? '');
    await on.console_.crash();
    // The board no longer has the shots, so the count of 3 must come from the tablet.
    on.board(1).powerCycle();
    await on.restart(1);
    await on.becomes('finished');
    expect(on.game).toMatchObject({ activeGame: { game: { shotsCount: 3, status: 'finished' } } });
  });

  // The ends are functions because on.game is replaced by the restart; they must act on the new
  // one. All three cancel the game on the server, and only an explicit cancel gives the plain
  // reason.
  it.each([
    ['cancel', () => on.game.cancel(), 'cancelled'],
    ['end', () => on.game.finish(), 'recovered_incomplete_start'],
    ['emergency stop', () => on.game.emergencyStop('operator_stop_all'), 'recovered_incomplete_start'],
  ])('cancels a start that never came to its end: by the %s', async (_, end, endReason) => {
    await on.start();
    on.onServer.status = 'created';
    await on.restart(1);
    expect(on.game.errorMessage).toBe('Найден незавершённый запуск. Отмените игру перед созданием новой.');
    await until(() => on.board(1).limits.shots === 0, 'the blocked board');
    expect(await failureOf(on.game.resume())).toBeDefined();
    await done(end());
    expect(on.onServer).toMatchObject({ status: 'cancelled', endReason });
    expect(on.game.phase).toBe('finished');
  });
});

it('goes on and can be ended though storage has damaged what was known of its shots', async () => {
  await on.start({ shotLimit: 20 });
  await on.shoot(1, 3);
  const { values } = on.console_.tablet.platform.preferences;
  for (const [key, text] of [...values]) {
    // Cutting off the first character spoils each stored checkpoint text. It happens after the
    // shots and before the restart, so the new console reads the damaged values.
    if (key.includes('shot-checkpoints')) values.set(key, String(text).slice(1));
  }
  await on.restart(1);
  expect(on.game.phase).toBe('running');
  await on.shoot(1, 2);
  await done(on.game.finish());
  await done(on.console_.outbox.synchronize());
  // With 17 of 20 left on the board, firedOn gives 20 - 17 = 3, so new shots are numbered after
  // the three already stored. The two fired later make 5, with none lost or counted twice.
  expect([on.game.phase, on.onServer.status, on.storedShots]).toEqual(['finished', 'finished', 5]);
});
