/*
 * Plays starts, stops, safety stops and added allowances of the fleet controller against simulated
 * boards under fake time. The tests compare two views: `range.device` is what the fleet shows,
 * `range.board` is what the gun really holds. A command is usually begun without being awaited,
 * then time moves or a fault strikes, and only then is its outcome read, because delayed answers
 * need the clock to move. Through most groups runs one rule: a gun whose state is in doubt has to
 * end at 0/0, over another link if need be.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { ArgumentError } from '@/core/errors';
import { KeloLimitAllowanceChange } from '@/features/devices/domain';
import { boardGatt } from '@/platform/board-wire';
import { withFakeTime } from '../testing/fake-time';
import { outcome, passTime, type SimulatedFleet, startSimulatedFleet, until } from '../testing/simulated-fleet';

withFakeTime();
let range: SimulatedFleet;
beforeEach(async () => {
  range = await startSimulatedFleet();
});
afterEach(() => range.fleet.dispose());

const blocked = { shots: 0, timeSeconds: 0 };
const start = (board = 1, shots = 20, timeSeconds = 30) =>
  range.fleet.startGame({ deviceId: range.id(board), semiAutomaticOnly: true, shots, timeSeconds });
const stop = (board = 1) => range.fleet.stopGame(range.id(board));

describe('a game on a board', () => {
  it('arms it, counts down and blocks it again', async () => {
    await start();
    expect(range.device(1).limits).toEqual({ shots: 20, timeSeconds: 30 });
    expect(range.board(1).semiAutomaticOnly).toBe(true);
    range.board(1).fire(3, 50);
    // Three shots take 20 down to 17, and two whole seconds of the 2.5 take 30 down to 28.
    await passTime(2500);
    expect(range.device(1).limits).toEqual({ shots: 17, timeSeconds: 28 });
    await stop();
    expect(range.device(1).hasCanonicalIdleLimits).toBe(true);
    expect(range.board(1).limits).toEqual(blocked);
  });

  // 255 stands for an unlimited counter. Either counter may have it alone, as other tests here
  // start with 255 shots or 255 seconds, but not both at once.
  it.each([
    [0, 30],
    [20, 256],
    [255, 255],
  ])('refuses %i shots in %i seconds before any write', async (shots, seconds) => {
    await expect(start(1, shots, seconds)).rejects.toBeInstanceOf(ArgumentError);
    expect(range.board(1).limits).toEqual(blocked);
  });

  it('is confirmed although the first shot falls before the board is read', async () => {
    range.board(1).faults.answerDelayMs = 100;
    const starting = start();
    // The trigger is pulled within the very write that arms the gun, so reading back gives 19 and
    // never the 20 that were asked for. The start has to accept that as its confirmation.
    range.board(1).limitsChanged.listen(({ shots }) => shots === 20 && range.board(1).pullTrigger());
    await passTime(500);
    await starting;
    expect(range.device(1).limits).toEqual({ shots: 19, timeSeconds: 30 });
  });

  it('takes one command of a board at a time, boards side by side', async () => {
    range.board(1).faults.answerDelayMs = 100;
    const first = outcome(start(1));
    // The second command for the same board is refused at once instead of being queued, while
    // board 2 starts and finishes during the wait for board 1.
    expect(await outcome(start(1))).toBe('Команда для этой платы уже выполняется');
    expect(await outcome(start(2))).toBe('done');
    await passTime(1000);
    expect(await first).toBe('done');
  });

  // With 100 ms for each answer, these moments let the stop fall into different steps of the
  // start.
  it.each([0, 60, 120, 180])('is overtaken by a stop that comes %i ms later', async (moment) => {
    range.board(1).faults.answerDelayMs = 100;
    const starting = outcome(start(1));
    await passTime(moment);
    const stopping = outcome(stop(1));
    // A write reaches the board after half the answer delay. So 151 ms are enough for one exchange
    // that is still under way (100) and the way of the stop itself (50).
    await passTime(151);
    expect(range.board(1).limits).toEqual(blocked);
    await passTime(1000);
    expect(await stopping).toBe('done');
    // The overtaken start must fail, although nothing went wrong on the radio: its caller may not
    // believe that a game is running.
    expect(await starting).toBe('Плата не подтвердила лимиты игры');
    expect(range.device(1).hasCanonicalIdleLimits).toBe(true);
  });

  it('never goes live when a stop comes while its command still waits for its turn', async () => {
    const board = range.board(1);
    board.faults.answerDelayMs = 300;
    // Collects each shot count that the board reports on a change. The final limits alone would
    // hide a gun that was live for a moment.
    const seen = new Set<number>();
    board.limitsChanged.listen(({ shots }) => seen.add(shots));
    // Keeps the link busy, so that the start is still waiting for its turn when the stop arrives.
    void range.fleet.refreshInitialShots(range.id(1));
    const starting = outcome(start());
    await passTime(50);
    const stopping = outcome(stop());
    await passTime(3000);
    expect([await stopping, await starting]).toEqual(['done', 'Плата не подтвердила лимиты игры']);
    expect(seen.has(20)).toBe(false);
  });

  it('has counted the last shot of a board without a shot memory when it is stopped', async () => {
    range.board(1).fit('countersOnly');
    await passTime(5000);
    await range.ready(1);
    expect(range.device(1).sourceShotCapability).toBe('absent');
    await start();
    range.board(1).statisticsChanged.close(); // The report of the last shot never arrives.
    range.board(1).fire(2, 10);
    await passTime(100);
    await stop();
    // With the report stream closed, the total can only be right if the stop has the counters read
    // itself.
    expect(range.device(1).statistics?.totalShots).toBe(range.board(1).statistics.totalShots);
  });
});

describe('a command that the board does not confirm', () => {
  it('leaves the board to a safety stop over the next link', async () => {
    await start();
    range.board(1).faults.loseAnswers = 2;
    const seen = new Set<boolean>();
    range.fleet.listen(() => seen.add(range.device(1).requiresSafetyStop));
    const result = outcome(stop());
    await passTime(5000);
    expect(await result).toBe('done');
    await until(() => range.device(1).hasCanonicalIdleLimits);
    // A set keeps the order of first insertion: the flag was down at first and was raised later.
    // The stop still counts as done, because it is completed over the next link.
    expect([...seen]).toEqual([false, true]);
    expect(range.board(1).limits).toEqual(blocked);
  });

  const refused = 'Плата не ответила на команду запуска';
  // A lost answer means that the gun is armed and only the console does not know; a lost write
  // means that it never heard the command. Only `mayBeginLater` allows the start to be sent again,
  // and a second loss ends the attempt.
  it.each([
    ['goes on with the gun that is live', { loseAnswers: 1 }, { mayBeginLater: false }, 'done'],
    ['lets a player alone begin a moment later', { loseWrites: 1 }, { mayBeginLater: true }, 'done'],
    ['is refused where another one plays already', { loseWrites: 1 }, { mayBeginLater: false }, refused],
    ['is refused when it fails again', { loseWrites: 2 }, { mayBeginLater: true }, refused],
  ])('of a start: %s', async (_, faults, more, text) => {
    Object.assign(range.board(1).faults, faults);
    const request = { deviceId: range.id(1), semiAutomaticOnly: true, shots: 20, timeSeconds: 30 };
    const starting = outcome(range.fleet.startGame({ ...request, ...more }));
    await passTime(9000);
    expect(await starting).toBe(text);
    expect(range.board(1).limits.shots).toBe(text === 'done' ? 20 : 0);
    // Whatever the outcome, the fleet has to show what the gun really holds, and no safety stop
    // may be left pending.
    expect(range.device(1)).toMatchObject({ limits: range.board(1).limits, requiresSafetyStop: false });
  });

  it('of a start is not taken for done by a gun that has restarted meanwhile, with shots of its own', async () => {
    const board = range.board(1);
    board.initialShots = 5;
    await range.fleet.prepareSourceShotCapture({ deviceId: range.id(1) });
    const leave = board.limitsChanged.listen(() => {
      // Removed before the restart, because the restart changes the limits too and would call this
      // listener again.
      leave();
      board.powerCycle();
    });
    // After its restart the gun stands at 5 shots and 255 seconds. Against a request for 20 and
    // 255 that looks like a game in which 15 shots have been fired, so the limits alone cannot
    // prove that the start has worked.
    const starting = outcome(start(1, 20, 255));
    await passTime(9000);
    expect(await starting).toBe('Плата отключилась во время запуска игры');
    expect(board.limits).toEqual(blocked);
  });

  // With `mayBeginLater` and one lost write the start would normally be sent again and succeed. A
  // stop that comes between the two attempts has to win, whoever asked for it.
  it.each([
    ['the fleet', async () => range.fleet.blockWhenReached(range.id(1))],
    ['the operator', () => outcome(stop())],
  ])('of a start is not sent again to a gun that %s has stopped meanwhile', async (_, stopIt) => {
    range.board(1).faults.loseWrites = 1;
    const seen = new Set<number>();
    range.board(1).limitsChanged.listen(({ shots }) => seen.add(shots));
    const request = { deviceId: range.id(1), semiAutomaticOnly: true, shots: 20, timeSeconds: 30 };
    const starting = outcome(range.fleet.startGame({ ...request, mayBeginLater: true }));
    await until(() => range.device(1).phase !== 'ready', 'the lost link');
    await stopIt();
    await passTime(5000);
    expect(await starting).toBe(refused);
    expect([range.board(1).limits, seen.has(20)]).toEqual([blocked, false]);
  });

  it('is made up for after a lost link, and no game starts before', async () => {
    range.board(1).faults.answerDelayMs = 200;
    const starting = outcome(start());
    // The write has arrived after half of the 200 ms, but its answer has not come back: the gun is
    // live and the console does not know it.
    await passTime(150);
    range.board(1).moveInRange(false);
    await passTime(4000);
    expect(await starting).toBe('Плата отключилась во время запуска игры');
    expect(range.device(1)).toMatchObject({ phase: 'reconnectWaiting', requiresSafetyStop: true });
    expect(await outcome(start())).toBe('Сначала дождитесь подтверждения безопасной блокировки платы');
    // Out of reach the gun stays armed. The raised flag is only a debt, and it bars further starts
    // until the block is confirmed.
    expect(range.board(1).limits.shots).toBe(20);
    range.board(1).moveInRange(true);
    await until(() => range.device(1).hasCanonicalIdleLimits);
    expect(range.board(1).limits).toEqual(blocked);
  });

  it('cannot arm the board behind the back of the stop', async () => {
    range.board(1).faults.answerDelayMs = 12_000; // The write arrives after 6 s, when nobody waits any more.
    const starting = outcome(start());
    await passTime(4000);
    // Later exchanges are fast again, while the write already on its way still arrives late and
    // arms the gun after the start was given up.
    range.board(1).faults.answerDelayMs = 0;
    await passTime(2000);
    expect(await starting).toBe('Плата не ответила на команду запуска');
    await passTime(30_000);
    expect(range.device(1).hasCanonicalIdleLimits).toBe(true);
    expect(range.board(1).limits).toEqual(blocked);
  });

  it.each([
    ['the console has just asked something else', 500],
    ['it was just being armed', 0],
  ])('that never answers is blocked over the next link: %s', async (_, playedMs) => {
    const board = range.board(1);
    // For 100 ms each new exchange gets an answer time of a minute, which is as good as none. What
    // is begun later is answered at once.
    const fallSilent = () => {
      board.faults.answerDelayMs = 60_000;
      setTimeout(() => Object.assign(board.faults, { answerDelayMs: 0 }), 100);
    };
    // In the second case the silence begins with the write that arms the gun, so the start itself
    // is what never gets its answer.
    const leave = board.limitsChanged.listen(() => playedMs === 0 && fallSilent());
    const starting = outcome(start());
    await passTime(playedMs);
    if (playedMs > 0) {
      fallSilent();
      void range.fleet.refreshInitialShots(range.id(1));
    }
    await passTime(50);
    expect(board.limits.shots).toBe(20);
    // The stop changes the limits as well, and would make the board fall silent once more.
    leave();
    const stopping = outcome(stop());
    await passTime(1500);
    expect(board.limits).toEqual(blocked);
    await passTime(3000);
    // How the start ends is left open here; it only has to end.
    expect([await stopping, await starting]).toEqual(['done', expect.any(String)]);
  });

  it.each([
    [700, 'current'],
    [2000, 'current'],
    [2000, 'countersOnly'],
  ] as const)(
    'is blocked for good over a weak link that takes %i ms for each answer: %s board',
    async (answerDelayMs, variant) => {
      range.board(1).fit(variant);
      await passTime(5000);
      await range.ready(1);
      await start();
      range.board(1).faults.answerDelayMs = answerDelayMs;
      void outcome(stop());
      await until(() => range.device(1).hasCanonicalIdleLimits, 'the confirmed stop');
      // Watches for another minute after the confirmed stop: slow answers alone must neither cost
      // the link nor bring the limits back.
      const seen = new Set<string>();
      range.fleet.listen(() => seen.add(range.device(1).phase));
      await passTime(60_000);
      expect(range.board(1).limits).toEqual(blocked);
      expect(seen).not.toContain('reconnectWaiting');
    },
  );

  it.each([300, 1200])('keeps its link for a stop when each answer takes 600 ms, %i ms after the start', async (ms) => {
    const board = range.board(1);
    // Begins with a link that has only just been made, so that the start and the stop both fall
    // early in its life.
    board.dropLink();
    await range.ready(1);
    await start();
    await passTime(ms);
    board.faults.answerDelayMs = 600;
    await passTime(500);
    const lost = vi.fn();
    // Listens at the board's own radio, where even a drop that is mended at once would be noticed.
    board.radio.linkChanged.listen(lost);
    void outcome(stop());
    await passTime(5000);
    expect([lost.mock.calls.length, board.limits]).toEqual([0, blocked]);
  });

  it('is blocked over the next link though the board never tells what it has left', async () => {
    await start();
    const board = range.board(1);
    board.moveInRange(false);
    range.fleet.blockWhenReached(range.id(1));
    const { served } = board.radio;
    // Each read of the limits breaks the link and gives nothing, and the board is back 100 ms
    // later. A safety stop that first wanted to know the limits would never get to its write.
    // Other handles are served as usual.
    board.radio.served = (handle) => {
      const found = served.call(board.radio, handle);
      const isAsked = found?.uuid === boardGatt.control.limits && found.read;
      const read = () => {
        board.moveInRange(false);
        setTimeout(() => board.moveInRange(true), 100);
        return new Uint8Array();
      };
      return isAsked ? { ...found, read } : found;
    };
    board.moveInRange(true);
    await passTime(5000);
    expect(board.limits).toEqual(blocked);
  });

  it('is known to be blocked as soon as it is, over a slow link that broke over its stop', async () => {
    await start();
    range.board(1).faults.answerDelayMs = 1500;
    await passTime(8000);
    const stopping = outcome(stop());
    await passTime(100);
    range.board(1).dropLink();
    await passTime(10_000);
    // Without the second entry a stop that never settles would hang the test. The first entry wins
    // when it has already settled.
    expect(await Promise.race([stopping, 'not yet'])).toBe('done');
  });

  it('shares the attempt of the safety stop with whoever stops the board', async () => {
    await start();
    range.board(1).moveInRange(false);
    range.fleet.blockWhenReached(range.id(1));
    range.board(1).moveInRange(true);
    range.board(1).faults.answerDelayMs = 100;
    // By now the safety stop is at work over the new link. The operator's stop has to join it and
    // get its result, not be refused as a second command.
    await until(() => range.device(1).phase === 'readingInfo', 'the next link');
    const stopping = outcome(stop());
    await passTime(3000);
    expect(await stopping).toBe('done');
    expect(range.board(1).limits).toEqual(blocked);
  });
});

describe('a lost link', () => {
  it('keeps the counters of a running board, which goes on by itself', async () => {
    await start();
    range.board(1).fire(1);
    await passTime(0);
    range.board(1).moveInRange(false);
    expect(range.device(1)).toMatchObject({ phase: 'reconnectWaiting', limits: { shots: 19, timeSeconds: 30 } });
    // Fired out of reach: the fleet goes on showing 19, and only the next link brings the 17 that
    // are left.
    range.board(1).fire(2, 10);
    await passTime(2000);
    range.board(1).moveInRange(true);
    await range.ready(1);
    expect(range.board(1).limits.shots).toBe(17);
    expect(range.device(1).limits).toEqual(range.board(1).limits);
  });

  it('never lets a board that was unlocked meanwhile pass as blocked', async () => {
    range.board(1).initialShots = 5;
    const shown: unknown[] = [];
    range.fleet.listen(() => {
      const { phase, limits } = range.device(1);
      // Only phases with a link count here. From the first of them on, the 0/0 from before the
      // restart may no longer be shown, since the gun now holds 5 shots.
      if (phase === 'readingInfo' || phase === 'ready') shown.push(limits);
    });
    range.board(1).powerCycle();
    await passTime(100);
    await range.ready(1);
    expect(shown).not.toContainEqual(blocked);
    expect(range.device(1).limits).toEqual({ shots: 5, timeSeconds: 255 });
  });

  it('blocks a board to which the radio has a link already, though nothing was read over that yet', async () => {
    await start();
    range.board(1).faults.answerDelayMs = 100;
    range.board(1).dropLink();
    // The radio is ahead of the fleet, which still shows 'connecting'. A stop at this moment has
    // to use that link instead of being refused.
    await until(() => range.board(1).radio.connected, 'the next link');
    await passTime(150);
    expect(range.device(1).phase).toBe('connecting');
    const stopping = outcome(stop());
    await passTime(3000);
    expect(range.board(1).limits).toEqual(blocked);
    expect(await stopping).toBe('done');
  });

  it('blocks a board that has only just connected before the rest of it is read', async () => {
    range.board(1).initialShots = 5;
    range.board(1).powerCycle();
    range.board(1).faults.answerDelayMs = 100;
    expect(await outcome(stop())).toBe('Для остановки дождитесь подключения платы');
    await until(() => range.device(1).phase === 'readingInfo');
    const stopping = outcome(stop());
    await passTime(300);
    // The gun is blocked while the phase is still 'readingInfo', so the stop has gone ahead of the
    // remaining reads.
    expect([range.board(1).limits, range.device(1).phase]).toEqual([blocked, 'readingInfo']);
    await passTime(3000);
    expect(await stopping).toBe('done');
  });
});

describe('added shots and seconds', () => {
  const add = (change: { shots?: number; timeSeconds?: number }) =>
    range.fleet.addLimitAllowance(range.id(1), new KeloLimitAllowanceChange(change));

  it('are exact, also while the seconds run', async () => {
    await start();
    range.board(1).fire(1);
    range.board(1).faults.answerDelayMs = 700;
    const adding = add({ timeSeconds: 10 });
    await passTime(3000);
    const { before, after } = await adding;
    // Seconds run off during the slow exchange, so `before` is not simply the 30 of the start.
    // What has to be exact is the difference: 10 seconds more and the same shots.
    expect(after).toEqual({ shots: before.shots, timeSeconds: before.timeSeconds + 10 });
    range.board(1).faults.answerDelayMs = 0;
    await passTime(1000);
    expect(range.device(1).limits).toEqual(range.board(1).limits);
    expect(range.board(1).semiAutomaticOnly).toBe(true);
  });

  it('never exceed what the board can count, nor change an unlimited counter', async () => {
    await start(1, 250, 255);
    // 250 and 5 would make 255, the mark for an unlimited counter. 250 and 4 make 254, the highest
    // count, and seconds that stand at 255 stay there although 9 are added.
    expect(await outcome(add({ shots: 5 }))).toBe('Остаток выстрелов на плате не может превышать 254.');
    // The refusal comes before anything is written, so the state of the gun is not in doubt and
    // its game goes on.
    expect(range.device(1).requiresSafetyStop).toBe(false);
    expect((await add({ shots: 4, timeSeconds: 9 })).after).toEqual({ shots: 254, timeSeconds: 255 });
  });

  it('leave the game alone when the link breaks before they are written', async () => {
    await start();
    range.board(1).faults.answerDelayMs = 300;
    const adding = outcome(add({ shots: 5 }));
    // Nothing sent so far can have reached the board, which takes 150 ms. The game therefore keeps
    // its 20 shots and is not blocked.
    await passTime(100);
    range.board(1).dropLink();
    range.board(1).faults.answerDelayMs = 0;
    await passTime(5000);
    expect(await adding).toBe('Плата отключилась во время изменения лимитов');
    expect(range.board(1).limits.shots).toBe(20);
  });

  it('block the board when they are not confirmed', async () => {
    await start();
    // This time the change may have been written and only the answer is lost. The limits are in
    // doubt, so the game is given up and the gun blocked.
    range.board(1).faults.loseAnswers = 1;
    const adding = outcome(add({ shots: 5 }));
    await passTime(5000);
    expect(await adding).toBe('Плата не ответила при изменении лимитов');
    await until(() => range.device(1).hasCanonicalIdleLimits);
    expect(range.board(1).limits).toEqual(blocked);
  });
});

describe('the sound of a shot', () => {
  it('is told before the change, once for each report, and only for shots', async () => {
    const told: string[] = [];
    range.fleet.shotLimitDecreaseEvents.listen(({ previousShots, shots }) => told.push(`${previousShots} to ${shots}`));
    await start(1, 3, 30);
    range.fleet.listen(() => told.push('change'));
    range.board(1).pullTrigger();
    await passTime(0);
    expect(told.slice(0, 2)).toEqual(['3 to 2', 'change']);
    // Two shots in one report make one sound, '2 to 0'. The next report takes only the seconds
    // down and must stay silent.
    range.board(1).limitsChanged.emit({ shots: 0, timeSeconds: 30 });
    range.board(1).limitsChanged.emit(blocked);
    await passTime(0);
    await stop();
    await start(1, 255, 30);
    // Going from 255 to 254 leaves the unlimited mark and does not count as a shot, so nothing is
    // told.
    range.board(1).limitsChanged.emit({ shots: 254, timeSeconds: 30 });
    await passTime(0);
    expect(told.filter((line) => line !== 'change')).toEqual(['3 to 2', '2 to 0']);
  });
});

it.each(['stays live when it is stopped', 'allows more shots than it was given', 'stays blocked when it is started'])(
  'a gun that confirms a command and %s is blocked until it stands blocked',
  async (fault) => {
    const board = range.board(1);
    // Bound before the spy is set, so that a replaced call can still reach the real write.
    const write = board.writeLimits.bind(board);
    const obey = vi.spyOn(board, 'writeLimits');
    if (fault.startsWith('stays')) {
      await start();
      obey.mockImplementationOnce(() => {}).mockImplementationOnce(() => {});
      expect(await outcome(stop())).toBe('Не удалось отправить команду остановки');
    } else {
      const obeyed = fault.startsWith('allows') ? { shots: 200 } : blocked;
      obey.mockImplementationOnce((limits, single) => write({ ...limits, ...obeyed }, single));
      expect(await outcome(start(1, 20, 2))).toBe('Плата не подтвердила лимиты игры');
    }
    // The replacements last for one call each, so later writes take effect again and the fleet can
    // block the gun by itself.
    await until(() => range.device(1).hasCanonicalIdleLimits, 'the blocked gun');
    expect(board.limits.shots).toBe(0);
  },
);
