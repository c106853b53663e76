/*
 * Tests the recorder through `ShotBench`, whose sink, preferences and evidence can be made to
 * fail. `show` feeds counter readings, while `record` feeds shots from a board's memory and needs
 * `openSession` first; what reached the sink is read from `bench.shots`. `observe` gives nothing
 * to wait for, so the tests call `drain` before they look. Another recorder made from the same
 * bench stands for a restart, since the bench keeps what was stored.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { KeloSourceShotCapture } from '@/features/devices/domain';
import {
  at,
  failureText,
  newSession,
  playedGame,
  reading,
  ShotBench,
  sourceShot,
  startedAt,
} from '@/features/range/testing/shot-bench';
import { shotsBetween } from './counted-shots';
import type { RangeShotTelemetryReading, RangeShotTelemetryRecorder } from './shot-telemetry-recorder';

let bench: ShotBench;
let recorder: RangeShotTelemetryRecorder;
const detail = playedGame();
/**
 * `upTo(3)` is [1, 2, 3]: shot indexes and sequences both begin at 1.
 */
const upTo = (count: number) => Array.from({ length: count }, (_, index) => index + 1);

beforeEach(() => {
  bench = new ShotBench();
  recorder = bench.recorder();
});

/** Board d1 shows these counters after so many milliseconds. */
function show(ms: number, counters: Partial<RangeShotTelemetryReading>, game = detail): void {
  // The counters are spread last, so a test can also replace `observedAt`.
  const readings = new Map([['d1', reading({ observedAt: at(ms), ...counters })]]);
  recorder.observe({ detail: game, elapsedMs: ms, readings });
}

/**
 * The lane is prepared before the session is bound. The 30 shots left matter to the recovery
 * tests, which need a lane that has not run out.
 */
async function openSession(game = detail): Promise<void> {
  const readings = new Map([['d1', reading({ remainingShots: 30, sourceRamAvailable: true })]]);
  await recorder.prepareGame({ detail: game, readings });
  await recorder.bindSourceCapture({ capture: newSession, detail: game, serverDeviceId: 'd1' });
}

const record = (event = sourceShot(1), game = detail) =>
  recorder.recordSourceShot({ batteryMv: 7400, detail: game, event, serverDeviceId: 'd1' });

