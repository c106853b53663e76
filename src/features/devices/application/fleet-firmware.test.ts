/*
 * Plays firmware checks and installations of the fleet controller against simulated boards under
 * fake time. Each test starts a new fleet with boards 1 and 2 ready and works mostly on board 1,
 * whose id is kept in `id`. A call is wrapped in `outcome`, which turns completion into 'done' and
 * a failure into its text; then time is moved, a fault is put in, and the update phase in the
 * snapshot is compared with the result. The last group sets a second fleet into the same yard, so
 * that two consoles meet at one gun.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { FirmwareRelease } from '@/features/firmware/domain';
import { type BleId, HttpError } from '@/platform/ports';
import { withFakeTime } from '../testing/fake-time';
import { outcome, passTime, SimulatedFleet, until } from '../testing/simulated-fleet';

withFakeTime();
let range: SimulatedFleet;
let id: BleId;
beforeEach(async () => {
  range = new SimulatedFleet();
  id = range.id(1);
  await range.fleet.start();
  await range.ready(1, 2);
});
afterEach(() => range.fleet.dispose());

/**
 * Reads the snapshot anew at each call, because the fleet replaces it on a change and one test
 * replaces `range` itself.
 */
const update = () => range.device(1).firmwareUpdate;
const newest = async () => (await range.fleet.firmwareUpdatesFor(id))[0] as FirmwareRelease;

describe('releases', () => {
  it('are offered when the board is ready, without asking', async () => {
    await until(() => update().phase === 'available');
    expect(update().targetVersion).toBe('10.8.0');
    expect((await range.fleet.firmwareUpdatesFor(id)).map(({ version }) => version)).toEqual(['10.8.0']);
    // One load has served both the automatic offer and the question for updates. Asking for all
    // releases loads again, and that list also has 10.7.0, which is not offered as an update.
    expect(range.catalog.loads).toBe(1);
    expect((await range.fleet.firmwareReleasesFor(id)).map(({ version }) => version)).toEqual(['10.8.0', '10.7.0']);
    expect(range.catalog.loads).toBe(2);
  });

  it('are missed quietly while offline, and loudly when somebody asks', async () => {
    // The fleet from `beforeEach` may have loaded its releases already, so another one takes over
    // the yard and the names. Its catalog must fail before `start`, or the automatic check would
    // succeed.
    range.fleet.dispose();
    range = new SimulatedFleet({ yard: range.yard, names: range.names });
    range.catalog.failure = new HttpError('network', 'no network');
    await range.fleet.start();
    await range.ready(1);
    await passTime(100);
    expect(update()).toEqual({ phase: 'idle' });
    // The caller gets the bare network error, while the snapshot carries the wording for the
    // operator. The check that nobody asked for left the phase at idle, without an error.
    expect(await outcome(range.fleet.firmwareUpdatesFor(id))).toBe('no network');
    expect(update()).toEqual({ phase: 'failed', error: 'Не удалось проверить обновление' });
  });
});

