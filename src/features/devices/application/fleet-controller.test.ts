/*
 * Runs the fleet controller against simulated boards: finding and linking them, lane numbers,
 * settings and pairing. Each test starts with a new `range`, sets faults on its boards, radio or
 * preferences, lets fake time pass, and reads the outcome from the fleet's devices. Some tests
 * replace `range` midway to play a restart, handing on the yard, the preferences or the names that
 * are to outlive it.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { sleep } from '@/core/async';
import type { BlePairingCompleted } from '@/core/bluetooth/pairing';
import { TimeoutError } from '@/core/errors';
import { boardGatt } from '@/platform/board-wire';
import { type BleAdvertisement, bleId } from '@/platform/ports';
import { SimDevice } from '@/platform/sim/sim-device';
import { boardPreferencesKey } from '../data/board-preferences';
import { withFakeTime } from '../testing/fake-time';
import { outcome, passTime, SimulatedFleet, startSimulatedFleet, until } from '../testing/simulated-fleet';

withFakeTime();
let range: SimulatedFleet;
beforeEach(() => {
  range = new SimulatedFleet();
});
// Disposes whatever `range` holds at the end, so a test that replaces a started fleet has to end
// the old one itself.
afterEach(() => range.fleet.dispose());

const phases = () => range.fleet.devices.map(({ name, phase }) => `${name} ${phase}`);

async function startAll(): Promise<void> {
  await range.fleet.start();
  await range.ready(1, 2, 3, 4);
}

describe('finding boards', () => {
  it('connects every board in reach, known or not, and reads it', async () => {
    await startAll();
    expect(phases()).toEqual(['Kelo 1 ready', 'Kelo 2 ready', 'Kelo 3 ready', 'Kelo 4 ready']);
    await passTime(2000); // What no game needs is read last.
    expect(range.device(3)).toMatchObject({
      serialNumber: 'PLX-0003',
      model: 'Palvex v2',
      firmwareVersion: '10.7.0',
      isV2: true,
      batteryPercent: 87,
      limitsSafetyCapability: 'verifiedReadback',
      statistics: range.board(3).statistics,
      hasCanonicalIdleLimits: true,
    });
  });

  it('calls none away while another one in reach has yet to tell which it is', async () => {
    range.board(4).switchPower(false);
    const mayBeThere = new Map<number, boolean>();
    // Keeps the last `meetsBoards` seen for each number of boards that have told their serial
    // number. With 0, 1 and 2 known another may still tell, hence true; with 3 it is false, since
    // board 4 is off and not waited for.
    range.fleet.listen(() => {
      const told = range.fleet.devices.filter(({ serialNumber }) => serialNumber !== undefined);
      mayBeThere.set(told.length, range.fleet.meetsBoards);
    });
    await range.fleet.start();
    await range.ready(1, 2, 3);
    expect([...mayBeThere.values()]).toEqual([true, true, true, false]);
  });

  it('leaves hubs and other equipment to others, and lets them hear the same scan', async () => {
    const heard = new Set<string>();
    const scan = range.air.scan.bind(range.air);
    // One stranger is told by its name, one only by its service, and one by a second name beside
    // an ordinary "Kelo".
    const others: BleAdvertisement[] = [
      { id: bleId('hub'), names: ['Kelo Target 7'], services: [], rssi: -50, connectable: true },
      {
        id: bleId('nameless hub'),
        names: ['Kelo'],
        services: ['8F4E1801-9D52-4F5B-8F5D-1E8A3C5B7A01'],
        rssi: -50,
        connectable: true,
      },
      { id: bleId('lock'), names: ['Kelo', 'Tornvale'], services: [], rssi: -50, connectable: true },
    ];
    // Wraps the real simulated scan, so the strangers are announced every 100 ms among the boards
    // and fall silent when the scan stops.
    const scans = vi.spyOn(range.air, 'scan').mockImplementation((listener) => {
      const timer = setInterval(() => others.forEach(listener), 100);
      const stop = scan(listener);
      return () => {
        clearInterval(timer);
        stop();
      };
    });
    range.radio.onAdvertisement(({ id }) => heard.add(id));
    // Two calls at once and one after them must share a single scan.
    await Promise.all([range.fleet.resume(), range.fleet.resume()]);
    await range.fleet.resume();
    expect(scans).toHaveBeenCalledTimes(1);
    await range.ready(1, 2, 3, 4);
    expect(range.fleet.devices).toHaveLength(4);
    // The radio reports ids as `names` maps them, so the strangers' ids are mapped the same way
    // before comparing.
    expect([...heard]).toEqual(expect.arrayContaining(others.map(({ id }) => range.names.of(id))));
  });

  it('waits for Bluetooth, and tells what is missing', async () => {
    range.radio.switchAdapter('off');
    await range.fleet.resume();
    expect(range.fleet.scanProblem).toBe('Включите Bluetooth');
    range.radio.switchAdapter('on');
    await range.ready(1, 2, 3, 4);
    expect(range.fleet.scanProblem).toBeUndefined();
  });

  it('asks a radio that refuses to search no more often because several people want it to', async () => {
    const search = vi.spyOn(range.radio, 'startScan').mockRejectedValue(new Error('busy'));
    for (let time = 0; time < 3; time += 1) await range.fleet.resume();
    await passTime(30_500);
    // Three searches come from the three calls and three from the 30.5 seconds after. Were each
    // call to start its own series of retries, there would be more.
    expect(search).toHaveBeenCalledTimes(3 + 3);
  });

  it('sees on the return from the settings that it may use Bluetooth now', async () => {
    range.radio.switchAdapter('unauthorized');
    const asked = vi.spyOn(range.radio, 'requestAccess');
    await range.fleet.resume();
    await range.fleet.resume(); // The return from the question itself.
    expect(asked).toHaveBeenCalledTimes(1);
    await passTime(10_000);
    // Only this answer switches the adapter on, so the boards can become ready only if the fleet
    // asks for access once more.
    asked.mockImplementation(async () => range.radio.switchAdapter('on'));
    await range.fleet.resume();
    await range.ready(1, 2, 3, 4);
  });

  it('never lets absent boards keep the radio from a present one', async () => {
    await startAll();
    for (const number of [1, 2, 3]) range.board(number).moveInRange(false);
    // Each round lasts 57.5 seconds. Board 4 loses its link in every one and has 2.5 seconds to
    // return while the other three are still being waited for.
    for (let minute = 0; minute < 5; minute += 1) {
      await passTime(55_000);
      range.board(4).dropLink();
      await passTime(2500);
      expect(phases()).toEqual([
        'Kelo 1 reconnectWaiting',
        'Kelo 2 reconnectWaiting',
        'Kelo 3 reconnectWaiting',
        'Kelo 4 ready',
      ]);
    }
    // After almost five minutes away, a board must be back within two seconds of coming into
    // range.
    range.board(2).moveInRange(true);
    await passTime(2000);
    expect(range.isReady(2)).toBe(true);
  });

  it('keeps the place of an armed board that was lost, though others wait for one', async () => {
    range = new SimulatedFleet({ links: 4 });
    await range.fleet.start();
    await range.ready(1, 2, 3);
    await passTime(1000);
    // With `links: 4` only three boards are linked and the fourth waits, which gives the armed
    // board a rival for its place.
    expect(range.device(4).statusText).toBe('Ожидает свободный слот');
    await range.fleet.startGame({ deviceId: range.id(1), semiAutomaticOnly: false, shots: 20, timeSeconds: 255 });
    // A minute away does not cost the armed board its place: it is ready a second after its
    // return, without waiting for another to leave.
    range.board(1).moveInRange(false);
    await passTime(60_000);
    range.board(1).moveInRange(true);
    await passTime(1000);
    expect(range.isReady(1)).toBe(true);
    range.board(1).moveInRange(false); // For good.
    // The place is not kept for ever: after five more minutes of absence it has gone to board 4.
    await passTime(300_000);
    expect(range.isReady(4)).toBe(true);
  });

  it('links the gun that it had armed before a restart while others still wait', async () => {
    await startAll();
    await range.fleet.prepareSourceShotCapture({ deviceId: range.id(4) });
    await range.fleet.startGame({ deviceId: range.id(4), semiAutomaticOnly: false, shots: 20, timeSeconds: 255 });
    // The first fleet ends without a regular `dispose`. The yard goes on with its armed gun and
    // the preferences with what was stored, while `links: 3` leaves too few places for all four
    // boards.
    range.kill();
    const { yard, preferences, names } = range;
    range = new SimulatedFleet({ yard, preferences, names, links: 3 });
    await range.fleet.start();
    await range.ready(4);
  });

  it('lets no live gun wait for a board that is off, where the machine cannot tell who is there', async () => {
    const scan = range.air.scan.bind(range.air);
    vi.spyOn(range.air, 'scan').mockImplementation((listener) => {
      // Board 2 is announced every second whether it is there or not, as where the machine only
      // assumes a board's presence.
      const assumed = { ...range.board(2).radio.advertisement, isAssumed: true };
      setInterval(() => listener(assumed), 1000);
      return scan(listener);
    });
    await startAll();
    await range.fleet.startGame({ deviceId: range.id(1), semiAutomaticOnly: false, shots: 20, timeSeconds: 255 });
    range.board(2).moveInRange(false);
    const tried = new Set<string>();
    // Each of the twelve rounds drops armed gun 1 and gives it half a second to return, whatever
    // the calls to absent board 2 are doing.
    for (let round = 0; round < 12; round += 1) {
      await passTime(3700);
      tried.add(range.device(2).phase);
      range.board(1).dropLink();
      await passTime(500);
      expect(range.isReady(1)).toBe(true);
    }
    // Without this the test could pass although board 2 was never called and so never stood in the
    // way.
    expect([...tried]).toContain('connecting');
  });

  // The function gives the time a link needs by the number of the call. Infinity makes the first
  // attempt use up its whole limit and fail; 7000 makes every attempt with a shorter limit fail,
  // so the gun returns only once an attempt is allowed seven seconds.
  it.each<[string, number, (ms: number) => number]>([
    ['has hung once', 12_000, (calls) => (calls === 1 ? Number.POSITIVE_INFINITY : 0)],
    ['takes seven seconds each time', 25_000, () => 7000],
  ])('has a lost gun back soon though its link %s', async (_, withinMs, neededMs) => {
    await startAll();
    const { connect } = SimDevice.prototype;
    let calls = 0;
    // Replaced only after all boards are linked, so `calls` starts with the first attempt after
    // the loss.
    vi.spyOn(SimDevice.prototype, 'connect').mockImplementation(async function (this: SimDevice, ms, isUrgent) {
      calls += 1;
      const needed = neededMs(calls);
      await sleep(Math.min(ms, needed));
      if (needed > ms) throw new TimeoutError();
      return connect.call(this, ms, isUrgent);
    });
    range.board(1).dropLink();
    await passTime(withinMs);
    expect(range.board(1).connected).toBe(true);
  });

  it.each([
    ['answers', 20],
    ['questions', 0],
  ])('says that a board does not fit whose %s are cut off', async (_, heardOfAnswers) => {
    const { radio } = range.board(1);
    const report = radio.report.bind(radio);
    vi.spyOn(radio, 'report').mockImplementation((characteristic, value) => {
      // With 20, answers arrive cut to 20 bytes like all other reports. With 0 they do not arrive
      // at all, and only the other reports, cut as well, are heard.
      const heard = characteristic.uuid === boardGatt.shots.answer ? heardOfAnswers : 20;
      if (heard > 0) report(characteristic, value.slice(0, heard));
    });
    await range.fleet.start();
    await range.ready(2, 3, 4);
    await until(() => range.device(1).phase === 'failed', 'the board that does not fit');
    const statusText = 'Плата не подходит: передаёт по Bluetooth слишком короткие пакеты';
    // The serial number is known even so, which lets the operator see which board it is.
    expect(range.device(1)).toMatchObject({ phase: 'failed', statusText, serialNumber: 'PLX-0001' });
  });

  it('calls a board again of which one answer was cut off', async () => {
    const { radio } = range.board(1);
    const report = radio.report.bind(radio);
    // Only the first report is cut; later ones pass whole. `startAll` waits for board 1 too, so
    // its return is the proof that the board was called again.
    vi.spyOn(radio, 'report').mockImplementationOnce((characteristic, value) =>
      report(characteristic, value.slice(0, 20)),
    );
    await startAll();
  });

  it('ends a running command and tells nothing more when it is disposed', async () => {
    await startAll();
    // The delayed answer keeps the stop command running until `dispose`, which must settle it with
    // an error rather than leave it pending.
    range.board(1).faults.answerDelayMs = 1000;
    const stopping = outcome(range.fleet.stopGame(range.id(1)));
    range.fleet.dispose();
    const told = vi.fn();
    // Both listeners are added after `dispose`, so whatever they hear in the next minute was sent
    // too late.
    range.fleet.listen(told);
    const heard = vi.fn();
    range.radio.onAdvertisement(heard);
    expect(await stopping).toBe('Плата отключилась во время остановки');
    expect(range.yard.boards.some(({ connected }) => connected)).toBe(false);
    await passTime(60_000);
    expect(told).not.toHaveBeenCalled();
    expect(heard).not.toHaveBeenCalled();
    expect(vi.getTimerCount()).toBeLessThanOrEqual(1);
  });
});

describe('lane numbers', () => {
  it('are kept under the board and its serial number, and order the list', async () => {
    await startAll();
    // Numbered boards come first by lane, so Kelo 4 on lane 1 precedes Kelo 2 on lane 2; the
    // others follow in their own order.
    await range.fleet.setLaneNumber(range.id(4), 1);
    await range.fleet.setLaneNumber(range.id(2), 2);
    expect(range.fleet.devices.map(({ name }) => name)).toEqual(['Kelo 4', 'Kelo 2', 'Kelo 1', 'Kelo 3']);
    range.fleet.dispose();
    // Only the preferences are handed on, so the lane number must come from what was stored.
    range = await startSimulatedFleet({ preferences: range.preferences });
    expect(range.device(4).laneNumber).toBe(1);
    // The serial number is matched without regard to case or surrounding spaces.
    await range.fleet.clearSavedLaneNumberForSerial(' plx-0004 ');
    expect(range.device(4).laneNumber).toBeUndefined();
    range.fleet.dispose();
    // Board 2 is off while its number is cleared, so the fleet must forget a number whose board it
    // has not met since the restart. When the board returns, it must have none.
    range.board(2).switchPower(false);
    range = await startSimulatedFleet({ yard: range.yard, preferences: range.preferences, boards: [1, 3, 4] });
    await range.fleet.clearSavedLaneNumberForSerial('PLX-0002');
    range.board(2).switchPower(true);
    await range.ready(2);
    expect(range.fleet.devices.map(({ laneNumber }) => laneNumber)).toEqual([
      undefined,
      undefined,
      undefined,
      undefined,
    ]);
  });

  it('return to the old one when the new one is not stored', async () => {
    await startAll();
    await range.fleet.setLaneNumber(range.id(1), 7);
    // From here no write succeeds: lane 8 is refused and the device shows 7 again, with nothing
    // pending.
    range.preferences.refuseWrites = true;
    expect(await outcome(range.fleet.setLaneNumber(range.id(1), 8))).toBe('Не удалось сохранить номер рубежа');
    expect(range.device(1)).toMatchObject({ laneNumber: 7, lanePending: false });
    expect(await outcome(range.fleet.setLaneNumber(range.id(1), 1000))).toBe('Номер рубежа должен быть от 1 до 999');
    expect(await outcome(range.fleet.setLaneNumber(bleId('nobody'), 1))).toBe('Плата больше не доступна');
  });

  it('start anew when the stored document is damaged, and are asked for again when it cannot be read', async () => {
    // "{" is not valid JSON. The store first cannot be opened, which is reported and leaves the
    // document alone; on the next `resume` it opens, and the damaged document is removed.
    range.preferences.values.set(boardPreferencesKey, '{');
    range.preferences.opening = 'fails';
    await range.fleet.resume();
    expect(range.fleet.scanProblem).toBe('Не удалось загрузить настройки рубежей. Нажмите «Повторить»');
    range.preferences.opening = 'works';
    await range.fleet.resume();
    await range.ready(1);
    expect(range.preferences.values.has(boardPreferencesKey)).toBe(false);
  });
});

describe('settings of a board', () => {
  beforeEach(startAll);
  const rename = (suffix: string) => outcome(range.fleet.renameBluetoothDevice(range.id(1), suffix));

  // The limit counts UTF-8 bytes with "Kelo " in front: "Стрелки" makes 5 + 14 = 19 and fits,
  // "Стрелкам" 5 + 16 = 21 and does not. "fifteen letters" would fill exactly 20 bytes but breaks
  // the limit of 14 characters. A "Kelo" typed by the user is not doubled, and alone it counts as
  // no name.
  it.each([
    ['kelo  Alpha', 'done', 'Kelo Alpha'],
    ['Стрелки', 'done', 'Kelo Стрелки'],
    ['Стрелкам', 'Полное имя Bluetooth должно занимать не более 20 байт', 'Kelo 1'],
    ['fifteen letters', 'Имя после «Kelo» должно быть не длиннее 14 символов', 'Kelo 1'],
    ['a\u0007b', 'Имя Bluetooth не должно содержать управляющие символы', 'Kelo 1'],
    [' Kelo ', 'Введите имя Bluetooth-устройства', 'Kelo 1'],
    ['Target 1', 'Так называется другое оборудование: плату с этим именем консоль не найдёт', 'Kelo 1'],
  ])('name %j: %s', async (suffix, result, name) => {
    expect(await rename(suffix)).toBe(result);
    expect(range.device(1).name).toBe(name);
  });

  it('keeps the new name while the board still advertises the old one', async () => {
    await rename('Beta');
    // After two renames both "Kelo 1" and "Kelo Beta" are out of date, and neither may return with
    // the new link or after the power cycle.
    await rename('Alpha');
    range.board(1).dropLink();
    await passTime(500);
    expect(range.device(1).name).toBe('Kelo Alpha');
    await range.ready(1);
    range.board(1).powerCycle();
    await passTime(100);
    await range.ready(1);
    expect(range.device(1).name).toBe('Kelo Alpha');
  });

  it('sets the shots at power-on, and says when it did not', async () => {
    const id = range.id(1);
    await range.fleet.setInitialShots(id, 12);
    expect(range.device(1).initialShots).toEqual({
      phase: 'ready',
      value: 12,
      text: 'Сохранено. Настройка применится после следующего включения.',
    });
    // The next write gets lost. Saving must then fail instead of reporting 30, and the last
    // confirmed value, 12, stays.
    range.board(1).faults.loseWrites = 1;
    const saving = outcome(range.fleet.setInitialShots(id, 30));
    await passTime(5000);
    expect(await saving).toBe('Настройка не сохранена. Проверьте подключение и попробуйте ещё раз.');
    expect(range.device(1).initialShots).toMatchObject({ phase: 'failed', value: 12 });
    await passTime(100);
    await range.ready(1);
    range.board(1).initialShots = 3;
    // Left running on purpose, so the following command meets a busy board and is refused. The
    // refresh then brings the 3 that was set on the board itself.
    const refreshing = range.fleet.refreshInitialShots(id);
    expect(await outcome(range.fleet.setInitialShots(id, 30))).toBe('Команда для этой платы уже выполняется');
    await refreshing;
    expect(range.device(1).initialShots).toEqual({ phase: 'ready', value: 3 });
    range.board(1).fit('oldFirmware');
    await passTime(100);
    await range.ready(1);
    expect(await outcome(range.fleet.setInitialShots(id, 5))).toBe('Требуется прошивка 10.6.1 или новее');
  });

  it('keeps a board of the location reachable', async () => {
    await range.fleet.keepBluetoothAvailable(range.id(1));
    expect(range.board(1).autoOff).toBe(false);
  });
});

describe('pairing', () => {
  it('is told when a board was paired', async () => {
    const paired: BlePairingCompleted[] = [];
    range.fleet.pairingCompletedEvents.listen((event) => paired.push(event));
    // Neither side has a key, so board 2 has to be paired. The other three have theirs and cause
    // no event.
    Object.assign(range.board(2).bonds, { phone: false, device: false });
    await startAll();
    expect(paired).toEqual([{ remoteId: range.id(2), displayName: 'Kelo 2', kind: 'palvex' }]);
  });

  it('forgets the phone key of a board that was reset, and pairs anew', async () => {
    // The phone still has a key that the board lost. Both are true in the end only if the old one
    // was dropped and a new pairing made.
    range.board(1).bonds.device = false;
    await startAll();
    expect(range.board(1).bonds).toEqual({ phone: true, device: true });
  });

  it('asks one question at a time, and again when a board whose question was missed is switched on anew', async () => {
    let open = 0;
    // Each question stays open for eight seconds and then fails. Were a second one asked
    // meanwhile, `open` would be 2 when the first ends.
    const answers = vi.spyOn(SimDevice.prototype, 'createBond').mockImplementation(async () => {
      open += 1;
      await sleep(8000);
      expect(open).toBe(1);
      open -= 1;
      throw new Error('nobody answers');
    });
    for (const number of [1, 2, 3, 4]) Object.assign(range.board(number).bonds, { phone: false, device: false });
    await range.fleet.start();
    await until(() => range.fleet.devices.filter(({ phase }) => phase === 'failed').length === 4);
    await passTime(60_000);
    // One question for each board, and none repeated during the minute of waiting.
    expect(answers).toHaveBeenCalledTimes(4);
    // Bonding works again from here, yet only board 3, which was off for five seconds, is asked
    // anew; the others stay failed.
    answers.mockRestore();
    range.board(3).switchPower(false);
    await passTime(5000);
    range.board(3).switchPower(true);
    await range.ready(3);
    expect(phases()).toEqual(['Kelo 1 failed', 'Kelo 2 failed', 'Kelo 3 ready', 'Kelo 4 failed']);
  });

  it('waits for the operator when the board belongs to another phone', async () => {
    // The board keeps a key while the phone has none. The fleet cannot mend that alone, so after a
    // minute the board is still failed, with the reason given.
    range.board(1).bonds.phone = false;
    await range.fleet.start();
    await range.ready(2, 3, 4);
    await passTime(60_000);
    expect(range.device(1)).toMatchObject({ phase: 'failed', serialNumber: 'PLX-0001' });
    expect(range.fleet.pairingRecoveryIssueFor(range.id(1))?.reason).toBe('phoneBondMissing');
    // The board's own key is gone as well now, so the operator's retry can pair from nothing.
    range.board(1).bonds.device = false;
    await range.fleet.retryPairing(range.id(1));
    await range.ready(1);
    range.board(1).bonds.phone = false;
    range.board(1).dropLink();
    await until(() => range.device(1).phase === 'failed');
    range.board(1).bonds.device = false;
    // The same loss, but nobody calls `retryPairing`: within 62 seconds the fleet must try by
    // itself, pair, and withdraw the issue.
    await passTime(62_000); // Reset without a word to the console.
    await range.ready(1);
    expect(range.fleet.pairingRecoveryIssueFor(range.id(1))).toBeUndefined();
  });
});
