import type { EquipmentUse } from '@/features/devices/application/equipment-use';
import type { LocationHits } from '../hardware/application/hits/location-hits';
import type { TargetHubController } from '../hardware/application/target-hub-controller';

/** Whoever needs it has found it by then. */
const offeredMs = 10_000;
/** Whoever has just worked with a target looks at it, and goes on. */
const inHandMs = 120_000;

interface Sources {
  readonly hub: Pick<TargetHubController, 'link' | 'demonstration'>;
  readonly hits: Pick<LocationHits, 'areWaitingForHub'>;
  readonly equipmentUse: Pick<EquipmentUse, 'isWanted'>;
  /** Somebody plays here, or a target moves. */
  readonly isAtWork: () => boolean;
  readonly gunsOfOthers: () => number;
}

/**
 * The hub has one link, and its targets count for whoever plays. When a game begins at another console, one that only
 * looks at the targets lets go of the hub; whoever is at work does so afterwards.
 */
export class OfferedHub {
  private readonly sources: Sources;
  private gunsOfOthers = 0;
  private isMissed = false;
  private usedAtMs = Number.NEGATIVE_INFINITY;
  private offer: ReturnType<typeof setTimeout> | undefined;

  constructor(sources: Sources) {
    this.sources = sources;
  }

  /**
   * Somebody works here, and it is not left to others. Whoever has played waits for the hits that it has still to tell of;
   * whoever has stopped it, for its obedience.
   */
  get isInUse(): boolean {
    const { hub, hits, equipmentUse } = this.sources;
    const isOwed = hits.areWaitingForHub || hub.demonstration.isStopping;
    return (equipmentUse.isWanted && this.offer === undefined) || isOwed;
  }

  /** Somebody has done something to the hub or a target. */
  used(): void {
    this.usedAtMs = performance.now();
  }

  /** For each change of the link, of the guns, and of the games here. */
  follow(): void {
    const { hub, isAtWork } = this.sources;
    const gunsOfOthers = this.sources.gunsOfOthers();
    // Somebody begins to play at another console.
    if (gunsOfOthers > this.gunsOfOthers) this.isMissed = true;
    this.gunsOfOthers = gunsOfOthers;
    const isNeeded = isAtWork() || performance.now() - this.usedAtMs < inHandMs;
    if (isNeeded) this.end();
    else if (this.isMissed && hub.link.session) {
      this.isMissed = false;
      this.offer = setTimeout(() => this.end(), offeredMs);
      hub.link.followUse();
    }
  }

  dispose(): void {
    clearTimeout(this.offer);
  }

  private end(): void {
    if (this.offer === undefined) return;
    clearTimeout(this.offer);
    this.offer = undefined;
    this.sources.hub.link.followUse();
  }
}
