/*
 * Plays a browser with two remembered devices to a WebCentral, on a clock that the cases move by
 * hand. Tablet takes the part of the browser, RememberedDevice that of a device, and Gatt that of
 * its link; a sound reaches the central only through a watch that still runs. The cases switch
 * Bluetooth, end watches or break links, let time pass, and compare what the central told
 * meanwhile. An id with a question mark was only assumed to be there.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { messageOf } from '@/core/errors';
import { bleId } from '@/platform/ports';
import type { BrowserBluetooth, BrowserDevice } from './browser-bluetooth';
import { WebCentral } from './web-central';

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
let loseFocus = () => {};
beforeEach(() => {
  // The watch measures its limits with performance.now(), so that clock must move together with
  // the timers.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'performance'] });
  const listeners: (() => void)[] = [];
  // The name of the event is dropped: loseFocus calls whatever was registered on the global
  // object, for any event.
  vi.stubGlobal('addEventListener', (_: string, listener: () => void) => listeners.push(listener));
  loseFocus = () => {
    for (const listener of listeners) listener();
  };
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A browser that remembers what was chosen. It says nothing when Bluetooth is switched off, nor when it ends a watch. */
class Tablet extends EventTarget {
  readonly devices = [new RememberedDevice('one', this), new RememberedDevice('other', this)] as const;
  readonly central = new WebCentral(this as unknown as BrowserBluetooth);
  readonly searches = new Set<AbortSignal>();
  isOn = true;
  private readonly told: string[] = [];

  static async start(): Promise<Tablet> {
    const tablet = new Tablet();
    tablet.central.onAdvertisement(({ id, isAssumed }) => tablet.told.push(isAssumed ? `${id}?` : id));
    await tablet.central.startScan();
    await pass(0);
    return tablet;
  }

  async getAvailability() {
    return true;
  }

  async getDevices() {
    return this.devices;
  }

  async requestDevice() {
    // The browser's list takes the focus, which ends the watches without a word.
    this.endWatches();
    return this.devices[0];
  }

  async toldIn(ms: number): Promise<string[]> {
    this.told.length = 0;
    await pass(ms);
    // How often a device was told of does not count, only whether it was.
    return [...new Set(this.told)].sort();
  }

  endWatches(): void {
    for (const device of this.devices) device.isWatched = false;
  }

  /**
   * Nothing announces the switch itself. It shows only in links that break and in watches that are
   * refused from then on.
   */
  switchBluetooth(isOn: boolean): void {
    this.isOn = isOn;
    this.endWatches();
    for (const { gatt } of this.devices) gatt.breakLink();
  }
}

class RememberedDevice extends EventTarget implements BrowserDevice {
  readonly id: string;
  readonly name = 'Kelo';
  readonly gatt = new Gatt(this);
  isWatched = false;
  private readonly tablet: Tablet;
  private watch?: AbortSignal;

  constructor(id: string, tablet: Tablet) {
    super();
    this.id = id;
    this.tablet = tablet;
  }

  async watchAdvertisements({ signal }: { signal: AbortSignal }): Promise<void> {
    if (!this.tablet.isOn) throw new DOMException('Bluetooth adapter not available.', 'NotFoundError');
    // While the earlier signal is not aborted, a new call succeeds without listening again: after
    // endWatches, isWatched stays false until the old watch was aborted and a new one begun.
    if (this.watch?.aborted === false) return;
    this.watch = signal;
    this.isWatched = true;
    // The devices of one round share a signal, so the set counts rounds of searching, not devices.
    this.tablet.searches.add(signal);
  }

  advertise(): void {
    const isHeard = this.isWatched && !this.gatt.connected;
    if (isHeard) this.dispatchEvent(Object.assign(new Event('advertisementreceived'), { rssi: -50 }));
  }
}

/** Its `disconnect` does nothing to a call that still waits. */
class Gatt {
  connected = false;
  calls = 0;
  linksAfterMs = 100;
  private readonly device: EventTarget;

  constructor(device: EventTarget) {
    this.device = device;
  }

  async connect(): Promise<void> {
    this.calls += 1;
    await new Promise((resolve) => setTimeout(resolve, this.linksAfterMs));
    // This happens even if disconnect was called meanwhile, so a link can open that nobody waits
    // for any more.
    this.connected = true;
  }

  disconnect(): void {
    this.connected = false;
  }

  breakLink(): void {
    if (!this.connected) return;
    this.connected = false;
    this.device.dispatchEvent(new Event('gattserverdisconnected'));
  }

  getPrimaryServices = async () => [];
}

