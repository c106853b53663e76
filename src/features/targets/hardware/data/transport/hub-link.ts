import { Lifetime, type SerialQueue, sleep, withTimeout } from '@/core/async';
import { BlePairingStatus } from '@/core/bluetooth/pairing';
import { type BlePairingSteps, runBlePairingHandshake } from '@/core/bluetooth/pairing-handshake';
import { StateError, TimeoutError } from '@/core/errors';
import type { Unsubscribe } from '@/core/state';
import { hasCapabilities, hubCapabilities, hubInfoLength } from '@/platform/hub-wire';
import type { BleDevice, BleId, GattCharacteristic } from '@/platform/ports';
import { type HubCharacteristics, hasHubService, hubCharacteristics } from './hub-contract';

const connectMs = 12_000;
/** Nobody has heard it: others want the radio, too. */
const unheardConnectMs = 3000;
const discoverMs = 12_000;
const cacheSettlesMs = 500;
const operationMs = 8000;
const shortReadMs = 5000;
const bondStateMs = 3000;
const wantedMtu = 185;
const attHeader = 3;
const capabilitiesOffset = 16;
export const smallestWrite = 20;
const largestWrite = 512;

export function cancelled(): StateError {
  return new StateError('Target Hub connection cancelled');
}

/** One attempt to reach a hub, and the link that comes of it. Nothing of it outlives its end. */
export class HubLink {
  readonly life = new Lifetime();
  gatt: HubCharacteristics | undefined;
  /** What the hub says of itself, where it was read to secure the link: it stays so until the hub starts anew. */
  info: Uint8Array | undefined;
  private readonly isBoard: (remoteId: BleId) => boolean;
  private readonly subscriptions: Unsubscribe[] = [];
  isUrgent: boolean;
  /** The hub was there. */
  isMade = false;
  private device: BleDevice | undefined;
  /** The link is the transport's own to end: it made it, or it found a hub behind it. */
  private owned = false;

  constructor(isBoard: (remoteId: BleId) => boolean, isUrgent: boolean) {
    this.isBoard = isBoard;
    this.isUrgent = isUrgent;
  }

  /** A browser finds out only on the way how much passes at once. */
  get writeSize(): number {
    const mtu = this.gatt && this.device ? this.device.mtu : 0;
    return Math.min(Math.max(mtu - attHeader, smallestWrite), largestWrite);
  }

  owns(device: BleDevice): boolean {
    return this.owned && this.device === device;
  }

  /** Any wait of the attempt: fails at once when it is over, or when the boards' fleet has taken the device. */
  async step<T>(work: () => Promise<T>): Promise<T> {
    const result = await this.life.run(work);
    this.check();
    return result;
  }

  check(): void {
    this.life.check();
    if (this.isBoards) throw new StateError('Peripheral is owned by the drive controller');
  }

  private get isBoards(): boolean {
    return this.device !== undefined && this.isBoard(this.device.id);
  }

  // --- Building

  async connect(device: BleDevice, isHeard: boolean, owned: boolean, lost: () => void): Promise<void> {
    this.device = device;
    this.check();
    this.owned = owned || !device.connected;
    if (!device.connected) await this.connected(device, isHeard ? connectMs : unheardConnectMs);
    this.check();
    if (!device.connected) throw cancelled();
    this.isMade = true;
    this.subscriptions.push(device.onDisconnected(lost));
  }

  /** Never left behind: a link that comes about after the attempt has ended must still be ended. */
  private async connected(device: BleDevice, timeoutMs: number): Promise<void> {
    try {
      await device.connect(timeoutMs, this.isUrgent);
    } catch (error) {
      this.life.check();
      throw error instanceof TimeoutError ? new TimeoutError('Target Hub не отвечает') : error;
    }
  }

