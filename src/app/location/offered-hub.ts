import { delayAt } from '@/core/async';
import type { HubHome } from '@/features/targets/hardware/application/hub/hub-home';
import type { TargetHub } from '@/features/targets/hardware/application/target-hub';

const pausesMs = [20_000, 60_000, 300_000, 1_800_000];
/** Other consoles hesitate before they take a hub that may only have lost its link. */
const offeredMs = 10_000;
/** Somebody else has worked with it meanwhile, and has lost it just now. */
const goneMs = 30_000;
/** When nobody has taken it by then, it is not missed anywhere. */
const mostInVain = 2;
/** Whoever has just worked with a target looks at it, and goes on. */
const inHandMs = 120_000;

interface Sources {
  readonly link: Pick<TargetHub['link'], 'session'> & { followUse(): void };
  readonly home: Pick<HubHome, 'isHere' | 'isElsewhere' | 'move'>;
  /** Somebody plays here, or a target moves. */
  readonly isAtWork: () => boolean;
  /** In this hall, and nobody at this console. */
  readonly doOthersPlay: () => boolean;
}

/**
 * The hub has one link, and its targets count for whoever plays. A console that only looks at them lets go of it now and
 * then: a counter that needs it has it then, and keeps it.
 */
export class OfferedHub {
  private readonly sources: Sources;
  private readonly duels = new Set<string>();
  private isOffered = false;
  private offers = 0;
  private lostAtMs = 0;
  private usedAtMs = Number.NEGATIVE_INFINITY;
  private wasHere = false;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(sources: Sources) {
    this.sources = sources;
  }

  get isLeftToOthers(): boolean {
    return this.isOffered;
  }

  /** It comes back here before it goes to others. */
  get isAtHome(): boolean {
    return this.sources.home.isHere && !this.sources.doOthersPlay();
  }

  /** The hub is here, and nobody works with it. */
  get isSpare(): boolean {
    return this.sources.link.session !== undefined && !this.isAtWork;
  }

  /** Somebody has done something to the hub or a target. */
  used(): void {
    this.usedAtMs = performance.now();
  }

  /** For each change of the link, and of the games here. */
  follow(): void {
    if (this.isOffered && this.isAtWork) this.takeBack();
    this.followLink();
    if (this.timer === undefined && this.isVisitors)
      this.after(delayAt(pausesMs, this.offers), () => this.offerAgain());
  }

  /** Duels that are played at other consoles. One whose console is gone gets the hub offered only once. */
  needFor(duels: readonly string[]): void {
    const isNew = duels.some((id) => !this.duels.has(id));
    for (const id of duels) this.duels.add(id);
    if (!isNew || !this.isSpare) return;
    this.sources.home.move(false);
    this.offer();
  }

  dispose(): void {
    clearTimeout(this.timer);
  }

  private followLink(): void {
    const isHere = this.sources.link.session !== undefined;
    if (isHere === this.wasHere) return;
    this.wasHere = isHere;
    if (!isHere) this.lostAtMs = performance.now();
    else if (performance.now() - this.lostAtMs > goneMs) this.offers = 0;
    else if (this.offers >= mostInVain) this.sources.home.move(true);
  }

  private get isAtWork(): boolean {
    return this.sources.isAtWork() || performance.now() - this.usedAtMs < inHandMs;
  }

  private get isVisitors(): boolean {
    return this.isSpare && (this.sources.doOthersPlay() || this.sources.home.isElsewhere);
  }

  private offerAgain(): void {
    if (!this.isVisitors) return;
    this.offers += 1;
    this.offer();
  }

  private offer(): void {
    this.leave(true);
    this.after(offeredMs, () => this.leave(false));
  }

  private takeBack(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.leave(false);
  }

  private leave(isOffered: boolean): void {
    this.isOffered = isOffered;
    this.sources.link.followUse();
  }

  private after(ms: number, next: () => void): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      this.timer = undefined;
      next();
    }, ms);
  }
}
