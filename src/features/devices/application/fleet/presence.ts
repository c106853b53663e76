/** Others only look at a board for shorter than that: one that is silent for longer has been taken, or is off. */
const goneUs = 4e6;
/** Boards that are there are heard several times a second. So long at least it takes another console to begin a game on one. */
const touchedUs = 600e3;

/** Whether a board is there, and free for everybody: only then it advertises. */
export class Presence {
  heardAtUs = Number.NEGATIVE_INFINITY;
  /** The machine could not tell the last time whether it is there. */
  isAssumed = false;
  /** Since when it is there without a break, but for links of this console. */
  freeSinceUs = Number.NEGATIVE_INFINITY;
  /** When another console last had a link to it, if only for a moment. */
  touchedAtUs = Number.NEGATIVE_INFINITY;
  private linkedUntilUs = Number.NEGATIVE_INFINITY;

  /** Gives whether it had been gone. */
  hear(nowUs: number, isAssumed: boolean): boolean {
    const silentForUs = this.silentForUs(nowUs);
    const wasGone = silentForUs >= goneUs || (this.isAssumed && !isAssumed);
    if (silentForUs > touchedUs) this.touchedAtUs = nowUs;
    if (silentForUs >= goneUs) this.freeSinceUs = nowUs;
    this.heardAtUs = nowUs;
    this.isAssumed = isAssumed;
    return wasGone;
  }

  linkEnded(nowUs: number): void {
    this.linkedUntilUs = nowUs;
  }

  /** It was switched off, or carried away, over a link of this console: nobody else can have it since. */
  get wentFromHere(): boolean {
    return this.linkedUntilUs > this.heardAtUs;
  }

  silentForUs(nowUs: number): number {
    return nowUs - Math.max(this.heardAtUs, this.linkedUntilUs);
  }

  isTouched(nowUs: number): boolean {
    return this.silentForUs(nowUs) > touchedUs;
  }

  isGone(nowUs: number): boolean {
    return this.silentForUs(nowUs) >= goneUs;
  }
}
