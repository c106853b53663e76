/*
 * Checks how the fleet captures the shots of a simulated board, from opening a capture to storing
 * the last shot. A usual game prepares the capture, starts, fires, stops and finishes, while
 * confirmations move the next sequence forward. Faults in the link, the answers or the power are
 * put in between those steps. Tests of a restarted console dispose the fleet and build another
 * over the same yard, so the board keeps its journal while the list of published shots begins
 * empty. Where a call has to wait, it is started first, time is passed, and only then is its
 * result awaited.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { ArgumentError } from '@/core/errors';
import { KeloSourceShotCapture, KeloSourceShotSessionLostException } from '@/features/devices/domain';
import { boardGatt } from '@/platform/board-wire';
import { type BleId, bleId } from '@/platform/ports';
import { withFakeTime } from '../testing/fake-time';
import { outcome, passTime, SimulatedFleet, startSimulatedFleet, until } from '../testing/simulated-fleet';

withFakeTime();
/**
 * Some tests replace both variables. The helpers read them at each call and so follow the newest
 * fleet, but afterEach disposes only that one, so a test must dispose the old fleet itself.
 */
let range: SimulatedFleet;
let deviceId: BleId;
beforeEach(async () => {
  range = await startSimulatedFleet();
  deviceId = range.id(1);
});
afterEach(() => range.fleet.dispose());

const sequences = () => range.shots.map(({ sequence }) => sequence);
const pending = () => range.fleet.pendingSourceShotEvents(deviceId).map(({ sequence }) => sequence);
/**
 * The lowest sequence not yet confirmed, or undefined when no capture is open.
 */
const next = () => range.fleet.currentSourceShotCapture(deviceId)?.nextSequence;

async function play(shots = 30): Promise<KeloSourceShotCapture> {
  // The capture must be open before the board is armed, so that the first shot already belongs to
  // it.
  await range.fleet.prepareSourceShotCapture({ deviceId });
  await range.fleet.startGame({ deviceId, semiAutomaticOnly: false, shots, timeSeconds: 100 });
  return range.fleet.currentSourceShotCapture(deviceId) as KeloSourceShotCapture;
}

function confirm(...numbers: number[]): void {
  // Confirmation goes by the capture key of a published shot, so a number that was never published
  // is skipped silently.
  for (const shot of range.shots.filter(({ sequence }) => numbers.includes(sequence))) {
    range.fleet.confirmSourceShotProcessed(deviceId, shot.captureKey);
  }
}

async function finish(): Promise<string> {
  // Both outcomes are handled before time passes, so a rejection during the 16 seconds is not left
  // unhandled. A lost session comes back as its kind, any other error as its message.
  const result = range.fleet.finishSourceShotCapture(deviceId).then(
    () => 'done',
    (error) => (error instanceof KeloSourceShotSessionLostException ? error.kind : error.message),
  );
  await passTime(16_000);
  return result;
}

