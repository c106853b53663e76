/*
 * Drives whole games on simulated boards, tablet and server, and checks what is left once a game
 * has ended: its phase, the guns' limits, the server's status and the stored shots. A case starts
 * a game, fires, brings on trouble such as a gun out of reach, a restart or a refusing server, and
 * then ends the game or lets it end. Order matters: trouble has to begin before the end it
 * disturbs, and queues are synchronized before the server is asked. Time passes through `passTime`
 * and `until`, so the waits are chosen against the timeouts and windows of the code under test.
 */
import { describe, expect, it, vi } from 'vitest';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { GameStage } from '@/features/range/testing/game-stage';
import { done, failureOf } from '@/features/range/testing/game-tablet';
import { boardGatt } from '@/platform/board-wire';

const on = GameStage.forEachTest();
const blocked = { shots: 0, timeSeconds: 0 };

describe('a game whose board never returns', () => {
  it.each([
    ['one lane', [1], 'plays on'],
    ['one lane', [1], 'starts again'],
    ['a duel', [1, 2], 'plays on'],
    ['a duel', [1, 2], 'starts again'],
    ['a local game', [1], 'starts again'],
  ])('can be ended: %s on %j, the console %s', async (what, boards, console_) => {
    const options = { boards, shotLimit: 20 };
    await (what === 'a local game' ? on.startLocal(options) : on.start(options));
    // Six of twenty shots are fired on each board, so a gun that goes away now still holds 14. The
    // check after the next start relies on that number.
    for (const board of boards) await on.shoot(board, 6);
    on.board(1).moveInRange(false);
    await on.becomes('error');
    if (console_ === 'starts again') {
      // The restart names just the boards still in reach: none for one lane, board 2 for a duel.
      await on.restart(...boards.slice(1));
      await passTime(5000);
    }
    // The ordinary end needs every gun blocked, so it fails while board 1 is away.
    // `finishWithoutBoards` then blocks the guns in reach and closes with the shots already known.
    expect(await failureOf(on.game.finish())).toBeDefined();
    await done(on.game.finishWithoutBoards());
    expect(on.game.phase).toBe('finished');
    // A local game reaches the server through the coordinator, the requests of a server game
    // through the outbox. Both run, so that one set of checks fits all rows.
    await done(on.console_.coordinator.synchronize({ forcePending: true }));
    await done(on.console_.outbox.synchronize());
    expect(on.onServer.status).toBe('finished');
    expect(on.storedShots).toBe(6 * boards.length);
    for (const board of boards.slice(1)) expect(on.board(board).limits).toEqual(blocked);

    await done(on.console_.operations.refresh());
    await on.start({ boards: [2], shotLimit: 5 });
    // Nobody could block the absent gun: it keeps 20 - 6 = 14 shots although its game is over.
    expect(on.board(1).limits.shots).toBe(14);
    on.board(1).moveInRange(true);
    await until(() => on.board(1).limits.shots === 0, 'the blocked board');
    // Blocking the late gun must not touch the new game, whose board keeps its 5 shots.
    expect(on.board(2).limits.shots).toBe(5);
  });
});

it('a duel is cancelled also while a gun is away, which is blocked when it is back', async () => {
  await on.start({ boards: [1, 2], shotLimit: 20 });
  await on.shoot(1, 2);
  on.board(2).moveInRange(false);
  await on.becomes('error');
  // With a board absent, `cancel` takes the path of `finishWithoutBoards` by itself, so nobody has
  // to choose it. The phase says `finished` for a cancelled game too; the difference shows in the
  // status.
  await done(on.game.cancel());
  expect([on.game.phase, on.onServer.status]).toEqual(['finished', 'cancelled']);
  on.board(2).moveInRange(true);
  await until(() => on.board(2).limits.shots === 0, 'the blocked board');
});

it('a gun that was not heard when its game ended is blocked after the next restart, too', async () => {
  await on.startLocal();
  await on.shoot(1, 3);
  on.board(1).moveInRange(false);
  await on.becomes('error');
  await on.restart();
  await done(on.game.finishWithoutBoards());
  // The first restart comes before the end and this one after it. The debt to the absent gun has
  // to outlive the game, which a restart no longer finds.
  await on.restart();
  on.board(1).moveInRange(true);
  await until(() => on.board(1).limits.shots === 0, 'the blocked board');
});

