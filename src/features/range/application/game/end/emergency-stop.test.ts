/*
 * Tests how a game rests and recovers once an emergency stop has blocked its boards, whether a
 * lost board sets it off or the test calls it. A typical case fires a known number of shots, takes
 * a board out of reach or out of power, waits until the game is paused, then resumes and compares
 * the limits given back with the shots fired. Blocked boards show zero, so what is left must come
 * from what the game has kept. Where a test calls emergencyStop itself, the reason helps decide
 * whether the game pauses or ends.
 */
import { describe, expect, it, vi } from 'vitest';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { GameStage } from '@/features/range/testing/game-stage';
import { done, failureOf } from '@/features/range/testing/game-tablet';
import { weathers } from '@/platform/sim/weather';

const on = GameStage.forEachTest();
const blocked = { shots: 0, timeSeconds: 0 };

describe('an emergency stop', () => {
  it('blocks the board that can be reached within a second, and the other when it is back', async () => {
    await on.start({ boards: [1, 2], shotLimit: 20 });
    await Promise.all([on.shoot(1, 6), on.shoot(2, 3)]);
    on.board(2).moveInRange(false);
    await passTime(1000);
    expect(on.board(1).limits).toEqual(blocked);
    await on.becomes('error');
    expect(on.game).toMatchObject({
      isHardwareRecoveryPending: true,
      errorMessage:
        'Не удалось подтвердить остановку и получить все выстрелы. Игра сохранена; ожидаем готовность платы.',
    });
    // Board 1 is blocked already, yet resume is refused until board 2 has told its shots, since
    // that one can go on firing out of reach.
    expect(await failureOf(on.game.resume())).toMatchObject({ code: 'shot_buffer_recovery_pending' });
    on.board(2).fire(5, 100);
    await passTime(5000);
    on.board(2).moveInRange(true);
    await on.becomes('paused');
    expect(on.game.errorMessage).toBeUndefined();
    expect(on.board(2).limits).toEqual(blocked);
    // What was fired out of reach is counted, what stood on the blocked board is kept.
    await done(on.game.resume());
    // Board 1 gets 20 - 6 = 14 and board 2 gets 20 - 3 - 5 = 12. The 14 stored shots checked below
    // are another sum: 6 + 3 + 5.
    expect([on.board(1).limits.shots, on.board(2).limits.shots]).toEqual([14, 12]);
    await done(on.game.finish());
    expect(on.storedShots).toBe(14);
  });

  it('blocks a board that comes back armed while another one is still away', async () => {
    await on.start({ boards: [1, 2], shotLimit: 20 });
    for (const board of [1, 2]) on.board(board).moveInRange(false);
    await on.becomes('error');
    await on.shoot(1, 6);
    on.board(1).moveInRange(true);
    // Waits for the block while board 2 is still away, so a recovery that first wanted both boards
    // back would not get past this line.
    await until(() => on.board(1).limits.shots === 0, 'the blocked board');
    on.board(2).moveInRange(true);
    await on.becomes('paused');
    await done(on.game.resume());
    expect([on.board(1).limits.shots, on.board(2).limits.shots]).toEqual([14, 20]);
    await done(on.game.finish());
    expect(on.storedShots).toBe(6);
  });

  it.each([
    [5, 'answers at once', {}],
    [30, 'answers at once', {}],
    [5, 'misses the first command', { loseWrites: 1 }],
    [5, 'answers the first command too late', { loseAnswers: 1 }],
  ])('keeps what was left when a board was switched off, comes back with %i shots and %s', async (shots, _, faults) => {
    await on.start();
    await on.shoot(1, 6);
    // The board comes back with 5 or 30 shots of its own, one below and one above the 14 that are
    // left; neither may be taken for the player's rest.
    on.board(1).initialShots = shots;
    on.board(1).powerCycle();
    Object.assign(on.board(1).faults, faults);
    await until(() => on.board(1).limits.shots === 0, 'the blocked board');
    await passTime(10_000);
    await done(on.game.restoreActiveGame());
    await on.becomes('paused');
    await done(on.game.resume());
    expect(on.board(1).limits.shots).toBe(14);
  });

  it('takes the seconds that were played out of reach from the player, also when the tablet goes out right after it', async () => {
    await on.start({ shotLimit: 20, timeLimitMs: 90_000 });
    await on.shoot(1, 1);
    on.board(1).moveInRange(false);
    await passTime(20_000);
    on.board(1).moveInRange(true);
    await until(() => on.board(1).limits.shots === 0, 'the blocked gun');
    // These 100 ms are all the console has to store the new remainder before it is restarted. Of
    // 90 seconds at most 90 - 20 = 70 are left, and the check allows one second more.
    await passTime(100);
    await on.restart(1);
    await on.becomes('paused');
    expect(on.game.leftForServerDevice('dev_1')?.timeSeconds).toBeLessThanOrEqual(71);
  });

  it('does not end a game that is paused while its board, back from a power cut, is still being asked', async () => {
    await on.start();
    await on.shoot(1, 6);
    on.board(1).powerCycle();
    await on.becomes('error');
    await on.console_.boards.ready(1);
    // The pause may succeed or fail here. What counts is that 30 s later the zero on the blocked
    // board has not been read as a game played out.
    await failureOf(on.game.pause());
    await passTime(30_000);
    expect(on.game.phase).toBe('paused');
    await done(on.game.resume());
    expect(on.board(1).limits.shots).toBe(14);
  });

  it('says how many shots a board has forgotten before they could be read, also when the game is over', async () => {
    await on.start();
    await on.shoot(1, 6);
    on.board(1).faults.answerDelayMs = 300;
    on.board(1).fire(3, 50);
    // The last report has arrived, the first question for the shots has not.
    await passTime(270);
    on.board(1).faults.answerDelayMs = 0;
    on.board(1).powerCycle();
    await on.becomes('paused');
    const errorMessage = 'Плата теряла питание. Не записано выстрелов: 3.';
    expect(on.game.errorMessage).toBe(errorMessage);
    await done(on.game.resume());
    // 20 - 6 - 3 = 11: the forgotten shots could not be read, but they are still taken off the
    // limit.
    expect(on.board(1).limits.shots).toBe(11);
    await done(on.game.finish());
    expect(on.game).toMatchObject({ phase: 'finished', errorMessage });
    await on.start();
    expect(on.game.errorMessage).toBeUndefined();
  });

  it('notices a board that was lost while the end of its game failed', async () => {
    await on.start();
    on.board(1).faults.answerDelayMs = 500;
    const end = failureOf(on.game.finish());
    await passTime(100);
    on.board(1).moveInRange(false);
    expect(await end).toBeDefined();
    await passTime(1000);
    expect(on.game).toMatchObject({ phase: 'error', isHardwareRecoveryPending: true });
  });

  it.each([
    ['loseWrites', 5],
    ['loseAnswers', 5],
    ['loseAnswers', 30],
  ])('keeps what was left though the returned board is hard to reach: %s, %i shots', async (fault, shots) => {
    await on.start();
    await on.shoot(1, 6);
    on.board(1).initialShots = shots;
    on.board(1).powerCycle();
    await on.becomes('error');
    Object.assign(on.board(1).faults, { [fault]: 1 });
    await on.becomes('paused');
    await done(on.game.resume());
    expect(on.board(1).limits.shots).toBe(14);
  });

  it.each([
    ['plays on', false],
    ['starts again', true],
  ])('takes no time from the players while a board has no power, and the console %s', async (_, isKilled) => {
    await on.start({ boards: [1, 2], shotLimit: 20, timeLimitMs: 60_000 });
    await Promise.all([on.shoot(1, 1), on.shoot(2, 1)]);
    on.board(2).switchPower(false);
    // 90 s without power is longer than the whole limit of 60 s, so counting it would leave
    // nothing to play. After 10 s of play about 50 s should remain, and the check asks for more
    // than 40.
    await passTime(90_000);
    if (isKilled) await on.restart(1);
    on.board(2).switchPower(true);
    await on.becomes('paused');
    await done(on.game.resume());
    await passTime(10_000);
    expect(on.game.phase).toBe('running');
    expect(on.game.remainingMilliseconds).toBeGreaterThan(40_000);
  });

  it('blocks every board, also when one has not told what it has left', async () => {
    await on.start({ boards: [1, 2], shotLimit: 20 });
    await on.shoot(1, 6);
    const showLimits = on.hideLimits(2);
    // closeBoards locks the boards first and only then fails for the unknown remainder, so both
    // are at zero although the stop rejects.
    expect(await failureOf(on.game.emergencyStop('device_disconnected'))).toBeDefined();
    expect([on.board(1).limits, on.board(2).limits]).toEqual([blocked, blocked]);
    expect(on.game).toMatchObject({ phase: 'error', isHardwareRecoveryPending: true });
    showLimits();
    await on.becomes('paused');
    await done(on.game.resume());
    expect([on.board(1).limits.shots, on.board(2).limits.shots]).toEqual([14, 20]);
  });

  it('leaves a game that can go on though the disk refuses to note that it is paused', async () => {
    await on.start();
    await on.shoot(1, 6);
    const { preferences } = on.console_.tablet.platform;
    const write = preferences.set.bind(preferences);
    // Answers false for snapshot keys without writing and passes the rest on, so only the note of
    // the pause is refused. The original is bound above because it is called apart from its
    // object.
    preferences.set = async (key, value) => !key.includes('.snapshot.') && write(key, value);
    await done(on.game.emergencyStop('device_disconnected'));
    preferences.set = write;
    await done(on.game.resume());
    expect(on.board(1).limits.shots).toBe(14);
  });

  it('runs once for all who ask, and tells the server why', async () => {
    await on.start();
    const pause = vi.spyOn(on.console_.operations, 'pauseGame');
    // The second call joins the stop that is already running, so the pause is sent once, with the
    // first reason, and the text for 'shot_rpc_failure' does not appear.
    const stops = [on.game.emergencyStop('device_disconnected'), on.game.emergencyStop('shot_rpc_failure')];
    await done(Promise.all(stops));
    expect(on.game).toMatchObject({ phase: 'paused', errorMessage: undefined });
    const payload = { emergency_reason: 'device_disconnected' };
    expect(pause).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ payload }));
  });

  it.each([0, 250, 400, 900])(
    'ends a game for everybody %i ms after its board was lost and came back',
    async (afterMs) => {
      await on.startLocal();
      await on.shoot(1, 1);
      on.console_.tablet.world.usualWeather = { ...weathers.fair, writeMs: [300, 300] };
      // With writes of 300 ms this stop is still busy after each of the delays, which the check on
      // isEmergencyStopRunning makes sure of. A stop of all does not join it but waits until it is
      // idle, and then ends the game it has paused.
      const pausing = on.game.emergencyStop('device_disconnected');
      await passTime(afterMs);
      expect(on.game.isEmergencyStopRunning).toBe(true);
      await done(Promise.all([pausing, on.game.emergencyStop('operator_stop_all')]));
      expect(on.game.phase).toBe('finished');
    },
  );

  it('says why it has paused a game that can go on', async () => {
    await on.start();
    await done(on.game.emergencyStop('shot_rpc_failure'));
    const errorMessage = 'Не удалось прочитать журнал выстрелов платы. Рубеж остановлен.';
    expect(on.game).toMatchObject({ phase: 'paused', canResume: true, errorMessage });
  });

  it('for a sign-out keeps a game that only a person may end, for whoever takes it back', async () => {
    await on.start({ shotLimit: 20, finishRule: 'manual' });
    await on.shoot(1, 6);
    await done(on.game.emergencyStop('user_logout'));
    // The manual rule keeps leaveStopped from ending the game for this reason. The server is told
    // of a pause, while the console shows a failure until restoreActiveGame takes the game back.
    expect(on.game).toMatchObject({ phase: 'error', errorMessage: 'Связь с платой потеряна. Рубеж остановлен.' });
    expect(on.onServer.status).toBe('paused');
    await done(on.game.restoreActiveGame());
    expect(on.game.phase).toBe('paused');
    await done(on.game.resume());
    expect(on.board(1).limits.shots).toBe(14);
  });

  it.each([
    ['running', 'operator_stop_all'],
    ['paused', 'operator_stop_all'],
    ['running', 'user_logout'],
    ['paused', 'session_ended'],
  ] as const)('ends a %s game when the whole location is shut down: %s', async (phase, reason) => {
    await on.start();
    await on.shoot(1, 1);
    if (phase === 'paused') await done(on.game.pause());
    await done(on.game.emergencyStop(reason));
    expect(on.game.phase).toBe('finished');
    // One shot does not use up the game: 'recovered_limit' is also what leaveStopped falls back on
    // when the stop rule names no other end.
    expect(on.onServer).toMatchObject({ status: 'finished', endReason: 'recovered_limit' });
  });

  it('after a pause that failed does not take the blocked boards for an exhausted game', async () => {
    await on.start();
    await on.shoot(1, 6);
    const { preferences } = on.console_.tablet.platform;
    preferences.refuseWrites = true;
    // The failed pause leaves the boards blocked, so the stop after it meets zeros that say
    // nothing about the 14 shots left.
    expect(await failureOf(on.game.pause())).toBeDefined();
    preferences.refuseWrites = false;
    await done(on.game.emergencyStop('device_disconnected'));
    expect(on.game.phase).toBe('paused');
    await done(on.game.resume());
    expect(on.board(1).limits.shots).toBe(14);
  });
});
