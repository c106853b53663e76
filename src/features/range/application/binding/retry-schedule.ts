import { delayAt } from '@/core/async';

const delaysMs = [1000, 2000, 5000, 10_000, 30_000];

/** When boards that failed may be tried again. */
export class RetrySchedule {
  private readonly failures = new Map<string, number>();
  private readonly dueAtMs = new Map<string, number>();

  failed(board: string): void {
    const before = this.failures.get(board) ?? 0;
    this.failures.set(board, before + 1);
    this.dueAtMs.set(board, performance.now() + delayAt(delaysMs, before));
  }

  /** Zero when it may be tried now. */
  waitMs(board: string): number {
    return Math.max(0, (this.dueAtMs.get(board) ?? 0) - performance.now());
  }

  forget(board: string): void {
    this.failures.delete(board);
    this.dueAtMs.delete(board);
  }

  forgetAll(): void {
    this.failures.clear();
    this.dueAtMs.clear();
  }

  /** All may be tried at once. Whoever fails again waits longer all the same. */
  allowAll(): void {
    this.dueAtMs.clear();
  }
}
