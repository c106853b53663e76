import { SerialQueue } from '@/core/async';
import type { Broadcast } from '@/core/state';
import type { TimeSpan } from '@/core/time/device-clock';
import type { TargetHubSession } from '../../data/client/hub-session';
import type { HubHearing, TargetHubEvent, TimedTargetTransition } from '../../domain';
import type { TargetPlacements } from './hub-options';

interface HearingParts {
  readonly clock: { readonly nowUs: number };
  readonly hubClock: { at(hubTimeUs: number, bootId: number): TimeSpan | undefined };
  readonly events: Broadcast<TargetHubEvent>;
  readonly movements: Broadcast<TimedTargetTransition>;
  readonly marks: { readonly toldUntilUs: number };
  readonly store: Pick<TargetPlacements, 'readHearing' | 'writeHearing'>;
}

const mostGaps = 32;
const keepWithinMs = 500;
const nothing: HubHearing = { bootId: undefined, lastNumber: undefined, untilUs: 0, gaps: [] };

/**
 * Of what this console has not heard. The hub tells each movement once, to whoever listens, and forgets all of them when it
 * starts anew. It numbers what it tells, so a new link shows whether somebody else has listened since the last one.
 */
export class Hearing {
  private readonly parts: HearingParts;
  private readonly writes = new SerialQueue();
  private readonly recalled: Promise<void>;
  private heard = nothing;
  private isListening = false;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(parts: HearingParts) {
    this.parts = parts;
    this.recalled = this.recall();
    parts.events.listen(({ eventId }) => {
      if (this.isListening) this.note({ lastNumber: eventId });
    });
    // In the order in which they happened: with each one all before it are told.
    parts.movements.listen(({ timeUs, uncertaintyUs }) => {
      const untilUs = Math.max(this.heard.untilUs, timeUs - uncertaintyUs);
      if (this.isListening) this.note({ untilUs });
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
    const isWhole = heard.bootId === bootId && heard.lastNumber === lastNumber;
    // Where nobody has listened yet it still holds everything since its start.
    const startedUs = lastNumber === undefined ? parts.hubClock.at(0, bootId)?.latestUs : undefined;
    const untilUs = startedUs ?? parts.clock.nowUs;
    const gaps = [...heard.gaps, { earliestUs: heard.untilUs, latestUs: untilUs }].slice(-mostGaps);
    this.note({ bootId, lastNumber, ...(!isWhole && { gaps, untilUs }) });
    this.isListening = true;
    session.onEnded(() => {
      this.isListening = false;
      // The link may have been dead for long before anybody noticed: only what was told says how far it reached.
      this.note({ untilUs: Math.max(this.heard.untilUs, parts.marks.toldUntilUs) });
    });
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
