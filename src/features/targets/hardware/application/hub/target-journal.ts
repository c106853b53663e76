import { hubEventCodes, journalFlags, TargetJournalNotification } from '@/platform/hub-wire';
import { type TargetHubEvent, type TargetNode, TimedTargetTransition } from '../../domain';
import type { HubClock } from './hub-clock';
import { clockCapabilities } from './hub-clock';
import type { HubConnection } from './hub-connection';
import type { JournalFences } from './journal-fence';
import type { ShotCorrelation } from './shot-correlation';
import { hasUid } from './target-hydration';
import type { TargetNodes } from './target-nodes';

const mostEarlyEvents = 8192;
const mostUntimed = 4096;
const mostKeys = 8192;
/** By when the hub has noticed a movement on its bus. */
const busDelayUs = 51_000;

interface JournalParts {
  readonly connection: HubConnection;
  readonly nodes: TargetNodes;
  readonly clock: HubClock;
  readonly fences: JournalFences;
  readonly correlation: ShotCorrelation;
  readonly serverClockUncertaintyUs: () => number;
}

/** Told before the targets were known, and when. */
export interface EarlyEvent {
  readonly event: TargetHubEvent;
  readonly heardAt: number;
}

interface Entry extends TargetJournalNotification {
  /** The same each time the hub tells of this movement. */
  readonly key: string;
}

/** The hub's record of the targets' movements, brought onto the time line of the shots. */
export class TargetJournal {
  private readonly parts: JournalParts;
  /** They wait until it is known which targets there are. */
  private early: EarlyEvent[] = [];
  /** They wait until the hub's clock is understood. */
  private untimed: Entry[] = [];
  private readonly keys = new Set<string>();
  private readonly hubTimes = new WeakMap<TimedTargetTransition, number>();
  private discarded = 0;

  constructor(parts: JournalParts) {
    this.parts = parts;
  }

  /** Entries that were of no use: without a valid time, or of an unknown target. */
  get discardedCount(): number {
    return this.discarded;
  }

  static tells({ code }: TargetHubEvent): boolean {
    return code === hubEventCodes.journal || code === hubEventCodes.journalV2;
  }

  /** False when it changes nothing now: it waits, is known, or is of no use. */
  hear(event: TargetHubEvent, heardAt = this.parts.nodes.now()): boolean {
    const isV2 = event.code === hubEventCodes.journalV2;
    const told = isV2
      ? TargetJournalNotification.decodeV2(event.payload)
      : TargetJournalNotification.decode(event.payload);
    if (!this.parts.connection.session || !this.parts.nodes.isComplete) {
      this.early.push({ event, heardAt });
      if (this.early.length > mostEarlyEvents) this.discarded += this.early.splice(0, 1).length;
      return false;
    }
    const node = this.parts.nodes.get(told.address);
    if (!node || !isOf(node, told)) {
      this.discarded += 1;
      return false;
    }
    const entry = { ...told, key: keyOf(told, node) };
    if (this.keys.has(entry.key) || this.untimed.some(({ key }) => key === entry.key)) return false;
    this.apply(entry, node, heardAt);
    return true;
  }

  /** The session is over: the hub tells again what it did not see arrive. */
  forgetWaiting(): void {
    this.early = [];
    this.untimed = [];
  }

  takeEarly(): readonly EarlyEvent[] {
    const events = this.early;
    this.early = [];
    return events;
  }

  /** The hub's clock is understood. */
  timeWaiting(): void {
    const entries = this.untimed;
    this.untimed = [];
    for (const entry of entries) this.time(entry);
    this.parts.correlation.retime((transition) => this.retimed(transition));
  }

  /** Compared again, the clocks may tell more exactly when a target fell. */
  private retimed(transition: TimedTargetTransition): TimedTargetTransition {
    const hubTimeUs = this.hubTimes.get(transition);
    const times = hubTimeUs === undefined ? undefined : this.timesOf(hubTimeUs, transition.hubBootId);
    if (hubTimeUs === undefined || !times || times.uncertaintyUs >= transition.uncertaintyUs) return transition;
    const better = new TimedTargetTransition({ ...transition, ...times });
    this.hubTimes.set(better, hubTimeUs);
    return better;
  }

