import { kept, record } from '@/core/record';
import type { Instant } from '@/core/time/instant';

/** The one time line on which shots and hits meet: microseconds since 1970 by the clock of the range's server. */
export interface MicrosecondClock {
  readonly nowUs: number;
}

export class UtcMicrosecondClock implements MicrosecondClock {
  private readonly nowUtc: () => Instant;

  constructor(nowUtc: () => Instant) {
    this.nowUtc = nowUtc;
  }

  get nowUs(): number {
    return this.nowUtc();
  }
}

const driftPerUs = 100 / 1_000_000;

const estimate = {
  bootId: kept<number>(),
  /** Added to a reading of the hub's clock it gives the time line. */
  offsetUs: kept<number>(),
  uncertaintyUs: kept<number>(),
  sampledAtUs: kept<number>(),
};

/** How the clock of a hub stands to the time line, from its start to its next one. */
export class ClockDomainEstimate extends record(estimate) {
  /** The clocks drift apart with the distance from the sample. */
  uncertaintyAtDeviceUs(deviceUs: number): number {
    return this.uncertaintyUs + Math.abs(deviceUs + this.offsetUs - this.sampledAtUs) * driftPerUs;
  }
}