describe('shots that a board only counts', () => {
  // Gives the checkpoint before and the reading after, the two arguments of `shotsBetween`.
  const odometer = (lastTotalShots: number, now: number) => [{ lastTotalShots }, { odometer: now }] as const;
  // Time is left by default, so that a limit of 0 is not taken for a block by the console.
  const limit = (lastRemainingShots: number, remainingShots: number, remainingTimeSeconds = 30) =>
    [{ lastRemainingShots }, { remainingShots, remainingTimeSeconds }] as const;
  // The jump of 10,001 is one more than is believed at once. Where the lifetime counter appears,
  // the limit falls from 9 to 8, and still nothing is counted.
  it.each([
    ['fired', odometer(1200, 1203), 3],
    ['over the end of the counter', odometer(4294967294, 1), 3],
    ['after a reset', odometer(1200, 1100), 0],
    ['a jump', odometer(0, 10_001), 0],
    ['a lifetime counter that appears', [{ lastRemainingShots: 9 }, { odometer: 5, remainingShots: 8 }] as const, 0],
    ['fired, told by the limit', limit(10, 9), 1],
    ['added by the operator', limit(9, 12), 0],
    ['blocked by the console', limit(12, 0, 0), 0],
    ['the last ones', limit(12, 0), 12],
    ['without a limit', limit(255, 254), 0],
    ['never read before', [{}, { remainingShots: 5 }] as const, 0],
  ])('are those between two readings: %s', (_, [before, now], expected) => {
    // The cast lets a case give only the counters that `shotsBetween` looks at.
    expect(shotsBetween(before as Parameters<typeof shotsBetween>[0], reading(now))).toBe(expected);
  });

  it('become events with times as good as the counters tell them', async () => {
    // Only the base: 1200 is where counting starts. The later readings add 1, 1 and 2 shots.
    show(0, { odometer: 1200, remainingShots: 20 });
    show(500, { odometer: 1201, remainingShots: 19 });
    show(900, { odometer: 1202, remainingShots: 18, batteryMv: 7400 });
    show(1900, { odometer: 1204 });
    await recorder.drain();
    expect(bench.indexes).toEqual(upTo(4));
    // The first shot has none before it, the second came 900 - 500 = 400 ms later, and the last
    // two were found together.
    expect(bench.shots.map(({ intervalMs }) => intervalMs)).toEqual([undefined, 400, undefined, undefined]);
    expect(bench.shots[1]).toMatchObject({ gameLaneId: 'l1', deviceId: 'd1', elapsedMs: 900, batteryMv: 7400 });
    expect(bench.shots[1]?.payload).toEqual({
      source: 'stats_odo_notify',
      measurement_delta: 1,
      measurement_quality: 'notification_time',
      odo_total: 1202,
    });
    expect(bench.shots[3]?.payload).toMatchObject({ measurement_delta: 2, measurement_quality: 'aggregate_recovered' });
  });

  it('are no more than the lane had left when somebody else has played on its board meanwhile', async () => {
    show(0, { odometer: 1200, remainingShots: 20 });
    show(500, { odometer: 1208, remainingShots: 12 });
    await recorder.drain();
    // The new recorder has followed nobody yet, so its first reading is capped by what the lane
    // had left.
    recorder = bench.recorder();
    show(900_000, { odometer: 1250, remainingShots: 30 });
    show(901_000, { odometer: 1251, remainingShots: 29 });
    await recorder.drain();
    // 8 shots before the restart, 12 of the 42 counted during the break, and 1 after it make 21.
    expect(bench.indexes).toEqual(upTo(21));
  });

  it('go on where the server stands, up to the last index there is', async () => {
    // The server already has 9,999,999 shots, so one index is left for the 2 + 6 that the board
    // counts.
    const game = playedGame(['d1'], { shots_count: 9_999_999 });
    show(0, { odometer: 1 }, game);
    show(100, { odometer: 3 }, game);
    show(200, { odometer: 9 }, game);
    await recorder.drain();
    expect(bench.indexes).toEqual([10_000_000]);
  });

  it('are handed over again from the first when one of them could not be stored', async () => {
    show(0, { odometer: 10 });
    await recorder.drain();
    bench.sinkFailures = 1;
    show(100, { odometer: 13 });
    await expect(recorder.drain()).rejects.toThrow('The disk is full.');
    expect(recorder.hasFailed).toBe(true);
    // The same number again adds no shots; it gives the recorder an occasion to hand over the
    // three that are waiting.
    show(100, { odometer: 13 });
    await recorder.drain();
    expect(recorder.hasFailed).toBe(false);
    // Only the set matters here, with each index once, so the order of the handover is sorted
    // away.
    expect([...bench.indexes].sort()).toEqual(upTo(3));
  });

  it('are counted again from the old number when the tablet refuses the checkpoint', async () => {
    show(0, { odometer: 10 });
    await recorder.drain();
    bench.preferences.refuseWrites = true;
    show(100, { odometer: 12 });
    await expect(recorder.drain()).rejects.toThrow('Память планшета заполнена. Освободите место.');
    // Nothing may reach the sink before its checkpoint is written, or a restart would count the
    // same shots anew.
    expect(bench.shots).toEqual([]);
    bench.preferences.refuseWrites = false;
    // The base is still 10, so 12 gives both shots again.
    show(200, { odometer: 12 });
    await recorder.drain();
    expect(bench.indexes).toEqual(upTo(2));
  });
});

