import type { Presence } from './presence';

/** How this console tries to get a link to a gun. */
export class Calls {
  /** In a row. */
  failures = 0;
  isUnderWay = false;
  private dueUs = 0;

  /** It may have been helped, or somebody waits: whatever it has failed at before, it is called at once. */
  forgive(): void {
    this.failures = 0;
    this.dueUs = 0;
  }

  failed(nowUs: number): void {
    this.dueUs = nowUs;
    this.failures += 1;
  }

  /** Whoever has it comes first, or somebody has to help. */
  pause(nowUs: number, forMs: number): void {
    this.dueUs = nowUs + forMs * 1000;
  }

  isPaused(nowUs: number): boolean {
    return this.dueUs > nowUs;
  }

  /** It was there since the last call. */
  mayReach(presence: Presence, nowUs: number): boolean {
    return !this.isUnderWay && !this.isPaused(nowUs) && presence.mayBeThere(nowUs, this.dueUs);
  }
}
