/*
 * Completes a hub record into a full node: the target is asked for its identity, serial number,
 * placement if the record lacks it, and status, and the result is stored under its address. An
 * order is valid only while its session is open and its observation is the latest for the address.
 * This is checked around the questions and once more before storing, so a slow read cannot
 * overwrite newer knowledge. When the target is offline or its silence is tolerated, the node is
 * built from the record and what was known before.
 */
import { instantFromMs } from '@/core/time/instant';
import { inventoryFlags, type TargetInventoryRecord, uidLength } from '@/platform/hub-wire';
import type { TargetHubSession } from '../../../data/client/hub-session';
import { TargetCommandException, TargetIdentity, type TargetNode, type TargetStatus } from '../../../domain';
import type { HubTraffic } from '../hub-traffic';
import { lightingAfter, type Observation, type TargetNodes } from './target-nodes';
import { placementOf, type TargetReader } from './target-reader';

/** Records that differ only in their age tell the same. */
export function fingerprintOf(record: TargetInventoryRecord): string {
  // The copy's age is set to 0: records aged 50 and 900 ms that agree in all else give the same
  // text.
  return JSON.stringify({ ...record, ageMs: 0 });
}

/**
 * The hash alone is not enough: the node must also be online and have a full uid.
 */
export function isKnownMatch(node: TargetNode | undefined, { serialHash }: TargetInventoryRecord): boolean {
  return node?.online === true && hasUid(node) && node.inventorySerialHash === serialHash;
}

/**
 * An identity made from a record alone has an empty uid, and the length tells it from a full one.
 */
export function hasUid({ identity }: Pick<TargetNode, 'identity'>): boolean {
  return identity.uid.length === uidLength;
}

/** The parts of a record that need no question to the target. */
export function recordedState(node: TargetNode, record: TargetInventoryRecord): Partial<TargetNode> {
  // The record can only correct a status; without an earlier one it stays undefined.
  const status = node.status && adjusted(node.status, record);
  return {
    status,
    lighting: lightingAfter(node, status, { faultReported: has(record, inventoryFlags.fault) }),
    inventorySerialHash: record.serialHash,
    online: has(record, inventoryFlags.online),
    lastSeen: heardAt(record),
  };
}

interface HydrationOrder {
  readonly session: TargetHubSession;
  readonly record: TargetInventoryRecord;
  readonly observation: Observation;
  /** A target that does not say who it is counts as one that cannot be reached, instead of failing the order. */
  readonly toleratesSilence: boolean;
}

/** Thrown when a newer look at the target makes this one worthless. */
class Outdated extends Error {}

/** Turns the hub's short records into targets as they are shown, by asking the targets themselves. */
export class TargetHydration {
  private readonly nodes: TargetNodes;
  private readonly reader: TargetReader;
  private readonly traffic: HubTraffic;

  constructor(nodes: TargetNodes, reader: TargetReader, traffic: HubTraffic) {
    this.nodes = nodes;
    this.reader = reader;
    this.traffic = traffic;
  }

  /** False when something newer became known meanwhile. */
  async run(order: HydrationOrder): Promise<boolean> {
    const { address } = order.record;
    // Remembered before the questions, so that a switch made while they run can be noticed
    // afterwards.
    const before = this.nodes.get(address)?.identity;
    try {
      const node = await this.read(order);
      // Nothing is awaited between this check and the put, so no newer observation can slip in.
      this.check(order);
      this.nodes.put(address, { ...node, identity: this.asSwitched(node.identity, before) });
      return true;
    } catch (error) {
      // Any error of an outdated order ends as false; only a current order's failure reaches the
      // caller.
      if (error instanceof Outdated || !this.isCurrent(order)) return false;
      throw error;
    }
  }

  /** Somebody may have switched the board's lamps on or off since it was asked who it is. */
  private asSwitched(read: TargetIdentity, before: TargetIdentity | undefined): TargetIdentity {
    // Example: the indication was on before and was read as on, but has been switched off since.
    // Present differs from before, so off is kept. If the two agree, the read value stands. All
    // three must have the same uid, or the setting would pass to another board.
    const present = this.nodes.get(read.address)?.identity;
    const isSame = before?.uidHex === read.uidHex && present?.uidHex === read.uidHex;
    if (!isSame || present.statusIndicationEnabled === before.statusIndicationEnabled) return read;
    return read.copyWith({ statusIndicationEnabled: present.statusIndicationEnabled });
  }

  private isCurrent({ session, record, observation }: HydrationOrder): boolean {
    return session.open && this.nodes.latest(record.address) === observation;
  }

  private check(order: HydrationOrder): void {
    if (!this.isCurrent(order)) throw new Outdated();
  }

  private async turn(order: HydrationOrder): Promise<void> {
    // The wait may outlast the order, so it is checked again before the question is sent.
    await this.traffic.discoveryTurn(() => this.isCurrent(order));
    this.check(order);
  }

