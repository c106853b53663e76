import { type Lifetime, withTimeout } from '@/core/async';
import { messageOf, StateError, UnsupportedError } from '@/core/errors';
import { Broadcast, type Unsubscribe } from '@/core/state';
import type { ConnectTurns } from '@/platform/connect-turns';
import {
  type BleBondState,
  type BleDevice,
  type BleId,
  bleId,
  type GattCharacteristic,
  GattError,
} from '@/platform/ports';
import { RadioLink, SMALLEST_MTU } from '@/platform/radio-link';
import type { AdvertisementWatch } from './advertisement-watch';
import { type BrowserDevice, isNamed } from './browser-bluetooth';
import { nameOf } from './known-names';
import { WebCharacteristic } from './web-characteristic';

/** Whoever wants a link that has opened late has taken it by then. */
const lateMs = 3000;

/** A device that a person once chose for this console. */
export class WebDevice implements BleDevice {
  readonly id: BleId;
  readonly native: BrowserDevice;
  private readonly turns: ConnectTurns;
  private readonly watch: AdvertisementWatch;
  private readonly disconnections = new Broadcast<void>();
  private readonly lateLinks = new Broadcast<void>();
  private link: RadioLink | undefined;
  private knownServices: readonly string[] | null = null;

  constructor(native: BrowserDevice, turns: ConnectTurns, watch: AdvertisementWatch) {
    this.id = bleId(native.id);
    this.native = native;
    this.turns = turns;
    this.watch = watch;
    native.addEventListener('gattserverdisconnected', () => this.lose());
  }

  get name(): string {
    return nameOf(this.native);
  }

  get connected(): boolean {
    return this.link !== undefined;
  }

  get mtu(): number {
    return this.link?.mtu ?? SMALLEST_MTU;
  }

  get services(): readonly string[] | null {
    return this.knownServices;
  }

  onDisconnected(listener: () => void): Unsubscribe {
    return this.disconnections.listen(listener);
  }

  /** Nobody waited for it any more. Whoever wants the device has to take it now: with a link it is not heard. */
  onLinkedLate(listener: () => void): Unsubscribe {
    return this.lateLinks.listen(listener);
  }

  connect(timeoutMs: number, isUrgent?: boolean): Promise<void> {
    const begin = async (life: Lifetime) => {
      if (this.link) return;
      await life.run(() => this.watch.on());
      await this.call(life, timeoutMs);
      if (!this.native.gatt.connected) throw new StateError('The link was lost at once.');
      // Whoever has given it up may be connecting anew by then.
      const link = new RadioLink(() => link === this.link && this.lose());
      this.link = link;
    };
    return this.turns.take(this, begin, isUrgent);
  }

  /** The browser goes on calling when nobody waits any more, and its next call joins the one that still runs. */
  private async call(life: Lifetime, timeoutMs: number): Promise<void> {
    const answer = this.native.gatt.connect();
    try {
      await life.run(() => withTimeout(answer, timeoutMs));
    } catch (error) {
      if (error instanceof DOMException) throw new StateError(messageOf(error));
      answer.then(
        () => this.offerLateLink(),
        () => undefined,
      );
      throw error;
    }
  }

  private offerLateLink(): void {
    this.lateLinks.emit();
    setTimeout(() => {
      if (!this.link && this.native.gatt.connected) this.native.gatt.disconnect();
    }, lateMs);
  }

  /** Also calls off a connect. */
  async disconnect(): Promise<void> {
    this.turns.callOff(this);
    this.hangUp();
  }

  /** It has broken, or does not answer any more. */
  private lose(): void {
    if (!this.link) return;
    this.watch.linkLost(this.native);
    this.hangUp();
  }

  private hangUp(): void {
    const { link } = this;
    if (!link) return;
    this.link = undefined;
    this.watch.seen(this.native);
    this.native.gatt.disconnect();
    link.end();
    this.disconnections.emit();
  }

  /** Only the services that were named when the device was chosen. */
  async discover(timeoutMs: number): Promise<GattCharacteristic[]> {
    const { link } = this;
    if (!link) throw new StateError(`There is no link to ${this.id}.`);
    const found = await link.operate(() => this.characteristics(link), timeoutMs);
    this.knownServices = [...new Set(found.map(({ service }) => service))];
    return found;
  }

  private async characteristics(link: RadioLink): Promise<GattCharacteristic[]> {
    const found: GattCharacteristic[] = [];
    for (const service of await orNone(this.native.gatt.getPrimaryServices())) {
      for (const characteristic of await orNone(service.getCharacteristics())) {
        found.push(new WebCharacteristic(service.uuid, characteristic, link));
      }
    }
    return found;
  }

  // --- What a browser keeps to itself

  /** It asks the device afresh for every link. */
  async clearCache(): Promise<void> {
    this.knownServices = null;
  }

  async requestMtu(): Promise<void> {
    throw new UnsupportedError('A browser agrees on the MTU by itself.');
  }

  async readRssi(): Promise<number> {
    throw new UnsupportedError('A browser does not tell the signal strength.');
  }

  async bondState(): Promise<BleBondState> {
    throw new UnsupportedError('A browser does not tell of pairings.');
  }

  async createBond(): Promise<void> {
    throw new GattError('A browser pairs when a value asks for it.');
  }

  async removeBond(): Promise<void> {
    throw new UnsupportedError('A browser does not end pairings.');
  }
}

async function orNone<T>(found: Promise<readonly T[]>): Promise<readonly T[]> {
  try {
    return await found;
  } catch (error) {
    if (isNamed(error, 'NotFoundError')) return [];
    throw error;
  }
}