  private timesOf(hubTimeUs: number, bootId: number | undefined) {
    const { clock, serverClockUncertaintyUs } = this.parts;
    const { estimate } = clock;
    if (!estimate || estimate.bootId !== bootId) return undefined;
    // Shots and falls are told by the same server clock: its error moves both, and the shots' uncertainty holds it already.
    const unknownUs = Number.isFinite(serverClockUncertaintyUs()) ? 0 : Number.POSITIVE_INFINITY;
    const uncertaintyUs = estimate.uncertaintyAtDeviceUs(hubTimeUs) + busDelayUs + unknownUs;
    return { timeUs: hubTimeUs + estimate.offsetUs, uncertaintyUs };
  }

  private apply(entry: Entry, { status, online }: TargetNode, heardAt: number): void {
    const { connection, nodes, fences, clock } = this.parts;
    const { address, raised } = entry;
    if (!nodes.isToldSince(address, heardAt)) {
      nodes.heard(address, { online, journalCaughtUp: false, status: status && { ...status, raised } });
    }
    fences.invalidate();
    if (clock.estimate || !connection.session?.offers(clockCapabilities)) {
      this.time(entry);
      return;
    }
    this.untimed.push(entry);
    if (this.untimed.length > mostUntimed) this.discarded += this.untimed.splice(0, 1).length;
  }

  private time(entry: Entry): void {
    this.keys.add(entry.key);
    for (const oldest of this.keys) {
      if (this.keys.size <= mostKeys) break;
      this.keys.delete(oldest);
    }
    const transition = this.transitionOf(entry);
    if (transition) this.parts.correlation.addTransition(transition);
    else this.discarded += 1;
  }

  private transitionOf(entry: Entry): TimedTargetTransition | undefined {
    const { connection, nodes } = this.parts;
    const { session, fleetInfo } = connection;
    const hubTimeUs = Number(entry.hubTimeUs);
    const bootId = session?.info.bootId;
    const isTimed = (entry.flags & journalFlags.timesValid) !== 0 && hubTimeUs > 0;
    const times = this.timesOf(hubTimeUs, bootId);
    if (!isTimed || !times || entry.syncId !== bootId) return undefined;
    const node = nodes.get(entry.address);
    const { uidHex, serialNumber, firmwareVersion } = node?.identity ?? {};
    const transition = new TimedTargetTransition({
      ...times,
      address: entry.address,
      sequence: entry.sequence,
      raised: entry.raised,
      actuatorDriven: (entry.flags & journalFlags.actuatorDriven) !== 0,
      hubSerial: fleetInfo?.serialNumber,
      hubBootId: bootId,
      syncId: entry.syncId,
      targetLocalUs: Number(entry.targetLocalTimeUs),
      targetUid: entry.targetUidHex ?? (uidHex || undefined),
      targetSerial: serialNumber,
      firmwareVersion,
      cabinet: node?.placement?.cabinet,
      shelf: node?.placement?.shelf,
      position: node?.placement?.position,
      journalEpoch: entry.epoch,
    });
    this.hubTimes.set(transition, hubTimeUs);
    return transition;
  }
}

function isOf(node: TargetNode, { targetUidHex }: TargetJournalNotification): boolean {
  return targetUidHex === undefined ? node.online && hasUid(node) : node.identity.uidHex === targetUidHex;
}

function keyOf(entry: TargetJournalNotification, { identity }: TargetNode): string {
  const { targetUidHex, epoch, sequence, syncId, raised } = entry;
  if (targetUidHex !== undefined) return `${targetUidHex}:${epoch}:${sequence}`;
  return `${identity.uidHex}:${syncId}:${sequence}:${raised}`;
}
