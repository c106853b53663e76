import { delayAt } from '@/core/async';
import type { TargetHub } from '@/features/targets/hardware/application/target-hub';

const pausesMs = [20_000, 60_000, 300_000, 1_800_000];
/** Other consoles hesitate before they take a hub that may only have lost its link. */
const offeredMs = 10_000;

interface Sources {
  readonly link: Pick<TargetHub['link'], 'session'> & { followUse(): void };
  /** Others play in this hall, and nobody at this console. */
  readonly isVisitor: () => boolean;
}

/**
 * The hub has one link, and its targets count for whoever plays. A console that only looks at them lets go of it now and
 * then: a counter that needs it has it then, and keeps it.
 */
export class OfferedHub {
  private readonly sources: Sources;
  private isOffered = false;
  private offers = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(sources: Sources) {
    this.sources = sources;
  }

  get isLeftToOthers(): boolean {
    return this.isOffered;
  }

  /** For each change of the link. */
  follow(): void {
    if (this.timer === undefined && this.isVisitorsHub) this.after(delayAt(pausesMs, this.offers), () => this.offer());
  }

  dispose(): void {
    clearTimeout(this.timer);
  }

  private get isVisitorsHub(): boolean {
    return this.sources.link.session !== undefined && this.sources.isVisitor();
  }

  private offer(): void {
    if (!this.isVisitorsHub) return;
    this.offers += 1;
    this.leave(true);
    this.after(offeredMs, () => this.leave(false));
  }

  private leave(isOffered: boolean): void {
    this.isOffered = isOffered;
    this.sources.link.followUse();
  }

  private after(ms: number, next: () => void): void {
    this.timer = setTimeout(() => {
      this.timer = undefined;
      next();
    }, ms);
  }
}
