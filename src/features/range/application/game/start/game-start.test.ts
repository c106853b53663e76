/*
 * Runs whole game starts against simulated boards, a simulated server and a tablet whose network
 * can be disturbed. The tests first follow starts that work or are refused early, then break a
 * start at a chosen step, and last start without the server. After a failure they look at both
 * sides: the limits on the boards, where a gun must end up blocked, and the status of the game on
 * the server, which must end as cancelled, at times only after a later restore or synchronisation.
 */
import { describe, expect, it, vi } from 'vitest';
import { RangeApiException } from '@/core/api';
import { StorageFullError } from '@/core/errors';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { SharedPreferencesRangeActiveGameStore } from '@/features/range/data/active-game-store';
import { GameStage } from '@/features/range/testing/game-stage';
import { done, failureOf } from '@/features/range/testing/game-tablet';
import { GameRuleOverrides, RangeGameDraft, RangeGameLaneDraft } from '../../../domain';

const on = GameStage.forEachTest();

/**
 * A gun counts as blocked when both limits are zero.
 */
const blocked = { shots: 0, timeSeconds: 0 };
const limits = (board: number) => on.console_.boards.board(board).limits;

describe('a start on the server', () => {
  it('arms the boards of a duel only after the countdown, and the game runs', async () => {
    const phases: string[] = [];
    // Listeners may be told several times within one phase, so a phase is noted only when it
    // differs from the last one. The check inside looks at both boards at every notification
    // during the countdown, not just once.
    on.game.listen(() => {
      if (phases.at(-1) !== on.game.phase) phases.push(on.game.phase);
      if (on.game.phase === 'countdown') expect([limits(1), limits(2)]).toEqual([blocked, blocked]);
    });
    const detail = await done(
      on.game.createAndStart(on.console_.draft({ boards: [1, 2], shotLimit: 20, timeLimitMs: 60_000 })),
    );
    // The first phase heard is left out, so the comparison begins with the preflight.
    expect(phases.slice(1)).toEqual(['preflight', 'creating', 'blocking', 'countdown', 'running']);
    expect([limits(1).shots, limits(2).shots]).toEqual([20, 20]);
    expect(detail.game.status).toBe('running');
    expect(on.console_.gamesOnServer.at(-1)).toMatchObject({ id: detail.game.id, status: 'running' });
    await passTime(5000);
    // The start itself may use up some time after the game began to run, hence a range instead of
    // exactly 5000. The remaining time has to fit whatever was measured: 5400 ms elapsed would
    // leave 54,600 of the 60,000.
    expect(on.game.elapsedMilliseconds).toBeGreaterThanOrEqual(5000);
    expect(on.game.elapsedMilliseconds).toBeLessThan(8000);
    expect(on.game.remainingMilliseconds).toBe(60_000 - on.game.elapsedMilliseconds);
  });

  it('refuses a second operation at once and lets the first go on', async () => {
    // Not awaited, so the second call meets an operation in progress. It must be turned away
    // without disturbing the first one, which is awaited afterwards.
    const first = on.game.createAndStart(on.console_.draft());
    await expect(on.game.createAndStart(on.console_.draft())).rejects.toMatchObject({
      code: 'operation_in_progress',
      message: 'Дождитесь завершения текущей команды.',
    });
    expect((await done(first)).game.status).toBe('running');
  });

  it('waits while the console looks for a game of before, as after each return of the connection', async () => {
    // Unlike a second start, a restore that is still looking does not make the start fail with
    // operation_in_progress; the start gets its turn after it.
    const looking = on.game.restoreActiveGame();
    await on.start({ boards: [1, 2], shotLimit: 20 });
    await done(looking);
    expect(on.game.phase).toBe('running');
  });

  it('writes "no limit" as 255 and rounds a broken second up', async () => {
    // 9001 ms are 9.001 s, which round up to 10. The board may already have counted a second down
    // when it is read, so 9 is accepted as well.
    await done(on.game.createAndStart(on.console_.draft({ timeLimitMs: 9001 })));
    expect(limits(1)).toMatchObject({ shots: 255 });
    expect(limits(1).timeSeconds).toBeGreaterThanOrEqual(9);
  });

  // 255 stands for no limit on the board, which leaves 254 as the highest number that can be
  // counted. 254,001 ms round up to 255 seconds and are refused for the same reason as 255 shots.
  it.each([
    [
      'a limit that boards cannot count',
      { shotLimit: 255 },
      'Прошивка платы поддерживает от 1 до 254 выстрелов за один запуск.',
    ],
    ['too many seconds', { timeLimitMs: 254_001 }, 'Прошивка платы поддерживает от 1 до 254 секунд за один запуск.'],
    ['no limit at all', { finishRule: 'manual' }, 'Нельзя запустить игру с двумя бесконечными лимитами.'],
    ['a board that is not there', { boards: [3], shotLimit: 5 }, 'Привод 3: плата не подключена по BLE.'],
  ] as const)('refuses %s before anything has changed', async (_, options, message) => {
    // Board 3 is off in every row, though only the last one asks for it. The 30 seconds give the
    // fleet time to notice that it is gone.
    on.console_.boards.board(3).switchPower(false);
    await passTime(30_000);
    const games = on.console_.gamesOnServer.length;
    expect(await failureOf(on.game.createAndStart(on.console_.draft(options)))).toMatchObject({ message });
    // An unchanged number of games shows that the refusal came before the server created anything.
    expect(on.console_.gamesOnServer).toHaveLength(games);
    expect(on.game).toMatchObject({ phase: 'error', errorMessage: message, activeGame: undefined });
  });

  it('refuses more lanes than a game can have', async () => {
    const lanes = Array.from({ length: 9 }, (_, index) => new RangeGameLaneDraft({ deviceId: `dev_${index + 1}` }));
    const draft = new RangeGameDraft({
      clientRequestId: 'nine',
      rules: new GameRuleOverrides({ shotLimit: 5 }),
      lanes,
    });
    expect(await failureOf(on.game.createAndStart(draft))).toMatchObject({
      code: 'invalid_lane_count',
      statusCode: 422,
    });
  });
});

