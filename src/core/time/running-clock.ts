import type { Clock } from '@/platform/ports';
import { middleOf, type TimeSpan } from './device-clock';

/** Until then a device may say whether the tablet has slept. After that it counts as slept: nobody knows otherwise. */
const longestDoubtUs = 60_000_000;

/** A device was asked for its time, by this clock. */
interface Question {
  readonly askedUs: number;
  readonly answeredUs: number;
}

/**
 * The time by which this console compares what boards and targets tell. It starts at the tablet's time and runs on by
 * itself: neither the server nor anybody who sets the tablet's clock moves it. What an earlier run of the console has
 * noted is linked to this one by the tablet's time at both starts.
 *
 * A browser cannot tell a sleep of the tablet from a clock that was set forward, as Android does by itself. Devices can:
 * they have gone on counting. So time that was perhaps slept passes here only when the first of them says so.
 */
export class RunningClock {
  private readonly clock: Clock;
  private readonly aheadUs: number;
  private sleptUs = 0;
  /** Of the sleep that the tablet assumes: it has passed here, or it was none. */
  private decidedUs: number;
  private inDoubtSinceUs: number | undefined;

  constructor(clock: Clock) {
    this.clock = clock;
    this.decidedUs = clock.assumedSleepUs();
    this.aheadUs = clock.wallUs() - this.awakeUs;
  }

  /** Whole microseconds. */
  get nowUs(): number {
    this.lookForSleep();
    return this.presentUs;
  }

  /** Passes only while the tablet is awake: for whoever waits for an answer. */
  get awakeUs(): number {
    return this.clock.monotonicUs() - this.clock.assumedSleepUs();
  }

  /** The tablet may have slept, and no device has said yet whether it has. */
  get isInDoubt(): boolean {
    this.lookForSleep();
    return this.inDoubtSinceUs !== undefined;
  }

  /**
   * Each answer of a device passes here first. `expected`: when it was given, by what was known of the device's clock.
   * Gives when it was asked in truth; nothing when the tablet may have slept meanwhile: nobody can learn from that answer.
   */
  check({ askedUs, answeredUs }: Question, expected: TimeSpan | undefined): Question | undefined {
    if (!this.isInDoubt) return { askedUs, answeredUs };
    if (askedUs < (this.inDoubtSinceUs ?? 0)) return undefined;
    const unnoticedUs = expected ? middleOf(expected) - (askedUs + answeredUs) / 2 : Number.POSITIVE_INFINITY;
    const passedUs = unnoticedUs > this.assumedUs / 2 ? this.assumedUs : 0;
    this.decide(passedUs);
    return { askedUs: askedUs + passedUs, answeredUs: answeredUs + passedUs };
  }

  private get presentUs(): number {
    return this.awakeUs + this.aheadUs + this.sleptUs;
  }

  private get assumedUs(): number {
    return this.clock.assumedSleepUs() - this.decidedUs;
  }

  private lookForSleep(): void {
    if (this.assumedUs === 0) return;
    this.inDoubtSinceUs ??= this.presentUs;
    if (this.presentUs - this.inDoubtSinceUs > longestDoubtUs) this.decide(this.assumedUs);
  }

  private decide(passedUs: number): void {
    this.decidedUs += this.assumedUs;
    this.sleptUs += passedUs;
    this.inDoubtSinceUs = undefined;
  }
}