describe('an installation', () => {
  it('goes through its stages until the board reports the new version', async () => {
    const release = await newest();
    const stages: string[] = [];
    range.fleet.listen(() => {
      // Notes a phase only when it differs from the last one, so many progress reports within one
      // stage make a single entry.
      if (stages.at(-1) !== update().phase) stages.push(update().phase);
    });
    const installing = outcome(range.fleet.installFirmware(id, release));
    // Nothing is awaited between the call and these checks: the flag and the gate have to be taken
    // in the same turn, or a second installation could slip in.
    expect(range.fleet.firmwareUpdateInProgress).toBe(true);
    expect(range.gate.holder).toBe('прошивка привода');
    expect(await outcome(range.fleet.installFirmware(range.id(2), release))).toBe(
      'Другое обновление прошивки уже выполняется',
    );
    // Board 2 is not being updated itself, yet it may not start a game: one installation bars
    // starts on the other boards too.
    const start = { deviceId: range.id(2), semiAutomaticOnly: false, shots: 5, timeSeconds: 5 };
    expect(await outcome(range.fleet.startGame(start))).toBe('Запуск недоступен во время обновления прошивки');
    await passTime(1000);
    expect(await outcome(range.fleet.stopGame(id))).toBe('done'); // Also while the firmware goes over the same link.
    await until(() => update().phase === 'success');
    expect(await installing).toBe('done');
    expect(range.device(1).firmwareVersion).toBe('10.8.0');
    expect(range.gate.held).toBe(false);
    await passTime(3500);
    expect(stages).toEqual(['downloading', 'transferring', 'installing', 'success', 'idle']);
  });

  it.each([
    ['rejected', 'Плата не приняла прошивку'],
    ['wrongVersion', 'Новая версия не подтвердилась'],
  ] as const)('tells why it failed: %s', async (fault, text) => {
    range.board(1).faults.firmware = fault;
    const installing = outcome(range.fleet.installFirmware(id, await newest()));
    await passTime(90_000);
    expect(await installing).toBe(text);
    expect(update()).toMatchObject({ phase: 'failed', error: text });
    // A failed installation has to give the gate back, or no other equipment could be updated
    // afterwards.
    expect(range.gate.held).toBe(false);
  });

  it.each([
    ['no server', 10, () => {}, 'Нет соединения с сервером прошивок'],
    ['a lost link', 500, () => range.board(1).moveInRange(false), 'Плата отключилась во время обновления'],
  ])('tells why it failed: %s', async (name, afterMs, fault, text) => {
    const release = await newest();
    // Set only after the release was fetched, so that the listing succeeds and the installation is
    // what meets the missing server.
    if (name === 'no server') range.catalog.failure = new HttpError('network', 'no network');
    const installing = outcome(range.fleet.installFirmware(id, release));
    await passTime(afterMs);
    fault();
    await passTime(30_000);
    expect(await installing).toBe(text);
    // Only the second case has left the range. Its failure has to outlast the new link and
    // everything that is read over it.
    range.board(1).moveInRange(true);
    await range.ready(1);
    await passTime(1000);
    expect(update()).toMatchObject({ phase: 'failed', error: text }); // For the operator who looks at it only now.
  });

  it.each([
    ['is lost again and again on its way', () => range.board(1).dropLink(), 300, 3],
    [
      'is lost before the board has heard that it is to restart',
      () => {
        const { firmware } = range.board(1);
        // Replaces a single call: the board loses its link instead of taking the choice, so the
        // console has to choose again over the next link.
        vi.spyOn(firmware, 'choose').mockImplementationOnce(() => range.board(1).dropLink());
      },
      0,
      1,
    ],
  ])('goes on over the next link when that %s', async (_, trouble, everyMs, times) => {
    const installing = outcome(range.fleet.installFirmware(id, await newest()));
    for (let time = 0; time < times; time += 1) {
      await passTime(everyMs);
      trouble();
      // Each further drop needs a link that stands again. The case with one drop must not wait
      // here, since its link breaks later, inside `choose`.
      if (times > 1) await range.ready(1);
    }
    await until(() => update().phase === 'success');
    expect([await installing, range.device(1).firmwareVersion]).toEqual(['done', '10.8.0']);
  });

  it('is refused for foreign firmware, and while other equipment is updated', async () => {
    const release = await newest();
    // The version is the same and only the uri differs, so a matching version alone does not make
    // a release acceptable.
    const foreign = new FirmwareRelease({ version: release.version, uri: 'elsewhere' });
    expect(await outcome(range.fleet.installFirmware(id, foreign))).toBe('Эта прошивка не подходит выбранной плате');
    expect(update().phase).toBe('available');
    const lease = range.gate.acquire('прошивка Target Hub');
    expect(await outcome(range.fleet.installFirmware(id, release))).toBe(
      'Другое обновление оборудования уже выполняется: прошивка Target Hub',
    );
    expect(update().phase).toBe('available');
    lease.release();
    const next = range.gate.acquire('');
    // The first lease is released a second time, while another holder has the gate. That must not
    // free the gate under the new holder.
    lease.release();
    expect(range.gate.held).toBe(true);
    expect(() => range.gate.acquire('x')).toThrow('Другое обновление оборудования уже выполняется: BLE');
    next.release();
  });
});

describe('beside a counter that has played with the gun', () => {
  let technician: SimulatedFleet;
  let installing: Promise<unknown>;
  const version = () => range.board(1).abilities.firmwareVersion;
  const phase = () => technician.device(1).firmwareUpdate.phase;

  beforeEach(async () => {
    await range.fleet.startGame({ deviceId: id, semiAutomaticOnly: false, shots: 5, timeSeconds: 5 });
    await range.fleet.stopGame(id);
    // The counter lets go of the gun so that the technician can get a link. Once that stands, the
    // counter is staffed again and wants its boards back.
    range.fleet.serve(false);
    technician = new SimulatedFleet({ yard: range.yard });
    await technician.fleet.start();
    await technician.ready(1);
    range.fleet.serve(true);
    await passTime(15_000);
    const [release] = await technician.fleet.firmwareUpdatesFor(technician.id(1));
    installing = technician.fleet.installFirmware(technician.id(1), release as FirmwareRelease);
    await until(() => phase() === 'installing');
    // The technician loses the radio before the new version runs, so this console cannot see the
    // outcome. The version is therefore read from the simulated board itself.
    technician.radio.switchAdapter('off');
    await until(() => version() === '10.8.0');
  });
  afterEach(() => technician.fleet.dispose());

  it('the board comes back to the console that has updated it', async () => {
    await passTime(3000);
    technician.radio.switchAdapter('on');
    await until(() => phase() === 'success');
    // The call is not wrapped here, so true is its own result. The counter, though staffed and in
    // reach, has left the gun alone for these three seconds.
    expect([await installing, technician.isReady(1), range.isReady(1)]).toEqual([true, true, false]);
  });

  it('the counter keeps the new firmware when nobody comes back for it, and the technician learns of it later', async () => {
    await range.ready(1);
    await passTime(70_000);
    // The technician's call ends with false instead of an error: the phase 'handedOver' says that
    // the outcome is open, not that it failed.
    expect([await installing, phase()]).toEqual([false, 'handedOver']);
    // Only the counter has had a link since the update. The new version must outlast a restart all
    // the same.
    range.board(1).powerCycle();
    expect(version()).toBe('10.8.0');
    await range.ready(1);
    range.fleet.serve(false);
    technician.radio.switchAdapter('on');
    await until(() => phase() === 'success');
  });
});
