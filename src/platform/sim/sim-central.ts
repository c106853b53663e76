import { StateError } from '@/core/errors';
import { Broadcast } from '@/core/state';
import { type BoardConnection, type BoardConnector, BoardLinkError } from '@/platform/board-connection';
import type { BleAdapter, BleAdvertisement, BleCentral, BleDevice, Unsubscribe } from '@/platform/ports';
import type { RadioAir } from './radio-air';
import { SilentDevice } from './silent-device';

/** Eight lanes and the target hub. */
const LINKS = 9;

/** The tablet's Bluetooth on a simulated range. */
export class SimCentral implements BleCentral, BoardConnector {
  readonly maxConnections: number;
  private readonly air: RadioAir;
  private readonly adapters = new Broadcast<BleAdapter>();
  private readonly advertisements = new Broadcast<BleAdvertisement>();
  private readonly devices = new Map<string, BleDevice>();
  private readonly links = new Set<BoardConnection>();
  private state: BleAdapter = 'on';
  private endScan?: Unsubscribe;

  constructor(air: RadioAir, maxConnections = LINKS) {
    this.air = air;
    this.maxConnections = maxConnections;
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
    this.state = adapter;
    if (adapter !== 'on') {
      this.stopListening();
      for (const link of [...this.links]) void link.close();
    }
    this.adapters.emit(adapter);
  }

  async requestAccess(): Promise<void> {}

  async startScan(): Promise<void> {
    if (this.state !== 'on') throw new StateError(`Bluetooth is "${this.state}".`);
    this.endScan ??= this.air.scan((advertisement) => this.advertisements.emit(advertisement));
  }

  async stopScan(): Promise<void> {
    this.stopListening();
  }

  private stopListening(): void {
    this.endScan?.();
    this.endScan = undefined;
  }

  onAdvertisement(listener: (advertisement: BleAdvertisement) => void): Unsubscribe {
    return this.advertisements.listen(listener);
  }

  device(id: string): BleDevice {
    const device = this.devices.get(id) ?? new SilentDevice(id);
    this.devices.set(id, device);
    return device;
  }

  async connected(): Promise<BleDevice[]> {
    return [...this.devices.values()].filter((device) => device.connected);
  }

  async connect(id: string, timeoutMs: number): Promise<BoardConnection> {
    if (this.state !== 'on') throw new BoardLinkError('disconnected', `Bluetooth is "${this.state}".`);
    if (this.links.size >= this.maxConnections)
      throw new BoardLinkError('rejected', 'The radio holds no further link.');
    const link = await this.air.connect(id, timeoutMs);
    this.links.add(link);
    link.onClosed(() => this.links.delete(link));
    return link;
  }
}