describe('shots from the memory of a board', () => {
  it('are recorded once, with the time and the name that the board gave them', async () => {
    await openSession();
    // Started together without waiting, they must still get their indexes in the order of the
    // calls.
    await Promise.all([1, 2, 3].map((sequence) => record(sourceShot(sequence))));
    // A repeated shot is no error; it just leaves no second event.
    await record(sourceShot(2));
    expect(bench.indexes).toEqual(upTo(3));
    expect(bench.shots[1]).toMatchObject({ shotAt: at(200), elapsedMs: 200, intervalMs: 100, batteryMv: 7400 });
    // Compared as entries, so that the order of the keys is checked too, which comparing the
    // objects would not do.
    expect(Object.entries(bench.shots[1]?.payload ?? {})).toEqual([
      ['source', 'palvex_shot_event'],
      ['source_device_identity', 'CHIP-1'],
      ['measurement_quality', 'source_time'],
      ['firmware_boot_id', '00000000000000AB'],
      ['firmware_session_id', 3],
      ['firmware_event_seq', '2'],
      ['device_monotonic_ticks', '2000'],
      ['device_tick_hz', 1000],
      ['clock_uncertainty_us', 900],
      ['clock_model_id', 1],
      ['utc_reference', 'server_monotonic'],
      ['transport_received_at', '2025-01-15T09:00:00.240Z'],
    ]);
    expect(bench.evidence).toHaveLength(3);
    // The cursor stands one past the last recorded sequence, and the repeated shot has not moved
    // it.
    expect(await recorder.loadSourceCapture({ gameId: '7', serverDeviceId: 'd1' })).toMatchObject({ nextSequence: 4 });
  });

  it.each([
    ['a gap', sourceShot(5), 'RAM-сессия Palvex потеряла события перед sequence 5.'],
    [
      'another boot of the board',
      sourceShot(2, { bootId: 'F'.repeat(16) }),
      'Событие пришло от другой платы или RAM-сессии Palvex.',
    ],
    [
      'an unknown time',
      sourceShot(2, { serverClockAnchored: false }),
      'Palvex source shots require a trusted server-clock anchor.',
    ],
  ])('are refused after %s, and take no other shot with them', async (_, event, message) => {
    await openSession();
    // The refused event stands between two good ones. It must not use up sequence 2 or an index,
    // and only its own caller gets the error.
    const outcomes = await Promise.all([sourceShot(1), event, sourceShot(2)].map((shot) => failureText(record(shot))));
    expect(outcomes).toEqual([undefined, message, undefined]);
    expect(bench.indexes).toEqual(upTo(2));
    // The failure is also kept for `drain`, although the caller of the shot has already seen it.
    expect(await failureText(recorder.drain())).toBe(message);
  });

  it('go on with the next index in a new session, which begins before its first shot', async () => {
    await openSession();
    await record();
    const bind = (nextSequence: number, sessionId: number) =>
      recorder.bindSourceCapture({
        capture: new KeloSourceShotCapture({ ...newSession, nextSequence, sessionId }),
        detail,
        serverDeviceId: 'd1',
      });
    // Session 4 is new, so it cannot be bound at sequence 7: the six shots before it would be
    // missing.
    await expect(bind(7, 4)).rejects.toThrow('Новая RAM-сессия должна быть привязана до первого события.');
    // Session 3 is the bound one, but the checkpoint already expects 2. With 2, the next line
    // succeeds and changes nothing.
    await expect(bind(1, 3)).rejects.toThrow('Курсор RAM-сессии не совпадает с durable checkpoint.');
    await bind(2, 3);
    await bind(1, 4);
    // Sequence 1 again, yet in another session it is a new shot, and it takes index 2.
    await record(sourceShot(1, { sessionId: 4 }));
    expect(bench.indexes).toEqual(upTo(2));
    // The last shot of the old session is no measure for the first of the new one.
    expect(bench.shots[1]?.intervalMs).toBeUndefined();
  });

  it('are safe although their evidence for the targets is lost', async () => {
    // Losing the evidence must not make the shot itself fail.
    bench.evidenceFails = true;
    await openSession();
    await record();
    await recorder.drain();
    expect(bench.indexes).toEqual([1]);
  });

  it('cost one write for all that arrive while the disk is busy', async () => {
    await openSession();
    bench.steps = 0;
    let isFree = () => {};
    // The first write hangs until `isFree` is called, which keeps the disk busy for as long as the
    // test needs.
    bench.preferences.durable = () => new Promise((resolve) => (isFree = resolve));
    const first = record();
    // The other shots may only arrive once the first write is under way; otherwise they could join
    // it.
    await vi.waitFor(() => expect(bench.steps).toBe(1));
    const others = upTo(100).map((shot) => record(sourceShot(shot + 1)));
    // Replaced before the first write is let go, or the following one would hang as well.
    bench.preferences.durable = () => Promise.resolve();
    // Watched from here on, so the one call expected is the write for the hundred shots that
    // queued up.
    const writes = vi.spyOn(bench.preferences, 'set');
    isFree();
    await Promise.all([first, ...others]);
    expect(writes).toHaveBeenCalledTimes(1);
    expect(bench.indexes).toEqual(upTo(101));
  });
});

