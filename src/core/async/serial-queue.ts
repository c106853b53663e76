export type Work<T> = () => Promise<T>;

/** Runs work one at a time in the order of the calls. A failure reaches only its own caller. */
export class SerialQueue {
  private tail: Promise<unknown> = Promise.resolve();
  private waiting = 0;

  /** Work that has not ended, the running one included. */
  get pending(): number {
    return this.waiting;
  }

  run<T>(work: Work<T>): Promise<T> {
    this.waiting += 1;
    const result = this.tail.then(work).finally(() => {
      this.waiting -= 1;
    });
    this.tail = result.catch(() => undefined);
    return result;
  }

  /** Completes when everything queued until now has ended. */
  async idle(): Promise<void> {
    await this.tail;
  }
}
