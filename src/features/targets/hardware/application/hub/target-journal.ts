import { BoundedMap } from '@/core/async';
import { Broadcast } from '@/core/state';
import { middleOf } from '@/core/time/device-clock';
import { hubEventCodes, journalFlags, TargetJournalNotification } from '@/platform/hub-wire';
import type { BleTargetHubClient } from '../../data/client/ble-target-hub-client';
import { doubtOf, type TargetHubEvent, type TargetNode, TimedTargetTransition } from '../../domain';
import type { HubClock } from './hub-clock';
import type { HubConnection } from './hub-connection';
import { hasUid } from './inventory/target-hydration';
import type { TargetNodes } from './inventory/target-nodes';

const mostWaiting = 8192;
const mostKeys = 8192;
/** By when the hub has noticed a movement on its bus. */
export const busDelayUs = 51_000;

interface JournalParts {
  /** Its session stands before the connection has it, and the hub's first events come in between. */
  readonly client: Pick<BleTargetHubClient, 'session'>;
  readonly connection: HubConnection;
  readonly nodes: TargetNodes;
  readonly clock: HubClock;
}

/** By the clock of that run of the hub. */
export interface HubMoment {
  readonly hubTimeUs: number;
  readonly bootId: number;
}

interface Entry {
  readonly told: TargetJournalNotification;
  readonly heardAt: number;
}

/** The hub's record of the targets' movements. */
export class TargetJournal {
  /** Each movement once, in the order in which the hub tells of them, also of targets that nobody knows yet. */
  readonly movements = new Broadcast<TimedTargetTransition>();
  /** Each time the hub tells of a movement, also of one that is known. */
  readonly told = new Broadcast<HubMoment>();
  private readonly parts: JournalParts;
  /** The targets show them once it is known which ones there are. */
  private early: Entry[] = [];
  /** They wait until it is known which hub tells of them, and how its clock goes. */
  private waiting: TimedTargetTransition[] = [];
  private readonly keys = new BoundedMap<string, true>(mostKeys);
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

  /** False when it is no news. */
  hear({ code, payload }: TargetHubEvent): boolean {
    const isV2 = code === hubEventCodes.journalV2;
    const told = isV2 ? TargetJournalNotification.decodeV2(payload) : TargetJournalNotification.decode(payload);
    if (isTimed(told)) this.told.emit({ hubTimeUs: Number(told.hubTimeUs), bootId: told.syncId });
    return this.take({ told, heardAt: this.parts.nodes.now() });
  }

  /** The session is over: what the next one tells of the targets is newer. */
  forgetEarly(): void {
    this.early = [];
  }

  targetsKnown(): void {
    const entries = this.early;
    this.early = [];
    for (const entry of entries) {
      // The older form names a target by its address alone.
      if (entry.told.targetUidHex === undefined) this.take(entry);
      else this.show(entry);
    }
  }

  /** The hub has said which one it is, and its clock is understood. */
  tellWaiting(): void {
    const { waiting } = this;
    this.waiting = [];
    for (const movement of waiting) this.tell(movement);
  }

  /** The clocks may have become known more exactly since it was told. */
  retimed(movement: TimedTargetTransition): TimedTargetTransition {
    const { hubTimeUs, hubBootId } = movement;
    const span = hubTimeUs === undefined ? undefined : this.parts.clock.at(hubTimeUs, hubBootId);
    if (!span) return movement;
    const uncertaintyUs = doubtOf(span) + busDelayUs;
    if (uncertaintyUs >= movement.uncertaintyUs) return movement;
    return new TimedTargetTransition({ ...movement, timeUs: middleOf(span), uncertaintyUs });
  }

  private take(entry: Entry): boolean {
    const { told } = entry;
    const { nodes } = this.parts;
    const node = this.nodeOf(told);
    const uid = told.targetUidHex ?? node?.identity.uidHex;
    if (uid === undefined) {
      if (nodes.isComplete) this.discarded += 1;
      else this.early.push(entry);
      return false;
    }
    const key = keyOf(told, uid);
    if (this.keys.has(key)) return false;
    this.keys.set(key, true);
    const { hubTimeUs, syncId } = told;
    if (isTimed(told) && syncId === this.parts.client.session?.info.bootId) {
      this.parts.clock.heard(Number(hubTimeUs), syncId);
      this.tell(this.movementOf(told, { uid, node }));
    } else {
      this.discarded += 1;
    }
    if (nodes.isComplete) this.show(entry);
    else this.early.push(entry);
    if (this.early.length > mostWaiting) this.early.shift();
    return true;
  }

  private tell(movement: TimedTargetTransition): void {
    const timed = this.retimed(movement);
    const hubSerial = this.parts.connection.fleetInfo?.serialNumber;
    const isKnown = hubSerial !== undefined && Number.isFinite(timed.uncertaintyUs);
    if (isKnown) this.movements.emit(new TimedTargetTransition({ ...timed, hubSerial }));
    else this.waiting.push(timed);
    if (this.waiting.length > mostWaiting) this.discarded += this.waiting.splice(0, 1).length;
  }

  private show({ told, heardAt }: Entry): void {
    const { nodes } = this.parts;
    const node = this.nodeOf(told);
    if (!node || nodes.isToldSince(told.address, heardAt)) return;
    const { online, status } = node;
    nodes.heard(told.address, { online, status: status && { ...status, raised: told.raised } });
  }

  private nodeOf({ address, targetUidHex }: TargetJournalNotification): TargetNode | undefined {
    const node = this.parts.nodes.get(address);
    const isSame = targetUidHex === undefined ? node?.online && hasUid(node) : node?.identity.uidHex === targetUidHex;
    return isSame ? node : undefined;
  }

  private movementOf(
    told: TargetJournalNotification,
    { uid, node }: { readonly uid: string; readonly node: TargetNode | undefined },
  ): TimedTargetTransition {
    return new TimedTargetTransition({
      ...(node && describe(node)),
      timeUs: 0,
      uncertaintyUs: Number.POSITIVE_INFINITY,
      address: told.address,
      sequence: told.sequence,
      raised: told.raised,
      actuatorDriven: (told.flags & journalFlags.actuatorDriven) !== 0,
      hubBootId: told.syncId,
      hubTimeUs: Number(told.hubTimeUs),
      syncId: told.syncId,
      targetLocalUs: Number(told.targetLocalTimeUs),
      targetUid: uid,
      journalEpoch: told.epoch,
    });
  }
}

function isTimed({ flags, hubTimeUs }: TargetJournalNotification): boolean {
  return (flags & journalFlags.timesValid) !== 0 && hubTimeUs > 0n;
}

function describe({ identity, placement }: TargetNode) {
  const { serialNumber, firmwareVersion } = identity;
  const { cabinet, shelf, position } = placement ?? {};
  return { targetSerial: serialNumber, firmwareVersion, cabinet, shelf, position };
}

/** The same each time the hub tells of this movement. */
function keyOf({ targetUidHex, epoch, sequence, syncId, raised }: TargetJournalNotification, uid: string): string {
  return targetUidHex === undefined ? `${uid}:${syncId}:${sequence}:${raised}` : `${uid}:${epoch}:${sequence}`;
}
