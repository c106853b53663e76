import type { Clock } from '@/platform/ports';

const checkEveryMs = 1000;
const sleepFromMs = 1000;

/**
 * The browser's steady clock stands still while the device sleeps. The wall clock does not: where it has
 * run ahead by more than a second since the last look, the device has slept that long. Or somebody has set it: a browser
 * does not tell the one from the other.
 */
export class WebClock implements Clock {
  private wallMs = Date.now();
  private steadyMs = performance.now();
  private sleptMs = 0;

  constructor() {
    // Looks often, so that the small corrections of a wall clock never add up to a sleep.
    setInterval(() => this.countSleep(), checkEveryMs);
  }

  wallUs(): number {
    return Date.now() * 1000;
  }

  monotonicUs(): number {
    this.countSleep();
    return Math.round((this.steadyMs + this.sleptMs) * 1000);
  }

  assumedSleepUs(): number {
    this.countSleep();
    return Math.round(this.sleptMs * 1000);
  }

  private countSleep(): void {
    const wallMs = Date.now();
    const steadyMs = performance.now();
    const gapMs = wallMs - this.wallMs - (steadyMs - this.steadyMs);
    if (gapMs > sleepFromMs) this.sleptMs += gapMs;
    this.wallMs = wallMs;
    this.steadyMs = steadyMs;
  }
}
