/** Steps towards the tick until one was passed, and closely before it from then on. */
const stepsMs = { seeking: 8, found: 2 };
/** More than a radio's ticks are apart. */
const mostMs = 60;
/** Whoever answers so fast has no ticks that matter. */
const fastMs = 8;

/**
 * When to ask a device for its time. A radio sends at its ticks only, and an answer comes with one: who asks at any time
 * waits for the next tick and hears the answer at the one after it, who asks shortly before a tick waits least and learns
 * most. How much longer an answer took than the fastest one tells how much later the next question should leave.
 */
export class QuestionPace {
  private fastestMs = Number.POSITIVE_INFINITY;
  private lastMs = Number.POSITIVE_INFINITY;
  private laterMs = 0;
  private stepMs = stepsMs.seeking;

  answered(tookMs: number): void {
    // Right after an answer a question waits from one tick to the next, and its answer once more.
    if (this.lastMs === Number.POSITIVE_INFINITY) this.laterMs = tookMs / 2 - stepsMs.found;
    else this.follow(tookMs);
    this.lastMs = tookMs;
  }

  /** From the last answer to the next question. */
  pauseMs(leastMs: number): number {
    return this.fastestMs < fastMs ? leastMs : leastMs + Math.max(this.laterMs, 0);
  }

  private follow(tookMs: number): void {
    if (tookMs > this.lastMs + stepsMs.seeking) this.stepMs = stepsMs.found;
    this.fastestMs = Math.min(this.fastestMs, tookMs);
    this.laterMs += Math.max(tookMs - this.fastestMs - this.stepMs, this.stepMs);
    // There the same place before a tick comes again.
    while (this.laterMs > mostMs) this.laterMs -= Math.max(this.fastestMs, fastMs);
  }
}