describe('the shots of a game', () => {
  it('are published once each, and stay until they are stored', async () => {
    await play();
    range.board(1).fire(3, 20);
    await passTime(100);
    // Two drains at once ask for the same shots, yet each shot may be published only once.
    await Promise.all([range.fleet.drainSourceShotBuffer(deviceId), range.fleet.drainSourceShotBuffer(deviceId)]);
    expect(sequences()).toEqual([1, 2, 3]);
    expect(next()).toBe(1);
    // Confirming 2 first leaves the next sequence at 1, because 1 is still open. Confirming 1 then
    // moves it past both, to 3.
    confirm(2);
    expect([next(), pending()]).toEqual([1, [1, 3]]);
    confirm(1);
    expect([next(), pending()]).toEqual([3, [3]]);
  });

  // With answers taking 200 ms, a break at 100 ms comes before the first answer, while the later
  // ones hit the opening further on. The same call must survive each of them.
  it.each([100, 300, 500])('can be kept though the link breaks %i ms after the start began', async (ms) => {
    range.board(1).faults.answerDelayMs = 200;
    const opening = outcome(range.fleet.prepareSourceShotCapture({ deviceId }));
    await passTime(ms);
    range.board(1).dropLink();
    range.board(1).faults.answerDelayMs = 0;
    await passTime(5000);
    expect(await opening).toBe('done');
    await range.fleet.startGame({ deviceId, semiAutomaticOnly: false, shots: 30, timeSeconds: 100 });
    range.board(1).fire(3, 20);
    await passTime(100);
    expect(sequences()).toEqual([1, 2, 3]);
  });

  it('can be kept though the link has just broken when the start begins', async () => {
    range.board(1).dropLink();
    await until(() => !range.isReady(1), 'the lost link');
    const opening = outcome(range.fleet.prepareSourceShotCapture({ deviceId }));
    await passTime(4000);
    expect(await opening).toBe('done');
  });

  it('are refused in the words of the operator by a board that does not answer', async () => {
    // The link stays up but nothing the board reports arrives, so the call has to give up by
    // itself with a readable message.
    vi.spyOn(range.board(1).radio, 'report').mockImplementation(() => {});
    const opening = outcome(range.fleet.prepareSourceShotCapture({ deviceId }));
    await passTime(30_000);
    expect(await opening).toBe('Плата не ответила на команду запуска');
  });

  it('are asked for as soon as the board tells of them', async () => {
    await play();
    range.board(1).faults.answerDelayMs = 100;
    // The third of the five sorted waits is checked, so two may be longer. Time moves in steps of
    // 10 ms, which is also how finely each wait is measured.
    const waits: number[] = [];
    for (let shot = 1; shot <= 5; shot += 1) {
      await passTime(730);
      const firedAt = performance.now();
      range.board(1).pullTrigger();
      while (range.shots.length < shot) await passTime(10);
      waits.push(performance.now() - firedAt);
    }
    // A report, a question and its answer, unless the console was asking for something else just then.
    expect(waits.sort((a, b) => a - b)[2]).toBeLessThanOrEqual(160);
  });

  it('are asked for again soon when an answer is lost: what is not read is gone with the battery', async () => {
    await play();
    const { radio } = range.board(1);
    const report = radio.report.bind(radio);
    let lost = 0;
    radio.report = (characteristic, value) => {
      // Only the first answer about shots is swallowed. Everything else goes through the original
      // method, bound to its radio so that it keeps its receiver.
      if (characteristic.uuid !== boardGatt.shots.answer || lost > 0) return report(characteristic, value);
      lost += 1;
    };
    range.board(1).fire(3, 20);
    await passTime(1500);
    expect([lost, sequences()]).toEqual([1, [1, 2, 3]]);
  });

  it('are read to the last one after the stop, and can still be stored then', async () => {
    await play();
    range.board(1).fire(4, 10);
    await passTime(35);
    await range.fleet.stopGame(deviceId);
    expect(await finish()).toBe('done');
    expect(sequences()).toEqual([1, 2, 3, 4]);
    // Finishing closes the capture but keeps its unconfirmed shots, so storage may lag behind the
    // end of the game.
    expect(next()).toBeUndefined();
    confirm(1, 2, 3, 4);
    expect(pending()).toEqual([]);
  });

  it('are read to the last one though each answer takes two seconds', async () => {
    await play();
    range.board(1).faults.answerDelayMs = 2000;
    await passTime(7000);
    range.board(1).fire(30, 50);
    // Thirty shots at 50 ms take about 1.5 seconds, so the burst is over before the stop. An
    // answer takes two seconds, so nothing asked for since the first shot has come back by then.
    await passTime(1600);
    const stopping = range.fleet.stopGame(deviceId);
    await passTime(15_000);
    await stopping;
    const finishing = outcome(range.fleet.finishSourceShotCapture(deviceId));
    await passTime(30_000);
    expect([await finishing, sequences().length]).toEqual(['done', 30]);
  });

  it('are read to the last one also when the link breaks over them', async () => {
    await play();
    range.board(1).fire(3, 20);
    await passTime(100);
    await range.fleet.stopGame(deviceId);
    range.board(1).faults.answerDelayMs = 200;
    // finish() sends its request before its first await, so the link breaks while the final read
    // is already under way.
    const finishing = finish();
    range.board(1).dropLink();
    range.board(1).faults.answerDelayMs = 0;
    expect(await finishing).toBe('done');
    expect(sequences()).toEqual([1, 2, 3]);
  });

  it('are all there though the end of the game before was given up half-way', async () => {
    await play();
    await range.fleet.stopGame(deviceId);
    // Left running on purpose: the abandoned finish must not close the next capture or take its
    // shots. The three seconds after the new opening give such leftovers time to show.
    void finish();
    await passTime(100);
    range.fleet.abandonSourceShotCapture(deviceId);
    await range.fleet.prepareSourceShotCapture({ deviceId });
    await passTime(3000);
    await range.fleet.startGame({ deviceId, semiAutomaticOnly: false, shots: 30, timeSeconds: 100 });
    range.board(1).fire(3, 20);
    await passTime(1000);
    expect(sequences()).toEqual([1, 2, 3]);
  });

  it('come after a lost link in order, without gap or repeat', async () => {
    await play();
    range.board(1).fire(2, 10);
    await passTime(50);
    range.board(1).moveInRange(false);
    range.board(1).fire(5, 10);
    await passTime(3000);
    // Out of range a drain is refused at once with a message instead of waiting for the link. The
    // shots stay on the board and follow when it is back.
    expect(await outcome(range.fleet.drainSourceShotBuffer(deviceId))).toBe('RPC выстрелов Palvex сейчас недоступен');
    range.board(1).moveInRange(true);
    await until(() => range.shots.length === 7);
    expect(sequences()).toEqual([1, 2, 3, 4, 5, 6, 7]);
  });

  it('are read from a board that has forgotten its last ones with its power, and counts them again', async () => {
    const board = range.board(1);
    await play();
    board.fire(3, 100);
    await until(() => range.shots.length === 3);
    confirm(1, 2, 3);
    const { statistics } = board;
    board.powerCycle();
    // Sets the total back by the three shots just fired. If it was 3, it falls to 0 and reaches 3
    // again with the new burst, so a total equal to the old one must not pass for "nothing new".
    Reflect.set(board, 'count', { ...statistics, totalShots: statistics.totalShots - 3 });
    await until(() => range.device(1).phase !== 'ready');
    await range.ready(1);
    await play();
    board.fire(3, 100);
    await until(() => range.shots.length === 6);
  });

  it('carry the moment of the shot in server time, however late they are read', async () => {
    range.serverClock.aheadUs = 7e6;
    await play();
    range.board(1).moveInRange(false);
    await passTime(1000);
    // Milliseconds times 1000 gives microseconds, and the server runs 7 seconds ahead. The shot is
    // read more than 20 seconds later, so a time taken at reading would miss the tolerance of 1000
    // µs by far.
    const firedUs = Date.now() * 1000 + 7e6;
    range.board(1).pullTrigger();
    await passTime(20_000);
    range.serverClock.usable = false; // Signed out meanwhile.
    range.board(1).moveInRange(true);
    await until(() => range.shots.length === 1);
    const [shot] = range.shots;
    expect(Math.abs((shot?.occurredAt ?? 0) - firedUs)).toBeLessThan(1000);
    expect(shot).toMatchObject({ serverClockAnchored: true });
    expect(shot?.clockUncertaintyUs).toBeLessThan(75_000);
  });
});

