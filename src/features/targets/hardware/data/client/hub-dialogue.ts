import { type Lifetime, withTimeout } from '@/core/async';
import { FormatError, TimeoutError } from '@/core/errors';
import {
  DamagedFrame,
  TargetEnvelopeCodec,
  type TargetEnvelopeKind,
  type TargetEnvelopeMessage,
  TargetEnvelopeReassembler,
} from '@/platform/hub-wire';
import type { TargetHubTransport } from '../transport/target-hub-transport';
import { MessageWriter } from './message-writer';

/** What is asked, and how its answer is read. */
export interface Question<T> {
  readonly kind: TargetEnvelopeKind;
  readonly body: Uint8Array;
  readonly answerKind: TargetEnvelopeKind;
  /** Called the moment the answer has arrived. A FormatError leaves the question open. */
  readonly read: (answer: TargetEnvelopeMessage) => T;
  /** For the hub to confirm each piece of it, and then for the answer. */
  readonly timeoutMs: number;
  /** Whatever else is on its way to the hub has no more time than this question. */
  readonly isUrgent?: boolean | undefined;
  /** With this question the hub begins to tell what it has noted, and nothing may have to wait for that. */
  readonly beginsReport?: boolean | undefined;
  /** Asks once more with the same transaction id when the answer does not come, or is damaged. */
  readonly resend: boolean;
  /** Called before it is sent, the second time too. What it throws ends the question. */
  readonly check?: (() => void) | undefined;
}

interface Waiting {
  readonly answerKind: TargetEnvelopeKind;
  hear(answer: TargetEnvelopeMessage): void;
}

/** A readable answer may follow one that is not. */
const betterAnswerMs = 100;
const mostReportWaits = 2;
const smallestWrite = 20;
const largestWrite = 512;

/** Matches the hub's answers with the questions by their transaction ids. */
export class HubDialogue {
  private readonly transport: TargetHubTransport;
  private readonly results = new TargetEnvelopeReassembler();
  private readonly waiting = new Map<number, Waiting>();
  private readonly writer: MessageWriter;
  private lastTransactionId = 0;
  private lastFrameSequence = 0;

  constructor(transport: TargetHubTransport) {
    this.transport = transport;
    this.writer = new MessageWriter(transport);
  }

  /** Forgets what an earlier link left half said. */
  reset(): void {
    this.results.reset();
  }

  async ask<T>(life: Lifetime, question: Question<T>): Promise<T> {
    const id = this.nextTransactionId();
    const askOnce = async () => {
      const answer = this.answerTo(id, question);
      await this.writer.write(life, () => this.piecesOf(id, question), question);
      return life.run(() => this.inTime(answer, question));
    };
    try {
      return await askOnce().catch((error) => {
        const mayHelp = error instanceof TimeoutError || error instanceof DamagedFrame;
        if (!mayHelp || !question.resend) throw error;
        return askOnce();
      });
    } finally {
      this.waiting.delete(id);
    }
  }

  /** A hub that begins to report answers after its report. */
  private async inTime<T>(answer: Promise<T>, { timeoutMs, beginsReport }: Question<T>): Promise<T> {
    for (let waits = beginsReport ? mostReportWaits : 0; ; waits -= 1) {
      try {
        return await withTimeout(answer, timeoutMs, 'Target Hub не ответил вовремя');
      } catch (error) {
        if (waits === 0 || !(error instanceof TimeoutError) || !this.writer.isHubTelling) throw error;
      }
    }
  }

  private answerTo<T>(id: number, { answerKind, read }: Question<T>): Promise<T> {
    const answer = new Promise<T>((resolve, reject) => {
      const hear = (message: TargetEnvelopeMessage) => {
        try {
          resolve(read(message));
        } catch (error) {
          if (!(error instanceof DamagedFrame)) throw error;
          setTimeout(reject, betterAnswerMs, error);
        }
      };
      this.waiting.set(id, { answerKind, hear });
    });
    // The question may have failed by then.
    answer.catch(() => undefined);
    return answer;
  }

  /** One value of the result characteristic. Throws when it cannot be read; whoever waits goes on waiting. */
  hear(value: Uint8Array): void {
    try {
      const message = this.results.add(value);
      if (message) this.answer(message);
    } catch (error) {
      this.results.reset();
      throw error;
    }
  }

  private answer(message: TargetEnvelopeMessage): void {
    const { kind, transactionId, body } = message;
    if (kind === 'acknowledgement') {
      if (body.length !== 2) throw new FormatError('Invalid Target Hub ACK');
      return;
    }
    if (kind !== 'helloOk' && kind !== 'rawResult' && kind !== 'fleetResult') {
      throw new FormatError('Unexpected RESULT message kind');
    }
    const waiting = this.waiting.get(transactionId);
    if (waiting?.answerKind === kind) waiting.hear(message);
  }

  private piecesOf(id: number, { kind, body, check }: Question<unknown>): readonly Uint8Array[] {
    check?.();
    const valueLimit = Math.min(Math.max(this.transport.maximumWriteLength, smallestWrite), largestWrite);
    return TargetEnvelopeCodec.encode(body, kind, id, valueLimit);
  }

  /** Goes on from one session to the next: a target's late answer to an earlier one then fits no frame of the present. */
  nextFrameSequence(): number {
    this.lastFrameSequence = (this.lastFrameSequence + 1) % 256;
    return this.lastFrameSequence;
  }

  /** 0 is never used. */
  private nextTransactionId(): number {
    this.lastTransactionId = this.lastTransactionId === 0xffffffff ? 1 : this.lastTransactionId + 1;
    return this.lastTransactionId;
  }
}
