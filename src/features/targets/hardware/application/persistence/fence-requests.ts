import type { TargetJournalFence } from '../../domain';
import type { PersistenceOptions } from './hardware-persistence-bridge';

const retryMs = 1000;
/** So long a target may stay away, over a restart for example, and its falls still count. */
const missingWithinMs = 20_000;

/** Gets the proof that the hub has told everything that happened before the last game ended. */
export class FenceRequests {
  private readonly options: PersistenceOptions;
  /** There may be a fence now. */
  private readonly changed: () => void;
  private barrierKey: string | undefined;
  private leastNumber = 0;
  private isAsking = false;
  /** Asking did not help: only the hub itself can bring the fence now. */
  private isStalled = false;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private seenAt = 0;
  private patience: ReturnType<typeof setTimeout> | undefined;

  constructor(options: PersistenceOptions, changed: () => void) {
    this.options = options;
    this.changed = changed;
  }

  /** A fence newer than the moment when the barrier was seen first. */
  freshFor(barrierKey: string): TargetJournalFence | undefined {
    const { controller } = this.options;
    if (barrierKey !== this.barrierKey) {
      this.reset();
      this.barrierKey = barrierKey;
      this.seenAt = performance.now();
      this.requireNewer();
    }
    const fence = controller.journalFence;
    if (!fence || fence.fenceNumber < this.leastNumber) return undefined;
    this.isStalled = false;
    return fence;
  }

  /** Whoever is still missing is broken. */
  get isPatienceOver(): boolean {
    const leftMs = this.seenAt + missingWithinMs - performance.now();
    if (leftMs > 0) this.patience ??= setTimeout(this.changed, leftMs);
    return leftMs <= 0;
  }

  requireNewer(): void {
    this.leastNumber = this.options.controller.journalFenceSequence + 1;
  }

  reset(): void {
    this.barrierKey = undefined;
    this.isStalled = false;
    clearTimeout(this.timer);
    this.timer = undefined;
    clearTimeout(this.patience);
    this.patience = undefined;
  }

  async request(): Promise<void> {
    const { controller } = this.options;
    if (controller.hubScanRunning) this.isStalled = true;
    if (this.isAsking || this.isStalled || this.timer || !controller.mayLookForTargets) return;
    const wanted = controller.journalFenceSequence + 1;
    this.leastNumber = Math.max(this.leastNumber, wanted);
    this.isAsking = true;
    try {
      await controller.requestFreshJournalFence();
      const { journalFence } = controller;
      this.isStalled = !journalFence || journalFence.fenceNumber < wanted;
      if (!this.isStalled) this.changed();
    } catch {
      this.retrySoon();
    } finally {
      this.isAsking = false;
    }
  }

  private retrySoon(): void {
    if (this.options.controller.disposed) return;
    this.timer = setTimeout(() => {
      this.timer = undefined;
      this.requireNewer();
      this.changed();
    }, retryMs);
  }
}
