/*
 * Puts simulated radio devices behind imitations of the browser's Bluetooth objects, so that
 * WebCentral can be held to the same contracts as other radios. A call passes from the central
 * through ShownBluetooth, ShownDevice and ShownCharacteristic to the simulated device, and its
 * reports come back as DOM events. A device has to be chosen before it is used, and the central
 * then knows it by the id "random", whatever its id in the air. Further cases cover competing
 * calls, the size of reports, scanning, names and the state of the adapter.
 */
import { BoardYard } from '@sim/boards/board-yard';
import type { VirtualBoard } from '@sim/boards/virtual-board';
import { seedHub } from '@sim/hub/seed-hub';
import { RangeAir } from '@sim/radio/range-air';
import { boardImage } from '@sim/server/updates/board-image';
import { describe, expect, it, vi } from 'vitest';
import { messageOf, StateError, TimeoutError } from '@/core/errors';
import { boardsOnDemand } from '@/platform/boards/boards-on-demand';
import { bleDeviceContract } from '@/platform/contracts/ble-device';
import { boardConnectionContract } from '@/platform/contracts/board-connection';
import { hubGatt, offeredCapabilities, TargetEnvelopeCodec, TargetHubHello } from '@/platform/hub-wire';
import { type BleDevice, bleId, type GattCharacteristic } from '@/platform/ports';
import { listeningRadio } from '@/platform/sim/testing/listening-radio';
import { trialPeripheral } from '@/platform/sim/testing/trial-peripheral';
import type { BrowserBluetooth, BrowserCharacteristic, BrowserDevice } from './browser-bluetooth';
import { WebCentral } from './web-central';

/**
 * The limit for the simulated radio, far above those that the cases below pass to the central, so
 * that a call which runs out of time does so in the central and not underneath it.
 */
const longMs = 60_000;

/** As browsers do it: one operation at a time, and a value that was read is told of like a reported one. */
class ShownCharacteristic extends EventTarget implements BrowserCharacteristic {
  readonly uuid: string;
  readonly properties: GattCharacteristic['can'];
  value?: DataView;
  private readonly real: GattCharacteristic;
  /**
   * An object and not a plain boolean, because all characteristics of a device must see the same
   * flag.
   */
  private readonly busy: { now: boolean };

  constructor(real: GattCharacteristic, busy: { now: boolean }) {
    super();
    this.uuid = real.uuid;
    this.properties = real.can;
    this.real = real;
    this.busy = busy;
  }

  readValue = () => this.alone(async () => this.tell(await this.real.read(longMs)));
  writeValueWithResponse = (value: Uint8Array) => this.alone(() => this.real.write(value, true, longMs));
  writeValueWithoutResponse = (value: Uint8Array) => this.alone(() => this.real.write(value, false, longMs));
  startNotifications = () =>
    this.alone(() =>
      this.real.notify(
        (value) => this.tell(value),
        () => {},
        longMs,
      ),
    );
  stopNotifications = async () => {};

  private tell(value: Uint8Array): DataView {
    // The copy gets a buffer of its own. Without it, a value of 4 bytes that is a view into a
    // buffer of 100 would be shown as all 100.
    this.value = new DataView(value.slice().buffer);
    this.dispatchEvent(new Event('characteristicvaluechanged'));
    return this.value;
  }

  private async alone<T>(work: () => Promise<T>): Promise<T> {
    // Overlapping operations are refused, not queued, so the central has to put them in order
    // itself. The check stands before the try: otherwise the finally would clear the flag of the
    // operation that still runs.
    if (this.busy.now) throw new DOMException('GATT operation already in progress.', 'NetworkError');
    this.busy.now = true;
    try {
      return await work();
    } catch (error) {
      // The central must cope with what a browser throws, so the simulation's own error classes do
      // not get through.
      throw new DOMException(messageOf(error), 'NetworkError');
    } finally {
      this.busy.now = false;
    }
  }
}

class ShownDevice extends EventTarget implements BrowserDevice {
  readonly id = 'random';
  readonly name = 'Trial';
  readonly gatt: BrowserDevice['gatt'];

