import { logFailure } from '@/core/log';
import {
  TargetEnvelopeCodec,
  type TargetEnvelopeKind,
  type TargetEnvelopeMessage,
  TargetEnvelopeReassembler,
  TargetHubEventBody,
} from '@/platform/hub-wire';

const REMEMBERED_ANSWERS = 64;
const WHOLE_MESSAGE = 512;
const ACKNOWLEDGED = new Uint8Array(2);

export interface HubAnswer {
  readonly kind: TargetEnvelopeKind;
  readonly body: Uint8Array;
}

interface ChannelRadio {
  /** The longest value that one report carries. */
  valueLimit(): number;
  result(value: Uint8Array): void;
  event(value: Uint8Array): void;
}

/**
 * The hub's end of the conversation with one console. A request that comes again, because its answer was lost, is not
 * carried out again.
 */
export class HubChannel {
  /** So many of the next answers never leave the hub. */
  loseResults = 0;
  /** So many of the next answers leave it with a wrong byte. */
  spoilResults = 0;
  /** The last event, as a read gives it; empty when there was none. */
  lastEvent: Uint8Array = new Uint8Array();
  private readonly radio: ChannelRadio;
  private readonly carryOut: (request: TargetEnvelopeMessage) => Promise<HubAnswer | undefined>;
  private readonly incoming = new TargetEnvelopeReassembler();
  private answers = new Map<number, HubAnswer | undefined>();
  private events = 0;

  constructor(radio: ChannelRadio, carryOut: HubChannel['carryOut']) {
    this.radio = radio;
    this.carryOut = carryOut;
  }

  /** The hub starts anew. */
  forget(): void {
    this.events = 0;
    this.lastEvent = new Uint8Array();
  }

  /** Another console, or the same one anew. */
  reset(): void {
    this.incoming.reset();
    this.answers = new Map();
  }

  receive(value: Uint8Array): void {
    const request = this.complete(value);
    if (request) this.answer(request).catch((error) => logFailure('answer as a simulated hub', error));
  }

  /** A hub drops what it does not understand. */
  private complete(value: Uint8Array): TargetEnvelopeMessage | undefined {
    try {
      return this.incoming.add(value);
    } catch {
      return undefined;
    }
  }

  private async answer(request: TargetEnvelopeMessage): Promise<void> {
    const { answers } = this;
    const { transactionId } = request;
    if (answers.has(transactionId)) return this.send(transactionId, answers.get(transactionId));
    this.remember(transactionId, undefined);
    if (request.kind === 'rawRequest') this.send(transactionId, { kind: 'acknowledgement', body: ACKNOWLEDGED });
    const answer = await this.carryOut(request);
    if (answers !== this.answers) return;
    answers.set(transactionId, answer);
    if (answer) this.answerOnce(transactionId, answer);
  }

  private remember(transactionId: number, answer: HubAnswer | undefined): void {
    this.answers.set(transactionId, answer);
    const [oldest] = this.answers.keys();
    if (this.answers.size > REMEMBERED_ANSWERS && oldest !== undefined) this.answers.delete(oldest);
  }

  private answerOnce(transactionId: number, answer: HubAnswer): void {
    if (this.loseResults > 0) this.loseResults -= 1;
    else if (this.spoilResults > 0) {
      this.spoilResults -= 1;
      const body = answer.body.slice();
      body[body.length - 1] = ~(body.at(-1) ?? 0);
      this.send(transactionId, { ...answer, body });
    } else this.send(transactionId, answer);
  }

  private send(transactionId: number, answer: HubAnswer | undefined): void {
    if (!answer) return;
    const { kind, body } = answer;
    for (const value of TargetEnvelopeCodec.encode(body, kind, transactionId, this.radio.valueLimit())) {
      this.radio.result(value);
    }
  }

  report(code: number, payload: Uint8Array): void {
    this.events += 1;
    const body = TargetHubEventBody.encode({ eventId: this.events, code, payload });
    const fragments = (limit: number) => TargetEnvelopeCodec.encode(body, 'event', this.events, limit);
    this.lastEvent = fragments(WHOLE_MESSAGE)[0] ?? this.lastEvent;
    for (const value of fragments(this.radio.valueLimit())) this.radio.event(value);
  }
}
