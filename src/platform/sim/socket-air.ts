/*
 * Carries the requests and events of a simulated radio over a WebSocket. Each ask gets a number,
 * under which its promise waits until receive settles it with the answer of the same number;
 * advertisements and events go straight to their listeners. When the socket closes, all waiting
 * asks fail, all devices hear that they are closed, and a new socket is opened after a pause.
 * Listeners and devices outlive the socket.
 */
import { StateError } from '@/core/errors';
import { Broadcast, type Unsubscribe } from '@/core/state';
import { type BleAdvertisement, type BleId, GattError } from '@/platform/ports';
import type { AirAnswers, AirDevice, AirEvent, AirRequest, RadioAir } from './radio-air';
import { decodeRadio, encodeRadio, type RadioMessage, type RadioRequest } from './radio-protocol';
import { type Weather, weathers } from './weather';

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
  /** As the range told it last. */
  weather: Weather = weathers.fair;
  private readonly openSocket: () => WebSocket;
  private socket?: WebSocket;
  private reopening?: ReturnType<typeof setTimeout>;
  private readonly advertisements = new Broadcast<BleAdvertisement>();
  private readonly answers = new Map<number, Waiting>();
  private readonly devices = new Map<string, (event: AirEvent) => void>();
  private lastCall = 0;

  constructor(openSocket: () => WebSocket) {
    this.openSocket = openSocket;
    this.open();
  }

  scan(listener: (advertisement: BleAdvertisement) => void): Unsubscribe {
    const unsubscribe = this.advertisements.listen(listener);
    // If the socket is not open yet, this message is lost without harm, because onopen tells the
    // state of the scan again.
    this.tellScan();
    return () => {
      unsubscribe();
      // Runs after the unsubscribing, so the scan is switched off only when the last listener has
      // gone.
      this.tellScan();
    };
  }

  device(id: BleId, hear: (event: AirEvent) => void): AirDevice {
    // There is one hearer per address; a second call for the same one replaces the first.
    this.devices.set(id, hear);
    return { ask: (request) => this.ask(id, request) };
  }

  close(): void {
    clearTimeout(this.reopening);
    const { socket } = this;
    // The field is cleared before the socket closes, so that its onclose finds itself outdated and
    // does not open a new one.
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
      // A socket that was given up must not disturb what belongs to its successor.
      if (this.socket !== socket) return;
      this.dropEverything();
      this.reopening = setTimeout(() => this.open(), REOPEN_AFTER_MS);
    };
  }

  private dropEverything(): void {
    for (const { reject } of this.answers.values()) reject(noServer());
    this.answers.clear();
    // Devices without a link hear this too and have to ignore it, as SimDevice does.
    for (const hear of this.devices.values()) hear({ is: 'closed' });
  }

  private receive(message: RadioMessage): void {
    if (message.is === 'advertisement') this.advertisements.emit(message.value);
    else if (message.is === 'weather') this.weather = message.value;
    else if (message.is === 'event') this.devices.get(message.device)?.(message.event);
    else this.settle(message);
  }

  private settle(message: Extract<RadioMessage, { is: 'answer' | 'failure' }>): void {
    // An answer whose number is no longer waiting, for instance because the asks were dropped,
    // goes nowhere.
    const waiting = this.answers.get(message.call);
    this.answers.delete(message.call);
    if (message.is === 'answer') waiting?.resolve(message.value);
    else if (message.kind === 'refused') waiting?.reject(new GattError(message.message));
    else waiting?.reject(new StateError(message.message));
  }

  private tellScan(): void {
    this.send({ do: 'scan', on: this.advertisements.hasListeners });
  }

  private ask<R extends AirRequest>(device: BleId, request: R): Promise<AirAnswers[R['do']]> {
    // The count goes on over a new socket, so numbers are not used twice.
    this.lastCall += 1;
    const call = this.lastCall;
    return new Promise((resolve, reject) => {
      // Nothing is kept for later: without an open socket the ask fails at once. The entry may
      // follow the sending, since the answer comes as an event after this code has run.
      if (!this.send({ do: 'ask', call, device, request })) return reject(noServer());
      this.answers.set(call, { resolve: resolve as Waiting['resolve'], reject });
    });
  }

  private send(request: RadioRequest): boolean {
    // False tells the caller that nothing was sent.
    if (this.socket?.readyState !== WebSocketState.open) return false;
    this.socket.send(encodeRadio(request));
    return true;
  }
}

/** The constant of the class WebSocket, which Node 20 does not have. */
const WebSocketState = { open: 1 } as const;

function noServer(): StateError {
  return new StateError('The development server is out of reach.');
}