  constructor(real: BleDevice) {
    super();
    const busy = { now: false };
    real.onDisconnected(() => this.dispatchEvent(new Event('gattserverdisconnected')));
    this.gatt = {
      // A getter, since the link comes and goes while this object stays the same.
      get connected() {
        return real.connected;
      },
      connect: async () => {
        await real.connect(longMs);
        // The size agreed on goes no further: the browser's interface has no place for it, and the
        // central must find it out in another way.
        await real.requestMtu(517, longMs);
      },
      disconnect: () => void real.disconnect(longMs),
      async getPrimaryServices() {
        const found = await real.discover(longMs);
        // The radio gives one flat list, the browser a tree. Two characteristics of one service
        // and one of another become two services, with two and one; the set keeps the order in
        // which the services were first met.
        return [...new Set(found.map(({ service }) => service))].map((uuid) => ({
          uuid,
          getCharacteristics: async () =>
            found.filter(({ service }) => service === uuid).map((one) => new ShownCharacteristic(one, busy)),
        }));
      },
    };
  }
}

class ShownBluetooth extends EventTarget implements BrowserBluetooth {
  available = true;
  readonly device: ShownDevice;

  constructor(device: BleDevice) {
    super();
    this.device = new ShownDevice(device);
  }

  async getAvailability() {
    return this.available;
  }

  /**
   * A mock, so that a case can let the choice fail.
   */
  requestDevice = vi.fn(async () => this.device);
}

/**
 * The air holds no boards, only the trial peripheral, which the returned bluetooth offers whatever
 * is asked for.
 */
async function prepare() {
  const peripheral = trialPeripheral();
  const radio = await listeningRadio(new RangeAir(new BoardYard([]), () => [peripheral]));
  const bluetooth = new ShownBluetooth(radio.device(peripheral.id));
  return { peripheral, bluetooth, central: new WebCentral(bluetooth) };
}

describe("a device behind a browser's Bluetooth", () => {
  bleDeviceContract(async () => {
    const { peripheral, central } = await prepare();
    await central.chooseDevice('board');
    return {
      device: central.device(bleId('random')),
      silence: (on) => Object.assign(peripheral.faults, { answerDelayMs: on ? 600 : 0 }),
      loseLink: () => peripheral.dropLink(),
    };
  });

  it('is waited for only so long', async () => {
    const { peripheral, central } = await prepare();
    await central.chooseDevice('board');
    peripheral.moveInRange(false);
    await expect(central.device(bleId('random')).connect(50)).rejects.toBeInstanceOf(TimeoutError);
    peripheral.moveInRange(true);
    // The call that was given up must not stand in the way of the next one.
    await central.device(bleId('random')).connect(1000);
    // The browser's interface has nothing that reads the strength of a link, so this is bound to
    // fail, but a StateError would be the wrong kind of failure.
    await expect(central.device(bleId('random')).readRssi(50)).rejects.not.toBeInstanceOf(StateError);
  });
});

describe("a board behind a browser's Bluetooth", () =>
  boardConnectionContract(async () => {
    const yard = new BoardYard();
    const board = yard.boards[0] as VirtualBoard;
    const radio = await listeningRadio(new RangeAir(yard));
    // The board's own id only finds it in the air; the connection below asks for "random", the id
    // that the page sees.
    const central = new WebCentral(new ShownBluetooth(radio.device(board.make.radioId)));
    await central.chooseDevice('board');
    const boards = boardsOnDemand(central, 9);
    return {
      connect: (ms) => boards.connect(bleId('random'), ms),
      pullTrigger: () => board.pullTrigger(),
      slowDown: (ms) => Object.assign(board.faults, { answerDelayMs: ms }),
      leaveRange: () => board.moveInRange(false),
      newFirmware: { image: boardImage('Palvex v3', '10.9.0', 2048), version: '10.9.0' },
    };
  }));

it('a live gun ends the call for a device that is switched off', async () => {
  const peripheral = trialPeripheral();
  const radio = await listeningRadio(new RangeAir(new BoardYard([]), () => [peripheral]));
  const central = new WebCentral(new ShownBluetooth(radio.device(peripheral.id)));
  await central.chooseDevice('board');
  peripheral.moveInRange(false);
  const boards = boardsOnDemand(central, 9);
  // It has 2000 ms, so the message expected below proves that it was ended by the other call and
  // did not run out of time.
  const absent = boards.connect(bleId('random'), 2000).catch(messageOf);
  // The third argument marks the call as live. The device is out of reach for this one as well,
  // and its failure is swallowed because it does not matter here.
  void boards.connect(bleId('random'), 100, true).catch(() => undefined);
  expect(await absent).toBe('Another device comes first.');
});

