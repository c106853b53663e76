/*
 * Carries out what a page asks of the simulated radio and sends back what happens there. Each
 * request but a scan carries a call number, which its answer or failure repeats; events carry the
 * number of their link instead. A connect request files the new connection under the link number
 * that the page chose, and later requests find it there until the board or the page ends it.
 */
import { type BoardConnection, BoardLinkError } from '@/platform/board-connection';
import type { Unsubscribe } from '@/platform/ports';
import {
  decodeRadio,
  encodeRadio,
  type LinkEvent,
  type LinkFacts,
  linkCalls,
  type RadioMessage,
  type RadioRequest,
} from '@/platform/sim/radio-protocol';
import type { BoardYard } from './board-yard';

export interface PageSocket {
  send(text: string): void;
  on(event: 'message', listener: (data: unknown) => void): void;
  on(event: 'close' | 'error', listener: () => void): void;
}

type Request<K extends RadioRequest['do']> = Extract<RadioRequest, { do: K }>;

/** The radio of one page. Its links end with it, as they do when a tablet's application dies. */
export class RadioSocket {
  private readonly socket: PageSocket;
  private readonly yard: BoardYard;
  private readonly links = new Map<number, BoardConnection>();
  private endScan?: Unsubscribe;
  private gone = false;

  constructor(socket: PageSocket, yard: BoardYard) {
    this.socket = socket;
    this.yard = yard;
    socket.on('message', (data) => this.receive(decodeRadio<RadioRequest>(String(data))));
    // An emitter throws an error event that has no listener. The cleaning up is left to the close
    // event.
    socket.on('error', () => undefined);
    socket.on('close', () => this.end());
  }

  private end(): void {
    // Set before the links close, so that their closed events are no longer sent to a socket that
    // has gone.
    this.gone = true;
    this.endScan?.();
    for (const link of [...this.links.values()]) void link.close();
  }

  private receive(request: RadioRequest): void {
    if (request.do === 'scan') this.scan(request.on);
    else void this.answer(request);
  }

  /**
   * Nobody waits for this, so requests overlap and a quick one may be answered before an earlier
   * slow one.
   */
  private async answer(request: Exclude<RadioRequest, Request<'scan'>>): Promise<void> {
    const { call } = request;
    try {
      this.send({ is: 'answer', call, value: await this.carryOut(request) });
    } catch (error) {
      this.send({ is: 'failure', call, ...failureOf(error as Partial<BoardLinkError>) });
    }
  }

  private scan(on: boolean): void {
    // A repeated request to scan replaces the subscription, so no advertisement is sent twice.
    this.endScan?.();
    this.endScan = on ? this.yard.scan((value) => this.send({ is: 'advertisement', value })) : undefined;
  }

  private async carryOut(request: Exclude<RadioRequest, Request<'scan'>>): Promise<unknown> {
    if (request.do === 'connect') return this.connect(request);
    const link = this.links.get(request.link);
    if (!link) throw linkLost();
    // A function cannot cross the socket, so the progress goes to the page as events of the link.
    if (request.do === 'upload') return link.uploadFirmware(request.image, this.reporter(request.link, 'progress'));
    return callByName(link, request);
  }

  private async connect({ link, id, ms }: Request<'connect'>): Promise<LinkFacts> {
    const connection = await this.yard.connect(id, ms);
    // The page may leave while the board is still connecting. By then `end` has gone through the
    // links without this one, so it has to be closed here.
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
    // Both are objects with methods, so the page learns only whether the board has them.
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
  // Only the names listed for the part can be called, whatever other methods the object has.
  const names: readonly string[] = linkCalls[part];
  const target = part === 'board' ? link : link[part];
  if (!names.includes(name) || !target) throw new BoardLinkError('rejected', `The board has no "${part}.${name}".`);
  // Called on its object, so that the method keeps its `this`.
  return (target as unknown as Record<string, (...args: readonly unknown[]) => unknown>)[name]?.(...args);
}

function failureOf(error: Partial<BoardLinkError>): Pick<BoardLinkError, 'kind' | 'message'> {
  // An error without a kind did not come from the link's own rules, so it is logged here before
  // the page gets it as malformed.
  if (!error.kind) console.error('A simulated board failed:', error);
  return { kind: error.kind ?? 'malformed', message: String(error.message) };
}
