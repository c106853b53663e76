const firstDelayMs = 2000;
const maxDelayMs = 300_000;

interface Pause {
  readonly failures: number;
  readonly until: number;
}

/** Which streams the server could not take lately, and until when each is left alone. */
export class Backoff {
  private readonly pauses = new Map<string, Pause>();

  isPaused(stream: string): boolean {
    return (this.pauses.get(stream)?.until ?? 0) > performance.now();
  }

  pausedStreams(): readonly string[] {
    return [...this.pauses.keys()].filter((stream) => this.isPaused(stream));
  }

  /** In a row. */
  failures(stream: string): number {
    return this.pauses.get(stream)?.failures ?? 0;
  }

  /** The pause grows with each failure, unless the server names its own. */
  failed(stream: string, serverDelayMs?: number): void {
    const failures = this.failures(stream) + 1;
    const delayMs = Math.min(maxDelayMs, firstDelayMs * 2 ** (failures - 1)) * (0.8 + 0.4 * Math.random());
    this.pauses.set(stream, { failures, until: performance.now() + (serverDelayMs ?? delayMs) });
  }

  succeeded(stream: string): void {
    this.pauses.delete(stream);
  }
}
