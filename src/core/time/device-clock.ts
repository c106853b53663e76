/** What two quartz clocks may drift apart. */
const driftRate = 100e-6;
/** Both sides count in whole ticks: so far their bounds may seem to cross. */
const roundingUs = 100;
const mostWitnesses = 256;

/** Something happened between these two moments of the console's running clock. */
export interface TimeSpan {
  readonly earliestUs: number;
  readonly latestUs: number;
}

interface Exchange {
  readonly sentUs: number;
  readonly receivedUs: number;
  readonly toldUs: number;
  readonly heardUs: number;
}

/**
 * How a device's clock stands to the console's. The difference lies above every "sent here less received there" and below
 * every "heard here less sent there": each message can only narrow it, also for what happened shortly before, and a slow
 * radio spoils nothing.
 */
export class DeviceClock {
  private least = new Bound();
  /** Of the difference with its sign turned. */
  private most = new Bound();

  /** A question left here, was received and answered there, and the answer was heard here. */
  exchanged({ sentUs, receivedUs, toldUs, heardUs }: Exchange): void {
    this.heard(heardUs, toldUs);
    const differenceUs = sentUs - receivedUs;
    if (differenceUs > -this.most.at(receivedUs) + roundingUs) {
      this.forget();
      this.heard(heardUs, toldUs);
    }
    this.least.add(differenceUs, receivedUs);
  }

  /** What the device has told was true there at `thereUs`, and was heard here at `hereUs`. */
  heard(hereUs: number, thereUs: number): void {
    const differenceUs = hereUs - thereUs;
    if (differenceUs < this.least.at(thereUs) - roundingUs) this.forget();
    this.most.add(-differenceUs, thereUs);
  }

  /** When the device's clock showed `thereUs`. Nothing before there was a message each way. */
  at(thereUs: number): TimeSpan | undefined {
    const [a, b] = [thereUs + this.least.at(thereUs), thereUs - this.most.at(thereUs)];
    return Number.isFinite(a) && Number.isFinite(b)
      ? { earliestUs: Math.min(a, b), latestUs: Math.max(a, b) }
      : undefined;
  }

  /** One of the clocks has been set. */
  private forget(): void {
    this.least = new Bound();
    this.most = new Bound();
  }
}

/** A value that is known to be at least as large as each witness says, less what the clocks may have drifted since or until then. */
class Bound {
  private witnesses: readonly { readonly value: number; readonly atUs: number }[] = [];

  at(us: number): number {
    return this.witnesses.reduce(
      (best, { value, atUs }) => Math.max(best, value - driftRate * Math.abs(us - atUs)),
      -Infinity,
    );
  }

  add(value: number, atUs: number): void {
    if (value <= this.at(atUs)) return;
    const others = this.witnesses.filter((one) => one.value > value - driftRate * Math.abs(one.atUs - atUs));
    this.witnesses = [...others.slice(1 - mostWitnesses), { value, atUs }];
  }
}

export const middleOf = ({ earliestUs, latestUs }: TimeSpan): number => (earliestUs + latestUs) / 2;
export const halfWidthOf = ({ earliestUs, latestUs }: TimeSpan): number => (latestUs - earliestUs) / 2;
