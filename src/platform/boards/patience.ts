/** In a hall an answer may take 600 ms at any time. */
const leastMs = 800;
const remembered = 2;

/**
 * How long a board may be silent while its gun is to be stopped, before its link is taken for dead. A weak link is slow for
 * good: whoever hung up on each of its late answers would never get the gun blocked.
 */
export class Patience {
  /** When it was heard last. */
  answeredAtMs = Number.NEGATIVE_INFINITY;
  private lastMs: readonly number[] = [];

  /** A single late answer says nothing, so the quickest of the last ones counts. */
  get ms(): number {
    return this.lastMs.length === 0 ? leastMs : Math.max(leastMs, 2 * Math.min(...this.lastMs));
  }

  /** Everything that is asked before a stop would keep the gun live for seconds. */
  get isSlow(): boolean {
    return this.ms > leastMs;
  }

  async measure<T>(answer: Promise<T>): Promise<T> {
    const askedAtMs = performance.now();
    const result = await answer;
    this.answeredAtMs = performance.now();
    this.lastMs = [...this.lastMs, this.answeredAtMs - askedAtMs].slice(-remembered);
    return result;
  }
}
