import { SerialQueue } from '@/core/async';
import { unawaited } from '@/core/log';
import { type BoardConnection, BoardLinkError } from '@/platform/board-connection';
import { Schedule } from './schedule';

/** One link to a board, from the connection to its loss. Nothing of it outlives the link. */
export class BoardLink {
  readonly connection: BoardConnection;
  readonly schedule = new Schedule();
  /** A due safety stop is being carried out. */
  recovering = false;
  private readonly gate = new SerialQueue();
  private readonly questions = new SerialQueue();
  private readonly callers = new Set<(error: Error) => void>();
  /** Since when somebody waits without any answer. */
  private quietSinceMs = performance.now();
  private over = false;

  constructor(connection: BoardConnection) {
    this.connection = connection;
  }

  get open(): boolean {
    return !this.over;
  }

  /** Nobody waits for an answer. */
  get isIdle(): boolean {
    return this.callers.size === 0 && this.gate.pending === 0 && this.questions.pending === 0;
  }

  /** One operation at a time, in the order of the calls. Fails at once when the link is lost. */
  run<T>(work: (connection: BoardConnection) => Promise<T>): Promise<T> {
    if (this.gate.pending === 0) this.quietSinceMs = performance.now();
    return this.gate.run(() => this.besides(work));
  }

  /**
   * Questions to the shot memory, one after another: a stop must not wait for their answers. They wait for it, since the
   * radio carries one thing at a time, and a stop that got no answer is sent again.
   */
  ask<T>(question: () => Promise<T>): Promise<T> {
    if (this.isIdle) this.quietSinceMs = performance.now();
    return this.questions.run(async () => {
      while (this.gate.pending > 0) await this.gate.idle();
      return this.besides(question);
    });
  }

  /** For what takes minutes, or waits for a person: other operations go in between. */
  async besides<T>(work: (connection: BoardConnection) => Promise<T>): Promise<T> {
    if (this.over) throw linkLost();
    return new Promise((resolve, reject) => {
      this.callers.add(reject);
      work(this.connection)
        .then(resolve, reject)
        .finally(() => {
          this.quietSinceMs = performance.now();
          this.callers.delete(reject);
        });
    });
  }

  /** So long nothing was heard of the board that is waited for. */
  get silentForMs(): number {
    const isAwaited = this.gate.pending > 0 || this.questions.pending > 0;
    return isAwaited ? performance.now() - Math.max(this.quietSinceMs, this.connection.answeredAtMs) : 0;
  }

  /** The link is lost, or given up. */
  end(): void {
    if (this.over) return;
    this.over = true;
    this.schedule.end();
    for (const reject of this.callers) reject(linkLost());
    this.callers.clear();
  }

  hangUp(): void {
    this.end();
    unawaited(this.connection.close(), `hang up ${this.connection.id}`);
  }
}

function linkLost(): BoardLinkError {
  return new BoardLinkError('disconnected', 'The link to the board is lost.');
}

export function isLinkLost(error: unknown): boolean {
  return error instanceof BoardLinkError && error.kind === 'disconnected';
}

export function isUnfit(error: unknown): boolean {
  return error instanceof BoardLinkError && error.kind === 'unfit';
}

/** Whatever gets no answer ends its link. */
export function endsLink(error: unknown): boolean {
  return isLinkLost(error) || (error instanceof BoardLinkError && error.kind === 'timeout');
}

/** A board that refuses to tell something is still a board; one that does not answer has to be linked anew. */
export async function whereOffered<T>(reading: Promise<T>): Promise<T | undefined> {
  try {
    return await reading;
  } catch (error) {
    if (error instanceof BoardLinkError && (error.kind === 'rejected' || error.kind === 'malformed')) return undefined;
    throw error;
  }
}
