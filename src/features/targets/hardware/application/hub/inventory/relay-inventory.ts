/*
 * Finds targets by asking one bus address after another, then keeps their status current with a
 * timer that asks one target per tick. A search first marks the known targets offline, puts each
 * one it finds into the shared nodes at once, and replaces the whole list at the end. Polls write
 * to the same nodes, so the final list takes whichever copy was heard last. The end of the session
 * stops the timer and makes a running search fail or its results go unreported as errors.
 */
import { unawaited } from '@/core/log';
import { instantFromMs } from '@/core/time/instant';
import { targetCommands } from '@/platform/hub-wire';
import type { TargetHubSession } from '../../../data/client/hub-session';
import { TargetIdentity, type TargetNode, type TargetStatus } from '../../../domain';
import { logPrefix } from '../hub-connection';
import type { InventoryParts } from './fleet-inventory';
import { lightingAfter } from './target-nodes';
import type { TargetReader } from './target-reader';

const lastAddress = 254;
const probeTtlMs = 120;
/**
 * One target per tick: with 10 targets, each is asked about every 4 seconds at best.
 */
const pollEveryMs = 400;

/**
 * The targets behind a hub that only passes frames on: the console looks for them on the whole bus itself, and asks them
 * one after another how they are.
 */
export class RelayInventory {
  private readonly session: TargetHubSession;
  private readonly parts: InventoryParts;
  private readonly reader: TargetReader;
  private pollTimer: ReturnType<typeof setInterval> | undefined;
  private isPolling = false;
  private cursor = 0;

  constructor(session: TargetHubSession, parts: InventoryParts, reader: TargetReader) {
    this.session = session;
    this.parts = parts;
    this.reader = reader;
    session.onEnded(() => this.stopPolling());
  }

  /** There is nothing better to verify a target by than that it answered. */
  isVerified(): boolean {
    return true;
  }

  async refresh(): Promise<void> {
    const { nodes, news } = this.parts;
    // Taken before the targets go offline, so that a failed search can bring back the former list
    // and its completeness.
    const before = { nodes: [...nodes.all], isComplete: nodes.isComplete };
    nodes.outdated();
    nodes.allOffline();
    news.clearError();
    news.changed();
    try {
      const found = await this.search();
      nodes.replaceAll(found.map((node) => [node.identity.address, this.newestOf(node)]));
      nodes.completed();
      news.changed();
    } catch (error) {
      // With the session gone the former list is not restored, but the caller still gets the
      // error.
      if (this.session.open) {
        nodes.replaceAll(before.nodes);
        if (before.isComplete) nodes.completed();
        news.fail(error);
      }
      throw error;
    }
  }

  private async search(): Promise<readonly TargetNode[]> {
    const { nodes, news } = this.parts;
    const found: TargetNode[] = [];
    for (let address = 1; address <= lastAddress; address += 1) {
      const node = await this.look(address);
      if (node) {
        found.push(node);
        // Put at once, so that a target can be shown while later addresses are still being
        // searched.
        nodes.put(address, node);
      } else {
        nodes.delete(address);
      }
      // Silent addresses are announced only at 1, 5, 9 and so on, which shows progress without a
      // notice for each of the 254.
      if (node || address % 4 === 1) news.changed();
    }
    return found;
  }

  private async look(address: number): Promise<TargetNode | undefined> {
    const { session, reader } = this;
    // Each question takes a turn of its own, so other traffic can come in between the questions to
    // one target.
    await this.turn();
    const reply = await session.tryCommand(address, targetCommands.getInfo, probeTtlMs);
    if (!reply) return undefined;
    const found = identityIn(address, reply.payload);
    // An answer that cannot be parsed counts as no target here.
    if (!found) return undefined;
    await this.turn();
    const identity = found.copyWith({ serialNumber: await reader.serialNumber(session, address) });
    await this.turn();
    const status = await reader.status(session, address);
    await this.turn();
    const placement = await reader.placement(session, address, identity.uidHex);
    // Fetched after the questions, so that the lighting builds on what became known while they
    // ran.
    const before = this.parts.nodes.get(address);
    const lighting = before && lightingAfter(before, status, { identity });
    const lastSeen = instantFromMs(Date.now());
    return { identity, status, placement, lighting, lastSeen, online: true };
  }

  private turn(): Promise<void> {
    return this.parts.traffic.discoveryTurn(() => this.session.open);
  }

  /** A poll or a command may know more by now. */
  private newestOf(found: TargetNode): TargetNode {
    const node = this.parts.nodes.get(found.identity.address);
    const isSame = node?.identity.uidHex === found.identity.uidHex;
    // A missing time counts as 0, and on a tie the found node wins. The uid must match, or a
    // former target's data would end up under a new one.
    return node && isSame && (node.lastSeen ?? 0) > (found.lastSeen ?? 0) ? node : found;
  }

  // --- Polling

  startPolling(): void {
    // Clears an earlier timer, so that a second start does not leave two running.
    this.stopPolling();
    if (!this.session.open) return;
    this.pollTimer = setInterval(() => unawaited(this.pollNext(), 'ask a target how it is', logPrefix), pollEveryMs);
  }

  stopPolling(): void {
    clearInterval(this.pollTimer);
    this.pollTimer = undefined;
  }

  private async pollNext(): Promise<void> {
    const { traffic, nodes, news } = this.parts;
    const isTaken = traffic.busyTargetAddress !== undefined || traffic.isFirmwareAtWork || !traffic.isRadioFree;
    const addresses = [...nodes.all.keys()].sort((a, b) => a - b);
    // Cursor 7 with 3 addresses gives index 1. With no addresses the remainder is NaN and the
    // address undefined, which ends the tick below.
    const address = addresses[this.cursor % addresses.length];
    // A skipped tick leaves the cursor alone, so the same place in the order is tried next time.
    if (this.isPolling || isTaken || address === undefined) return;
    this.cursor += 1;
    this.isPolling = true;
    const asked = nodes.get(address);
    try {
      const status = await this.reader.status(this.session, address);
      const node = nodes.get(address);
      // The address may have been emptied or given to another target during the question; its
      // status must not go to the wrong one.
      if (!status || !node || !this.session.open || node.identity.uidHex !== asked?.identity.uidHex) return;
      nodes.heardStatus(address, status);
      const isNews = !node.online || looksDifferent(node.status, status);
      // The node was fetched before the status was stored, so a new fetch shows whether the
      // lighting changed with it.
      if (isNews || node.lighting !== nodes.get(address)?.lighting) news.changed();
    } catch (error) {
      if (this.session.open) news.fail(error);
    } finally {
      this.isPolling = false;
    }
  }
}

function identityIn(address: number, payload: Uint8Array): TargetIdentity | undefined {
  try {
    return TargetIdentity.fromInfoPayload(address, payload);
  } catch {
    return undefined;
  }
}

/**
 * Other fields may change without a notice; a target without an earlier status counts as changed.
 */
function looksDifferent(before: TargetStatus | undefined, now: TargetStatus): boolean {
  const fields = ['raised', 'motorEnabled', 'operation', 'fault'] as const;
  return !before || fields.some((field) => before[field] !== now[field]);
}
