import type { Work } from './serial-queue';

/** The time in which something stands, a link for example. Every wait inside it fails at once when it ends. */
export class Lifetime {
  private readonly listeners = new Set<(reason: Error) => void>();
  private reason: Error | undefined;

  get open(): boolean {
    return this.reason === undefined;
  }

  /** Throws the reason of the end. */
  check(): void {
    if (this.reason) throw this.reason;
  }

  async run<T>(work: Work<T>): Promise<T> {
    this.check();
    let stop = () => {};
    const ended = new Promise<never>((_, reject) => {
      stop = this.onEnded(reject);
    });
    try {
      const result = await Promise.race([work(), ended]);
      this.check();
      return result;
    } finally {
      stop();
    }
  }

  /** The listener is called once, or never when the end has already come. */
  onEnded(listener: (reason: Error) => void): () => void {
    if (this.open) this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** Only the first end counts. */
  end(reason: Error): void {
    if (this.reason) return;
    this.reason = reason;
    const listeners = [...this.listeners];
    this.listeners.clear();
    for (const listener of listeners) listener(reason);
  }
}
