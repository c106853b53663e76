import type { Unsubscribe } from '@/core/state';
import type {
  HubFleetInfo,
  HubTimeSyncSample,
  MotorTuning,
  TargetFleetResult,
  TargetFrame,
  TargetHubInfo,
  TargetInventoryPage,
  TargetRawResult,
  TargetSequentialDemoStatus,
  TestLeds,
} from '@/platform/hub-wire';
import type { BleId } from '@/platform/ports';
import type { TargetConfiguration } from '../target-configuration';
import type { TargetDemoSettings } from '../target-demo-settings';
import type { TargetLighting, TargetPlacement } from '../target-models';
import type {
  TargetHallAutoCalibrationStatus,
  TargetHallCalibration,
  TargetHallReading,
  TargetLifetimeStatistics,
  TargetMotorSpeedCalibrationStatus,
} from '../target-sensors';

export interface TargetHubPeripheral {
  readonly remoteId: BleId;
  readonly rssi?: number;
}

export interface TargetHubDeviceInformation {
  readonly firmwareRevision?: string;
  readonly hardwareRevision?: string;
  readonly modelNumber?: string;
}

export interface FrameOptions {
  /** How long the hub may wait for the target; 0, the default, leaves it to the hub. */
  readonly ttlMs?: number;
  readonly resultTimeoutMs?: number;
  /** False: a lost answer is not asked for again, because the target may have restarted over the first request. */
  readonly resend?: boolean;
  /** Before everything that waits. */
  readonly atOnce?: boolean;
}

export interface CommandOptions extends FrameOptions {
  readonly payload?: Uint8Array;
}

/**
 * One session with a hub, from its handshake to the end of the link. Requests run one at a time in the order of the
 * calls; all of them fail with a TargetHubSessionEndedException when the session ends, also those made later.
 */
export interface TargetHubSession extends TargetHubDeviceInformation {
  readonly peripheral: TargetHubPeripheral;
  readonly info: TargetHubInfo;
  readonly sessionFlags: number;
  readonly epoch: number;
  readonly open: boolean;

  /** All of these `hubCapabilities`. */
  offers(capabilities: number): boolean;
  /** Any wait of a procedure that belongs to this session: fails at once when the session ends. */
  run<T>(work: () => Promise<T>): Promise<T>;
  onEnded(listener: () => void): Unsubscribe;

  executeFrame(frame: TargetFrame, options?: FrameOptions): Promise<TargetRawResult>;
  /** The reply of a target that accepted the command; else a TargetCommandException. */
  command(address: number, command: number, options?: CommandOptions): Promise<TargetFrame>;
  /** Nothing when the target refuses or does not answer. */
  tryCommand(address: number, command: number, ttlMs: number): Promise<TargetFrame | undefined>;
  /** The result whatever its status. */
  fleetRequest(body: Uint8Array, timeoutMs?: number): Promise<TargetFleetResult>;

  readonly targets: TargetRequests;
  readonly fleet: HubFleetRequests;
  readonly demos: HubDemoRequests;
  readonly firmware: HubFirmwareRequests;
}

export interface TargetRequests {
  getConfiguration(address: number): Promise<TargetConfiguration>;
  setConfiguration(address: number, configuration: TargetConfiguration): Promise<void>;
  /** Reads the configuration and writes it back: another request may run in between. */
  setStatusIndicationEnabled(address: number, enabled: boolean): Promise<void>;

  getHallSensor(address: number): Promise<TargetHallReading>;
  getHallCalibration(address: number): Promise<TargetHallCalibration>;
  /** 9 takes the neutral position, 10 the raised and locked one, 11 the raised and free one. */
  captureHallCalibration(address: number, captureCommand: number): Promise<TargetHallCalibration>;
  startHallAutoCalibration(address: number): Promise<TargetHallAutoCalibrationStatus>;
  getHallAutoCalibration(address: number): Promise<TargetHallAutoCalibrationStatus>;
  motorTuning(address: number, tuning: MotorTuning): Promise<void>;
  startMotorSpeedCalibration(address: number): Promise<TargetMotorSpeedCalibrationStatus>;
  getMotorSpeedCalibration(address: number): Promise<TargetMotorSpeedCalibrationStatus>;
  getLifetimeStatistics(address: number): Promise<TargetLifetimeStatistics>;

  getLocation(address: number): Promise<TargetPlacement | undefined>;
  /** Gives what the target holds now; without a placement it is to forget its own. */
  setLocation(address: number, placement: TargetPlacement | undefined): Promise<TargetPlacement | undefined>;
  setSerialNumber(address: number, serial: string): Promise<void>;
  /** Sent to `address`, taken only by the target with this UID. */
  setAddressByUid(address: number, change: TargetAddressChange): Promise<void>;
  setTestLeds(address: number, leds: TestLeds): Promise<void>;
  /** Gives what the target shows now. */
  setLighting(address: number, lighting: TargetLighting): Promise<TargetLighting>;
}

export interface TargetAddressChange {
  readonly uid: Uint8Array;
  readonly newAddress: number;
  /** 0 for a target that was never given one. */
  readonly expectedOldAddress: number;
}

export interface HubFleetRequests {
  getHubFleetInfo(): Promise<HubFleetInfo>;
  getInventoryPage(cursorAddress: number): Promise<TargetInventoryPage>;
  /** Gives the generation of the inventory that the hub begins. */
  rescan(): Promise<number>;
  setAutomation(): Promise<void>;
  setTargetOtaLock(address: number, locked: boolean): Promise<void>;
  synchronizeHubClock(clock: { readonly nowUs: number }, nonce: number): Promise<HubTimeSyncExchange>;
}

export interface HubTimeSyncExchange {
  readonly sample: HubTimeSyncSample;
  readonly phoneSendUs: number;
  readonly phoneReceiveUs: number;
}

export interface HubDemoRequests {
  getSequentialDemoStatus(): Promise<TargetSequentialDemoStatus>;
  stopSequentialDemo(): Promise<TargetSequentialDemoStatus>;
  startSequentialDemo(addresses: readonly number[]): Promise<TargetSequentialDemoStatus>;
  startExhibitionDemo(addresses: readonly number[]): Promise<TargetSequentialDemoStatus>;
  startRandomRangeDemo(addresses: readonly number[]): Promise<TargetSequentialDemoStatus>;
  configureSequentialDemoTiming(settings: TargetDemoSettings): Promise<void>;
}

/** Results are given whatever their status. */
export interface HubFirmwareRequests {
  beginHubOta(image: { readonly sha256: Uint8Array; readonly size: number }): Promise<TargetFleetResult>;
  writeHubOtaChunk(bytes: Uint8Array, offset: number): Promise<TargetFleetResult>;
  endHubOta(): Promise<TargetFleetResult>;
  abortHubOta(): Promise<TargetFleetResult>;
  /** 0 where the hub has no fast channel. */
  readonly maximumFastHubOtaPayloadLength: number;
  /** No answer comes: the hub's firmware status tells what has arrived. */
  writeFastOtaChunk(bytes: Uint8Array, offset: number): Promise<void>;
}