describe('the source of a lane', () => {
  it('is decided once', async () => {
    await openSession();
    const bind = (mode: 'sourceRamV2' | 'legacyOdo') =>
      recorder.bindTelemetryMode({ detail, mode, serverDeviceId: 'd1' });
    await bind('sourceRamV2');
    await expect(bind('legacyOdo')).rejects.toThrow('уже зафиксирован как source_ram_v2.');
    expect(await recorder.loadTelemetryModes('7')).toEqual(new Map([['d1', 'sourceRamV2']]));
    // The odometer rises by 5, but a lane bound to the memory must not take shots from it.
    show(0, { odometer: 10 });
    show(100, { odometer: 15 });
    // Preparing the game again without readings must not undo the choice either.
    await recorder.prepareGame({ detail, readings: new Map() });
    await recorder.drain();
    expect(bench.shots).toEqual([]);
  });
});

describe('the last shots of a board that forgot them', () => {
  const recover = (game: typeof detail) =>
    recorder.recoverExhaustedSourceTail({ detail: game, observedAt: startedAt, serverDeviceId: 'd1' });
  // Leaves a lane with one recorded shot and a limit seen at zero, which is what a recovery
  // requires.
  const ranOut = async (game: typeof detail) => {
    await openSession(game);
    await record(sourceShot(1), game);
    show(900, { remainingShots: 0, remainingTimeSeconds: 12 }, game);
  };

  it('are made up to the confirmed limit, and only once', async () => {
    const game = playedGame(['d1'], { shot_limit: 5, extra_shots_granted: 2, started_at: '2025-01-15T09:00Z' });
    await ranOut(game);
    // The limit is 5 + 2 = 7 and shot 1 is recorded, so 2 to 7 are missing. The second call starts
    // at 8 and finds none.
    expect(await recover(game)).toBe(6);
    expect(await recover(game)).toBe(0);
    expect(bench.indexes).toEqual(upTo(7));
    // The observation is dated at the start, before the recorded shot at 100 ms, so the later of
    // the two is used.
    expect(bench.shots[6]).toMatchObject({ shotAt: at(100), payload: { measurement_delta: 6 } });
  });

  // No limit at all, a limit below the 9 shots the server knows, and more missing shots than one
  // batch takes.
  it.each([
    [{}, 'Бесконечный лимит не даёт точного числа потерянных выстрелов.'],
    [{ effective_shot_limit: 3, shots_count: 9 }, 'Журнал содержит больше выстрелов, чем подтверждённый лимит.'],
    [{ effective_shot_limit: 20_000 }, 'Потерянный хвост выстрелов слишком велик.'],
  ])('are not guessed, and nothing waits for them: %o', async (lane, message) => {
    const game = playedGame(['d1'], lane);
    await ranOut(game);
    await expect(recover(game)).rejects.toThrow(message);
    // This must resolve: unlike a refused shot from the memory, a refused recovery leaves no
    // failure for `drain`.
    await recorder.drain();
    expect(bench.shots).toHaveLength(1);
  });

  it('are not made up while the board may still have shots', async () => {
    await openSession();
    // `openSession` showed 30 shots left, and no later reading brought that to zero.
    await expect(recover(detail)).rejects.toThrow('Остаток выстрелов не был надёжно зафиксирован как нулевой.');
  });
});

describe('a game that has ended', () => {
  it('leaves nothing on the tablet', async () => {
    await openSession();
    await record();
    await recorder.forgetGame('7');
    expect(bench.preferences.values.size).toBe(0);
  });

  it('keeps shots that could not be handed over, for a later try', async () => {
    await openSession();
    // One failure is for the recording and one for the attempt that `forgetGame` makes; the third
    // handover succeeds.
    bench.sinkFailures = 2;
    expect(await failureText(record())).toBe('The disk is full.');
    expect(await failureText(recorder.forgetGame('7'))).toBe('The disk is full.');
    // The checkpoint with the waiting shot must survive the failed `forgetGame`, since it is the
    // only copy left.
    expect(bench.preferences.values.size).toBe(1);
    await recorder.forgetGame('7');
    expect(bench.indexes).toEqual([1]);
    expect(bench.preferences.values.size).toBe(0);
  });
});

