import { type Lifetime, SerialQueue, sleep } from '@/core/async';
import type { TargetHubTransport } from '../transport/target-hub-transport';

const lookEveryMs = 25;
/** A hub that says so much at once has more to tell. */
const telling = { events: 4, withinMs: 100 };

interface Patience {
  /** So long the hub may take to confirm a piece. */
  readonly timeoutMs: number;
  /** Also one of the messages before it. */
  readonly isUrgent?: boolean | undefined;
  readonly beginsReport?: boolean | undefined;
}

type Transport = Pick<TargetHubTransport, 'writeCommand' | 'giveUpLink' | 'eventNotifications'>;

/**
 * Brings messages to the hub. One may be written beside a question that waits for its answer, but its pieces travel
 * together, and the radio carries one at a time: the next leaves when the hub has confirmed the last.
 */
export class MessageWriter {
  private readonly transport: Transport;
  private readonly turns = new SerialQueue();
  /** Of the piece that is under way. */
  private sentAtMs: number | undefined;
  /** When the last events came. */
  private readonly heardAtMs: number[] = [];

  constructor(transport: Transport) {
    this.transport = transport;
    transport.eventNotifications.listen(() => {
      this.heardAtMs.push(performance.now());
      if (this.heardAtMs.length > telling.events) this.heardAtMs.shift();
    });
  }

  /** `pieces` is called when the message's turn has come. */
  async write(life: Lifetime, pieces: () => readonly Uint8Array[], patience: Patience): Promise<void> {
    const { timeoutMs, isUrgent, beginsReport } = patience;
    // A confirmation comes after all that the hub has to tell, and until then nothing else could be written.
    const isConfirmed = () => !beginsReport && !(isUrgent && this.isHubTelling);
    const send = (piece: Uint8Array) => life.run(() => this.send(piece, isConfirmed()));
    const written = this.turns.run(async () => {
      for (const piece of pieces()) await this.insistOn(send(piece), timeoutMs);
    });
    return isUrgent ? this.insistOn(written, timeoutMs) : written;
  }

  private async send(piece: Uint8Array, isConfirmed: boolean): Promise<void> {
    const sentAtMs = performance.now();
    this.sentAtMs = sentAtMs;
    try {
      await this.transport.writeCommand(piece, isConfirmed);
    } finally {
      if (this.sentAtMs === sentAtMs) this.sentAtMs = undefined;
    }
  }

  /** Whoever has sent a piece that is lost may have more time to find that out. */
  private insistOn(written: Promise<void>, patienceMs: number): Promise<void> {
    let isOver = false;
    const clearTheWay = async () => {
      while (!isOver && !this.isLost(patienceMs)) await sleep(lookEveryMs);
      if (!isOver) this.transport.giveUpLink();
    };
    void clearTheWay();
    return written.finally(() => {
      isOver = true;
    });
  }

  /**
   * The hub confirms a piece after everything that it was telling by then. It must not be cut short: what it believes to
   * have told it does not tell again over the next link, and hits would be missing.
   */
  private isLost(patienceMs: number): boolean {
    return !this.isHubTelling && performance.now() - (this.sentAtMs ?? Number.POSITIVE_INFINITY) >= patienceMs;
  }

  /** One event after the other. */
  get isHubTelling(): boolean {
    return performance.now() - (this.heardAtMs.at(-telling.events) ?? Number.NEGATIVE_INFINITY) < telling.withinMs;
  }
}
