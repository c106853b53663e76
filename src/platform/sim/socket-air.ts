import { StateError } from '@/core/errors';
import { Broadcast, type Unsubscribe } from '@/core/state';
import { type BoardConnection, BoardLinkError } from '@/platform/board-connection';
import { type BleAdvertisement, GattError } from '@/platform/ports';
import type { AirAnswers, AirDevice, AirEvent, AirRequest, RadioAir } from './radio-air';
import {
  decodeRadio,
  encodeRadio,
  type LinkFacts,
  type RadioFailureKind,
  type RadioMessage,
  type RadioRequest,
} from './radio-protocol';
import { LinkEvents, remoteBoard } from './remote-board';

const REOPEN_AFTER_MS = 500;

interface Waiting {
  resolve(value: unknown): void;
  reject(error: Error): void;
}

/**
 * The air of a range that lives in the development server. The server closes all links of a page that is gone, and
 * the page finds the way back to a server that was restarted.
 */
export class SocketAir implements RadioAir {
  private readonly openSocket: () => WebSocket;
  private socket?: WebSocket;
  private reopening?: ReturnType<typeof setTimeout>;
  private readonly advertisements = new Broadcast<BleAdvertisement>();
  private readonly answers = new Map<number, Waiting>();
  private readonly links = new Map<number, LinkEvents>();
  private readonly devices = new Map<string, (event: AirEvent) => void>();
  private lastNumber = 0;

  constructor(openSocket: () => WebSocket) {
    this.openSocket = openSocket;
    this.open();
  }

  scan(listener: (advertisement: BleAdvertisement) => void): Unsubscribe {
    const unsubscribe = this.advertisements.listen(listener);
    this.tellScan();
    return () => {
      unsubscribe();
      this.tellScan();
    };
  }

  async connect(id: string, timeoutMs: number): Promise<BoardConnection> {
    const link = this.nextNumber();
    const events = new LinkEvents();
    this.links.set(link, events);
    try {
      const facts = await this.ask({ do: 'connect', link, id, ms: timeoutMs });
      return remoteBoard(id, facts as LinkFacts, events, {
        call: (part, name, args) => this.ask({ do: 'call', link, part, name, args }),
        upload: (image) => this.ask({ do: 'upload', link, image }),
      });
    } catch (error) {
      this.links.delete(link);
      throw error;
    }
  }

  device(id: string, hear: (event: AirEvent) => void): AirDevice {
    this.devices.set(id, hear);
    const ask = async <R extends AirRequest>(request: R) => {
      const answer = this.ask({ do: 'ask', device: id, request });
      return (await answer.catch(asDeviceFailure)) as AirAnswers[R['do']];
    };
    return { ask };
  }

  close(): void {
    clearTimeout(this.reopening);
    const { socket } = this;
    this.socket = undefined;
    socket?.close();
    this.dropEverything();
  }

  private open(): void {
    const socket = this.openSocket();
    this.socket = socket;
    socket.onopen = () => this.tellScan();
    socket.onmessage = ({ data }) => this.receive(decodeRadio<RadioMessage>(String(data)));
    // Every failure also closes the socket.
    socket.onerror = () => undefined;
    socket.onclose = () => {
      if (this.socket !== socket) return;
      this.dropEverything();
      this.reopening = setTimeout(() => this.open(), REOPEN_AFTER_MS);
    };
  }

  private dropEverything(): void {
    for (const { reject } of this.answers.values()) reject(noServer());
    this.answers.clear();
    for (const link of [...this.links.keys()]) this.endLink(link);
    for (const hear of this.devices.values()) hear({ is: 'closed' });
  }

  private endLink(link: number): void {
    const events = this.links.get(link);
    this.links.delete(link);
    events?.close();
  }

  private receive(message: RadioMessage): void {
    switch (message.is) {
      case 'advertisement':
        this.advertisements.emit(message.value);
        break;
      case 'event':
        this.hear(message);
        break;
      case 'heard':
        this.devices.get(message.device)?.(message.event);
        break;
      default:
        this.settle(message);
    }
  }

  private hear({ link, event, value }: Message<'event'>): void {
    if (event === 'closed') this.endLink(link);
    else (this.links.get(link)?.[event] as Broadcast<unknown> | undefined)?.emit(value);
  }

  private settle(message: Message<'answer' | 'failure'>): void {
    const waiting = this.answers.get(message.call);
    this.answers.delete(message.call);
    if (message.is === 'answer') waiting?.resolve(message.value);
    else waiting?.reject(failureOf(message.kind, message.message));
  }

  private tellScan(): void {
    this.send({ do: 'scan', on: this.advertisements.hasListeners });
  }

  private ask(request: WithoutCall<RadioRequest>): Promise<unknown> {
    const call = this.nextNumber();
    return new Promise((resolve, reject) => {
      if (!this.send({ ...request, call } as RadioRequest)) return reject(noServer());
      this.answers.set(call, { resolve, reject });
    });
  }

  private send(request: RadioRequest): boolean {
    if (this.socket?.readyState !== WebSocketState.open) return false;
    this.socket.send(encodeRadio(request));
    return true;
  }

  private nextNumber(): number {
    this.lastNumber += 1;
    return this.lastNumber;
  }
}

type Message<K extends RadioMessage['is']> = Extract<RadioMessage, { is: K }>;
type WithoutCall<T> = T extends { call: number } ? Omit<T, 'call'> : never;

/** The constant of the class WebSocket, which Node 20 does not have. */
const WebSocketState = { open: 1 } as const;

function failureOf(kind: RadioFailureKind, message: string): Error {
  if (kind === 'refused') return new GattError(message);
  return kind === 'noLink' ? new StateError(message) : new BoardLinkError(kind, message);
}

/** Without the server there is no link to any device. */
function asDeviceFailure(error: Error): never {
  throw error instanceof BoardLinkError ? new StateError(error.message) : error;
}

function noServer(): BoardLinkError {
  return new BoardLinkError('disconnected', 'The development server is out of reach.');
}
