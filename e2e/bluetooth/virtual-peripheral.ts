import { setTimeout as sleep } from 'node:timers/promises';
import type { CDPSession } from '@playwright/test';
import { WebSocket as NodeSocket } from 'ws';
import type { BleId } from '@/platform/ports';
import type { AirAnswers, AirCharacteristic, AirDevice, AirEvent, AirRequest } from '../../src/platform/sim/radio-air';
import { SocketAir } from '../../src/platform/sim/socket-air';

const connectionFailed = 14;

interface Operation {
  readonly characteristicId: string;
  readonly type: 'read' | 'write' | 'subscribe-to-notifications' | 'unsubscribe-from-notifications';
  readonly data?: string;
}

interface Shown extends AirCharacteristic {
  readonly id: string;
  /** Told by the device, not yet taken by the page. */
  readonly told: Uint8Array[];
  /** The page's stand-in for notifications waits with an open read. */
  waiting: boolean;
  heard: boolean;
}

/**
 * A device of the simulated range, shown to a real Chromium as a peripheral of its own Bluetooth. Chromium's virtual
 * peripherals cannot notify: a read that is held until the device has something to say stands in for it.
 */
export class VirtualPeripheral {
  private readonly bluetooth: CDPSession;
  private readonly device: AirDevice;
  /** The browser sends the next thing as soon as it has sent one that needs no answer. */
  private lastOperation: Promise<unknown> = Promise.resolve();
  private readonly air: SocketAir;
  /** As the browser knows it. */
  readonly address: string;
  private shown: Shown[] = [];
  /** All that the browser has ever been shown of it. */
  private readonly own = new Set<string>();
  private over = false;
  private isCalled = false;
  private isListed = false;
  /** Reads of an ended link that have not come yet, by characteristic. */
  private lastReads = new Set<string>();
  private ending: Promise<void> = Promise.resolve();
  /** By the browser, when it advertises. */
  isHeard = true;
  /** The browser wants a link. */
  onCalled: () => void = () => undefined;

  constructor(bluetooth: CDPSession, radioUrl: string, id: BleId) {
    this.bluetooth = bluetooth;
    this.address = id;
    const open = () => new NodeSocket(radioUrl, { allowSynchronousEvents: false });
    this.air = new SocketAir(() => open() as unknown as WebSocket);
    this.device = this.air.device(id, (event) => this.hear(event));
    bluetooth.on('BluetoothEmulation.gattOperationReceived' as never, (event: { address: string; type: string }) => {
      if (event.address === this.address) this.attend(this.serveLink(event.type));
    });
    bluetooth.on('BluetoothEmulation.characteristicOperationReceived' as never, (operation: Operation) => {
      if (this.own.has(operation.characteristicId)) this.attend(this.serve(operation));
    });
    this.air.scan((heard) => {
      // While its page is loaded anew the browser has no Bluetooth.
      if (heard.id === id && this.isHeard) this.advertise(heard.names[0] ?? '').catch(() => undefined);
    });
  }

  end(): void {
    this.shown = [];
    this.over = true;
    this.air.close();
  }

  /** The chooser shows it, too: it lists no device that only advertises. */
  async list(name: string): Promise<void> {
    this.isListed = true;
    const known = { address: this.address, name, manufacturerData: [], knownServiceUuids: [] };
    await this.send('simulatePreconnectedPeripheral', known);
  }

  private async advertise(name: string): Promise<void> {
    const manufacturerData = [{ key: 1, data: 'AQ==' }];
    const scanRecord = { name, uuids: [standard('180f')], appearance: 1, txPower: 1, manufacturerData };
    const heard = this.send('simulateAdvertisement', { entry: { deviceAddress: this.address, rssi: -50, scanRecord } });
    // With every advertisement that it hears, this Bluetooth forgets the name of the device.
    await Promise.all([heard, this.isListed && this.list(name)]);
  }

  /** The page goes with its browser: nobody is left to be told of a lost link or the answer that was on its way. */
  private attend(work: Promise<void>): void {
    work.catch((error) => {
      if (!this.over) throw error;
    });
  }

  private send(method: string, parameters: object): Promise<Record<string, string>> {
    return this.bluetooth.send(`BluetoothEmulation.${method}` as never, parameters as never);
  }

  // --- The link

  private async serveLink(type: string): Promise<void> {
    const { address } = this;
    let code = 0;
    if (type === 'connection') {
      this.onCalled();
      // Another call joins the one that still runs: one answer serves both.
      if (this.isCalled) return;
      this.isCalled = true;
      await this.connect().catch(() => {
        code = connectionFailed;
      });
      this.isCalled = false;
    }
    await this.send('simulateGATTOperationResponse', { address, type, code });
  }

