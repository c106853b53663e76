/** Who is there is heard several times a second. So long at least it takes others to arm a gun. */
const silentUs = 600e3;
/** Others only look at a gun for shorter than that: one that is silent for longer has been taken, or is off. */
const goneUs = 4e6;
/** Some advertise rarely, or are hardly heard: a silence lasts longer than so many of a gun's usual pauses. */
const usualPauses = 4;

/** Whether a gun is there, and free for everybody: only then it advertises. */
export class Presence {
  /** The machine could not know the last time whether it is there. */
  isAssumed = false;
  /** When its last silence ended: somebody else may have armed it. */
  silentUntilUs = Number.NEGATIVE_INFINITY;
  /** The same of one that was longer than a look. */
  touchedUntilUs = Number.NEGATIVE_INFINITY;
  /** And of one so long that it was taken, or off. */
  goneUntilUs = Number.NEGATIVE_INFINITY;
  /** It was switched off, or carried away, over a link of this console: nobody else can have it since. */
  wentFromHere = false;
  /** When it was heard for the first time. */
  metAtUs = Number.POSITIVE_INFINITY;
  private seenAtUs = Number.NEGATIVE_INFINITY;
  private pauseUs = 0;
  /** Others take hardly longer than that to look at it. */
  private looksUs = 0;

  /** Gives whether it had been gone. */
  hear(nowUs: number, isAssumed: boolean): boolean {
    const silentForUs = this.silentForUs(nowUs);
    const wasGone = this.isGone(nowUs);
    this.isAssumed = isAssumed;
    this.metAtUs = Math.min(this.metAtUs, nowUs);
    if (this.isSilent(nowUs)) this.silentUntilUs = nowUs;
    if (this.isTouched(nowUs)) this.touchedUntilUs = nowUs;
    if (wasGone) this.goneUntilUs = nowUs;
    else this.pauseUs += (silentForUs - this.pauseUs) / 4;
    this.seenAtUs = nowUs;
    this.wentFromHere = false;
    return wasGone;
  }

  /** `isLost`: nobody here has hung up. */
  linkEnded(nowUs: number, isLost: boolean): void {
    this.seenAtUs = nowUs;
    this.wentFromHere = isLost;
  }

  /** This console has just done no more. Otherwise two would look in turns, each because the other one did. */
  wasOnlyLookedAt(nowUs: number): void {
    this.looksUs = 1.5 * this.silentForUs(nowUs);
  }

  /** It may be called: it was there after `sinceUs`, and just now. */
  mayBeThere(nowUs: number, sinceUs = Number.NEGATIVE_INFINITY): boolean {
    return this.seenAtUs > sinceUs && this.silentForUs(nowUs) < goneUs;
  }

  silentForUs(nowUs: number): number {
    return nowUs - this.seenAtUs;
  }

  /** Nobody knows what it allows just now. */
  isSilent(nowUs: number): boolean {
    return this.silentForUs(nowUs) >= Math.max(silentUs, usualPauses * this.pauseUs);
  }

  isGone(nowUs: number): boolean {
    return this.isTouched(nowUs) && this.silentForUs(nowUs) >= goneUs;
  }

  private isTouched(nowUs: number): boolean {
    return this.isSilent(nowUs) && this.silentForUs(nowUs) >= this.looksUs;
  }
}
