/*
 * Keeps at most one fence, a snapshot of the targets whose journals are whole, bound to one
 * session, inventory generation and hub boot. `renew` builds it from the present state of
 * connection, nodes and correlation, and drops it as soon as one condition fails; `invalidate`
 * drops it outright. The getters only read, so a change elsewhere shows in the fence after one of
 * these two has been called.
 */
import { hubCapabilities } from '@/platform/hub-wire';
import { hubSerial, TargetJournalFence, type TargetNode } from '../../domain';
import type { HubConnection } from './hub-connection';
import type { ShotCorrelation } from './shot-correlation';
import { hasUid } from './target-hydration';
import type { TargetNodes } from './target-nodes';

interface FenceParts {
  readonly connection: HubConnection;
  readonly nodes: TargetNodes;
  readonly correlation: ShotCorrelation;
  readonly generation: () => number | undefined;
}

/** Says up to where the journals of the placed targets are known to be whole. */
export class JournalFences {
  private readonly parts: FenceParts;
  private present: TargetJournalFence | undefined;
  /**
   * Goes on counting through `invalidate`: when fence 3 is dropped, the next one is 4, so a number
   * never comes twice from the same instance.
   */
  private count = 0;

  constructor(parts: FenceParts) {
    this.parts = parts;
  }

  get fence(): TargetJournalFence | undefined {
    return this.present;
  }

  get lastNumber(): number {
    return this.count;
  }

  /** Something may have moved that is not in the journal yet. */
  invalidate({ ofAll = false } = {}): void {
    this.present = undefined;
    if (ofAll) this.parts.nodes.forgetJournalState();
  }

  /** Puts up a new fence where everything is known. One that still holds stays. */
  renew(): void {
    const { connection, nodes, correlation, generation } = this.parts;
    const { session, fleetInfo } = connection;
    const inventoryGeneration = generation();
    // A target that is switched off moves no more. Whether it may be missing is for the range's structure to say.
    const placed = [...nodes.all.values()].filter(({ placement, online }) => placement && online);
    // `every` is true of an empty list: without the length check, no placed target online would
    // pass as all of them known.
    const isWhole = placed.length > 0 && placed.every((node) => hasUid(node) && node.journalCaughtUp);
    const isKnown = nodes.isComplete && session?.offers(hubCapabilities.fleet);
    // Compared with undefined and not merely tested, so that generation 0 counts as known.
    if (!session || !fleetInfo || !isKnown || inventoryGeneration === undefined || !isWhole) {
      this.invalidate();
      return;
    }
    const targetUids = uidsOf(placed);
    const { bootId, serialNumber } = fleetInfo;
    const scope = { sessionEpoch: session.epoch, inventoryGeneration, hubBootId: bootId };
    // Leaving here keeps the number and also the journal keys as they were: transitions that came
    // in since are not added to a fence that still holds.
    if (this.present && holds(this.present, scope, targetUids)) return;
    // Only transitions of this hub, in its present boot and of a fenced target, give their key;
    // one without a key adds nothing.
    const journalKeys = correlation.transitions.flatMap((transition) => {
      const isOwn = transition.hubBootId === bootId && hubSerial(transition.hubSerial) === hubSerial(serialNumber);
      const isCovered = isOwn && targetUids.has(transition.targetUid?.toUpperCase() ?? '');
      return isCovered ? (transition.provenanceKey ?? []) : [];
    });
    this.count += 1;
    this.present = new TargetJournalFence({
      ...scope,
      targetUids,
      fenceNumber: this.count,
      hubSerial: serialNumber,
      journalKeys: new Set(journalKeys),
    });
  }
}

function uidsOf(nodes: readonly TargetNode[]): ReadonlySet<string> {
  return new Set(nodes.map(({ identity }) => identity.uidHex));
}

type FenceScope = Pick<TargetJournalFence, 'sessionEpoch' | 'inventoryGeneration' | 'hubBootId'>;

function holds(fence: TargetJournalFence, scope: FenceScope, uids: ReadonlySet<string>): boolean {
  const isSameScope =
    fence.sessionEpoch === scope.sessionEpoch &&
    fence.inventoryGeneration === scope.inventoryGeneration &&
    fence.hubBootId === scope.hubBootId;
  // The sizes have to agree as well: a fence for A, B and C contains each of A and B, yet does not
  // hold for these two alone.
  return isSameScope && fence.targetUids.size === uids.size && [...uids].every((uid) => fence.targetUids.has(uid));
}
