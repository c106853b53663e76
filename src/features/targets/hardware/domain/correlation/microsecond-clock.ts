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

export interface ClockDomainEstimateInit {
  readonly bootId: number;
  /** Added to a reading of the hub's clock it gives the time line. */
  readonly offsetUs: number;
  readonly uncertaintyUs: number;
  readonly sampledAtUs: number;
}

/** How the clock of a hub stands to the time line, from its start to its next one. */
export class ClockDomainEstimate implements ClockDomainEstimateInit {
  readonly bootId: number;
  readonly offsetUs: number;
  readonly uncertaintyUs: number;
  readonly sampledAtUs: number;

  constructor(init: ClockDomainEstimateInit) {
    this.bootId = init.bootId;
    this.offsetUs = init.offsetUs;
    this.uncertaintyUs = init.uncertaintyUs;
    this.sampledAtUs = init.sampledAtUs;
  }

  /** The clocks drift apart with the distance from the sample. */
  uncertaintyAtDeviceUs(deviceUs: number): number {
    return this.uncertaintyUs + Math.abs(deviceUs + this.offsetUs - this.sampledAtUs) * driftPerUs;
  }
}