  /** A connect that waits behind others' finds the link made when its turn comes. */
  hurry(): void {
    const { device, isUrgent } = this;
    this.isUrgent = true;
    if (!device || device.connected || isUrgent) return;
    const linked = () => void (this.life.open || this.hangUp());
    device.connect(unheardConnectMs, true).then(linked, () => undefined);
  }

  async discover(device: BleDevice): Promise<HubCharacteristics> {
    let found: readonly GattCharacteristic[] = await this.step(() => device.discover(discoverMs));
    if (!hasHubService(found)) found = await this.discoverAfresh(device);
    if (!hasHubService(found)) throw new StateError('Kelo Target service not found');
    return hubCharacteristics(found);
  }

  /** The phone remembers the services of an earlier firmware. */
  private async discoverAfresh(device: BleDevice): Promise<readonly GattCharacteristic[]> {
    try {
      await this.step(() => device.clearCache());
      await this.step(() => sleep(cacheSettlesMs));
      return await this.step(() => device.discover(discoverMs));
    } catch {
      this.check();
      return [];
    }
  }

  /** True when hub and phone paired just now. */
  async secure(
    device: BleDevice,
    { info, pairingStatus }: HubCharacteristics,
    questions: SerialQueue,
  ): Promise<boolean> {
    if (!pairingStatus) return false;
    const steps: BlePairingSteps = {
      remoteId: device.id,
      createBond: () => this.step(() => device.createBond()),
      removeBond: () => this.step(() => device.removeBond()),
      readBondState: () => this.step(() => withTimeout(device.bondState(), bondStateMs).catch(() => undefined)),
      readStatus: async () => pairingStatusOf(await this.step(() => pairingStatus.read(shortReadMs))),
      triggerSecurity: async (timeoutMs) => {
        this.info = await this.step(() => info.read(timeoutMs));
      },
      checkActive: () => this.check(),
      pairingStarted: () => {},
      questions,
    };
    return this.step(() => runBlePairingHandshake(steps));
  }

  /** After an update the phone may still remember the services of the old firmware, which had no fast channel. */
  async refuseOutdatedServices(device: BleDevice, { info, fastFirmware }: HubCharacteristics): Promise<void> {
    if (fastFirmware) return;
    const value = await this.step(() => info.read(shortReadMs));
    if (value.length < hubInfoLength) return;
    const view = new DataView(value.buffer, value.byteOffset, value.length);
    if (!hasCapabilities(view.getUint32(capabilitiesOffset, true), hubCapabilities.fastFirmware)) return;
    await this.step(() => device.clearCache());
    throw new StateError('Обновляю кэш сервисов Target Hub после установки OTA');
  }

  async open(device: BleDevice, gatt: HubCharacteristics): Promise<void> {
    this.owned = true;
    await this.step(() => device.requestMtu(wantedMtu, operationMs).catch(() => undefined));
    this.gatt = gatt;
  }

  async hear(
    characteristic: GattCharacteristic,
    value: (value: Uint8Array) => void,
    failed: (error: unknown) => void,
  ): Promise<void> {
    const whileOpen =
      <T>(tell: (value: T) => void) =>
      (told: T) => {
        if (this.life.open) tell(told);
      };
    await this.step(async () => {
      const leave = await characteristic.notify(whileOpen(value), whileOpen(failed), operationMs);
      if (this.life.open) this.subscriptions.push(leave);
      else leave();
    });
  }

  // --- The end

  end(): void {
    this.life.end(cancelled());
    this.gatt = undefined;
    for (const leave of this.subscriptions.splice(0)) leave();
  }

  /** Ends the radio's link, too, unless it is somebody else's. */
  async hangUp(): Promise<void> {
    this.end();
    if (this.owned && !this.isBoards) await this.device?.disconnect(operationMs).catch(() => undefined);
  }
}

function pairingStatusOf(bytes: Uint8Array): BlePairingStatus {
  const status = BlePairingStatus.tryParse(bytes);
  if (!status) throw new StateError(`Unsupported Target Hub pairing status payload: [${[...bytes].join(', ')}]`);
  return status;
}
