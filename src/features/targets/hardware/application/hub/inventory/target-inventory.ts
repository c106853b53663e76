import { FormatError } from '@/core/errors';
import { unawaited } from '@/core/log';
import { hubCapabilities, type TargetInventoryRecord } from '@/platform/hub-wire';
import type { TargetHubSession } from '../../../data/client/hub-session';
import { TargetHubException } from '../../../domain';
import { logPrefix } from '../hub-connection';
import { FleetInventory, type InventoryParts } from './fleet-inventory';
import { RelayInventory } from './relay-inventory';
import type { TargetReader } from './target-reader';

/** Which targets hang behind the hub of the present session. */
export class TargetInventory {
  private readonly parts: InventoryParts;
  private readonly reader: TargetReader;
  private fleet: FleetInventory | undefined;
  private relay: RelayInventory | undefined;
  private isRefreshDue = false;
  private isOutdated = false;

  constructor(parts: InventoryParts, reader: TargetReader) {
    this.parts = parts;
    this.reader = reader;
  }

  /** The hub's number for the inventory that is shown. */
  get generation(): number | undefined {
    return this.fleet?.generation;
  }

  /** While the hub is still being searched: this target was found and has answered. */
  isVerified(address: number): boolean {
    return (this.fleet ?? this.relay)?.isVerified(address) ?? false;
  }

  /** For a new session. */
  async begin(session: TargetHubSession): Promise<void> {
    const isFleet = session.offers(hubCapabilities.fleet);
    this.fleet = isFleet ? new FleetInventory(session, this.parts) : undefined;
    this.relay = isFleet ? undefined : new RelayInventory(session, this.parts, this.reader);
    this.isRefreshDue = false;
    session.onEnded(() => this.end());
    await (this.fleet ?? this.relay)?.refresh({ rescan: this.isOutdated });
    this.isOutdated = false;
    this.relay?.startPolling();
  }

  /** The link broke while a target was being moved to another address: the hub may list it at both. */
  distrust(): void {
    this.isOutdated = true;
  }

  private end(): void {
    const { nodes } = this.parts;
    this.fleet = undefined;
    this.relay = undefined;
    nodes.outdated();
    nodes.forgetObservations();
    nodes.allOffline();
  }

  /** Wished for by the operator. */
  async refreshWhenFree(): Promise<void> {
    const { connection, traffic } = this.parts;
    if (connection.phase !== 'ready') {
      throw new TargetHubException('Target Hub сейчас не готов к повторному опросу');
    }
    if (traffic.isFirmwareAtWork) this.isRefreshDue = true;
    traffic.requireFree();
    traffic.requireRadio();
    await this.refresh();
  }

  /** Also for an operation that has changed where targets hang. What was garbled on the way is asked again. */
  async refresh(): Promise<void> {
    const look = async () => (this.fleet ?? this.relay)?.refresh({ rescan: true });
    try {
      await look();
    } catch (error) {
      if (!(error instanceof FormatError)) throw error;
      await look();
    }
  }

  // --- What the hub tells

  hearRecord(generation: number, record: TargetInventoryRecord): void {
    if (this.parts.traffic.isFirmwareAtWork) this.isRefreshDue = true;
    else this.fleet?.hear(generation, record);
  }

  hearGeneration(generation: number): void {
    if (this.parts.traffic.isFirmwareAtWork) this.isRefreshDue = true;
    else this.fleet?.observe(generation);
  }

  // --- Firmware work

  /** The hub is to do nothing but take the firmware. */
  stopPolling(): void {
    this.relay?.stopPolling();
  }

  /** What had to wait for the firmware. `isFresh`: the installation has read the targets itself. */
  resumeAfterFirmware({ isFresh }: { readonly isFresh: boolean }): void {
    const { traffic, connection } = this.parts;
    if (traffic.isFirmwareAtWork) return;
    this.relay?.startPolling();
    const isDue = this.isRefreshDue;
    this.isRefreshDue = false;
    if (isFresh || isDue) this.fleet?.forgetPending();
    if (isFresh || connection.phase !== 'ready' || traffic.busyTargetAddress !== undefined) return;
    if (isDue) unawaited(this.refresh(), 'look for the targets after the firmware work', logPrefix);
    else this.fleet?.followPending();
  }
}
