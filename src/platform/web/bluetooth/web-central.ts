import { SerialQueue } from '@/core/async';
import { UnsupportedError } from '@/core/errors';
import { logFailure } from '@/core/log';
import { Broadcast, type Unsubscribe } from '@/core/state';
import { boardGatt } from '@/platform/board-wire/board-gatt';
import { hubGatt } from '@/platform/hub-wire/hub-gatt';
import {
  type BleAdapter,
  type BleAdvertisement,
  type BleCentral,
  type BleDevice,
  type BleId,
  bleId,
} from '@/platform/ports';
import { type BrowserBluetooth, type BrowserDevice, isNamed } from './browser-bluetooth';
import { WebDevice } from './web-device';

const TELL_EVERY_MS = 1000;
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
const boardName = /^kelo(?![ -]*target)/i;

/**
 * A browser's Bluetooth. It does not search: a person chooses a device, and from then on the scan tells
 * of it as if it had been heard, whether it is there or not.
 */
export class WebCentral implements BleCentral {
  readonly searches = false;
  private readonly bluetooth: BrowserBluetooth | undefined;
  private readonly adapters = new Broadcast<BleAdapter>();
  private readonly advertisements = new Broadcast<BleAdvertisement>();
  private readonly devices = new Map<string, WebDevice>();
  private readonly connecting = new SerialQueue();
  private state: BleAdapter;
  private scan: ReturnType<typeof setInterval> | undefined;

  constructor(bluetooth: BrowserBluetooth | undefined) {
    this.bluetooth = bluetooth;
    this.state = bluetooth ? 'on' : 'unsupported';
    bluetooth?.addEventListener('availabilitychanged', () => void this.look(bluetooth));
    if (bluetooth) void this.look(bluetooth);
  }

  get adapter(): BleAdapter {
    return this.state;
  }

  onAdapter(listener: (adapter: BleAdapter) => void): Unsubscribe {
    return this.adapters.listen(listener);
  }

  private async look(bluetooth: BrowserBluetooth): Promise<void> {
    const adapter = (await bluetooth.getAvailability().catch(() => false)) ? 'on' : 'off';
    if (adapter === this.state) return;
    this.state = adapter;
    this.adapters.emit(adapter);
  }

  async requestAccess(): Promise<void> {}

  async chooseDevice(kind: keyof typeof choices): Promise<BleId | undefined> {
    if (!this.bluetooth) return undefined;
    try {
      const native = await this.bluetooth.requestDevice(choices[kind]);
      this.adopt(native);
      if (this.scan) this.tell();
      return bleId(native.id);
    } catch (error) {
      // Nothing was chosen, or nobody has tapped.
      if (!isNamed(error, 'NotFoundError') && !isNamed(error, 'SecurityError')) throw error;
      return undefined;
    }
  }

  async startScan(): Promise<void> {
    if (!this.bluetooth) throw noRadio();
    if (this.scan) return;
    this.scan = setInterval(() => this.tell(), TELL_EVERY_MS);
    await this.recall(this.bluetooth);
  }

  async stopScan(): Promise<void> {
    clearInterval(this.scan);
    this.scan = undefined;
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
    const offers = ({ services }: BleDevice) => !service || services?.includes(service);
    return [...this.devices.values()].filter((device) => device.connected && offers(device));
  }

  /** What was chosen in an earlier life of the page. */
  private async recall(bluetooth: BrowserBluetooth): Promise<void> {
    try {
      for (const native of (await bluetooth.getDevices?.()) ?? []) {
        this.adopt(native);
      }
    } catch (error) {
      logFailure('recall the chosen Bluetooth devices', error);
    }
  }

  private adopt(native: BrowserDevice): void {
    if (!this.devices.has(native.id)) this.devices.set(native.id, new WebDevice(native, this.connecting));
  }

  private tell(): void {
    for (const { id, name, connected } of this.devices.values()) {
      const services = boardName.test(name) ? [] : [hubGatt.service];
      if (!connected) this.advertisements.emit({ id, names: [name], services, connectable: true });
    }
  }
}

function noRadio(): UnsupportedError {
  return new UnsupportedError('A browser has no such radio.');
}