it.each([
  ['plays on', 'paused'],
  ['has started again', 'error'],
])(
  'a paused duel that somebody has ended while one gun was away is over when that is back: the console %s',
  async (_, phase) => {
    await on.startLocal({ boards: [1, 2], shotLimit: 5 });
    await on.shoot(1, 2);
    await done(on.game.pause());
    on.board(2).moveInRange(false);
    if (phase === 'error') await on.restart(1);
    await passTime(2000);
    expect(on.game.phase).toBe(phase);
    // This attempt fails because of the absent gun, yet `markStopping` has noted the end before
    // any board is closed. That is why the game finishes below without a second press.
    expect(await failureOf(on.game.finish())).toBeDefined();
    on.board(2).moveInRange(true);
    await on.becomes('finished');
  },
);

describe('a gun that unlocks itself when it is switched on', () => {
  const unlocked = { shots: 30, timeSeconds: 255 };

  /** Away for as long as the work takes. */
  async function changeBattery(work: () => Promise<unknown>): Promise<void> {
    // Out of reach first, then the power cycle: the console cannot answer the unlocking at once,
    // and the gun really holds its 30 shots when it comes back.
    on.board(1).moveInRange(false);
    on.board(1).powerCycle();
    expect(on.board(1).limits).toEqual(unlocked);
    await work();
    on.board(1).moveInRange(true);
    await on.console_.boards.ready(1);
    // Being ready comes before being blocked. The extra second leaves time for the command, or,
    // where none is due, shows that none follows.
    await passTime(1000);
  }

  it.each([
    ['is blocked when it was off while its game ended', { isNoticed: true, restarts: false }],
    ['is blocked then also by the next run of the console', { isNoticed: true, restarts: true }],
    ['is blocked when its silence was noticed only later', { isNoticed: false, restarts: false }],
  ])('%s', async (_, { isNoticed, restarts }) => {
    on.board(1).initialShots = unlocked.shots;
    await on.start();
    await on.shoot(1, 3);
    // The server's answer takes 10 seconds, but `endThroughQueue` waits 3 at most. After 2 seconds
    // the end is therefore still under way, with the gun already blocked.
    on.console_.tablet.play({ delay: { 'game.finish': 10_000 } });
    const ending = on.game.finish();
    await passTime(2000);
    expect([on.game.phase, on.console_.boards.device(1).limits]).toEqual(['finishing', blocked]);
    // In the noticed rows the gun leaves while the end is running. In the other one its answers
    // become slow and the end completes first, so it leaves after its game is over.
    on.board(1).faults.answerDelayMs = isNoticed ? 0 : 3000;
    if (!isNoticed) await done(ending);
    await changeBattery(async () => {
      on.board(1).faults.answerDelayMs = 0;
      await done(ending);
      if (restarts) await on.restart();
    });
    expect(on.board(1).limits).toEqual(blocked);
  });

  it('is blocked by the next run when the page dies right after the end of its local game was recorded', async () => {
    on.board(1).initialShots = unlocked.shots;
    await on.startLocal();
    await on.shoot(1, 3);
    const { coordinator } = on.console_;
    // The original is bound before the spy replaces it; taken afterwards, `record` would be the
    // mock and call itself without end.
    const record = coordinator.finishGame.bind(coordinator);
    vi.spyOn(coordinator, 'finishGame').mockImplementation(async (end) => {
      on.console_.killAfter(1);
      return record(end);
    });
    // Not awaited: the page dies during this call, so its promise may never settle.
    void on.game.finish();
    await until(() => on.console_.isKilled, 'the death of the page');
    await changeBattery(() => on.restart());
    // No game is found any more, so the block that follows cannot come from an active game.
    expect(on.game.hasActiveGame).toBe(false);
    expect(on.board(1).limits).toEqual(blocked);
  });

  it('is left to its owner when nobody plays with it', async () => {
    on.board(1).initialShots = unlocked.shots;
    await on.start();
    await done(on.game.finish());
    // The end is complete and another second passes with the gun in reach, before its battery is
    // changed. Nothing is owed to it then, and its own 30 shots stay.
    await passTime(1000);
    await changeBattery(() => passTime(1000));
    expect(on.board(1).limits).toEqual(unlocked);
  });
});

