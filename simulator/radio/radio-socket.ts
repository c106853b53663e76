/*
 * Joins one page's socket to the simulated radio: requests come in as text, and answers, failures,
 * events and advertisements go out through one `send`. A scan request replaces the running scan,
 * while any other request is awaited on its own and answered under its `call`, so answers may come
 * in another order than the requests. Devices are made on first use and kept until the socket
 * closes, which ends the scan and asks each one to disconnect.
 */
import { messageOf } from '@/core/errors';
import { type BleId, GattError, type Unsubscribe } from '@/platform/ports';
import type { AirDevice, RadioAir } from '@/platform/sim/radio-air';
import { decodeRadio, encodeRadio, type RadioMessage, type RadioRequest } from '@/platform/sim/radio-protocol';
import type { Weather } from '@/platform/sim/weather';

interface PageSocket {
  send(text: string): void;
  on(event: 'message', listener: (data: unknown) => void): void;
  on(event: 'close' | 'error', listener: () => void): void;
}

/** The radio of one page. Its links end with it, as they do when a tablet's application dies. */
export class RadioSocket {
  private readonly socket: PageSocket;
  private readonly air: RadioAir;
  private readonly devices = new Map<BleId, AirDevice>();
  private endScan?: Unsubscribe;
  private toldWeather?: Weather;
  private gone = false;

  constructor(socket: PageSocket, air: RadioAir) {
    this.socket = socket;
    this.air = air;
    socket.on('message', (data) => this.receive(decodeRadio<RadioRequest>(String(data))));
    // A Node emitter throws on an 'error' event that has no listener, so even an empty one is
    // needed.
    socket.on('error', () => undefined);
    socket.on('close', () => this.end());
  }

  private end(): void {
    // Set before the disconnects, whose closing events would otherwise be written to a closed
    // socket.
    this.gone = true;
    this.endScan?.();
    for (const device of this.devices.values()) void device.ask({ do: 'disconnect' });
  }

  private receive(request: RadioRequest): void {
    if (request.do === 'scan') this.scan(request.on);
    else void this.answer(request);
  }

  private scan(on: boolean): void {
    // Ending the old scan first keeps two 'on' requests in a row from reporting everything twice.
    this.endScan?.();
    this.endScan = on ? this.air.scan((value) => this.send({ is: 'advertisement', value })) : undefined;
  }

  private async answer({ call, device, request }: Extract<RadioRequest, { do: 'ask' }>): Promise<void> {
    try {
      this.send({ is: 'answer', call, value: await this.device(device).ask(request) });
    } catch (error) {
      const kind = error instanceof GattError ? 'refused' : 'noLink';
      this.send({ is: 'failure', call, kind, message: messageOf(error) });
    }
  }

  private device(id: BleId): AirDevice {
    // One object per id, because the link lives in it from one request to the next.
    const known = this.devices.get(id);
    if (known) return known;
    const device = this.air.device(id, (event) => this.send({ is: 'event', device: id, event }));
    this.devices.set(id, device);
    return device;
  }

  private send(message: RadioMessage): void {
    if (this.gone) return;
    // The weather goes ahead of the message, and again only when `air` gives another object.
    this.tellWeather();
    this.socket.send(encodeRadio(message));
  }

  /** The page's storage lies in the same weather as the radio. */
  private tellWeather(): void {
    const { weather } = this.air;
    if (weather === this.toldWeather) return;
    this.toldWeather = weather;
    this.socket.send(encodeRadio({ is: 'weather', value: weather }));
  }
}
