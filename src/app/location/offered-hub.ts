import type { TargetHub } from '@/features/targets/hardware/application/target-hub';

/** Whoever needs it has found it by then. */
const offeredMs = 10_000;
/** Whoever has just worked with a target looks at it, and goes on. */
const inHandMs = 120_000;

interface Sources {
  readonly link: Pick<TargetHub['link'], 'session'> & { followUse(): void };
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

  get isLeftToOthers(): boolean {
    return this.offer !== undefined;
  }

  /** Somebody has done something to the hub or a target. */
  used(): void {
    this.usedAtMs = performance.now();
  }

  /** For each change of the link, of the guns, and of the games here. */
  follow(): void {
    const { link, isAtWork } = this.sources;
    const gunsOfOthers = this.sources.gunsOfOthers();
    // Somebody begins to play at another console.
    if (gunsOfOthers > this.gunsOfOthers) this.isMissed = true;
    this.gunsOfOthers = gunsOfOthers;
    const isNeeded = isAtWork() || performance.now() - this.usedAtMs < inHandMs;
    if (isNeeded) this.end();
    else if (this.isMissed && link.session) {
      this.isMissed = false;
      this.offer = setTimeout(() => this.end(), offeredMs);
      link.followUse();
    }
  }

  dispose(): void {
    clearTimeout(this.offer);
  }

  private end(): void {
    if (this.offer === undefined) return;
    clearTimeout(this.offer);
    this.offer = undefined;
    this.sources.link.followUse();
  }
}