// `wasPlayed` finds no shot, so `unplayed` turns the end into a cancellation. The operator's
// reason is kept when he ends a started game; an end the console makes by itself gets
// `recovered_incomplete_start`.
describe('a game without a shot costs nothing', () => {
  it.each([
    ['the operator ends it', () => done(on.game.finish()), 'manual'],
    [
      'all lanes are stopped',
      async () => {
        await done(on.console_.boards.fleet.stopGame(on.console_.boards.id(1)));
        await done(on.game.emergencyStop('operator_stop_all'));
      },
      'recovered_incomplete_start',
    ],
  ])('when %s', async (_, end, endReason) => {
    await on.start();
    await end();
    expect(on.game.phase).toBe('finished');
    expect(on.onServer).toMatchObject({ status: 'cancelled', endReason });
  });

  it('also when the page was killed before the board was armed, and the board without power looks shot out', async () => {
    const { fleet } = on.console_.boards;
    // A promise that never settles holds the start at the moment before the gun is armed, where
    // the restart interrupts it.
    vi.spyOn(fleet, 'startGame').mockReturnValue(new Promise(() => undefined));
    void on.game.createAndStart(on.console_.draft({ shotLimit: 24, timeLimitMs: 60_000, countdownMs: 0 }));
    await until(() => vi.mocked(fleet.startGame).mock.calls.length > 0, 'the moment before the board is armed');
    await on.restart(1);
    await passTime(5000);
    on.board(1).moveInRange(false);
    await passTime(10_000);
    on.board(1).powerCycle();
    on.board(1).moveInRange(true);
    await passTime(40_000);
    // The console may have closed the game by itself in the meantime, and `finish` fails without
    // an active game.
    if (on.game.hasActiveGame) await done(on.game.finish());
    await done(on.console_.outbox.synchronize());
    expect(on.onServer.status).toBe('cancelled');
    // A gun without power shows no shots left, which against a limit of 24 could pass for 24
    // fired. None may be made up.
    expect(on.storedShots).toBe(0);
  });
});

