/*
 * Gathers the new shots of one lane in memory and turns them into a checkpoint. `add` and `move`
 * advance `next`, while `before` keeps the state the draft began with. `checkpoint` combines the
 * two, depending on whether events were added.
 */
import type { Instant } from '@/core/time/instant';
import type { KeloSourceShotEvent } from '@/features/devices/domain';
import {
  maxPendingShots,
  type RangeShotCheckpoint,
  RangeShotPendingBatch,
  type RangeShotPosition,
  type ShotEvent,
} from '@/features/range/domain';

/** A lane while shots are added to it. */
export class LaneDraft {
  /** Where the lane stands with them. */
  next: RangeShotCheckpoint;
  private readonly before: RangeShotCheckpoint;
  private readonly events: ShotEvent[] = [];
  private readonly sourceEvents: KeloSourceShotEvent[] = [];
  private durable = false;

  constructor(checkpoint: RangeShotCheckpoint) {
    this.before = checkpoint;
    this.next = checkpoint;
  }

  get hasChanged(): boolean {
    return this.next !== this.before;
  }

  /** Whatever else has changed can wait for a later write. */
  get mustBeStored(): boolean {
    return this.durable;
  }

  hasRoom(shots: number): boolean {
    return this.events.length + shots <= maxPendingShots;
  }

  move(changes: Partial<RangeShotPosition>, { durable = true } = {}): void {
    this.next = this.next.with(changes);
    // Once set it stays set: a later move that could wait does not take back an earlier one that
    // cannot.
    this.durable ||= durable;
  }

  /** The shot takes the lane's next index. */
  add(event: ShotEvent, sourceEvent?: KeloSourceShotEvent): void {
    this.events.push(event);
    if (sourceEvent) this.sourceEvents.push(sourceEvent);
    // A shot without a source event leaves the last source sequence as it was.
    this.move({
      nextShotIndex: event.shotIndex + 1,
      lastEventAt: event.shotAt,
      lastSourceSequence: sourceEvent?.sequence ?? this.next.lastSourceSequence,
    });
  }

  checkpoint(updatedAt: Instant): RangeShotCheckpoint {
    const next = this.next.with({ updatedAt });
    if (this.events.length === 0) return next;
    const { events, sourceEvents } = this;
    // Built on `before`, so the lane's own position stays behind while the batch carries the new
    // position along with its events.
    return this.before.with({ pendingBatch: new RangeShotPendingBatch({ ...next, events, sourceEvents }) });
  }
}
