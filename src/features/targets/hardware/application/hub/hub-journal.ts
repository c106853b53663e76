import type { Broadcast } from '@/core/state';
import type { KeptShot, TargetPlacement, TargetWhereabouts, TimedTargetTransition } from '../../domain';
import { HitEvidence } from '../hits/evidence';
import type { HubParts } from './hub-parts';
import type { JournalMarks } from './journal-marks';

/** `busy`: it has a link, and something to do first. */
export type HubReach = 'away' | 'busy' | 'here';

/** What the hub tells of its targets' movements, and how well it is understood. */
export class HubJournal {
  /** What may belong together of shots and falls. */
  readonly evidence = new HitEvidence();
  private readonly hub: HubParts;
  private readonly isSearching: () => boolean;

  /** `isSearching`: the hub looks for its targets. */
  constructor(hub: HubParts, isSearching: () => boolean) {
    this.hub = hub;
    this.isSearching = isSearching;
  }

  /** Each once, in the order in which the hub tells of them. */
  get movements(): Broadcast<TimedTargetTransition> {
    return this.hub.journal.movements;
  }

  /** The clocks may have become known more exactly since it was told. */
  retimed(movement: TimedTargetTransition): TimedTargetTransition {
    return this.hub.journal.retimed(movement);
  }

  /** Where the target hangs now, as far as the hub knows: it may tell of a movement before it has noticed a new place. */
  placedNow(told: TargetWhereabouts): TargetWhereabouts {
    if (told.position === undefined) return told;
    const node = [...this.hub.nodes.all.values()].find(({ identity }) => identity.uidHex === told.targetUid);
    return node?.placement ? withPlace(told, node.placement) : told;
  }

  /** Up to when everything is told. */
  get marks(): JournalMarks {
    return this.hub.marks;
  }

  /** If the shot has made a target fall, the hub has told it here. `isAll`: it has nothing more to tell of any shot. */
  wouldHaveTold(shot: KeptShot, isAll: boolean): boolean {
    const { hearing } = this.hub;
    const fall = this.evidence.fallOf(shot);
    return hearing.isWhole(fall) && (isAll || fall.latestUs <= hearing.untilUs);
  }

  /** Whether the hub can tell now what its targets did. */
  get reach(): HubReach {
    const { connection, traffic } = this.hub;
    if (!connection.session) return 'away';
    const isBusy = this.isSearching() || connection.phase !== 'ready' || traffic.isFirmwareAtWork;
    return isBusy || !traffic.isRadioFree ? 'busy' : 'here';
  }

  /**
   * The boards that may tell what has happened since then: those that answer, and of the others, which the structure
   * names, whoever was not silent before.
   */
  witnessesSince(us: number, named: ReadonlySet<string>): ReadonlySet<string> {
    const { nodes } = this.hub;
    const answering = [...nodes.all.values()].filter(({ online }) => online).map(({ identity }) => identity.uidHex);
    return new Set([
      ...answering.filter((uid) => uid !== ''),
      ...[...named].filter((uid) => !nodes.isSilentSince(uid, us)),
    ]);
  }

  get hubSerial(): string | undefined {
    return this.hub.connection.fleetInfo?.serialNumber;
  }

  /** How well moments of the hub are known; nothing before its clock was compared. */
  get clockUncertaintyUs(): number | undefined {
    return this.hub.connection.session && this.hub.clock.uncertaintyUs;
  }

  /** Entries without a usable time or target. */
  get discardedCount(): number {
    return this.hub.journal.discardedCount;
  }
}

function withPlace(told: TargetWhereabouts, { cabinet, shelf, position }: TargetPlacement): TargetWhereabouts {
  return { ...told, cabinet, shelf, position };
}
