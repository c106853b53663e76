/*
 * Plays the far side of the transport with replies that a test supplies. Fragments passed to
 * `writeCommand` are joined into a message, which is noted in `asked` and handed by its kind to
 * `hello`, `fleet` or `target`. The reply goes back in fragments through `resultNotifications`,
 * under the transaction of the request. A test may swap these functions and the plain fields at
 * any time, and may speak unasked through `say` and `tell`.
 */
import type { BlePairingCompleted } from '@/core/bluetooth/pairing';
import { Broadcast } from '@/core/state';
import {
  fleetOk,
  TargetEnvelopeCodec,
  type TargetEnvelopeKind,
  type TargetEnvelopeMessage,
  TargetEnvelopeReassembler,
  TargetFleetResult,
  type TargetFrame,
  TargetHubEventBody,
  TargetHubHelloOk,
  TargetHubInfo,
  TargetRawRequest,
  TargetRawResult,
} from '@/platform/hub-wire';
import { bleId } from '@/platform/ports';
import type { TargetHubTransport } from '../data/transport/target-hub-transport';

type Reply = Uint8Array | undefined;

/** A hub behind the client's transport that answers as the test tells it. It says nothing where it is told nothing. */
export class ScriptedHub implements TargetHubTransport {
  readonly resultNotifications = new Broadcast<Uint8Array>();
  readonly eventNotifications = new Broadcast<Uint8Array>();
  readonly disconnections = new Broadcast<void>();
  readonly pairingCompletedEvents = new Broadcast<BlePairingCompleted>();
  searches = true;
  /**
   * Also the size to which `say` cuts its results, so a smaller value makes a reply arrive in more
   * pieces.
   */
  maximumWriteLength = 182;
  maximumFastOtaPayloadLength = 178;

  info = { bridgeVersion: 1, protocolVersion: 1, protocolRevision: 10, buildNumber: 12, bootId: 7, capabilities: 0x1f };
  /**
   * Repeats the `bootId` and `buildNumber` of `info` as separate values. To keep the two in
   * agreement, a test that changes one must change the other.
   */
  helloOk: TargetHubHelloOk = { bootId: 7, sessionWord: 1, buildNumber: 12, limit: 20, sessionFlags: 0x3ffff };
  lastEvent: Uint8Array = new Uint8Array();
  /** Body of HELLO_OK. */
  hello: () => Reply = () => TargetHubHelloOk.encode(this.helloOk);
  /** Payload of the target's reply, its status first. */
  target: (frame: TargetFrame) => Reply = () => Uint8Array.of(0);
  /** Data of the hub's result. */
  fleet: (body: Uint8Array) => Reply = () => new Uint8Array();
  /**
   * Whole messages in the order they were completed, including those that got no reply.
   */
  readonly asked: TargetEnvelopeMessage[] = [];
  private readonly commands = new TargetEnvelopeReassembler(() => 0);

  async connect() {
    return { remoteId: bleId('hub'), rssi: -50 };
  }

  async readInfo() {
    return TargetHubInfo.encode(this.info);
  }

  async readLastEvent() {
    return this.lastEvent;
  }

  async readDeviceInformation() {
    return { firmwareRevision: '1.2.0' };
  }

  /**
   * Until the last fragment is in, there is no message and nothing is noted or answered.
   */
  async writeCommand(fragment: Uint8Array): Promise<void> {
    const message = this.commands.add(fragment);
    if (!message) return;
    this.asked.push(message);
    const reply = this.replyTo(message);
    // A microtask keeps the reply out of the write call itself. It still runs before a caller that
    // awaits this write goes on, so whoever waits for the reply must be listening before writing.
    if (reply) queueMicrotask(() => this.say(reply[0], message.transactionId, reply[1]));
  }

  /** What was asked of targets, without the words around it. */
  get frames(): readonly TargetFrame[] {
    // Decodes afresh at each access and leaves out hello and fleet requests, so indexes here
    // differ from those in `asked`.
    return this.asked
      .filter(({ kind }) => kind === 'rawRequest')
      .map(({ body }) => TargetRawRequest.decode(body).frame);
  }

  say(kind: TargetEnvelopeKind, transactionId: number, body: Uint8Array): void {
    for (const value of TargetEnvelopeCodec.encode(body, kind, transactionId, this.maximumWriteLength)) {
      this.resultNotifications.emit(value);
    }
  }

  /**
   * Emits at once, and the event's id doubles as the transaction id of its envelope.
   */
  tell(eventId: number, code: number, payload: Uint8Array = new Uint8Array()): void {
    for (const value of eventValues(eventId, code, payload)) this.eventNotifications.emit(value);
  }

  async disconnect() {}
  async dispose() {}
  async writeFastOtaChunk() {}
  acceptCurrentCandidate() {}
  rejectCurrentCandidate() {}
  resetRejectedCandidates() {}
  async chooseHub() {
    return false;
  }
  hurry() {}
  /**
   * Does no more than announce the break; later writes are still answered.
   */
  giveUpLink() {
    this.disconnections.emit();
  }

  /**
   * Undefined means silence, which lets a test play a hub that never answers. An empty array is
   * truthy, so it still counts as a reply with no data.
   */
  private replyTo({ kind, body }: TargetEnvelopeMessage): [TargetEnvelopeKind, Uint8Array] | undefined {
    if (kind === 'hello') {
      const reply = this.hello();
      return reply && ['helloOk', reply];
    }
    if (kind === 'fleetRequest') {
      const data = this.fleet(body);
      // The result repeats the first byte of the request: a body of 5, 1, 2 is answered under 5,
      // and an empty body under 0.
      return data && ['fleetResult', TargetFleetResult.encode(fleetOk(body[0] ?? 0, data))];
    }
    // Any kind other than the two above is taken for a raw request, so its body must decode as
    // one.
    const { frame } = TargetRawRequest.decode(body);
    const payload = this.target(frame);
    return payload && ['rawResult', answerOf(frame, payload)];
  }
}

/**
 * The reply is built from the frame that asked, so the two belong together.
 */
export function answerOf(frame: TargetFrame, payload: Uint8Array): Uint8Array {
  return TargetRawResult.encode({ gatewayStatus: 'response', response: frame.reply(payload) });
}

/**
 * Gives the notifications of one event without sending them, so a test can drop, reorder or repeat
 * them.
 */
export function eventValues(
  eventId: number,
  code: number,
  payload: Uint8Array = new Uint8Array(),
  limit = 182,
): Uint8Array[] {
  return TargetEnvelopeCodec.encode(TargetHubEventBody.encode({ eventId, code, payload }), 'event', eventId, limit);
}
