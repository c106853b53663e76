import { SerialQueue } from '@/core/async';
import type { Broadcast } from '@/core/state';
import type { TimeSpan } from '@/core/time/device-clock';
import type { TargetHubSession } from '../../data/client/hub-session';
import type { HubHearing, TargetHubEvent } from '../../domain';
import type { TargetPlacements } from './hub-options';
import { busDelayUs, type HubMoment } from './target-journal';

interface HearingParts {
  readonly clock: { readonly nowUs: number };
  readonly hubClock: { at(hubTimeUs: number, bootId: number): TimeSpan | undefined };
  readonly events: Broadcast<TargetHubEvent>;
  /** When the targets moved of which the hub tells, also when it tells it again. */
  readonly told: Broadcast<HubMoment>;
  readonly store: Pick<TargetPlacements, 'readHearing' | 'writeHearing'>;
}

const mostGaps = 32;
const keepWithinMs = 500;
const nothing: HubHearing = {
  bootId: undefined,
  lastNumber: undefined,
  lastMovementUs: undefined,
  untilUs: 0,
  gaps: [],
};

/**
 * Of what this console has not heard. The hub tells each movement once, to whoever listens, and forgets all of them when it
 * starts anew. It numbers what it tells, so a new link shows whether somebody else has listened since the last one. It tells
 * them in the order in which they happened, and over a new link the last ones again: from the first of those on nothing is
 * missing.
 */
export class Hearing {
  private readonly parts: HearingParts;
  private readonly writes = new SerialQueue();
  private readonly recalled: Promise<void>;
  private heard = nothing;
  private isListening = false;
  /** The hub has told of no movement yet over this link, and something may be missing before the first one. */
  private isBehind = false;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(parts: HearingParts) {
    this.parts = parts;
    this.recalled = this.recall();
    parts.events.listen(({ eventId }) => {
      if (this.isListening) this.note({ lastNumber: eventId });
    });
    parts.told.listen((moment) => {
      if (this.isListening) this.hear(moment);
    });
  }

  private async recall(): Promise<void> {
    const heard = (await this.parts.store.readHearing()) ?? nothing;
    // The tablet's clock may have been ahead.
    const past = (us: number) => Math.min(us, this.parts.clock.nowUs);
    const gaps = heard.gaps.map(({ earliestUs, latestUs }) => ({ earliestUs, latestUs: past(latestUs) }));
    this.heard = { ...heard, untilUs: past(heard.untilUs), gaps };
  }

  /** Before the hub begins to tell anything over a new link. */
  async resume(session: TargetHubSession): Promise<void> {
    await this.recalled;
    const { bootId } = session.info;
    const lastNumber = await session.lastEventNumber();
    const { heard, parts } = this;
    const isSameRun = heard.bootId === bootId;
    const isWhole = isSameRun && heard.lastNumber === lastNumber;
    // Where nobody has listened yet it still holds everything since its start.
    const startedUs = lastNumber === undefined ? parts.hubClock.at(0, bootId)?.latestUs : undefined;
    const untilUs = startedUs ?? parts.clock.nowUs;
    const gaps = [...heard.gaps, { earliestUs: heard.untilUs, latestUs: untilUs }].slice(-mostGaps);
    const lastMovementUs = isSameRun ? heard.lastMovementUs : undefined;
    this.note({ bootId, lastNumber, lastMovementUs, ...(!isWhole && { gaps, untilUs }) });
    this.isListening = true;
    this.isBehind = !isWhole;
    // The link may have been dead for long before anybody noticed: only what was told says how far it reached.
    session.onEnded(() => {
      this.isListening = false;
    });
  }

  private hear({ hubTimeUs, bootId }: HubMoment): void {
    const span = this.parts.hubClock.at(hubTimeUs, bootId);
    if (!span) return;
    if (this.isBehind) this.catchUp(hubTimeUs, span);
    const { untilUs, lastMovementUs = 0 } = this.heard;
    this.note({
      untilUs: Math.max(untilUs, span.earliestUs - busDelayUs),
      lastMovementUs: Math.max(lastMovementUs, hubTimeUs),
    });
  }

  /** The first movement of which the hub tells over this link. */
  private catchUp(hubTimeUs: number, { earliestUs, latestUs }: TimeSpan): void {
    this.isBehind = false;
    const gap = this.heard.gaps.at(-1);
    if (!gap || latestUs >= gap.latestUs) return;
    const isKnown = hubTimeUs <= (this.heard.lastMovementUs ?? 0);
    const missed = isKnown || latestUs <= gap.earliestUs ? [] : [{ ...gap, latestUs }];
    this.note({
      gaps: [...this.heard.gaps.slice(0, -1), ...missed],
      untilUs: Math.max(gap.earliestUs, earliestUs - busDelayUs),
    });
  }

  /** The hub has told of everything up to then. */
  toldUntil(us: number): void {
    if (this.isListening) this.note({ untilUs: Math.max(this.heard.untilUs, us) });
  }

  /** What has happened until then was told here, or never will be. */
  get untilUs(): number {
    return this.heard.untilUs;
  }

  /** Nothing that happened then was told to somebody else, or forgotten. */
  isWhole({ earliestUs, latestUs }: TimeSpan): boolean {
    return this.heard.gaps.every((gap) => latestUs < gap.earliestUs || earliestUs > gap.latestUs);
  }

  private note(news: Partial<HubHearing>): void {
    this.heard = { ...this.heard, ...news };
    this.timer ??= setTimeout(() => {
      this.timer = undefined;
      void this.writes.run(() => this.parts.store.writeHearing(this.heard));
    }, keepWithinMs);
  }
}