it('are told of when they are heard; a browser that has never heard one tells of all', async () => {
  const tablet = await Tablet.start();
  const [one, other] = tablet.devices;
  await pass(4000);
  for (let second = 4; second < 30; second += 2) expect(await tablet.toldIn(2000)).toEqual(['one?', 'other?']);
  const sounds = setInterval(() => one.advertise(), 500);
  await pass(500);
  expect(await tablet.toldIn(5000)).toEqual(['one']);
  // In a full house each has a link to some console.
  clearInterval(sounds);
  expect(await tablet.toldIn(20_000)).toEqual([]);
  // One that is lost may be live.
  void tablet.central.device(bleId('other')).connect(5000);
  await pass(200);
  // Once somebody was heard, silence means absence. A device whose link broke is exempt from that:
  // if a new watch does not hear it for 3 s, it counts as unknown and is told of again.
  other.gatt.breakLink();
  await pass(1000);
  expect(await tablet.toldIn(20_000)).toEqual(['other?']);
});

it.each([
  ['another application had the focus', true, 600],
  ['a watch has ended unnoticed', false, 5000],
])('are listened for anew when %s', async (_, isNoticed, withinMs) => {
  const tablet = await Tablet.start();
  setInterval(() => tablet.devices[0].advertise(), 500);
  // The watch began at 0 ms, so the 10 s between two searches are over now, and an end that is
  // noticed can be answered at once. One that is not shows only after 3 s without a sound, at
  // about 13 s, which is within the 5 s allowed.
  await pass(10_000);
  tablet.endWatches();
  if (isNoticed) loseFocus();
  await pass(withinMs);
  expect(await tablet.toldIn(3000)).toEqual(['one']);
});

it('are not searched for while somebody chooses one after the other, since Android allows only a few searches', async () => {
  const tablet = await Tablet.start();
  setInterval(() => tablet.devices[0].advertise(), 500);
  await pass(1000);
  for (let chosen = 0; chosen < 8; chosen += 1) {
    await tablet.central.chooseDevice('board');
    // Whoever was there before is taken to be there still.
    expect(await tablet.toldIn(4000)).toEqual(['one']);
  }
  // Each choice puts the next search off by 10 s, and the choices are 4 s apart. The last one was
  // at 29 s and the clock is at 33 s, so the first watch is still the only one. The 7 s that
  // follow lead past 39 s, when a new one is due.
  expect(tablet.searches.size).toBe(1);
  await pass(7000);
  expect(await tablet.toldIn(3000)).toEqual(['one']);
  expect(tablet.searches.size).toBe(2);
});

it('are called by nobody while Bluetooth is off, and come back by themselves', async () => {
  const tablet = await Tablet.start();
  const { central } = tablet;
  const [{ gatt }] = tablet.devices;
  setInterval(() => tablet.devices[0].advertise(), 500);
  const device = central.device(bleId('one'));
  void device.connect(5000);
  await pass(20_000);
  const calls = vi.fn(() => void device.connect(5000, true).catch(() => undefined));
  central.onAdvertisement(calls);

  tablet.switchBluetooth(false);
  await pass(2500);
  expect(central.adapter).toBe('off');
  await pass(20_000);
  // The listener asked for a link, but the call was refused before it reached the browser: the one
  // call counted is that from before the switch.
  expect([calls.mock.calls.length > 0, gatt.calls]).toEqual([true, 1]);
  tablet.switchBluetooth(true);
  // While Bluetooth is off, each look tries a new watch. The first that succeeds hears the device
  // again, and the listener from above then connects it.
  await pass(2500);
  expect([central.adapter, device.connected]).toEqual(['on', true]);
});

it.each([true, false])('have a link that opens late: somebody wants it: %s', async (isWanted) => {
  const tablet = await Tablet.start();
  const [{ gatt }] = tablet.devices;
  const device = tablet.central.device(bleId('one'));
  gatt.linksAfterMs = 7000;
  const givenUp = device.connect(5000).catch(messageOf);
  await pass(6000);
  expect(await givenUp).toBe('No result within 5000 ms.');
  // Holds for later calls only: the link of the first is still due at 7000 ms, and the clock is at
  // 6000.
  gatt.linksAfterMs = 0;
  if (isWanted) tablet.central.onAdvertisement(() => void device.connect(5000));
  await pass(1100);
  // The late link is open either way at 7100 ms, but the device reports it only if somebody asked
  // again. The wait after this shows that an unwanted link is closed.
  expect([gatt.connected, device.connected]).toEqual([true, isWanted]);
  await pass(10_000);
  expect(gatt.connected).toBe(isWanted);
});