describe('the end of a game', () => {
  it.each([
    ['is away', { outage: true }],
    ['is slow', { delay: { 'game.finish': 60_000 } }],
    ['fails', { fail: { '*': { status: 500, code: 'internal_error' } } }],
  ])('counts at once while the server %s, and reaches it later', async (_, trouble) => {
    await on.start({ boards: [1, 2], shotLimit: 20 });
    await on.shoot(1, 3);
    on.console_.tablet.play(trouble);
    const ending = done(on.game.finish());
    // Five seconds exceed the 3 that the end waits for the server. It is then left in the queue
    // and the game counts as finished, even where the answer takes 60.
    await passTime(5000);
    expect([on.game.phase, on.board(1).limits]).toEqual(['finished', blocked]);
    await ending;
    // The restart happens while the trouble lasts, so the queued end and the three shots have to
    // survive on the tablet alone.
    await on.restart(1, 2);
    expect(on.game.hasActiveGame).toBe(false);
    on.console_.tablet.play({ outage: false, delay: {}, fail: {} });
    await done(on.console_.outbox.resume());
    expect(on.onServer).toMatchObject({ status: 'finished', endReason: 'manual' });
    expect(on.storedShots).toBe(3);
  });

  it('after a failed one the game can still be paused and go on with what it had left', async () => {
    await on.start();
    await on.shoot(1, 6);
    on.console_.tablet.play({ fail: { 'game.finish': { status: 403, code: 'forbidden', times: 1 } } });
    // The code is the one the server gave, the text that of `EndRefused`. The refusal comes once,
    // so the later end gets through.
    expect(await failureOf(on.game.finish())).toMatchObject({
      code: 'forbidden',
      message: 'Сервер не подтвердил завершение игры. Повторите Stop.',
    });
    await done(on.game.pause());
    await done(on.game.resume());
    // The failed end had blocked the gun. Resuming gives back the rest: 20 - 6 = 14.
    expect(on.board(1).limits.shots).toBe(14);
    await done(on.game.finish());
    expect(on.onServer.status).toBe('finished');
  });

  it('of a local game can only be repeated, once it has begun', async () => {
    await on.startLocal();
    await on.shoot(1, 6);
    const end = vi.spyOn(on.console_.coordinator, 'finishGame').mockRejectedValue(new Error('disk full'));
    expect(await failureOf(on.game.finish())).toMatchObject({ message: 'disk full' });
    await passTime(1000);
    await done(on.game.pause());
    // The gateway is told of the stop before `finishGame` runs, so a failed write leaves a local
    // game that can be ended but not resumed.
    expect(on.game.resumeBlockedReason).toBe('Завершение этой игры уже начато. Её можно только завершить.');
    end.mockRestore();
    await done(on.game.finish());
    expect(on.game.activeGame?.game).toMatchObject({ status: 'finished', shotsCount: 6 });
  });

  it.each([
    ['with the queue', {}],
    ['without it', { outbox: undefined, offlineGameGateway: undefined }],
  ])('succeeds %s when the server has ended the game already', async (_, without) => {
    await on.start();
    // The game ends behind the console's back. Should the request be refused, `recordEnd` loads
    // the server's game, finds it over and takes it as the result instead of failing.
    on.onServer.status = 'cancelled';
    if ('outbox' in without) Reflect.set(Reflect.get(on.game, 'game'), 'outbox', undefined);
    await done(on.game.finish());
    expect(on.game).toMatchObject({ phase: 'finished', activeGame: { game: { status: 'cancelled' } } });
  });

  it('does not depend on the evidence of the targets', async () => {
    on.game = on.console_.orchestrator({
      retainTargetSourceShot: () => Promise.reject(new Error('store is full')),
    });
    await on.start();
    await on.shoot(1, 3);
    await done(on.game.finish());
    expect(on.storedShots).toBe(3);
  });

  it.each([
    ['one lane', [1]],
    ['a duel in which one board was switched off', [1, 2]],
  ])('is always open to the operator, also when a board has forgotten its shots: %s', async (_, boards) => {
    await on.start({ boards, shotLimit: 20 });
    for (const board of boards) await on.shoot(board, 3);
    // The power cycle wipes what the gun remembers, after its three shots were stored. An
    // operator's end may lose shots, so the gap does not hold it up.
    on.board(1).powerCycle();
    await until(() => on.game.phase !== 'running', 'the emergency stop');
    await on.console_.boards.ready(...boards);
    await on.settles();
    await done(on.game.finish());
    expect(on.onServer.status).toBe('finished');
    expect(on.storedShots).toBe(3 * boards.length);
    expect(boards.map((board) => on.board(board).limits)).toEqual(boards.map(() => blocked));
  });

  it('leaves a finished game alone: its board may serve the next one', async () => {
    await on.start();
    await done(on.game.finish());
    const next = on.console_.orchestrator({ ownershipKey: 'next' });
    await done(next.createAndStart(on.console_.draft()));
    expect(await failureOf(on.game.finish())).toMatchObject({ message: 'Активная игра не найдена.' });
    // The old game has given up its boards, so even its emergency stop must leave the next game's
    // 10 shots alone.
    await done(on.game.emergencyStop('device_disconnected'));
    expect(on.board(1).limits.shots).toBe(10);
  });

  it('says how many of its shots the server has refused for good', async () => {
    await on.start({ boards: [1, 2], shotLimit: 20 });
    // Refused shots do not hold back the end behind them in the queue. Once that is delivered, the
    // refused ones are counted, here the four of lane 2, and reported as lost.
    on.console_.tablet.play({ fail: { 'shots.batch': { status: 422, code: 'invalid_payload' } } });
    await on.shoot(2, 4);
    await done(on.game.finish());
    expect(on.game).toMatchObject({
      phase: 'finished',
      errorMessage: 'Сервер не принял часть выстрелов. Не записано выстрелов: 4.',
    });
  });

  it('of a duel brings its final score', async () => {
    await on.start({ boards: [1, 2], shotLimit: 20 });
    await on.shoot(2, 4);
    await done(on.game.finish());
    // The score is loaded after `finish` has resolved, and nobody awaits it there, hence the
    // waiting here.
    await until(() => on.game.activeGame?.lanes[1]?.shotsCount === 4, 'the final score');
  });
});