describe('a capture', () => {
  it('is not opened while the server time is unknown, nor without the hardware id', async () => {
    range.fleet.dispose();
    // A new fleet over the same yard is needed because the server clock must be unusable before
    // the fleet starts.
    range = new SimulatedFleet({ yard: range.yard });
    deviceId = range.id(1);
    range.serverClock.usable = false;
    await range.fleet.start();
    await range.ready(1);
    expect(await outcome(play())).toMatch('Время сервера ещё не известно');
    range.serverClock.usable = true;
    range.board(1).faults.chipIdMissing = true;
    range.board(1).dropLink();
    // The board is ready again although its capture capability is in error: a missing id blocks
    // the capture, not the connection.
    await until(() => range.device(1).sourceShotCapability === 'error' && range.isReady(1));
    expect(await outcome(play())).toBe('Плата не сообщила свой идентификатор');
    range.board(1).faults.chipIdMissing = false;
    await until(() => range.device(1).sourceShotCapability === 'available');
    expect(await outcome(play())).toBe('done');
  });

  it('is false for a board that only counts', async () => {
    range.board(1).fit('countersOnly');
    await passTime(3000);
    await range.ready(1);
    // Lack of support is an ordinary answer here, so the call resolves to false instead of
    // rejecting.
    expect(await range.fleet.prepareSourceShotCapture({ deviceId })).toBe(false);
  });

  it('begins although the board does not give all the shots that it still has of another game', async () => {
    await play();
    range.board(1).fire(3, 20);
    await passTime(100);
    await range.fleet.stopGame(deviceId);
    range.fleet.dispose();
    const { ring } = range.board(1);
    const { read } = ring;
    vi.spyOn(ring, 'read').mockImplementation((...asked) =>
      read.apply(ring, asked)?.filter(({ sequence }) => sequence < 3),
    );
    range = await startSimulatedFleet({ yard: range.yard, boards: [1] });
    // The opening is watched through a flag, so one that never settles ends in the named wait
    // below.
    let isOpen = false;
    void range.fleet.prepareSourceShotCapture({ deviceId: range.id(1) }).then(() => {
      isOpen = true;
    });
    await until(() => isOpen, 'the new session');
  });

  it('drops what nobody stored of an older one', async () => {
    await play();
    range.board(1).pullTrigger();
    await passTime(100);
    range.fleet.abandonSourceShotCapture(deviceId);
    expect([next(), pending()]).toEqual([undefined, []]);
    // Abandoning drops only the capture and its pending shots. The game itself still has to be
    // stopped before the next one.
    await range.fleet.stopGame(deviceId);
    await play();
    expect([next(), pending()]).toEqual([1, []]);
  });

  it('does not wait for the shots of the game before, which are read already', async () => {
    await play();
    range.board(1).fire(3, 20);
    await passTime(100);
    await range.fleet.stopGame(deviceId);
    expect(await finish()).toBe('done');
    // The spy is set after the finish, so only reads made by the new opening would count.
    const read = vi.spyOn(range.board(1).ring, 'read');
    await range.fleet.prepareSourceShotCapture({ deviceId });
    expect(read).not.toHaveBeenCalled();
  });

  it('is abandoned with the shots that are just being read', async () => {
    await play();
    range.board(1).faults.answerDelayMs = 300;
    range.board(1).fire(3, 20);
    // At 400 ms nothing has been published yet, as answers take 300 ms each. What arrives after
    // the abandon must be thrown away, which the empty lists show two seconds later.
    await passTime(400);
    range.fleet.abandonSourceShotCapture(deviceId);
    await passTime(2000);
    expect([sequences(), pending()]).toEqual([[], []]);
  });

  it('is abandoned also when the board is gone', async () => {
    await play();
    range.board(1).switchPower(false);
    range.fleet.abandonSourceShotCapture(deviceId);
    // An unknown id must be accepted without an error.
    range.fleet.abandonSourceShotCapture(bleId('nobody'));
    expect(await finish()).toBe('done');
  });
});

