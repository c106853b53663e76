/*
 * Subscribes to the hub client's event stream and turns each event that belongs to the current
 * connection into a change of the hub's parts. An event first passes the checks on epoch and
 * session, then the journal if it is one of the journal's, and then the listener for its code,
 * which decodes the payload. The results go to the inventory, the nodes or the firmware callback,
 * and the screens are told afterwards. The state kept here is whether the hub is scanning, which
 * has to be reset when the session ends.
 */
import { logLine } from '@/core/log';
import {
  hubEventCodes,
  TargetFleetScanState,
  TargetHubOtaProgress,
  TargetInventoryUpdate,
  TargetStatus,
} from '@/platform/hub-wire';
import type { TargetHubEvent } from '../../domain';
import { logPrefix } from './hub-connection';
import type { HubParts } from './hub-parts';
import { hasUid } from './inventory/target-hydration';
import { TargetJournal } from './target-journal';

const scanRunning = 1;

/** Takes in what the hub tells by itself. */
export class HubEvents {
  private readonly hub: HubParts;
  private readonly hubFirmwareArrived: (fraction: number) => void;
  private isScanRunning = false;
  private readonly listeners: Readonly<Record<number, (payload: Uint8Array) => void>> = {
    [hubEventCodes.compactStatus]: (payload) => this.hearStatus(payload),
    [hubEventCodes.inventoryUpdate]: (payload) => {
      const { generation, record } = TargetInventoryUpdate.decode(payload);
      this.hub.inventory.hearRecord(generation, record);
    },
    [hubEventCodes.scanState]: (payload) => this.hearScan(TargetFleetScanState.decode(payload)),
    [hubEventCodes.hubFirmware]: (payload) => {
      const { bytesDone, bytesTotal } = TargetHubOtaProgress.decode(payload);
      // A total of zero would make the division useless, so such progress is dropped; 50 of 200
      // bytes arrives as 0.25.
      if (bytesTotal > 0) this.hubFirmwareArrived(bytesDone / bytesTotal);
    },
    [hubEventCodes.targetLost]: (payload) => this.hearLoss(payload),
  };

  /** `hubFirmwareArrived`: the hub tells how much of its new firmware it has. */
  constructor(hub: HubParts, hubFirmwareArrived: (fraction: number) => void) {
    this.hub = hub;
    this.hubFirmwareArrived = hubFirmwareArrived;
    hub.options.client.events.listen((event) => this.hear(event));
  }

  get hubScanRunning(): boolean {
    return this.isScanRunning;
  }

  sessionEnded(): void {
    // The flag repeats the last scan report, and no further report would clear it once the link is
    // gone.
    this.isScanRunning = false;
    this.hub.journal.forgetEarly();
  }

  private hear(event: TargetHubEvent): void {
    const { connection, options, news } = this.hub;
    const { session } = connection;
    const isOld = event.sessionEpoch !== options.client.connectionEpoch || (session && !session.open);
    // Before there is a session, just the journal's events pass; they may come early.
    if (connection.disposed || isOld || (!session && !TargetJournal.tells(event))) return;
    try {
      // A refusal by the journal ends the matter here: no listener runs and no screen is redrawn.
      if (TargetJournal.tells(event) && !this.hub.journal.hear(event)) return;
      this.listeners[event.code]?.(event.payload);
      news.changed();
    } catch (error) {
      connection.hubFailed(error, session);
      news.fail(error);
    }
  }

  private hearStatus(payload: Uint8Array): void {
    const { nodes, inventory } = this.hub;
    const address = payload[0] ?? 0;
    const node = nodes.get(address);
    // While the others are still read, one that was read already may come to rest.
    const isRead = nodes.isComplete || inventory.isVerified(address);
    // The compact form is merged into a full status, so one must have been read before.
    if (!isRead || payload.length !== 9 || !node?.online || !hasUid(node) || !node.status) return;
    nodes.heardStatus(address, TargetStatus.mergeCompact(node.status, payload));
  }

  private hearScan({ generation, state, onlineCount, firstAddress, lastAddress }: TargetFleetScanState): void {
    this.isScanRunning = state === scanRunning;
    const range = `online=${onlineCount} range=${firstAddress}-${lastAddress}`;
    logLine(`${logPrefix}SCAN_STATE generation=${generation} state=${state} ${range}`);
    this.hub.inventory.hearGeneration(generation);
  }

  private hearLoss(payload: Uint8Array): void {
    const { nodes } = this.hub;
    const [address] = payload;
    if (payload.length !== 1 || address === undefined) return;
    nodes.observe(address);
    nodes.update(address, { online: false });
  }
}