it('the first long report of a device tells how much passes at once, until the link ends', async () => {
  const hub = seedHub();
  const radio = await listeningRadio(new RangeAir(new BoardYard([]), () => [hub.radio]));
  const central = new WebCentral(new ShownBluetooth(radio.device(hub.radio.id)));
  await central.chooseDevice('targetHub');
  const device = central.device(bleId('random'));
  await device.connect(1000);
  const found = await device.discover(1000);
  const named = (uuid: string) => found.find((one) => one.uuid === uuid) as GattCharacteristic;
  const answer = vi.fn();
  // The answer comes as a report, so it has to be listened for before the hello is written.
  await named(hubGatt.result).notify(answer, vi.fn(), 1000);
  expect(device.mtu).toBe(23);

  const hello = TargetHubHello.encode({ nonce: 1n, offeredFlags: offeredCapabilities });
  // The parts are written one after the other, since the imitation refuses a write while another
  // is under way.
  for (const value of TargetEnvelopeCodec.encode(hello, 'hello', 1, 20)) {
    await named(hubGatt.command).write(value, true, 1000);
  }
  await vi.waitFor(() => expect(answer).toHaveBeenCalledOnce());
  // A notification spends 3 bytes of the MTU on its header, so a report of 12 + 16 = 28 bytes
  // shows that at least 31 pass at once.
  expect(device.mtu).toBe(12 + 16 + 3);
  await device.disconnect(1000);
  // What was learned belongs to the link and ends with it, as the next one may agree on less.
  expect(device.mtu).toBe(23);
  hub.switchPower(false);
});

describe("a browser's Bluetooth", () => {
  it('tells of a chosen device as long as it has no link', async () => {
    vi.useFakeTimers();
    try {
      const { central } = await prepare();
      const heard = vi.fn();
      central.onAdvertisement(heard);
      await central.startScan();
      // A second start must not double the reports, which the count below would show.
      await central.startScan();
      await vi.advanceTimersByTimeAsync(3000);
      expect(heard).not.toHaveBeenCalled();
      await central.chooseDevice('board');
      await vi.advanceTimersByTimeAsync(2000);
      // One report comes with the choice itself, the other two while the 2 s pass.
      expect(heard).toHaveBeenCalledTimes(3);
      expect(heard).toHaveBeenLastCalledWith(
        expect.objectContaining({ id: 'random', names: ['Trial'], connectable: true }),
      );
      await central.stopScan();
      await vi.advanceTimersByTimeAsync(2000);
      expect(heard).toHaveBeenCalledTimes(3);
    } finally {
      vi.useRealTimers();
    }
  });

  it.each([
    ['board', 'Kelo', []],
    ['targetHub', 'Kelo Target', [hubGatt.service]],
  ] as const)('takes a %s without a name for what it was chosen as', async (kind, name, services) => {
    // Names are remembered in localStorage, which gets a fresh substitute here, so that no name
    // from elsewhere hides the missing one. Like the real one it answers null for an unknown key.
    const names = new Map<string, string>();
    const getItem = (key: string) => names.get(key) ?? null;
    vi.stubGlobal('localStorage', { getItem, setItem: (key: string, value: string) => names.set(key, value) });
    const { bluetooth, central } = await prepare();
    Object.assign(bluetooth.device, { name: null });
    const heard = vi.fn();
    central.onAdvertisement(heard);
    await central.startScan();
    await central.chooseDevice(kind);
    // The services tell the kinds apart as well: the hub is told of with its service, the board
    // with none. No time has to pass for this, since the choice itself is reported.
    expect(heard).toHaveBeenCalledWith(expect.objectContaining({ names: [name], services }));
    await central.stopScan();
    vi.unstubAllGlobals();
  });

  it('goes on when the person chooses nothing', async () => {
    const { bluetooth, central } = await prepare();
    // This is how a browser reports that its list was closed without a choice. The central must
    // take it for an ordinary end and not pass it on.
    bluetooth.requestDevice.mockRejectedValue(new DOMException('User cancelled.', 'NotFoundError'));
    await central.chooseDevice('board');
    expect(await central.connected()).toEqual([]);
  });

  it('knows whether it is there and switched on', async () => {
    // A browser without Bluetooth has no such object at all, which is not the same as one that is
    // switched off.
    expect(new WebCentral(undefined).adapter).toBe('unsupported');
    const { bluetooth, central } = await prepare();
    const changes = vi.fn();
    central.onAdapter(changes);
    bluetooth.available = false;
    // Changing the flag tells nobody; the event does. The answer of getAvailability comes as a
    // promise, so the change has to be waited for.
    bluetooth.dispatchEvent(new Event('availabilitychanged'));
    await vi.waitFor(() => expect(changes).toHaveBeenCalledWith('off'));
  });
});
