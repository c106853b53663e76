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
  /** The link was lost; one that was given up is not told of. */
  readonly disconnections: Broadcast<void>;
  readonly pairingCompletedEvents: Broadcast<BlePairingCompleted>;

  /** Calls during one attempt share it. */
  connect(): Promise<TargetHubPeripheral>;
  disconnect(): Promise<void>;
  dispose(): Promise<void>;

  acceptCurrentCandidate(): void;
  rejectCurrentCandidate(): void;
  resetRejectedCandidates(): void;
  chooseHub(): Promise<void>;

  readInfo(): Promise<Uint8Array>;
  readLastEvent(): Promise<Uint8Array>;
  readDeviceInformation(): Promise<TargetHubDeviceInformation>;
  /** The most that one write carries. */
  readonly maximumWriteLength: number;
  writeCommand(fragment: Uint8Array): Promise<void>;
  /** 0 where the hub has no fast channel. */
  readonly maximumFastOtaPayloadLength: number;
  writeFastOtaChunk(bytes: Uint8Array, offset: number): Promise<void>;
}
