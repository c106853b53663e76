import type { Clock } from '@/platform/ports';

/** Stands still until it is moved. */
export class ManualClock implements Clock {
  private wall: number;
  private monotonic: number;

  constructor(wallUs = Date.UTC(2025, 0, 15, 9) * 1000, monotonicUs = 1_000_000) {
    this.wall = wallUs;
    this.monotonic = monotonicUs;
  }

  wallUs(): number {
    return this.wall;
  }

  monotonicUs(): number {
    return this.monotonic;
  }

  assumedSleepUs(): number {
    return 0;
  }

  /** Time passes, also while the device sleeps. */
  advance(us: number): void {
    this.wall += us;
    this.monotonic += us;
  }

  /** Somebody sets the device's clock. */
  setWall(us: number): void {
    this.wall = us;
  }
}
