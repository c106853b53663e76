import { messageOf, StateError } from '@/core/errors';
import { type BoardConnection, BoardLinkError } from '@/platform/board-connection';
import { GattError, type Unsubscribe } from '@/platform/ports';
import type { AirDevice, RadioAir } from '@/platform/sim/radio-air';
import {
  decodeRadio,
  encodeRadio,
  type LinkEvent,
  type LinkFacts,
  linkCalls,
  type RadioFailureKind,
  type RadioMessage,
  type RadioRequest,
} from '@/platform/sim/radio-protocol';

export interface PageSocket {
  send(text: string): void;
  on(event: 'message', listener: (data: unknown) => void): void;
  on(event: 'close' | 'error', listener: () => void): void;
}

type Request<K extends RadioRequest['do']> = Extract<RadioRequest, { do: K }>;

/** The radio of one page. Its links end with it, as they do when a tablet's application dies. */
export class RadioSocket {
  private readonly socket: PageSocket;
  private readonly air: RadioAir;
  private readonly links = new Map<number, BoardConnection>();
  private readonly devices = new Map<string, AirDevice>();
  private endScan?: Unsubscribe;
  private gone = false;

  constructor(socket: PageSocket, air: RadioAir) {
    this.socket = socket;
    this.air = air;
    socket.on('message', (data) => this.receive(decodeRadio<RadioRequest>(String(data))));
    socket.on('error', () => undefined);
    socket.on('close', () => this.end());
  }

  private end(): void {
    this.gone = true;
    this.endScan?.();
    for (const link of [...this.links.values()]) void link.close();
    for (const device of this.devices.values()) void device.ask({ do: 'disconnect' });
  }

  private receive(request: RadioRequest): void {
    if (request.do === 'scan') this.scan(request.on);
    else void this.answer(request);
  }

  private async answer(request: Exclude<RadioRequest, Request<'scan'>>): Promise<void> {
    const { call } = request;
    try {
      this.send({ is: 'answer', call, value: await this.carryOut(request) });
    } catch (error) {
      this.send({ is: 'failure', call, ...failureOf(error) });
    }
  }

  private scan(on: boolean): void {
    this.endScan?.();
    this.endScan = on ? this.air.scan((value) => this.send({ is: 'advertisement', value })) : undefined;
  }

  private async carryOut(request: Exclude<RadioRequest, Request<'scan'>>): Promise<unknown> {
    if (request.do === 'ask') return this.device(request.device).ask(request.request);
    if (request.do === 'connect') return this.connect(request);
    const link = this.links.get(request.link);
    if (!link) throw linkLost();
    if (request.do === 'upload') return link.uploadFirmware(request.image, this.reporter(request.link, 'progress'));
    return callByName(link, request);
  }

  private device(id: string): AirDevice {
    const device =
      this.devices.get(id) ?? this.air.device(id, (event) => this.send({ is: 'heard', device: id, event }));
    this.devices.set(id, device);
    return device;
  }

  private async connect({ link, id, ms }: Request<'connect'>): Promise<LinkFacts> {
    const connection = await this.air.connect(id, ms);
    if (this.gone) {
      await connection.close();
      throw linkLost();
    }
    this.links.set(link, connection);
    connection.onLimits(this.reporter(link, 'limits'));
    connection.onStatistics(this.reporter(link, 'statistics'));
    connection.onBattery(this.reporter(link, 'battery'));
    connection.onClosed(() => {
      this.links.delete(link);
      this.send({ is: 'event', link, event: 'closed' });
    });
    const { limitsAccess, nameAccess, pairing, shots } = connection;
    return { limitsAccess, nameAccess, pairing: pairing !== null, shots: shots !== null };
  }

  private reporter(link: number, event: LinkEvent): (value: unknown) => void {
    return (value) => this.send({ is: 'event', link, event, value });
  }

  private send(message: RadioMessage): void {
    if (!this.gone) this.socket.send(encodeRadio(message));
  }
}

function linkLost(): BoardLinkError {
  return new BoardLinkError('disconnected', 'The link to the board is lost.');
}

function callByName(link: BoardConnection, { part, name, args }: Request<'call'>): unknown {
  const names: readonly string[] = linkCalls[part];
  const target = part === 'board' ? link : link[part];
  if (!names.includes(name) || !target) throw new BoardLinkError('rejected', `The board has no "${part}.${name}".`);
  return (target as unknown as Record<string, (...args: readonly unknown[]) => unknown>)[name]?.(...args);
}

function failureOf(error: unknown): { readonly kind: RadioFailureKind; readonly message: string } {
  const message = messageOf(error);
  if (error instanceof BoardLinkError) return { kind: error.kind, message };
  if (error instanceof GattError) return { kind: 'refused', message };
  if (error instanceof StateError) return { kind: 'noLink', message };
  console.error('A simulated device failed:', error);
  return { kind: 'malformed', message };
}
