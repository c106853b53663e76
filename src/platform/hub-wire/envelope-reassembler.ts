/*
 * Collects the fragments of a message, value by value, until the last one completes it. Each value
 * is decoded first, then checked against the one message under way, and its data is copied to its
 * offset in a buffer of the full length. Fragments have to arrive in order and without gaps; a
 * violation clears the shared state before the error is thrown, so the next first fragment starts
 * afresh.
 */
import { FormatError } from '@/core/errors';
import {
  firstFragment,
  lastFragment,
  messageFlags,
  TargetEnvelopeCodec,
  type TargetEnvelopeFragment,
  type TargetEnvelopeMessage,
} from './envelope';

const fragmentTimeoutMs = 2000;

interface PartialMessage {
  readonly head: TargetEnvelopeFragment;
  readonly body: Uint8Array;
  /**
   * Bytes so far, and thereby the offset that the next fragment must have.
   */
  received: number;
  heardAtMs: number;
}

/** Puts the fragments of one characteristic together again. A mutilated message is dropped with a FormatError. */
export class TargetEnvelopeReassembler {
  private readonly nowMs: () => number;
  private partial: PartialMessage | undefined;

  constructor(nowMs = () => performance.now()) {
    this.nowMs = nowMs;
  }

  /** The message that this value completes, if it does. */
  add(value: Uint8Array): TargetEnvelopeMessage | undefined {
    const fragment = TargetEnvelopeCodec.decodeFragment(value);
    const now = this.nowMs();
    // A first fragment replaces whatever is unfinished. So does a silence of 2000 ms or more,
    // after which a continuation finds no message and is refused by begin.
    if (fragment.flags & firstFragment || (this.partial && now - this.partial.heardAtMs >= fragmentTimeoutMs)) {
      this.reset();
    }
    this.partial ??= begin(fragment, now);
    const { partial } = this;
    if (!sameMessage(partial.head, fragment)) this.refuse('Interleaved Target Hub message');
    // With 8 bytes received, offset 8 fits, 0 or 4 would overlap and 16 would leave a gap.
    if (fragment.offset !== partial.received) this.refuse('Target Hub fragment gap or overlap');
    partial.body.set(fragment.data, fragment.offset);
    partial.received += fragment.data.length;
    partial.heardAtMs = now;
    if (!(fragment.flags & lastFragment)) return undefined;
    // Clears the state before returning, so the finished body is no longer written to.
    this.reset();
    const { kind, transactionId, flags } = fragment;
    // Drops the first and last marks, which describe a fragment and not the message.
    return { kind, transactionId, flags: flags & messageFlags, body: partial.body };
  }

  reset(): void {
    this.partial = undefined;
  }

  private refuse(message: string): never {
    this.reset();
    throw new FormatError(message);
  }
}

function begin(head: TargetEnvelopeFragment, heardAtMs: number): PartialMessage {
  // A message can be joined only at its start, since the earlier bytes would be lost.
  if (!(head.flags & firstFragment)) throw new FormatError('Unexpected continuation fragment');
  return { head, body: new Uint8Array(head.totalLength), received: 0, heardAtMs };
}

function sameMessage(a: TargetEnvelopeFragment, b: TargetEnvelopeFragment): boolean {
  return (
    a.kind === b.kind &&
    a.transactionId === b.transactionId &&
    a.totalLength === b.totalLength &&
    (a.flags & messageFlags) === (b.flags & messageFlags)
  );
}