describe('a game whose limits ran out', () => {
  it('ends for the seconds too, after the time for a correction', async () => {
    await on.start({ timeLimitMs: 5000 });
    // One shot is needed: without any the end would be recorded as a cancellation, not with
    // `time_limit`.
    on.board(1).fire(1);
    await until(() => on.game.shotCorrectionWindow !== undefined, 'the correction window');
    expect(on.game.shotCorrectionWindow).toMatchObject({ remainingSeconds: 30 });
    await passTime(15_000);
    // 15 of 30 seconds have passed, which is half, give or take 0.05.
    expect(on.game.shotCorrectionWindow?.progress).toBeCloseTo(0.5, 1);
    await on.becomes('finished');
    expect(on.onServer.endReason).toBe('time_limit');
  });

  it.each([
    ['the tablet is full', () => on.console_.fillStorage(1000)],
    ['its board misses a command', () => Object.assign(on.board(1).faults, { loseWrites: 1 })],
    ['an answer of its board is lost', () => Object.assign(on.board(1).faults, { loseAnswers: 1 })],
  ])('ends by itself though %s just as its time for corrections ends', async (_, trouble) => {
    await on.startLocal();
    await on.shoot(1, 20);
    // The trouble has to hit the end itself, so it starts with less than 200 ms of the window
    // left.
    await until(() => (on.game.shotCorrectionWindow?.remainingMs ?? 0) < 200, 'the end of the window');
    trouble();
    // An automatic end that fails is followed by an emergency stop and tried again, with nobody
    // pressing anything. This is the time for that.
    await passTime(30_000);
    expect(on.game).toMatchObject({ phase: 'finished', errorMessage: undefined });
    await done(on.console_.coordinator.synchronize({ forcePending: true }));
    expect([on.onServer.status, on.storedShots]).toEqual(['finished', 20]);
  });

  it('ends though the word of its last shot is lost: the shot itself is known', async () => {
    await on.startLocal({ shotLimit: 5 });
    const { radio } = on.board(1);
    const report = radio.report.bind(radio);
    radio.report = (characteristic, value) => {
      // Drops just the report that the limit has reached zero. The window must open from the five
      // shots alone.
      const isLast = characteristic.uuid === boardGatt.control.limits && on.board(1).limits.shots === 0;
      if (!isLast) report(characteristic, value);
    };
    await on.shoot(1, 5);
    expect(on.game.shotCorrectionWindow).toBeDefined();
    await on.becomes('finished');
  });

  it.each([
    ['its time is over, though there are shots left', 3],
    ['its time is over, long after the last shot', 10],
  ])('ends, where both limits count, when %s', async (_, shots) => {
    await on.startLocal({ shotLimit: 10, timeLimitMs: 20_000, finishRule: 'bothLimits' });
    await on.shoot(1, shots);
    await passTime(5000);
    // Under this rule ten of ten shots do not open the window while seconds remain. Together with
    // the next wait 65 seconds pass, more than 20 of play and 30 for corrections.
    expect(on.game).toMatchObject({ phase: 'running', shotCorrectionWindow: undefined });
    await passTime(60_000);
    expect(on.game.phase).toBe('finished');
  });

  it('is not ended again and again when the server refuses that', async () => {
    await on.start({ boards: [1, 2], shotLimit: 3 });
    on.console_.tablet.play({ fail: { 'game.finish': { status: 403, code: 'forbidden' } } });
    const sent = await on.transitionsDuring(async () => {
      await Promise.all([on.shoot(1, 3), on.shoot(2, 3)]);
      await passTime(60_000);
    });
    // An `EndRefused` sets off no new attempt, so a whole minute brings one request. The
    // operator's own `finish` lifts that and is sent again.
    expect(sent).toEqual(['game.finish']);
    expect(on.game.errorMessage).toBe('Сервер не подтвердил завершение игры. Повторите Stop.');
    on.console_.tablet.play({ fail: {} });
    await done(on.game.finish());
    expect(on.onServer.status).toBe('finished');
  });

  it('stops at once when its shots cannot be stored', async () => {
    await on.start();
    const store = vi.spyOn(on.console_.outbox, 'enqueueShot').mockRejectedValue(new Error('disk full'));
    on.board(1).fire(3, 200);
    await until(() => on.game.phase === 'error', 'the emergency stop');
    expect(on.board(1).limits).toEqual(blocked);
    // Storing has to work again before the end, which is recorded only after the shots are.
    store.mockRestore();
    await done(on.game.finish());
    // How many of the three shots were fired before the stop depends on timing, so the gun's own
    // counter, less its value at the outset, gives the number.
    expect(on.storedShots).toBe(on.board(1).statistics.totalShots - on.board(1).make.totalShots);
  });
});

it('a game of which a gun has forgotten every shot is paid all the same', async () => {
  await on.startLocal();
  // Answers take 1000 ms and the power goes after 600, so the console hears of no shot before the
  // gun forgets all five.
  on.board(1).faults.answerDelayMs = 1000;
  on.board(1).fire(5, 50);
  await passTime(600);
  on.board(1).powerCycle();
  on.board(1).faults.answerDelayMs = 0;
  await until(() => on.console_.boards.isReady(1) && !on.game.isBusy, 'the gun');
  await passTime(10_000);
  await done(on.game.finish());
  await done(on.console_.coordinator.synchronize({ forcePending: true }));
  expect(on.console_.shotsOnServer(on.onServer.id)).toEqual([]);
  // No shot is stored, yet the game is not cancelled: `wasPlayed` also accepts shots that are
  // known to be lost.
  expect(on.onServer.status).toBe('finished');
});
