import type { BlePairingCompleted } from '@/core/bluetooth/pairing';
import type { Broadcast } from '@/core/state';
import type { BleId } from '@/platform/ports';

export interface TargetHubPeripheral {
  readonly remoteId: BleId;
  readonly rssi?: number;
}

export interface TargetHubDeviceInformation {
  readonly firmwareRevision?: string;
  readonly hardwareRevision?: string;
  readonly modelNumber?: string;
}

/** The way to the hub, without knowledge of what is said. Everything but `connect` needs a link and never makes one. */
export interface TargetHubTransport {
  readonly resultNotifications: Broadcast<Uint8Array>;
  readonly eventNotifications: Broadcast<Uint8Array>;
  /** The link was lost, or nothing came over it any more; one that the console ended itself is not told of. */
  readonly disconnections: Broadcast<void>;
  readonly pairingCompletedEvents: Broadcast<BlePairingCompleted>;

  /** Calls during one attempt share it. `isUrgent`: before all other devices that are not. */
  connect(isUrgent?: boolean): Promise<TargetHubPeripheral>;
  /** The attempt under way has become urgent. */
  hurry(): void;
  disconnect(): Promise<void>;
  dispose(): Promise<void>;

  /** False: the machine finds only hubs that somebody has chosen. */
  readonly searches: boolean;
  acceptCurrentCandidate(): void;
  rejectCurrentCandidate(): void;
  resetRejectedCandidates(): void;
  /** True: another hub than the one that has a link. It is tried first from now on. */
  chooseHub(): Promise<boolean>;

  readInfo(): Promise<Uint8Array>;
  readLastEvent(): Promise<Uint8Array>;
  readDeviceInformation(): Promise<TargetHubDeviceInformation>;
  /** The most that one write carries. */
  readonly maximumWriteLength: number;
  /** Completes when the hub has confirmed it, or, where nobody waits for that, when it has left. */
  writeCommand(fragment: Uint8Array, isConfirmed?: boolean): Promise<void>;
  /** Something sent over the link is lost: only another one helps. */
  giveUpLink(): void;
  /** 0 where the hub has no fast channel. */
  readonly maximumFastOtaPayloadLength: number;
  writeFastOtaChunk(bytes: Uint8Array, offset: number): Promise<void>;
}
