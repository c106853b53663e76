import { Broadcast } from '@/core/state';
import type { BleAdvertisement, BleId, GattCharacteristic } from '@/platform/ports';
import type { AirCharacteristic } from '@/platform/sim/radio-air';

/** A characteristic as its device serves it. What it throws as a GattError is its refusal. */
export interface ServedCharacteristic extends Pick<GattCharacteristic, 'service' | 'uuid' | 'can'> {
  /** Only for a tablet that shares its keys: asking makes the two pair. `write`: anybody may read it. */
  readonly secured?: 'use' | 'write';
  read?(): Uint8Array;
  write?(value: Uint8Array): void;
}

/** What goes wrong between a device and the tablet. */
export interface RadioFaults {
  /** So many of the next writes never arrive. */
  loseWrites: number;
  /** So many of the next writes take effect, but their answers never arrive. */
  loseAnswers: number;
  /** From a request to its answer; reports take half of it. */
  answerDelayMs: number;
  /** It is heard, but nobody can connect. */
  notConnectable: boolean;
}

interface PeripheralMake {
  /** The address under which a tablet's radio sees it. */
  readonly id: BleId;
  /** The device runs. */
  isRunning(): boolean;
  name(): string;
  /** What it advertises beside its name. */
  readonly advertises: readonly string[];
  /** Each way takes so long, 1 ms unless it says otherwise. */
  readonly wayMs?: number;
  /** What it serves at present: another firmware may serve something else. */
  table(): readonly ServedCharacteristic[];
}

/** The tablet's end of a link, as the device sees it. */
export interface Linked {
  readonly mtu: number;
  readonly security: { readonly pairedNow: boolean; readonly encrypted: boolean };
  report(handle: string, value: Uint8Array): void;
  lose(): void;
}

const RSSI = -52;
const PAIRING_STATUS_VERSION = 2;
const DEVICE_HOLDS_BOND = 1;
const PAIRED_IN_THIS_LINK = 2;
const ENCRYPTED = 4;

/** The radio of one simulated device. Like a real one it takes one link and does not advertise meanwhile. */
export class Peripheral {
  readonly make: PeripheralMake;
  readonly faults: RadioFaults = { loseWrites: 0, loseAnswers: 0, answerDelayMs: 0, notConnectable: false };
  /** Who still holds the keys of the pairing. */
  readonly bonds = { phone: false, device: false };
  /** Tells whether there is a link now. */
  readonly linkChanged = new Broadcast<boolean>();
  /** The services as the tablet remembers them, right or wrong. */
  remembered?: readonly AirCharacteristic[];
  private link?: Linked;
  private near = true;

  constructor(make: PeripheralMake) {
    this.make = make;
  }

  get id(): BleId {
    return this.make.id;
  }

  get inRange(): boolean {
    return this.near;
  }

  get connected(): boolean {
    return this.link !== undefined;
  }

  /** What a tablet finds that asks the device itself. */
  get services(): readonly AirCharacteristic[] {
    return this.make
      .table()
      .map(({ service, uuid, can }) => ({ service, uuid, can, handle: handleOf({ service, uuid }) }));
  }

  get mtu(): number {
    return this.link?.mtu ?? 0;
  }

  get rssi(): number {
    return RSSI;
  }

  get isOnAir(): boolean {
    return this.make.isRunning() && this.near && !this.link;
  }

  get takesLinks(): boolean {
    return this.isOnAir && !this.faults.notConnectable;
  }

  get advertisement(): BleAdvertisement {
    const { id, make, rssi, takesLinks } = this;
    return { id, names: [make.name()], services: make.advertises, rssi, connectable: takesLinks };
  }

  moveInRange(near: boolean): void {
    this.near = near;
    if (!near) this.dropLink();
  }

  dropLink(): void {
    this.link?.lose();
  }

  forgetServices(): void {
    this.remembered = undefined;
  }

  forgetPhoneKeys(): void {
    this.bonds.phone = false;
  }

  attach(link: Linked): void {
    this.link = link;
    this.linkChanged.emit(true);
  }

  detach(link: Linked): void {
    if (this.link !== link) return;
    this.link = undefined;
    this.linkChanged.emit(false);
  }

  /** Nobody hears it who has not asked for it. */
  report({ service, uuid }: Pick<ServedCharacteristic, 'service' | 'uuid'>, value: Uint8Array): void {
    this.link?.report(handleOf({ service, uuid }), value);
  }

  /** What boards and hubs tell of their pairing: a version and its flags. */
  get pairingStatus(): Uint8Array {
    const { pairedNow, encrypted } = this.link?.security ?? {};
    const flags =
      (this.bonds.device ? DEVICE_HOLDS_BOND : 0) | (pairedNow ? PAIRED_IN_THIS_LINK : 0) | (encrypted ? ENCRYPTED : 0);
    return Uint8Array.of(PAIRING_STATUS_VERSION, flags);
  }

  served(handle: string): ServedCharacteristic | undefined {
    return this.make.table().find((served) => handleOf(served) === handle);
  }
}

function handleOf({ service, uuid }: Pick<ServedCharacteristic, 'service' | 'uuid'>): string {
  return `${service}/${uuid}`;
}
