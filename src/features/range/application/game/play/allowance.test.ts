/*
 * Plays corrections through against simulated boards, a tablet and a server, and checks that the
 * board, the records and the server agree on what a player was given. Most cases break something
 * halfway: a write, an answer, the storage or the page itself. They then resume or restart the
 * game and look at the counters again. The order of the steps matters, since each fault has to
 * strike at one certain point between the board and the record.
 */
import { describe, expect, it, vi } from 'vitest';
import { KeloLimitAllowanceChange } from '@/features/devices/domain';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { GameStage } from '@/features/range/testing/game-stage';
import { done, failureOf } from '@/features/range/testing/game-tablet';

const on = GameStage.forEachTest();
/**
 * A locked board shows zero on both counters, just like one whose limits ran out.
 */
const blocked = { shots: 0, timeSeconds: 0 };
/**
 * Without a second argument only shots are added.
 */
const add = (shots: number, timeSeconds = 0) =>
  on.game.addLimitAllowance(new KeloLimitAllowanceChange({ shots, timeSeconds }));

describe('adding shots and seconds to a running game', () => {
  it.each([
    ['more than the operator may give at once', [100, 0], 'Можно добавить от 1 до 99 выстрелов за одну корректировку.'],
    ['more shots than a board can count', [60, 0], 'Остаток выстрелов на плате не может превышать 254.'],
    ['more seconds than a board can count', [0, 60], 'Остаток времени на плате не может превышать 4 мин 14 сек.'],
  ])('refuses %s', async (_, [shots = 0, seconds = 0], message) => {
    // Both counters start at 200, so 254 - 200 = 54 can be added to each. The 100 fails earlier,
    // by the amount allowed at once, and 60 would make 260.
    await on.start({ shotLimit: 200, timeLimitMs: 200_000 });
    expect(on.game.maxLimitShotAllowanceAddition).toBe(54);
    expect(on.game.maxLimitTimeAllowanceAdditionSeconds).toBe(54);
    expect(await failureOf(add(shots, seconds))).toMatchObject({ message });
    // A refusal must come before anything is written to the board.
    expect(on.board(1).limits.shots).toBe(200);
  });

  it('refuses seconds where the game counts none, and seconds alone where the shots are gone', async () => {
    await on.start({ shotLimit: 5 });
    expect(on.game.maxLimitTimeAllowanceAdditionSeconds).toBeUndefined();
    expect(await failureOf(add(0, 5))).toMatchObject({
      code: 'limit_allowance_unavailable',
      message: 'В этой игре нет конечного лимита времени.',
    });
    await done(on.game.finish());
    await on.start({ shotLimit: 5, timeLimitMs: 60_000 });
    // All five shots are gone while seconds remain, so five more seconds alone are no use.
    await on.shoot(1, 5);
    expect(await failureOf(add(0, 5))).toMatchObject({ message: 'Добавьте выстрелы: их остаток уже равен нулю.' });
  });

  it('tells the server exactly what was given, also within the time for corrections', async () => {
    await on.start({ shotLimit: 5 });
    await on.shoot(1, 5);
    // The window opens only when the game has noticed that the limits ran out, so the test has to
    // wait for it.
    await until(() => on.game.shotCorrectionWindow !== undefined, 'the correction window');
    await done(add(5));
    await done(on.console_.outbox.synchronize());
    expect(on.onServer.adjustments).toMatchObject([
      { shotsAmount: 5, remainingShotsBefore: 0, remainingShotsAfter: 5, timeAmountMs: 0 },
    ]);
    // The maximum stays at what the lane was set up with, though five shots were added.
    expect(on.game.limitMaximumsForServerDevice('dev_1')?.shotLimit).toBe(5);
    // This is longer than the 30 seconds for corrections. The game must go on, because the shots
    // given ended the window.
    await passTime(60_000);
    expect(on.game.phase).toBe('running');
  });

  it('pauses the game when the correction cannot be stored, and it goes on without it', async () => {
    await on.start();
    await on.shoot(1, 6);
    // By now the board has already been raised from 14 to 19, so the failure comes after the
    // player got his shots.
    vi.spyOn(on.console_.outbox, 'enqueueRequest').mockRejectedValueOnce(new Error('disk full'));
    expect(await failureOf(add(5))).toMatchObject({
      code: 'local_statistics_write_failed',
      message: 'Не удалось сохранить корректировку. Рубеж заблокирован; проверьте память устройства.',
    });
    expect(on.board(1).limits).toEqual(blocked);
    await on.becomes('paused');
    await done(on.game.resume());
    // The five shots that could not be recorded are taken back: 20 - 6 = 14.
    expect(on.board(1).limits.shots).toBe(14);
  });

  it('gives a lane that had run out what it was meant to get though the tablet is full just then', async () => {
    await on.start({ shotLimit: 5 });
    await on.shoot(1, 5);
    await until(() => on.game.shotCorrectionWindow !== undefined, 'the correction window');
    const { world } = on.console_.tablet;
    const { usualWeather } = world;
    // Storage fails only from the moment the board shows shots again. What is stored before the
    // board is raised still succeeds, so the fault hits the record and not the preparation.
    const leave = on.board(1).limitsChanged.listen(({ shots }) => {
      if (shots > 0) world.usualWeather = { ...usualWeather, refusedWrites: 100 };
    });
    expect(await failureOf(add(3))).toMatchObject({ message: 'Память планшета заполнена. Освободите место.' });
    leave();
    world.usualWeather = usualWeather;
    await on.becomes('paused');
    await done(on.game.resume());
    // Taking the shots back would leave this lane at zero and end its game, so here the correction
    // is kept and recorded later.
    expect(on.board(1).limits.shots).toBe(3);
    await done(on.game.finish());
    await done(on.console_.outbox.synchronize());
    expect(on.onServer.adjustments).toMatchObject([{ shotsAmount: 3 }]);
  });

  it('keeps the game of a lane that had run out when its board was given more and the answer is lost', async () => {
    await on.start({ shotLimit: 5, timeLimitMs: 90_000 });
    await on.shoot(1, 5);
    await until(() => on.game.shotCorrectionWindow !== undefined, 'the correction window');
    const leave = on.board(1).limitsChanged.listen(({ shots }) => {
      if (shots !== 3) return;
      // Leaving first keeps the listener from running again when the shot below changes the
      // counter.
      leave();
      on.board(1).fire(1, 0);
      on.board(1).dropLink();
    });
    expect(await failureOf(add(3))).toBeDefined();
    await on.becomes('paused');
    await done(on.game.resume());
    // The board did get its three shots and one was fired before the link was lost, so two remain.
    expect(on.board(1).limits.shots).toBe(2);
  });

  it.each([
    ['a command to the gun', { loseWrites: 1 }],
    ['its answer', { loseAnswers: 1 }],
  ])('gives a lane that had run out what it was meant to get though %s is lost', async (_, faults) => {
    await on.start({ shotLimit: 5, timeLimitMs: 90_000 });
    await on.shoot(1, 5);
    await until(() => on.game.shotCorrectionWindow !== undefined, 'the correction window');
    // In the first case the board never gets the shots, in the second it has them but nobody hears
    // of it. The player must end up with three either way.
    Object.assign(on.board(1).faults, faults);
    expect(await failureOf(add(3))).toBeDefined();
    await on.becomes('paused');
    // The pause outlasts the 30 seconds for corrections, which must not cost the player his shots.
    await passTime(40_000);
    await done(on.game.resume());
    expect(on.board(1).limits.shots).toBe(3);
    await on.shoot(1, 3);
    await done(on.game.finish());
    await done(on.console_.outbox.synchronize());
    // Five shots from the start and three from the correction make eight, and the correction is
    // recorded once.
    expect([on.storedShots, on.onServer.adjustments]).toMatchObject([8, [{ shotsAmount: 3 }]]);
  });

  it.each([3, 5, 6, 7, 8, 9])(
    'gives a lane that had run out what is on record though its gun hears nothing and the page is killed after %i answers',
    async (answers) => {
      await on.start({ shotLimit: 5, timeLimitMs: 90_000 });
      await on.shoot(1, 5);
      await until(() => on.game.shotCorrectionWindow !== undefined, 'the correction window');
      on.board(1).faults.loseWrites = 99;
      on.console_.killAfter(answers);
      // The page may die before this settles, so the call is not awaited and its failure is
      // ignored.
      void add(3).catch(() => undefined);
      await passTime(2000);
      on.board(1).faults.loseWrites = 0;
      await on.restart(1);
      await passTime(20_000);
      await done(on.console_.outbox.synchronize());
      // Where the kill falls decides whether the correction was recorded, and both outcomes are
      // fine. What must hold is that they match: no adjustment and no shots, or one adjustment and
      // three shots.
      expect(on.game.leftForServerDevice('dev_1')?.shots ?? 0).toBe(3 * on.onServer.adjustments.length);
    },
  );

  it('gives nothing to a board that was blocked before a restart: it would keep none of the shots', async () => {
    await on.start({ shotLimit: 5 });
    await on.shoot(1, 5);
    await until(() => on.game.shotCorrectionWindow !== undefined, 'the correction window');
    // The board is blocked through the fleet, past the game, which therefore does not know of a
    // pause.
    await done(on.console_.boards.fleet.stopGame(on.console_.boards.id(1)));
    await on.restart(1);
    expect(on.game).toMatchObject({ phase: 'running', shotCorrectionWindow: undefined });
    expect(await failureOf(add(3))).toBeDefined();
    expect(on.board(1).limits).toEqual(blocked);
    await on.becomes('finished');
  });

  it.each([
    ['his board was blocked', () => on.board(1).writeLimits(blocked, false)],
    ['his game was paused on another console', () => Object.assign(on.onServer, { status: 'paused' })],
  ])('leaves a player what he was given when %s before a restart', async (_, stop) => {
    await on.start({ shotLimit: 5, timeLimitMs: 90_000 });
    await on.shoot(1, 5);
    await until(() => on.game.shotCorrectionWindow !== undefined, 'the correction window');
    const leave = on.board(1).limitsChanged.listen(({ shots }) => {
      if (shots !== 3) return;
      leave();
      // The kill comes before the shot, so the shot is fired while the page is ending. It must
      // still be counted after the restart: 3 - 1 = 2.
      on.console_.killAfter(0);
      on.board(1).pullTrigger();
    });
    void add(3).catch(() => undefined);
    await until(() => on.console_.isKilled, 'the end of the page');
    stop();
    await passTime(30_000);
    await on.restart(1);
    await on.becomes('paused');
    await done(on.game.resume());
    expect(on.board(1).limits.shots).toBe(2);
  });

  it('leaves the player what he was given when the page is killed right after it was recorded', async () => {
    await on.start();
    await on.shoot(1, 18);
    const { outbox } = on.console_;
    const enqueue = outbox.enqueueRequest.bind(outbox);
    // The request is really stored first and the page is killed afterwards, so the record exists
    // but the rest of the correction never runs.
    vi.spyOn(outbox, 'enqueueRequest').mockImplementationOnce(async (request) => {
      const entry = await enqueue(request);
      on.console_.killAfter(0);
      return entry;
    });
    void add(10);
    await until(() => on.console_.isKilled, 'the end of the page');
    await on.restart(1);
    await done(on.game.pause());
    await done(on.game.resume());
    // Two of the 20 shots were left, and the recorded ten make twelve.
    expect(on.board(1).limits.shots).toBe(12);
  });

  it.each([0, 1, 2, 3, 4, 5, 8, 12])(
    'has every shot on record that the board was given, also when the page is killed %i answers later',
    async (answers) => {
      await on.startLocal();
      await on.shoot(1, 6);
      const leave = on.board(1).limitsChanged.listen(({ shots }) => {
        // The board stands at 14 after six shots, so anything above that is the correction
        // arriving. The kill is counted from there.
        if (shots > 14) on.console_.killAfter(answers);
      });
      on.board(1).faults.answerDelayMs = 20;
      void add(5).catch(() => undefined);
      await until(() => on.board(1).limits.shots === 19, 'the corrected board');
      await passTime(1000);
      leave();
      await on.restart(1);
      await on.becomes('running');
      // 20 shots from the start and five added make 25, the same as the six fired before and the
      // 19 after.
      expect(on.game.activeGame?.lanes).toMatchObject([{ effectiveShotLimit: 25 }]);
      await on.shoot(1, 19);
      await on.becomes('finished');
      await done(on.console_.coordinator.synchronize({ forcePending: true }));
      expect(on.onServer.adjustments).toMatchObject([{ shotsAmount: 5 }]);
      expect(on.storedShots).toBe(25);
    },
  );

  it('has nothing on record that the board was never given, though an earlier correction gave a shot back', async () => {
    await on.start({ shotLimit: 10, timeLimitMs: 90_000 });
    const board = on.board(1);
    const write = board.writeLimits.bind(board);
    // A shot is fired just before the new limits are written, so the board is set back to ten and
    // that shot is given back. After four more the counter shows six, although five were fired.
    vi.spyOn(board, 'writeLimits').mockImplementationOnce((...limits) => {
      board.pullTrigger();
      write(...limits);
    });
    await done(add(0, 5));
    await on.shoot(1, 4);
    expect(board.limits.shots).toBe(6);
    // The board is never reached and the call never settles: the page dies after the correction
    // was prepared. The higher counter from before must not pass for proof that the shots arrived.
    vi.spyOn(on.console_.boards.fleet, 'addLimitAllowance').mockImplementationOnce(() => {
      on.console_.killAfter(0);
      return new Promise(() => {});
    });
    void add(3).catch(() => undefined);
    await until(() => on.console_.isKilled, 'the end of the page');
    await on.restart(1);
    await done(on.game.finish());
    await done(on.console_.outbox.synchronize());
    // Only the first correction is on record, the one that gave five seconds.
    expect(on.onServer.adjustments).toMatchObject([{ shotsAmount: 0, timeAmountMs: 5000 }]);
  });

  it('does not take a board that the fleet has blocked after a lost write for an exhausted game', async () => {
    await on.start();
    await on.shoot(1, 6);
    // The write is lost while 14 shots are left, so the zeros that follow come from the block and
    // not from play.
    on.board(1).faults.loseWrites = 1;
    expect(await failureOf(add(5))).toBeDefined();
    await on.becomes('paused');
    expect(on.board(1).limits).toEqual(blocked);
    await done(on.game.resume());
    expect(on.board(1).limits.shots).toBe(14);
  });

  it('is not for duels', async () => {
    // Two boards make two lanes, and a correction could not tell which of them it is for.
    await on.start({ boards: [1, 2], shotLimit: 5 });
    expect(on.game.limitAllowanceBlockedReason).toBe('Не удалось однозначно определить рубеж игры.');
    expect(on.game.beginLimitAllowanceEdit()).toBe(false);
  });
});