describe('a start that fails', () => {
  it('blocks every board and takes the game back when one does not confirm its limits', async () => {
    const { fleet } = on.console_.boards;
    const startGame = fleet.startGame.bind(fleet);
    // The fault is set only when the start reaches board 2, so the writes that block the boards
    // beforehand are not the ones lost. The original method was bound before the spy replaced it;
    // otherwise the call below would end up in the mock again.
    vi.spyOn(fleet, 'startGame').mockImplementation((request) => {
      if (request.deviceId === on.console_.boards.id(2)) on.console_.boards.board(2).faults.loseWrites = 1;
      return startGame(request);
    });
    expect(await failureOf(on.game.createAndStart(on.console_.draft({ boards: [1, 2], shotLimit: 20 })))).toMatchObject(
      {
        message: 'Не все платы подтвердили лимиты. Игра остановлена безопасно.',
      },
    );
    // Board 1 has to be blocked too, even if it had accepted its 20 shots.
    expect([limits(1), limits(2)]).toEqual([blocked, blocked]);
    expect(on.console_.gamesOnServer.at(-1)?.status).toBe('cancelled');
    expect(on.game).toMatchObject({ phase: 'error', activeGame: undefined });
  });

  it('arms nothing while the disk refuses what a restart has to know of it', async () => {
    const { prototype } = SharedPreferencesRangeActiveGameStore;
    const save = prototype.saveRuntimeState;
    // Spying on the prototype reaches the store that the console made for itself. Only a state
    // with given shots is refused; other states are saved as usual, so the start gets as far as
    // the step before arming.
    const refusing = vi.spyOn(prototype, 'saveRuntimeState').mockImplementation(function (this: unknown, key, state) {
      return state.givenShots.size > 0 ? Promise.reject(new StorageFullError()) : save.call(this as never, key, state);
    });
    // Reading the limits at the end would miss a gun that was armed for a moment and blocked
    // again. The flag stays true once any change has shown shots.
    let isArmed = false;
    on.board(1).limitsChanged.listen(({ shots }) => {
      isArmed ||= shots > 0;
    });
    const start = on.game.createAndStart(on.console_.draft());
    expect(await failureOf(start)).toMatchObject({ message: 'Память планшета заполнена. Освободите место.' });
    refusing.mockRestore();
    expect(isArmed).toBe(false);
  });

  it('blocks a board that went away armed as soon as it is back', async () => {
    const start = on.game.createAndStart(on.console_.draft({ boards: [1, 2], shotLimit: 20 }));
    await until(() => on.game.phase === 'countdown');
    // Board 2 loses the write that arms it, which makes the start fail. Board 1 has its 20 shots
    // by then and goes out of range before it can be blocked, so it stays live where nobody can
    // reach it.
    on.console_.boards.board(2).faults.loseWrites = 1;
    await until(() => limits(1).shots === 20);
    on.console_.boards.board(1).moveInRange(false);
    // Nobody may take the gun for a safe one.
    expect(await failureOf(start)).toMatchObject({ message: expect.stringContaining('оружие может стрелять') });
    expect(limits(1).shots).toBe(20);
    on.console_.boards.board(1).moveInRange(true);
    await on.console_.boards.ready(1);
    // Nothing was called on the game since the board came back: its return alone must lead to the
    // block.
    expect(limits(1)).toEqual(blocked);
  });

  it('blocks a board that stayed armed even when the console is started again before it is back', async () => {
    const start = on.game.createAndStart(on.console_.draft({ boards: [1, 2], shotLimit: 20 }));
    await until(() => on.game.phase === 'countdown');
    on.console_.boards.board(2).faults.loseWrites = 1;
    await until(() => limits(1).shots === 20);
    on.console_.boards.board(1).moveInRange(false);
    await failureOf(start);
    // The start has failed completely before the crash, so what is still to be blocked must be
    // known from storage, not from memory.
    await on.console_.crash();
    on.console_.boards.board(1).moveInRange(true);
    await on.console_.boards.ready(1, 2);
    await done(on.console_.orchestrator().restoreActiveGame());
    expect(limits(1)).toEqual(blocked);
  });

  it('takes the game back as soon as a board goes away during the countdown', async () => {
    const start = on.game.createAndStart(on.console_.draft({ boards: [1, 2], shotLimit: 20 }));
    await until(() => on.game.phase === 'countdown');
    on.console_.boards.board(2).moveInRange(false);
    const message = 'Привод 2: связь с платой потеряна, игра не началась.';
    expect(await failureOf(start)).toMatchObject({ message });
    // Neither gun was armed yet, so no board is left to be blocked later and the cancel can go out
    // at once.
    expect([limits(1), limits(2)]).toEqual([blocked, blocked]);
    expect(on.console_.gamesOnServer.at(-1)?.status).toBe('cancelled');
  });

  it('hands the cancel to the queue when the server cannot take it now', async () => {
    const start = on.game.createAndStart(on.console_.draft());
    await until(() => on.game.phase === 'countdown');
    on.console_.tablet.play({ outage: true });
    on.console_.boards.board(1).moveInRange(false);
    expect(await failureOf(start)).toBeDefined();
    // The server already counts the game as running during the countdown. With the outage the
    // cancel cannot reach it, so it waits in the queue until the synchronisation below sends it.
    expect(on.console_.gamesOnServer.at(-1)?.status).toBe('running');
    on.console_.tablet.play({ outage: false });
    await done(on.console_.outbox.synchronize());
    expect(on.console_.gamesOnServer.at(-1)?.status).toBe('cancelled');
  });

  it('cancels the game at the next contact when the disk refused the queue too', async () => {
    const start = on.game.createAndStart(on.console_.draft());
    await until(() => on.game.phase === 'countdown');
    on.console_.tablet.play({ outage: true });
    // Now the queue fails as well as the server, and nothing on its way would cancel the game. It
    // is left to the restore below to find the game and end it.
    vi.spyOn(on.console_.outbox, 'enqueueRequest').mockRejectedValueOnce(new Error('The disk is full.'));
    on.console_.boards.board(1).moveInRange(false);
    expect(await failureOf(start)).toBeDefined();
    on.console_.tablet.play({ outage: false });
    await done(on.console_.outbox.resume());
    await done(on.game.restoreActiveGame());
    expect(on.console_.gamesOnServer.at(-1)?.status).toBe('cancelled');
  });

  it('cancels the game later when whoever started it may not play here any more', async () => {
    const start = on.game.createAndStart(on.console_.draft());
    await until(() => on.game.phase === 'countdown');
    const refusal = new RangeApiException({ code: 'forbidden', message: 'Forbidden', statusCode: 403 });
    // Only the first cancel is refused. A refused access is not queued, since the queue would be
    // refused too, so the game stays running until the restore tries again.
    vi.spyOn(on.console_.operations, 'cancelGame').mockRejectedValueOnce(refusal);
    on.console_.boards.board(1).moveInRange(false);
    expect(await failureOf(start)).toBeDefined();
    expect(on.console_.gamesOnServer.at(-1)?.status).toBe('running');
    await done(on.game.restoreActiveGame());
    expect(on.console_.gamesOnServer.at(-1)?.status).toBe('cancelled');
  });

  // Each row is a list of arguments, so the outer brackets hold the row and the inner ones the
  // boards: the test runs with [1] and with [1, 2].
  it.each([[[1]], [[1, 2]]])('stays taken back on boards %j, whatever looks for games meanwhile', async (boards) => {
    const { fleet } = on.console_.boards;
    const arm = fleet.startGame.bind(fleet);
    // The board is really armed and then disappears before the start hears of it. The start sees
    // only an error, although the gun is live.
    vi.spyOn(fleet, 'startGame').mockImplementationOnce(async (request) => {
      await arm(request);
      on.board(1).moveInRange(false);
      throw new Error('gone');
    });
    expect(await failureOf(on.game.createAndStart(on.console_.draft({ boards, shotLimit: 20 })))).toBeDefined();
    await passTime(5000);
    // A restore in between must not take the game up again as one that is being played, although
    // its board is armed and away.
    await done(on.game.restoreActiveGame());
    on.console_.boards.board(1).moveInRange(true);
    await on.console_.boards.ready(1);
    await until(() => !on.game.hasActiveGame, 'the end of the start');
    expect(boards.map(limits)).toEqual(boards.map(() => blocked));
    expect(on.console_.gamesOnServer.at(-1)).toMatchObject({ status: 'cancelled', endReason: 'client_start_rollback' });
  });

  it('leaves a board alone that plays again while another one is still away armed', async () => {
    const start = on.game.createAndStart(on.console_.draft({ boards: [1, 2], shotLimit: 20 }));
    await until(() => on.game.phase === 'countdown');
    // Here board 1 is the one that fails to arm and board 2 the one that leaves with live limits,
    // so board 1 is free for another game.
    on.console_.boards.board(1).faults.loseWrites = 1;
    await until(() => limits(2).shots === 20);
    on.console_.boards.board(2).moveInRange(false);
    expect(await failureOf(start)).toBeDefined();
    await on.console_.boards.ready(1);
    const other = on.console_.orchestrator({ ownershipKey: 'other' });
    await done(other.createAndStart(on.console_.draft()));
    // The first console still has a block to make up for, but only on board 2. Blocking board 1 as
    // well would stop the other game, whose 10 shots must survive this restore and the restart
    // below.
    await done(on.game.restoreActiveGame());
    expect([other.phase, limits(1).shots]).toEqual(['running', 10]);
    on.console_.boards.board(2).moveInRange(true);
    await on.console_.boards.ready(2);
    expect(limits(2)).toEqual(blocked);
    await on.restart(1, 2);
    expect(limits(1).shots).toBe(10);
  });

  it('finds and cancels the game whose answer was lost', async () => {
    const games = on.console_.gamesOnServer.length;
    on.console_.tablet.play({ lose: { 'game.create': 1 } });
    expect(await failureOf(on.game.createAndStart(on.console_.draft()))).toMatchObject({ code: 'transport_error' });
    // One game more, not two: asking again with the same request gives the game that the server
    // had already created, and that one is cancelled.
    expect(on.console_.gamesOnServer).toHaveLength(games + 1);
    expect(on.console_.gamesOnServer.at(-1)?.status).toBe('cancelled');
  });

  it('finds and cancels the game whose answer nobody can read', async () => {
    const { server } = on.console_.tablet;
    const handle = server.handle.bind(server);
    const notice = new TextEncoder().encode('Warning: Undefined index on line 7\n');
    // The server handles the request and creates the game, but the text put in front of the body
    // makes the answer unreadable. A dropped answer has no body and is passed on as it is.
    vi.spyOn(server, 'handle').mockImplementationOnce(async (request) => {
      const answer = await handle(request);
      return answer === 'dropped' ? answer : { ...answer, body: new Uint8Array([...notice, ...answer.body]) };
    });
    await failureOf(on.game.createAndStart(on.console_.draft({ shotLimit: 5 })));
    expect(on.console_.gamesOnServer.at(-1)).toMatchObject({ status: 'cancelled' });
  });

  it('is cancelled by the next run of the console when the page was killed before the answer came', async () => {
    const games = on.console_.gamesOnServer.length;
    // The answer needs 5 seconds and the page is gone after one, so the console never learns the
    // game's id and has only the stored request to find it by.
    on.console_.tablet.play({ delay: { 'game.create': 5000 } });
    void on.game.createAndStart(on.console_.draft());
    await passTime(1000);
    await on.restart(1);
    expect(on.console_.gamesOnServer.slice(games).map(({ status }) => status)).toEqual(['cancelled']);
  });

  it('is cancelled by the next start when it was cut off and nobody has looked for it since', async () => {
    const games = on.console_.gamesOnServer.length;
    // It has to be blocked first, which takes its time.
    on.console_.boards.board(1).writeLimits({ shots: 3, timeSeconds: 255 }, false);
    await passTime(100);
    // The slow answers keep the start in its blocking phase long enough for the crash to hit it
    // there, when the server has the game but no gun was armed.
    on.console_.boards.board(1).faults.answerDelayMs = 2000;
    void on.game.createAndStart(on.console_.draft());
    await until(() => on.game.phase === 'blocking');
    on.console_.boards.board(1).faults.answerDelayMs = 0;
    await on.console_.crash(1);
    // A fresh orchestrator without a restore, so the start itself must clear away the earlier game
    // before it creates its own.
    on.game = on.console_.orchestrator();
    await done(on.game.createAndStart(on.console_.draft()));
    expect(on.console_.gamesOnServer.slice(games).map(({ status }) => status)).toEqual(['cancelled', 'running']);
  });

  it('leaves the boards of other games alone and no finished game behind', async () => {
    await done(on.game.createAndStart(on.console_.draft()));
    await done(on.game.finish());
    // A finished game stays visible until the next start. The failing start below must clear it,
    // and must not touch board 1, which belongs to another game by then.
    expect(on.game.activeGame).toBeDefined();
    const other = on.console_.orchestrator({ ownershipKey: 'other' });
    await done(other.createAndStart(on.console_.draft()));
    on.console_.tablet.play({ fail: { 'game.create': { status: 500, code: 'internal_error', times: 1 } } });
    expect(await failureOf(on.game.createAndStart(on.console_.draft({ boards: [2], shotLimit: 5 })))).toBeDefined();
    expect(limits(1).shots).toBe(10);
    expect(on.game).toMatchObject({ phase: 'error', activeGame: undefined, activeDraft: undefined });
    expect(on.game.bleIdsByDevice.size).toBe(0);
  });

  it('leaves the game alone that is being played', async () => {
    await done(on.game.createAndStart(on.console_.draft()));
    expect(await failureOf(on.game.createAndStart(on.console_.draft()))).toMatchObject({ code: 'active_game_exists' });
    expect([on.game.phase, limits(1).shots]).toEqual(['running', 10]);
  });

  it('touches no board while the server decides about a busy one', async () => {
    const other = on.console_.orchestrator({ ownershipKey: 'other' });
    await done(other.createAndStart(on.console_.draft()));
    // After the refresh this console knows that the board is busy. The option leaves the decision
    // to the server all the same, and the 10 shots show that board 1 was not blocked while asking.
    await done(on.console_.operations.refresh());
    const start = on.game.createAndStart(on.console_.draft(), { allowAuthoritativeDeviceBusyCheck: true });
    expect(await failureOf(start)).toMatchObject({ code: 'device_busy' });
    expect(limits(1).shots).toBe(10);
    expect(other.phase).toBe('running');
  });

  it('ends a countdown whose controls are gone', async () => {
    const start = on.game.createAndStart(on.console_.draft());
    await until(() => on.game.phase === 'countdown');
    // Disposing must not cut off the cleaning up: the start still blocks its board and cancels the
    // game. The listener added afterwards must hear nothing of it.
    on.game.dispose();
    const told = vi.fn();
    on.game.listen(told);
    expect(await failureOf(start)).toMatchObject({ message: 'Запуск игры отменён.' });
    expect(limits(1)).toEqual(blocked);
    expect(on.console_.gamesOnServer.at(-1)?.status).toBe('cancelled');
    expect(told).not.toHaveBeenCalled();
    await expect(on.game.finish()).rejects.toThrow('Управление игрой уже остановлено.');
  });

  it('arms nothing while lanes are being stopped', async () => {
    const guarded = on.console_.orchestrator({
      hardwareArmGuard: () => {
        throw new Error('stopping');
      },
    });
    expect(await failureOf(guarded.createAndStart(on.console_.draft()))).toMatchObject({ message: 'stopping' });
    expect(limits(1)).toEqual(blocked);
    // The caller gets the guard's own error, while the screen shows a general text.
    expect(guarded.errorMessage).toBe('Не удалось выполнить операцию с игрой.');
  });
});

