/*
 * Keeps one WebDevice for each browser device that was chosen or recalled, and turns what is heard
 * or guessed of it into advertisements while a scan runs. Devices come in through the chooser or
 * through the recall at scan start, and both ways lead through adopt. Each advertisement goes out
 * through tell, which holds it back without a scan, a working adapter or a name, and while the
 * device is linked. The adapter state joins the browser's availability with what the watch has
 * noticed.
 */
import { UnsupportedError } from '@/core/errors';
import { logFailure } from '@/core/log';
import { Broadcast, type Unsubscribe } from '@/core/state';
import { boardGatt } from '@/platform/board-wire/board-gatt';
import { ConnectTurns } from '@/platform/connect-turns';
import { hubGatt } from '@/platform/hub-wire/hub-gatt';
import type { BleAdapter, BleAdvertisement, BleCentral, BleDevice, BleId } from '@/platform/ports';
import { AdvertisementWatch } from './advertisement-watch';
import { type BrowserBluetooth, type BrowserDevice, isNamed } from './browser-bluetooth';
import { nameOf, rememberName } from './known-names';
import { WebDevice } from './web-device';

const TELL_EVERY_MS = 1000;
/**
 * These names also begin with "Kelo", or belong to a hub, so the same list keeps hubs out of the
 * board chooser and lets them into the hub chooser.
 */
const hubNames = [{ namePrefix: 'Kelo Target' }, { name: 'Ulk Target Hub' }];

/** What the browser's chooser shows, and the services that it lets the console use. */
const choices = {
  board: {
    filters: [{ namePrefix: 'Kelo' }],
    exclusionFilters: hubNames,
    optionalServices: Object.values(boardGatt).map(({ service }) => service),
  },
  targetHub: {
    filters: [{ services: [hubGatt.service] }, ...hubNames],
    optionalServices: [hubGatt.service, hubGatt.deviceInformation],
  },
} as const;
/** Of a device that was chosen as one, where the browser tells no name. */
const kindNames = { board: 'Kelo', targetHub: 'Kelo Target' } as const;
/**
 * "Kelo 12" passes; "Kelo Target 3" and "kelo-target" do not, because the lookahead skips spaces
 * and hyphens before "target".
 */
const boardName = /^kelo(?![ -]*target)/i;

/**
 * A browser's Bluetooth. It does not search: a person chooses a device, and from then on the scan tells of it when it is
 * heard. While nobody is, the scan tells of every device that was chosen, whether it is there or not.
 */
export class WebCentral implements BleCentral {
  readonly searches = false;
  private readonly bluetooth: BrowserBluetooth | undefined;
  private readonly adapters = new Broadcast<BleAdapter>();
  private readonly advertisements = new Broadcast<BleAdvertisement>();
  /**
   * By the browser's id. Nothing is taken out again, so an id that was once given out stays valid
   * for as long as this object lives.
   */
  private readonly devices = new Map<string, WebDevice>();
  /**
   * Shared by all devices, so that their connects wait for one another in one place.
   */
  private readonly turns = new ConnectTurns();
  private readonly watch = new AdvertisementWatch({
    heard: (native, { name, rssi }) => {
      const device = this.devices.get(native.id);
      if (device) this.tell(device, { name, rssi });
    },
    switched: () => this.showAdapter(),
  });
  private isAvailable = true;
  private state: BleAdapter;
  private scan: ReturnType<typeof setInterval> | undefined;
  /** Before it nobody can say that nothing was chosen. */
  private recalled: Promise<void> | undefined;

  constructor(bluetooth: BrowserBluetooth | undefined) {
    this.bluetooth = bluetooth;
    // Assumed to be on until the first look has its answer; a change is then told to the
    // listeners.
    this.state = bluetooth ? 'on' : 'unsupported';
    bluetooth?.addEventListener('availabilitychanged', () => void this.look(bluetooth));
    if (!bluetooth) return;
    void this.look(bluetooth);
    globalThis.addEventListener?.('blur', () => this.watch.ended());
  }

  get hears(): boolean {
    return this.watch.isPossible;
  }

  get adapter(): BleAdapter {
    return this.state;
  }

  onAdapter(listener: (adapter: BleAdapter) => void): Unsubscribe {
    return this.adapters.listen(listener);
  }

  private async look(bluetooth: BrowserBluetooth): Promise<void> {
    // A browser that fails to answer counts as one without a usable radio.
    this.isAvailable = await bluetooth.getAvailability().catch(() => false);
    this.showAdapter();
  }

  private showAdapter(): void {
    const adapter = this.isAvailable && !this.watch.isOff ? 'on' : 'off';
    if (adapter === this.state) return;
    this.state = adapter;
    this.adapters.emit(adapter);
  }

