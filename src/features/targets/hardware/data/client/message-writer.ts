import { type Lifetime, SerialQueue, sleep } from '@/core/async';
import type { TargetHubTransport } from '../transport/target-hub-transport';

const lookEveryMs = 25;

interface Patience {
  /** So long the hub may take to confirm a piece. */
  readonly timeoutMs: number;
  /** Also one of the messages before it. */
  readonly isUrgent?: boolean | undefined;
}

/**
 * Brings messages to the hub. One may be written beside a question that waits for its answer, but its pieces travel
 * together, and the radio carries one at a time: the next leaves when the hub has confirmed the last.
 */
export class MessageWriter {
  private readonly transport: Pick<TargetHubTransport, 'writeCommand' | 'giveUpLink'>;
  private readonly turns = new SerialQueue();
  /** Of the piece that is under way. */
  private sentAtMs: number | undefined;

  constructor(transport: Pick<TargetHubTransport, 'writeCommand' | 'giveUpLink'>) {
    this.transport = transport;
  }

  /** `pieces` is called when the message's turn has come. */
  async write(life: Lifetime, pieces: () => readonly Uint8Array[], { timeoutMs, isUrgent }: Patience): Promise<void> {
    let isWritten = false;
    const written = this.turns
      .run(async () => {
        for (const piece of pieces()) await life.run(() => this.send(piece, timeoutMs));
      })
      .finally(() => {
        isWritten = true;
      });
    if (isUrgent) void this.clearTheWay(() => isWritten, timeoutMs);
    return written;
  }

  private async send(piece: Uint8Array, withinMs: number): Promise<void> {
    const sentAtMs = performance.now();
    this.sentAtMs = sentAtMs;
    try {
      await this.transport.writeCommand(piece, withinMs);
    } finally {
      if (this.sentAtMs === sentAtMs) this.sentAtMs = undefined;
    }
  }

  /** Whoever has sent a piece that is lost may have more time to find that out. */
  private async clearTheWay(isWritten: () => boolean, patienceMs: number): Promise<void> {
    const isLost = () => performance.now() - (this.sentAtMs ?? Number.POSITIVE_INFINITY) >= patienceMs;
    while (!isWritten() && !isLost()) await sleep(lookEveryMs);
    if (!isWritten()) this.transport.giveUpLink();
  }
}
