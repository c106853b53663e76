import type { Clock } from '@/platform/ports';

/**
 * The time by which this console compares what boards and targets tell. It starts at the tablet's time and runs on by
 * itself: neither the server nor anybody who sets the tablet's clock moves it. What an earlier run of the console has
 * noted is linked to this one by the tablet's time at both starts.
 */
export class RunningClock {
  private readonly clock: Pick<Clock, 'monotonicUs'>;
  private readonly aheadUs: number;

  constructor(clock: Pick<Clock, 'monotonicUs' | 'wallUs'>) {
    this.clock = clock;
    this.aheadUs = clock.wallUs() - clock.monotonicUs();
  }

  /** Whole microseconds. */
  get nowUs(): number {
    return this.clock.monotonicUs() + this.aheadUs;
  }
}