  async requestAccess(): Promise<void> {}

  async chooseDevice(kind: keyof typeof choices): Promise<BleId | undefined> {
    const { bluetooth } = this;
    if (!bluetooth) return undefined;
    try {
      const native = await this.watch.besides(() => bluetooth.requestDevice(choices[kind]));
      const device = this.adopt(native);
      this.watch.seen(native);
      if (!nameOf(native)) rememberName({ id: native.id, name: kindNames[kind] });
      this.tell(device);
      return device.id;
    } catch (error) {
      // Nothing was chosen, or nobody has tapped.
      if (!isNamed(error, 'NotFoundError') && !isNamed(error, 'SecurityError')) throw error;
      return undefined;
    }
  }

  hasChosen(kind: keyof typeof choices): boolean {
    // Whatever does not carry a board's name counts as a hub. Chosen devices of an earlier page
    // are known only once startScan has resolved.
    return [...this.devices.values()].some(({ name }) => boardName.test(name) === (kind === 'board'));
  }

  async startScan(): Promise<void> {
    if (!this.bluetooth) throw noRadio();
    // A second start joins the running scan and waits for the same recall instead of setting
    // another timer.
    if (!this.scan) {
      this.scan = setInterval(() => this.lookAround(), TELL_EVERY_MS);
      this.watch.begin();
      this.recalled = this.recall(this.bluetooth);
    }
    await this.recalled;
  }

  async stopScan(): Promise<void> {
    // Devices and their links stay; without a timer in the field, tell sends nothing more.
    clearInterval(this.scan);
    this.scan = undefined;
    this.watch.end();
  }

  onAdvertisement(listener: (advertisement: BleAdvertisement) => void): Unsubscribe {
    return this.advertisements.listen(listener);
  }

  device(id: BleId): BleDevice {
    const device = this.devices.get(id);
    if (!device) throw noRadio();
    return device;
  }

  async connected(service?: string): Promise<BleDevice[]> {
    // Services are null until they have been discovered, so a linked device is left out when a
    // service is asked for too early.
    const offers = ({ services }: BleDevice) => !service || services?.includes(service);
    return [...this.devices.values()].filter((device) => device.connected && offers(device));
  }

  /** What was chosen in an earlier life of the page. */
  private async recall(bluetooth: BrowserBluetooth): Promise<void> {
    try {
      // Not every browser has getDevices; without it the loop runs over an empty list.
      for (const native of (await bluetooth.getDevices?.()) ?? []) {
        this.adopt(native);
      }
    } catch (error) {
      logFailure('recall the chosen Bluetooth devices', error);
    }
  }

  private adopt(native: BrowserDevice): WebDevice {
    const known = this.devices.get(native.id);
    // One object per device, or a second choice would lose the link it holds and listen twice.
    if (known) return known;
    if (this.bluetooth?.getDevices) rememberName(native);
    const device = new WebDevice(native, this.turns, this.watch);
    this.devices.set(native.id, device);
    // Whoever may be live is wanted back at once.
    device.onDisconnected(() => setTimeout(() => this.watch.isSilent && this.tell(device), 0));
    // Such a link is open in the browser but not yet in the WebDevice, so it does not count as
    // connected and tell lets it through. Unless a connect has taken it within 3000 ms, the device
    // closes it.
    device.onLinkedLate(() => this.tell(device));
    this.watch.add(native);
    return device;
  }

  private lookAround(): void {
    const away = [...this.devices.values()].filter(({ connected }) => !connected);
    if (away.length > 0) this.watch.look();
    for (const device of away) {
      const guess = this.watch.guess(device.native);
      // A guess of "unknown" is told with isAssumed true, "absent" is not told, and anything else
      // goes out with isAssumed false.
      if (guess !== 'absent') this.tell(device, { isAssumed: guess === 'unknown' });
    }
  }

  private tell(device: WebDevice, heard: { name?: string; rssi?: number; isAssumed?: boolean } = {}): void {
    const { id, connected } = device;
    // The known name goes before the heard one, which only fills in when the known one is empty.
    const name = device.name || heard.name;
    // Without a name nobody knows whether it is a board or a hub.
    if (!this.scan || this.state !== 'on' || connected || !name) return;
    // Derived from the name, not from the radio: "Kelo 12" gets an empty list, "Ulk Target Hub"
    // gets the hub's service.
    const services = boardName.test(name) ? [] : [hubGatt.service];
    const { rssi, isAssumed } = heard;
    this.advertisements.emit({ id, names: [name], services, rssi, isAssumed, connectable: true });
  }
}

function noRadio(): UnsupportedError {
  return new UnsupportedError('A browser has no such radio.');
}