describe('a console that was started again', () => {
  async function restarted(): Promise<void> {
    range.fleet.dispose();
    // The yard keeps the boards with their journals, and the preferences keep what the fleet had
    // stored, as after a real restart of the console.
    range = await startSimulatedFleet({ yard: range.yard, preferences: range.preferences });
    deviceId = range.id(1);
  }
  const resume = (expectedCapture?: KeloSourceShotCapture) =>
    range.fleet.prepareSourceShotCapture({ deviceId, resumeExistingSession: true, expectedCapture });
  // Stands for a console that has stored shots 1 and 2 and wants to go on at 3. The changes are
  // spread last, so they can override even that.
  const at = (capture: KeloSourceShotCapture, changes: object) =>
    new KeloSourceShotCapture({ ...capture, nextSequence: 3, ...changes });

  it.each([false, true])('has the shots of a paused game that nobody has stored; read before: %s', async (isRead) => {
    const capture = await play();
    range.board(1).fire(3, 20);
    await passTime(100);
    await range.fleet.stopGame(deviceId);
    // Reading before the restart must make no difference: nobody confirmed the shots, so the new
    // fleet has to publish all three again.
    if (isRead) await finish();
    const guns = new Set(['PLX-0001']);
    const pause = async () => {
      range.fleet.keepForGames({ all: guns, paused: guns, unread: new Set() });
      await passTime(5000);
    };
    await pause();
    await restarted();
    await pause();
    expect(await resume(capture)).toBe(true);
    expect(sequences()).toEqual([1, 2, 3]);
  });

  it('goes on behind the last stored shot', async () => {
    const capture = await play();
    range.board(1).fire(4, 10);
    await passTime(100);
    await restarted();
    expect(await resume(at(capture, {}))).toBe(true);
    expect([sequences(), next()]).toEqual([[3, 4], 3]);
  });

  it('goes on with the oldest shot that the board still holds, and says how many are missing', async () => {
    const capture = await play();
    range.board(1).fire(8, 10);
    await passTime(200);
    // With room for four, the board holds 5 to 8 of its eight shots. The capture expects 3, so
    // shots 3 and 4 are missing, and only the first published shot carries that gap of 2.
    range.board(1).ring.capacity = 4;
    await restarted();
    expect(await resume(at(capture, {}))).toBe(true);
    expect(range.shots.map(({ sequence, missedBefore }) => [sequence, missedBefore])).toEqual([
      [5, 2],
      [6, undefined],
      [7, undefined],
      [8, undefined],
    ]);
    confirm(5, 6, 7, 8);
    expect(next()).toBe(9);
  });

  it('never attaches to anything else', async () => {
    const capture = await play();
    range.board(1).fire(8, 10);
    await passTime(200);
    await restarted();
    await expect(resume()).rejects.toBeInstanceOf(ArgumentError);
    // Returns the kind of the loss and checks that the failed resume left no capture open. A
    // resume that succeeded would return true and fail the comparison.
    const lost = async (changes: object) => {
      const kind = await resume(at(capture, changes)).catch((error: KeloSourceShotSessionLostException) => error.kind);
      expect(next()).toBeUndefined();
      return kind;
    };
    expect(await lost({ sessionId: capture.sessionId + 1 })).toBe('captureReplaced');
    expect(await lost({ deviceIdentity: 'ANOTHER' })).toBe('physicalIdentityMismatch');
    // Comes last because it ends the session that the two mismatches above need to be tested
    // against.
    range.board(1).powerCycle();
    await passTime(100);
    await range.ready(1);
    expect(await lost({})).toBe('noSession');
    expect(range.shots).toEqual([]);
  });
});

