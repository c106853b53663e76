import type { Broadcast } from '@/core/state';
import type { TargetHubSession } from '../../data/client/hub-session';
import type { TargetHubEvent } from '../../domain';

interface HearingParts {
  readonly clock: { readonly nowUs: number };
  readonly events: Broadcast<TargetHubEvent>;
}

/**
 * The hub tells each movement once, to whoever listens, and forgets all of them when it starts anew. It numbers what it
 * tells, so a new link shows whether somebody else has listened since the last one.
 */
export class Hearing {
  private readonly clock: HearingParts['clock'];
  private bootId: number | undefined;
  private lastNumber: number | undefined;
  private wholeSinceUs = Number.POSITIVE_INFINITY;

  constructor({ clock, events }: HearingParts) {
    this.clock = clock;
    events.listen(({ eventId }) => {
      this.lastNumber = eventId;
    });
  }

  /** Before the hub begins to tell anything over the new link. */
  async resume(session: TargetHubSession): Promise<void> {
    const { bootId } = session.info;
    const isSame = bootId === this.bootId && (await session.lastEventNumber()) === this.lastNumber;
    this.bootId = bootId;
    if (!isSame) this.wholeSinceUs = this.clock.nowUs;
  }

  /** By the console's running clock. */
  isWholeSince(us: number): boolean {
    return this.wholeSinceUs <= us;
  }
}