describe('a start without the server', () => {
  it('plays the game on this console alone', async () => {
    on.console_.tablet.play({ outage: true });
    let detail = on.game.activeGame;
    const actions = await on.console_.tablet.actionsDuring(async () => {
      detail = await done(on.game.createAndStartOffline(on.console_.draft()));
    });
    // Checks that no game request was even tried, which an outage alone would not show.
    expect(actions.filter((action) => action.startsWith('game.'))).toEqual([]);
    expect(limits(1).shots).toBe(10);
    expect(detail?.game).toMatchObject({ status: 'running', id: expect.stringMatching(/^cgm_/) });
    expect(on.game.phase).toBe('running');
  });

  it('refuses a board that the grant does not name, before any board is touched', async () => {
    // The other game arms board 1 first. Its 10 shots would be gone if the refused start had
    // blocked the board before checking the grant.
    const other = on.console_.orchestrator({ ownershipKey: 'other' });
    await done(other.createAndStart(on.console_.draft()));
    vi.spyOn(on.console_.coordinator, 'startBlockedReason').mockReturnValue('Срок офлайн-запуска истёк.');
    expect(await failureOf(on.game.createAndStartOffline(on.console_.draft()))).toMatchObject({
      code: 'offline_game_not_authorized',
      message: 'Срок офлайн-запуска истёк.',
    });
    expect(limits(1).shots).toBe(10);
  });

  it('blocks the board and cancels the game when it cannot be marked as running', async () => {
    const cancel = vi.spyOn(on.console_.coordinator, 'cancelPreparedGame');
    // By now the game exists only on the console, so taking it back goes through the coordinator,
    // with the same reason that a server game gets.
    vi.spyOn(on.console_.coordinator, 'markRunning').mockRejectedValue(new Error('disk full'));
    expect(await failureOf(on.game.createAndStartOffline(on.console_.draft()))).toMatchObject({ message: 'disk full' });
    expect(limits(1)).toEqual(blocked);
    expect(cancel).toHaveBeenCalledWith(expect.objectContaining({ reason: 'client_start_rollback' }));
    expect(on.game).toMatchObject({ phase: 'error', activeGame: undefined });
  });
});
