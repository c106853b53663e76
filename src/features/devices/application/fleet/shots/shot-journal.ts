import { BoundedMap } from '@/core/async';
import type {
  KeloSourceShotCapture,
  KeloSourceShotEvent,
  KeloSourceShotSessionLostException,
} from '@/features/devices/domain';
import type { ShotMemoryState } from '@/platform/board-connection';

const rememberedShots = 4096;

/** Nothing while the board has not been played with since it was switched on. */
export function sessionOf({ bootId, sessionId }: Pick<ShotMemoryState, 'bootId' | 'sessionId'>): string | undefined {
  return sessionId === null ? undefined : `${bootId}:${sessionId}`;
}

/**
 * What the console knows of one board's shots: the session it reads, the shots it has read but nobody has
 * stored yet, and those that are stored. It outlives links and restarts of the board.
 */
export class ShotJournal {
  /** The board no longer has the session. */
  loss: KeloSourceShotSessionLostException | undefined;
  private session: KeloSourceShotCapture | undefined;
  private unread = 1;
  private closed = false;
  /** Shots that nobody will ever store. */
  private missed: { readonly from: number; readonly to: number } | undefined;
  private readUntilUs = Number.NEGATIVE_INFINITY;
  /** The last session that was read to its end. */
  private settled: string | undefined;
  private readonly unstored = new Map<string, KeloSourceShotEvent>();
  private readonly stored = new BoundedMap<string, true>(rememberedShots);

  /** Its next sequence is the next shot that is not stored, not the next unread one. */
  get capture(): KeloSourceShotCapture | undefined {
    return this.session;
  }

  get nextUnread(): number {
    return this.unread;
  }

  /** The board may forget it: its last shots are read. */
  isSettled(session: string | undefined): boolean {
    return session === undefined || session === this.settled;
  }

  /** There may be shots to read. */
  get isOpen(): boolean {
    return this.session !== undefined && !this.closed;
  }

  get pending(): readonly KeloSourceShotEvent[] {
    return [...this.unstored.values()].sort((a, b) => a.sessionId - b.sessionId || a.sequence - b.sequence);
  }

  /** Every shot that the board fired by then is stored, by the console's running clock. */
  get storedUntilUs(): number {
    const [first] = this.pending;
    if (first) return first.firedBetween?.earliestUs ?? Number.NEGATIVE_INFINITY;
    return this.isOpen ? this.readUntilUs : Number.POSITIVE_INFINITY;
  }

  /** The board had no other shots by then. */
  readUntil(runningUs: number): void {
    this.readUntilUs = runningUs;
  }

  /** Begins a session, or goes on with one. Shots of other sessions can no longer be stored by anybody. */
  open(capture: KeloSourceShotCapture): void {
    this.session = capture;
    this.loss = undefined;
    this.closed = false;
    this.missed = undefined;
    this.readUntilUs = Number.NEGATIVE_INFINITY;
    for (const [key, event] of this.unstored) {
      if (!capture.ownsEvent(event) || event.sequence < capture.nextSequence) this.unstored.delete(key);
    }
    this.unread = capture.nextSequence;
    while (this.unstored.has(`${capture.sessionKey}:${this.unread}`)) this.unread += 1;
  }

  add(event: KeloSourceShotEvent): void {
    if (event.missedBefore) this.missed = { from: this.unread, to: event.sequence };
    this.unstored.set(event.captureKey, event);
    this.unread = event.sequence + 1;
  }

  confirm(captureKey: string): void {
    this.unstored.delete(captureKey);
    this.stored.set(captureKey, true);
    while (this.session && this.isPassed(this.session)) this.session = this.session.advanced();
  }

  private isPassed({ sessionKey, nextSequence }: KeloSourceShotCapture): boolean {
    const { from, to } = this.missed ?? { from: 0, to: 0 };
    return this.stored.has(`${sessionKey}:${nextSequence}`) || (nextSequence >= from && nextSequence < to);
  }

  /** Everything is read. What is still unstored can be confirmed afterwards. */
  finish(): void {
    const last = this.session;
    this.settled = last && sessionOf(last);
    this.session = undefined;
    for (const [key, event] of this.unstored) if (!last?.ownsEvent(event)) this.unstored.delete(key);
  }

  /**
   * The loss has been told and there is nothing more to read. The place in the session stays: the runtime
   * counts the missing shots from it.
   */
  closeLost(): void {
    this.closed = true;
  }

  /** Leaves the shots that were read. */
  drop(): void {
    this.session = undefined;
    this.loss = undefined;
  }

  forget(): void {
    this.drop();
    this.unstored.clear();
  }
}
