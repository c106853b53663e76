import type { TargetHubSession } from '../../data/client/hub-session';
import type { HubOwner } from '../../domain';
import type { TargetPlacements } from './hub-options';

interface HomeParts {
  readonly clock: { readonly nowUs: number };
  readonly hubClock: { at(hubTimeUs: number, bootId: number): { readonly latestUs: number } | undefined };
  readonly store: Pick<TargetPlacements, 'readHubOwner' | 'writeHubOwner'>;
}

/** A hub that is switched on is heard so soon. */
const startsWithinUs = 10e6;

/**
 * The console that the hub is rather for, of several that work in one hall: the one that had it first since it was switched
 * on, or has played with it last. The others offer it back.
 */
export class HubHome {
  private readonly parts: HomeParts;
  private readonly recalled: Promise<void>;
  private owner: HubOwner | undefined;

  constructor(parts: HomeParts) {
    this.parts = parts;
    this.recalled = this.recall();
  }

  get isHere(): boolean {
    return this.owner?.isHere === true;
  }

  get isElsewhere(): boolean {
    return this.owner?.isHere === false;
  }

  /** There is a link, and the hub's clock is known. */
  async arrive(session: TargetHubSession): Promise<void> {
    await this.recalled;
    const { bootId } = session.info;
    if (this.owner?.bootId !== bootId) this.note({ bootId, isHere: !this.wasTaken(session) });
  }

  /** Somebody plays with it here, or needs it at another console. */
  move(isHere: boolean): void {
    if (this.owner && this.owner.isHere !== isHere) this.note({ ...this.owner, isHere });
  }

  /** It ran already when it began to be there: another console had it until then. */
  private wasTaken({ peripheral: { appearedAtMs }, info: { bootId } }: TargetHubSession): boolean {
    const { clock, hubClock } = this.parts;
    const started = hubClock.at(0, bootId);
    if (appearedAtMs === undefined || !started) return false;
    const appearedUs = clock.nowUs - (performance.now() - appearedAtMs) * 1000;
    return appearedUs - started.latestUs > startsWithinUs;
  }

  private async recall(): Promise<void> {
    this.owner = await this.parts.store.readHubOwner();
  }

  private note(owner: HubOwner): void {
    this.owner = owner;
    void this.parts.store.writeHubOwner(owner);
  }
}