it('says when it is closed or has no place for shots', async () => {
  recorder.dispose();
  // A reading shown to a closed recorder must not throw; only the calls that return a promise
  // report it.
  show(0, { odometer: 1 });
  await expect(record()).rejects.toThrow('Локальное хранилище статистики ещё не готово.');
  await expect(recorder.loadTelemetryModes('7')).rejects.toThrow('Регистратор выстрелов уже закрыт.');
});

describe('a console that dies at any step', () => {
  /** What the console does with a board that has fired its shots, as often as it is started. */
  const plays = {
    'reading a memory': async () => {
      // The stored cursor decides where to go on. Without one the run died before a session was
      // bound, so it is opened now.
      const stored = await recorder.loadSourceCapture({ gameId: '7', serverDeviceId: 'd1' });
      if (!stored) await openSession();
      const next = stored?.nextSequence ?? 1;
      const unread = upTo(7).filter((sequence) => sequence >= next);
      // After the restart the same shots arrive with other times and must still be known as the
      // same events.
      const again = { occurredAt: at(bench.nowMs), receivedAt: at(bench.nowMs) };
      // Read in two groups, so that the console can also die between them.
      await Promise.all(unread.slice(0, 2).map((sequence) => record(sourceShot(sequence, again))));
      await Promise.all(unread.slice(2).map((sequence) => record(sourceShot(sequence, again))));
      await recorder.drain();
    },
    'counting two lanes': async () => {
      const game = playedGame(['d1', 'd2']);
      for (const fired of [0, 1, 3, 7]) {
        const board = (odometer: number) => reading({ observedAt: at(bench.nowMs), odometer });
        // After a restart the boards show their last numbers only.
        const shown = bench.nowMs > 0 ? 7 : fired;
        // The second board starts 6 below the end of its counter, so seven shots carry it over to
        // 1.
        const readings = new Map([
          ['d1', board(100 + shown)],
          ['d2', board((4294967290 + shown) % 2 ** 32)],
        ]);
        recorder.observe({ detail: game, elapsedMs: bench.nowMs, readings });
        // Waits after 1 and 7 only, so the readings for 0 and 3 can still be in work when the next
        // one arrives.
        if (fired % 3 > 0) await recorder.drain();
      }
      await recorder.drain();
    },
  };

  it.each(Object.entries(plays))('has every shot exactly once after its restart: %s', async (name, play) => {
    const lanes = name === 'counting two lanes' ? 2 : 1;
    let hasDied = true;
    // Each round lets the console live one step longer, until the play ends before the death does.
    // That way every step is tried as the last one.
    for (let steps = 0; hasDied; steps += 1) {
      bench = new ShotBench();
      recorder = bench.recorder();
      // Before the first reading is on disk nobody can know what was fired earlier.
      if (lanes === 2) await recorder.prepareGame({ detail: playedGame(['d1', 'd2']), readings: firstReadings });
      const death = bench.endAfter(steps);
      // A play that was cut off may never settle, so the death has to be able to end the wait.
      hasDied = await Promise.race([death.then(() => true), play().then(() => false)]);
      // Also tells the counting play that this is a restart, as its boards look at whether the
      // time is above 0.
      bench.nowMs = 60_000;
      recorder = bench.recorder();
      // Batches left on the tablet are handed over before anything new is read.
      await recorder.recoverPendingBatches('7');
      await play();
      const indexes = ['l1', 'l2'].map((lane) =>
        bench.shots.filter(({ gameLaneId }) => gameLaneId === lane).map(({ shotIndex }) => shotIndex),
      );
      // Comparing whole lists catches a lost shot, a double one and a wrong order. The reading
      // play uses only the first lane, so `l2` stays empty there.
      expect(indexes, `after ${steps} steps`).toEqual([upTo(7), lanes === 2 ? upTo(7) : []]);
    }
  });

  // Declared after the test that uses it, which works because tests run once this block has been
  // gone through. The numbers are those the two boards show with nothing fired.
  const firstReadings = new Map([
    ['d1', reading({ odometer: 100 })],
    ['d2', reading({ odometer: 4294967290 })],
  ]);
});
