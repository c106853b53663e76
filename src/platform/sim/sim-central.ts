/*
 * Keeps the state of a simulated Bluetooth adapter and one device object per address. A scan feeds
 * advertisements from the air into hear, which first updates the device and then tells the
 * listeners. All devices share the same turns, which limit how many links there are and ask for
 * the adapter's state.
 */
import { StateError } from '@/core/errors';
import { Broadcast } from '@/core/state';
import type { BleAdapter, BleAdvertisement, BleCentral, BleDevice, BleId, Unsubscribe } from '@/platform/ports';
import type { RadioAir } from './radio-air';
import { RadioTurns } from './radio-turns';
import { SimDevice } from './sim-device';

/** Eight lanes and the target hub. */
const LINKS = 9;
const HANG_UP_MS = 1000;

/** The tablet's Bluetooth on a simulated range. */
export class SimCentral implements BleCentral {
  readonly searches: boolean = true;
  readonly hears: boolean = true;
  private readonly air: RadioAir;
  private readonly turns: RadioTurns;
  private readonly adapters = new Broadcast<BleAdapter>();
  protected readonly advertisements = new Broadcast<BleAdvertisement>();
  private readonly devices = new Map<string, SimDevice>();
  private state: BleAdapter = 'on';
  private endScan?: Unsubscribe;

  constructor(air: RadioAir, maxLinks = LINKS) {
    this.air = air;
    // The state is asked for through a function, so the turns see each later change of it.
    this.turns = new RadioTurns(maxLinks, () => this.state === 'on');
  }

  get maxLinks(): number {
    return this.turns.maxLinks;
  }

  get adapter(): BleAdapter {
    return this.state;
  }

  onAdapter(listener: (adapter: BleAdapter) => void): Unsubscribe {
    return this.adapters.listen(listener);
  }

  /** As if somebody changed the tablet's settings: any state but "on" ends the scan and all links. */
  switchAdapter(adapter: BleAdapter): void {
    if (adapter === this.state) return;
    // The new state is set before the links are ended, so whoever asks the turns or the adapter
    // meanwhile already finds it switched off.
    this.state = adapter;
    if (adapter !== 'on') {
      this.stopListening();
      // Nobody waits for these hang-ups; a device that fails to answer in time must not become an
      // unhandled rejection.
      for (const device of this.devices.values()) device.disconnect(HANG_UP_MS).catch(() => undefined);
    }
    this.adapters.emit(adapter);
  }

  async requestAccess(): Promise<void> {}

  async chooseDevice(): Promise<BleId | undefined> {
    return undefined;
  }

  hasChosen(): boolean {
    return false;
  }

  async startScan(): Promise<void> {
    if (this.state !== 'on') throw new StateError(`Bluetooth is "${this.state}".`);
    // A second start while a scan runs keeps that scan; otherwise the first one could no longer be
    // ended.
    this.endScan ??= this.air.scan((advertisement) => this.hear(advertisement));
  }

  async stopScan(): Promise<void> {
    this.stopListening();
  }

  private stopListening(): void {
    this.endScan?.();
    this.endScan = undefined;
  }

  protected hear(advertisement: BleAdvertisement): void {
    // The device has to be marked as heard before the listeners run, because one of them may
    // connect at once.
    this.known(advertisement.id).heard(advertisement.names[0] ?? '');
    this.advertisements.emit(advertisement);
  }

  onAdvertisement(listener: (advertisement: BleAdvertisement) => void): Unsubscribe {
    return this.advertisements.listen(listener);
  }

  device(id: BleId): BleDevice {
    return this.known(id);
  }

  protected known(id: BleId): SimDevice {
    // The same address has to give the same object, as the link and the time of the last
    // advertisement live in it.
    const device = this.devices.get(id) ?? new SimDevice(id, this.air, this.turns);
    this.devices.set(id, device);
    return device;
  }

  async connected(service?: string): Promise<BleDevice[]> {
    // Services are null until they have been discovered, so a device that is merely connected is
    // missing when a service is asked for.
    const offers = ({ services }: BleDevice) => !service || services?.includes(service);
    return [...this.devices.values()].filter((device) => device.connected && offers(device));
  }
}