  /** The page gives up its link, or the one that it waits for. */
  async hangUp(): Promise<void> {
    const heard = this.shown.filter((one) => one.heard);
    for (const one of heard) one.heard = one.waiting;
    await this.device.ask({ do: 'disconnect' });
    await this.ending;
  }

  private async connect(): Promise<void> {
    const { address } = this;
    await this.device.ask({ do: 'connect' });
    await this.device.ask({ do: 'requestMtu', mtu: 185 });
    const found = await this.device.ask({ do: 'discover' });
    this.shown = [];
    for (const uuid of new Set(found.map(({ service }) => service))) {
      const { serviceId } = await this.send('addService', { address, serviceUuid: uuid });
      for (const one of found.filter(({ service }) => service === uuid)) {
        const properties = { ...one.can };
        const added = { serviceId, characteristicUuid: one.uuid, properties };
        const { characteristicId = '' } = await this.send('addCharacteristic', added);
        if (one.can.notify) await this.send('addDescriptor', { characteristicId, descriptorUuid: standard('2902') });
        this.own.add(characteristicId);
        this.shown.push({ ...one, id: characteristicId, told: [], waiting: false, heard: false });
      }
    }
  }

  private hear(event: AirEvent): void {
    if (this.over) return;
    if (event.is === 'closed') {
      this.ending = this.loseLink();
      this.attend(this.ending);
    } else {
      const characteristic = this.shown.find(({ handle }) => handle === event.handle);
      characteristic?.told.push(event.value);
      if (characteristic) this.deliver(characteristic);
    }
  }

  /**
   * A read that is still open when the link ends would end the page's whole Bluetooth. Whoever listens has always one, on a
   * busy machine still on its way.
   */
  private async loseLink(): Promise<void> {
    const heard = this.shown.filter((one) => one.heard);
    this.shown = [];
    this.lastReads = new Set(heard.filter(({ waiting }) => !waiting).map(({ id }) => id));
    for (const { id, waiting } of heard) if (waiting) await this.answer(id, 'read', connectionFailed);
    for (let waits = 0; waits < 50 && (waits < 2 || this.lastReads.size > 0); waits += 1) await sleep(50);
    await this.send('simulateGATTDisconnection', { address: this.address }).catch(() => undefined);
  }

  // --- Its characteristics

  private async serve({ characteristicId, type, data }: Operation): Promise<void> {
    const characteristic = this.shown.find(({ id }) => id === characteristicId);
    // The page still speaks into a link that has just ended.
    if (!characteristic) {
      await this.answer(characteristicId, type, connectionFailed);
      if (type === 'read') this.lastReads.delete(characteristicId);
      return;
    }
    const { handle } = characteristic;
    try {
      if (type === 'read') return await this.serveRead(characteristic);
      if (type === 'write') {
        const value = new Uint8Array(Buffer.from(data ?? '', 'base64'));
        await this.operate({ do: 'write', handle, value, answered: characteristic.can.write });
      } else {
        characteristic.heard = type === 'subscribe-to-notifications';
        await this.operate({ do: 'notify', handle, on: characteristic.heard });
      }
      await this.answer(characteristicId, type, 0);
    } catch {
      await this.answer(characteristicId, type, connectionFailed);
    }
  }

  private operate<R extends AirRequest>(request: R): Promise<AirAnswers[R['do']]> {
    const answer = this.lastOperation.then(() => this.device.ask(request));
    this.lastOperation = answer.catch(() => undefined);
    return answer;
  }

  private async serveRead(characteristic: Shown): Promise<void> {
    if (characteristic.heard && !characteristic.waiting) {
      characteristic.waiting = true;
      this.deliver(characteristic);
      return;
    }
    const value = await this.operate({ do: 'read', handle: characteristic.handle });
    // One answer serves all open reads.
    characteristic.waiting = false;
    await this.answer(characteristic.id, 'read', 0, value);
  }

  private deliver(characteristic: Shown): void {
    if (!characteristic.waiting || characteristic.told.length === 0) return;
    characteristic.waiting = false;
    this.attend(this.answer(characteristic.id, 'read', 0, characteristic.told.shift()));
  }

  private async answer(characteristicId: string, type: string, code: number, value?: Uint8Array): Promise<void> {
    const data = value && { data: Buffer.from(value).toString('base64') };
    try {
      await this.send('simulateCharacteristicOperationResponse', { characteristicId, type, code, ...data });
    } catch (error) {
      // The browser has forgotten the question together with its link.
      if (this.shown.some(({ id }) => id === characteristicId)) throw error;
    }
  }
}

function standard(number: string): string {
  return `0000${number}-0000-1000-8000-00805f9b34fb`;
}