  private async read(order: HydrationOrder): Promise<TargetNode> {
    const { record } = order;
    const isPresent = has(record, inventoryFlags.online);
    // A target the record calls offline is not asked at all.
    const found = isPresent ? await this.askIdentity(order) : undefined;
    // Tolerated silence may come back after the order is outdated, and the node below must belong
    // to a current one.
    this.check(order);
    const node = this.nodes.get(record.address);
    if (found) return this.readFound(order, found, node);
    // Reported online but silent, and not matching the known node: another target may hang there
    // now. Its identity then comes from the record, the old status is dropped and it is shown
    // offline. For an offline record the known node is kept.
    const isDoubtful = isPresent && !isKnownMatch(node, record);
    return this.assemble(order, {
      identity: (isDoubtful ? undefined : node?.identity) ?? identityOf(record),
      status: isDoubtful ? undefined : node?.status,
      placement: placementOf(record),
      isConfirmed: !isDoubtful,
      isFresh: false,
    });
  }

  private async askIdentity(order: HydrationOrder): Promise<TargetIdentity | undefined> {
    const { session, record, toleratesSilence } = order;
    try {
      return await this.reader.identity(session, record.address, () => this.turn(order));
    } catch (error) {
      // Only a command failure counts as silence; an outdated order or another error goes on up.
      if (toleratesSilence && error instanceof TargetCommandException) return undefined;
      throw error;
    }
  }

  private async readFound(
    order: HydrationOrder,
    found: TargetIdentity,
    node: TargetNode | undefined,
  ): Promise<TargetNode> {
    const { session, record } = order;
    const { address } = record;
    // Wraps each question with a turn before it and a check after it, so an outdated order stops
    // at the next step.
    const next = async <T>(read: () => Promise<T>) => {
      await this.turn(order);
      const answer = await read();
      this.check(order);
      return answer;
    };
    const serialNumber = await next(() => this.reader.serialNumber(session, address));
    const identity = new TargetIdentity({ ...found, serialNumber });
    // A placement in the record saves one question.
    const placement =
      placementOf(record) ?? (await next(() => this.reader.placement(session, address, identity.uidHex)));
    const status = await next(() => this.reader.status(session, address));
    // The old status may fill in for a missing answer only if the uid is the same; it then counts
    // as not fresh and is corrected by the record.
    const isSame = node?.identity.uidHex === identity.uidHex;
    return this.assemble(order, {
      identity,
      placement,
      status: status ?? (isSame ? node?.status : undefined),
      isConfirmed: true,
      isFresh: status !== undefined,
    });
  }

  private assemble({ record }: HydrationOrder, read: ReadTarget): TargetNode {
    const { identity, placement, isConfirmed, isFresh } = read;
    // A fresh status is taken as told; an older one is brought in line with the record's flags.
    const status = isFresh ? read.status : read.status && adjusted(read.status, record);
    // A fresh status speaks for itself about faults, so the record's flag counts only without one.
    const faultReported = !isFresh && has(record, inventoryFlags.fault);
    const before = this.nodes.get(record.address);
    return {
      identity,
      status,
      placement,
      lighting: before && lightingAfter(before, status, { identity, faultReported }),
      inventorySerialHash: record.serialHash,
      online: isConfirmed && has(record, inventoryFlags.online),
      lastSeen: heardAt(record),
    };
  }
}

interface ReadTarget {
  readonly identity: TargetIdentity;
  readonly status: TargetStatus | undefined;
  readonly placement: TargetNode['placement'];
  /** The target at the address is the one we think. */
  readonly isConfirmed: boolean;
  /** The target told its status just now. */
  readonly isFresh: boolean;
}

function has({ flags }: TargetInventoryRecord, flag: number): boolean {
  return (flags & flag) !== 0;
}

/** Corrects an older status by what the hub has seen since. */
function adjusted(status: TargetStatus, record: TargetInventoryRecord): TargetStatus {
  // With the motor off no operation can be running, so it becomes none. The fault flag turns none
  // into unknown, keeps a fault already named, and when unset clears it. The raised state changes
  // only if the record marks it valid.
  const motorEnabled = has(record, inventoryFlags.motorEnabled);
  const reportedFault = status.fault === 'none' ? 'unknown' : status.fault;
  return {
    ...status,
    motorEnabled,
    raised: has(record, inventoryFlags.raisedValid) ? record.raisedState === 1 : status.raised,
    operation: motorEnabled ? status.operation : 'none',
    fault: has(record, inventoryFlags.fault) ? reportedFault : 'none',
  };
}

function identityOf(record: TargetInventoryRecord): TargetIdentity {
  // The values after the spread stand in for what only the target can tell; the empty uid keeps
  // this identity from passing as a known match.
  return new TargetIdentity({ ...record, revision: 1, uid: new Uint8Array(), statusIndicationEnabled: true });
}

function heardAt({ ageMs }: TargetInventoryRecord): TargetNode['lastSeen'] {
  // Counted back from the console's clock: an age of 3000 ms means heard three seconds ago.
  return instantFromMs(Date.now() - ageMs);
}
