import { sleep } from '@/core/async';
import type { TargetHubSession } from '../../data/client/hub-session';
import { type HubOccupation, TargetHubBusyException, TargetHubException } from '../../domain';
import type { HubConnection } from './hub-connection';
import type { HubNews } from './hub-news';
import type { HubTraffic, Release } from './hub-traffic';
import type { TargetInventory } from './inventory/target-inventory';
import type { TargetNodes } from './inventory/target-nodes';
import { type AuditedOperation, OperationAudit } from './operation-audit';

interface DoorParts {
  readonly connection: HubConnection;
  readonly traffic: HubTraffic;
  readonly news: HubNews;
  readonly nodes: TargetNodes;
  readonly inventory: TargetInventory;
  readonly record: ConstructorParameters<typeof OperationAudit>[0]['record'];
}

const knockEveryMs = 50;
/** Longer than a lost answer holds anybody up. */
const patienceMs = 8000;

export interface Entry {
  /** A target that was found and has answered can be moved while the hub still looks for the others. */
  readonly duringDiscovery?: boolean;
  /** It waits for its turn, for a while, where others are refused. */
  readonly waits?: boolean;
}

/**
 * Every operation on a target goes through here, one at a time: a second one is refused, never queued. What is done
 * inside belongs to one session, and fails at once when that ends.
 */
export class OperationDoor {
  private readonly parts: DoorParts;
  private readonly audit: OperationAudit;

  constructor(parts: DoorParts) {
    this.parts = parts;
    this.audit = new OperationAudit(parts);
  }

  /** Records the work for the server, refusals too. */
  audited<T>(operation: AuditedOperation, work: () => Promise<T>): Promise<T> {
    const { occupies } = operation;
    return this.audit.run(operation, occupies ? () => this.parts.traffic.during(occupies, work) : work);
  }

  /** Runs work on a target that is online. */
  async enter<T>(address: number, work: (session: TargetHubSession) => Promise<T>, entry: Entry = {}): Promise<T> {
    const { session, isDiscovering, release } = await this.take(address, entry);
    return this.workInside(session, release, async () => {
      const result = await work(session);
      // What the search for targets read before shows the target as it was.
      if (isDiscovering) this.parts.nodes.observe(address);
      return result;
    });
  }

  /** To stop a target it need only have been known to a hub: whatever else is at work goes on. */
  async pass<T>(address: number, work: () => Promise<T>): Promise<T> {
    const { connection, nodes, news } = this.parts;
    if (!nodes.get(address)) throw new TargetHubException(`Мишень №${address} не в сети`);
    try {
      return await work();
    } catch (error) {
      if (!connection.disposed) news.fail(error);
      throw error;
    } finally {
      // What the search for targets read before shows the target as it was.
      if (connection.phase === 'discovering') nodes.observe(address);
    }
  }

  private async take(address: number, entry: Entry) {
    const start = performance.now();
    for (;;) {
      try {
        const session = this.requireReady(address, entry);
        const isDiscovering = this.parts.connection.phase === 'discovering';
        return {
          session,
          isDiscovering,
          release: this.parts.traffic.takeTarget(address, { pausesDiscovery: isDiscovering }),
        };
      } catch (error) {
        const mayWait = entry.waits && performance.now() - start < patienceMs;
        if (!mayWait || !(error instanceof TargetHubBusyException)) throw error;
        await sleep(knockEveryMs);
      }
    }
  }

  /**
   * For work that changes where targets hang: it holds the address as long as it runs, and may have the hub look for its
   * targets in between. Whether the target may be worked with is for the work to say.
   */
  async hold<T>(address: number, work: (session: TargetHubSession) => Promise<T>, notReady: string): Promise<T> {
    const { connection, traffic } = this.parts;
    const { session } = connection;
    if (!session?.open || connection.phase !== 'ready') throw new TargetHubException(notReady);
    traffic.requireFree();
    traffic.requireRadio();
    try {
      return await this.workInside(session, traffic.takeTarget(address), () => work(session));
    } catch (error) {
      if (!session.open) this.parts.inventory.distrust();
      throw error;
    }
  }

  /** Nobody would be disturbed, and no operator refused for long. `beside`: what the work does not disturb. */
  isFree(beside?: HubOccupation): boolean {
    const { connection, traffic } = this.parts;
    const isFreeOfOthers = !traffic.isTaken && [undefined, beside].includes(traffic.occupant);
    return connection.phase === 'ready' && isFreeOfOthers && traffic.isRadioFree;
  }

  isVerified(address: number): boolean {
    const { connection, nodes, inventory } = this.parts;
    if (!connection.session?.open || !nodes.get(address)?.online) return false;
    return connection.phase === 'ready' || (connection.phase === 'discovering' && inventory.isVerified(address));
  }

  private requireReady(address: number, entry: Entry): TargetHubSession {
    const { connection, traffic, nodes } = this.parts;
    const { session, phase } = connection;
    const isReady = phase === 'ready' || (phase === 'discovering' && entry.duringDiscovery);
    if (!session?.open || !isReady) throw new TargetHubException('Target Hub сейчас не готов к командам');
    const isReachable = entry.duringDiscovery ? this.isVerified(address) : nodes.get(address)?.online;
    if (!isReachable) throw new TargetHubException(`Мишень №${address} не в сети`);
    if (traffic.isTaken) throw new TargetHubBusyException(undefined, traffic.occupant);
    traffic.requireRadio();
    return session;
  }

  private async workInside<T>(session: TargetHubSession, release: Release, work: () => Promise<T>): Promise<T> {
    const { connection, news } = this.parts;
    news.clearError();
    news.changed();
    try {
      return await connection.exchange(session, work);
    } catch (error) {
      if (!connection.disposed) news.fail(error);
      throw error;
    } finally {
      release();
    }
  }
}
