import { addMs, type Instant } from '@/core/time/instant';
import type { Remainders } from './remainders';
import type { StoredGame } from './stored-game';

const correctionWindowMs = 30_000;

/** The time in which a one-lane game that ran out may still get more shots or seconds. */
export class RangeShotCorrectionWindow {
  readonly totalMs = correctionWindowMs;
  readonly remainingMs: number;

  constructor(remainingMs: number) {
    this.remainingMs = remainingMs;
  }

  get remainingSeconds(): number {
    return Math.ceil(this.remainingMs / 1000);
  }

  /** From 0 to 1. */
  get progress(): number {
    return Math.min(Math.max((this.totalMs - this.remainingMs) / this.totalMs, 0), 1);
  }
}

interface Sources {
  readonly stored: StoredGame;
  readonly remainders: Remainders;
  readonly now: () => Instant;
  readonly changed: () => void;
  /** Asks again whether the game is over. */
  readonly checkLimits: () => void;
}

/** Opens when a one-lane game runs out. A window that was open goes on after a restart. */
export class CorrectionWindow {
  private readonly sources: Sources;
  private end: Instant | undefined;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private refused = false;
  private edits = 0;

  constructor(sources: Sources) {
    this.sources = sources;
  }

  get shown(): RangeShotCorrectionWindow | undefined {
    return this.isOpen && !this.refused ? new RangeShotCorrectionWindow(this.leftMs) : undefined;
  }

  private get leftMs(): number {
    const leftMs = Math.floor(((this.end ?? 0) - this.sources.now()) / 1000);
    return Math.min(Math.max(0, leftMs), correctionWindowMs);
  }

  get wasOpened(): boolean {
    return this.end !== undefined;
  }

  get isOpen(): boolean {
    return this.end !== undefined && this.end > this.sources.now();
  }

  /** Nothing can be corrected any more. */
  get isOver(): boolean {
    return this.refused || (this.end !== undefined && this.leftMs === 0);
  }

  /** When the lane ran out, as far as that is known. */
  get openedAt(): Instant | undefined {
    return this.end === undefined ? undefined : addMs(this.end, -correctionWindowMs);
  }

  /** Opens the window or goes on with an open one. False: its time is over, or this game gets none. */
  openOrGoOn(): boolean {
    if (this.refused) return false;
    this.end ??= this.open();
    if (!this.isOpen) return false;
    if (this.timer === undefined) {
      this.wakeAtEnd();
      this.sources.changed();
    }
    return true;
  }

  /** The lane can be played again, or the game is over. The next time it runs out a new window opens. */
  close(): void {
    const { wasOpened } = this;
    this.reset();
    if (wasOpened) {
      this.sources.stored.changeUnawaited((state) => state.copyWith({ shotLimitCorrectionDeadlineUtc: undefined }));
    }
  }

  /** In memory only: a restart still finds a window that was open. */
  reset(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.end = undefined;
    this.refused = false;
  }

  /** As an earlier run has left it. */
  restore(end: Instant | undefined): void {
    this.end = end;
  }

  /** A lane that ran out while nobody could correct it gets no time for that now. */
  refuse(isRefused: boolean): void {
    this.refused = isRefused;
  }

  /** The operator is choosing what to add. */
  beginEdit(): void {
    this.edits += 1;
    this.sources.changed();
  }

  endEdit(): void {
    if (this.edits === 0) return;
    this.edits -= 1;
    if (this.edits === 0) this.sources.checkLimits();
    this.sources.changed();
  }

  private open(): Instant {
    const { now, stored, remainders } = this.sources;
    const end = addMs(now(), correctionWindowMs);
    // The boards' counters tell what ran out, until somebody stops the boards.
    stored.changeUnawaited((state) =>
      state.copyWith({
        devices: remainders.counted(state),
        shotLimitCorrectionDeadlineUtc: end,
        shotExhaustionProofInvalidated: false,
      }),
    );
    return end;
  }

  private wakeAtEnd(): void {
    const { now, changed, checkLimits } = this.sources;
    this.timer = setTimeout(() => {
      this.timer = undefined;
      // Also when the server's clock was set back meanwhile.
      this.end = Math.min(this.end ?? now(), now()) as Instant;
      changed();
      checkLimits();
    }, this.leftMs);
  }
}
