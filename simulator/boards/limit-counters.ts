/*
 * Counts down the shots and seconds granted to a board. A shot lowers the first counter and starts
 * a one-second interval, which lowers the second and reports each change through the callback.
 * Only a grant of 0/0 ends that interval.
 */
import type { BoardLimits } from '@/platform/board-connection';

const UNLIMITED = 255;
const BLOCKED: BoardLimits = { shots: 0, timeSeconds: 0 };

/** The shots and seconds that a board still allows. The first shot starts the seconds. */
export class LimitCounters {
  private left = BLOCKED;
  private seconds?: ReturnType<typeof setInterval>;
  private readonly secondPassed: () => void;

  constructor(secondPassed: () => void) {
    this.secondPassed = secondPassed;
  }

  get value(): BoardLimits {
    return this.left;
  }

  get allowsShot(): boolean {
    return this.left.shots > 0 && this.left.timeSeconds > 0;
  }

  /** Running seconds run on, unless both counters are 0. */
  set(limits: BoardLimits): void {
    this.left = { shots: limits.shots, timeSeconds: limits.timeSeconds };
    if (isBlocked(limits)) this.stopSeconds();
  }

  block(): void {
    this.set(BLOCKED);
  }

  takeShot(): void {
    this.left = { ...this.left, shots: oneLess(this.left.shots) };
    // A later shot keeps the running interval, so no second is counted twice.
    this.seconds ??= setInterval(() => this.takeSecond(), 1000);
  }

  private takeSecond(): void {
    const timeSeconds = oneLess(this.left.timeSeconds);
    // At 0 and at 255 nothing changes, so nobody is told. The interval stays, and a later grant of
    // 9/28 counts down without a new shot.
    if (timeSeconds === this.left.timeSeconds) return;
    this.left = { ...this.left, timeSeconds };
    this.secondPassed();
  }

  private stopSeconds(): void {
    clearInterval(this.seconds);
    this.seconds = undefined;
  }
}

export function isBlocked({ shots, timeSeconds }: BoardLimits): boolean {
  return shots === 0 && timeSeconds === 0;
}

function oneLess(counter: number): number {
  return counter === UNLIMITED ? counter : Math.max(counter - 1, 0);
}