describe('a board that forgets its shots', () => {
  it('tells it once; what was read can still be stored and counted from', async () => {
    await play();
    range.board(1).fire(2, 10);
    await passTime(50);
    range.board(1).powerCycle();
    // The error must be seen before the recovery is awaited, or the wait could end on the state
    // from before the power cycle.
    await until(() => range.device(1).sourceShotCapability === 'error');
    await until(() => range.device(1).sourceShotCapability === 'available' && range.isReady(1));
    await range.fleet.stopGame(deviceId);
    expect(await outcome(range.fleet.drainSourceShotBuffer(deviceId))).toMatch('потеряла журнал');
    // The first finish reports the loss but keeps the capture, so confirming 1 and 2 still moves
    // the next sequence to 3. The second finish then closes it without repeating the error.
    expect(await finish()).toBe('noSession');
    confirm(1, 2);
    expect([next(), pending()]).toEqual([3, []]);
    expect(await finish()).toBe('done');
  });

  it('is told apart from one that began a new journal', async () => {
    await play();
    // The journal changes without a loss of power, so the kind is captureReplaced and not
    // noSession. The shot fired into the new journal must not be published under the old capture.
    range.board(1).openSession();
    range.board(1).pullTrigger();
    await until(() => range.device(1).sourceShotCapability === 'error');
    await range.fleet.stopGame(deviceId);
    expect(await finish()).toBe('captureReplaced');
    expect(range.shots).toEqual([]);
  });
});
