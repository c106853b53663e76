import { Broadcast, type Unsubscribe } from '@/core/state';
import type { GattCharacteristic } from '@/platform/ports';
import type { RadioLink } from '@/platform/radio-link';
import type { BrowserCharacteristic } from './browser-bluetooth';

const stopMs = 5000;
const ATT_HEADER = 3;

export class WebCharacteristic implements GattCharacteristic {
  readonly service: string;
  readonly uuid: string;
  readonly can: GattCharacteristic['can'];
  private readonly native: BrowserCharacteristic;
  private readonly link: RadioLink;
  private readonly reports = new Broadcast<Uint8Array>();
  /** What came during a read. The browser tells of a value that was read as if the device had reported it. */
  private held: Uint8Array[] | undefined;

  constructor(service: string, native: BrowserCharacteristic, link: RadioLink) {
    const { read, write, writeWithoutResponse, notify } = native.properties;
    this.service = service;
    this.uuid = native.uuid;
    this.can = { read, write, writeWithoutResponse, notify };
    this.native = native;
    this.link = link;
    const hear = () => this.hear(bytesOf(native.value));
    native.addEventListener('characteristicvaluechanged', hear);
    // The browser keeps whoever has a listener, and a console lives for many links.
    link.life.onEnded(() => native.removeEventListener('characteristicvaluechanged', hear));
  }

  read(timeoutMs: number): Promise<Uint8Array> {
    return this.link.operate(async () => {
      this.held = [];
      try {
        const value = bytesOf(await this.native.readValue());
        // Told right before the answer, so it is the last one.
        this.held.pop();
        return value;
      } finally {
        const held = this.held;
        this.held = undefined;
        for (const value of held) this.hear(value);
      }
    }, timeoutMs);
  }

  write(value: Uint8Array, withResponse: boolean, timeoutMs: number): Promise<void> {
    const { native } = this;
    return this.link.operate(
      () => (withResponse ? native.writeValueWithResponse(value) : native.writeValueWithoutResponse(value)),
      timeoutMs,
    );
  }

  async notify(
    value: (value: Uint8Array) => void,
    failed: (error: unknown) => void,
    timeoutMs: number,
  ): Promise<Unsubscribe> {
    const unsubscribe = this.reports.listen(value, failed);
    try {
      await this.link.operate(() => this.native.startNotifications(), timeoutMs);
    } catch (error) {
      unsubscribe();
      throw error;
    }
    return () => {
      unsubscribe();
      if (!this.reports.hasListeners) this.stop();
    };
  }

  private stop(): void {
    const end = async () => {
      if (!this.reports.hasListeners) await this.native.stopNotifications();
    };
    this.link.operate(end, stopMs).catch(() => undefined);
  }

  private hear(value: Uint8Array): void {
    if (!this.link.life.open) return;
    // The browser does not tell on how much it has agreed: what a device reports in one piece passes the other way, too.
    // A value that can be read may have come in several.
    if (!this.can.read) this.link.mtu = Math.max(this.link.mtu, value.length + ATT_HEADER);
    if (this.held) this.held.push(value);
    else this.reports.emit(value);
  }
}

function bytesOf(view: DataView | undefined): Uint8Array {
  return view ? new Uint8Array(view.buffer, view.byteOffset, view.byteLength).slice() : new Uint8Array();
}
