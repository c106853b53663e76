import type { BlePairingCompleted, BlePairingRecoveryIssue } from '@/core/bluetooth/pairing';
import { type Broadcast, ChangeNotifier } from '@/core/state';
import type { Instant } from '@/core/time/instant';
import type {
  BoardConnector,
  KeloDeviceSnapshot,
  KeloLimitAllowanceAdjustmentResult,
  KeloLimitAllowanceChange,
  KeloShotLimitDecreaseEvent,
  KeloSourceShotCapture,
  KeloSourceShotEvent,
} from '@/features/devices/domain';
import type { BoardFirmwareCatalog, FirmwareRelease } from '@/features/firmware/domain';
import type { BleCentral, Clock, OpenPreferences } from '@/platform/ports';
import type { EquipmentMaintenanceGate } from './equipment-maintenance-gate';

export interface MultiKeloFleetOptions {
  readonly ble: BleCentral;
  readonly boards: BoardConnector;
  readonly clock: Clock;
  readonly openPreferences: OpenPreferences;
  readonly firmwareCatalog: BoardFirmwareCatalog;
  readonly maintenanceGate: EquipmentMaintenanceGate;
  /** Shots get their time only while this is true. */
  readonly isServerClockUsable: () => boolean;
  readonly serverNow?: () => Instant;
  readonly serverClockUncertaintyUs: () => number;
}

export interface StartGameRequest {
  readonly deviceId: string;
  readonly semiAutomaticOnly: boolean;
  /** 1 to 255 each, not both 255. */
  readonly shots: number;
  readonly timeSeconds: number;
}

export interface PrepareSourceShotCaptureRequest {
  readonly deviceId: string;
  readonly resumeExistingSession?: boolean;
  readonly expectedCapture?: KeloSourceShotCapture;
}

/** What equipment other than boards needs to know of the fleet. */
export abstract class KeloFleetController extends ChangeNotifier {
  /** Some board loads, receives or installs firmware: others keep off the radio. */
  abstract readonly firmwareUpdateInProgress: boolean;
}

/** All shot-counting boards of this console. Device ids are Bluetooth ids. */
export abstract class MultiKeloFleetController extends KeloFleetController {
  abstract readonly devices: readonly KeloDeviceSnapshot[];
  abstract readonly sourceShotEvents: Broadcast<KeloSourceShotEvent>;
  abstract readonly shotLimitDecreaseEvents: Broadcast<KeloShotLimitDecreaseEvent>;
  abstract readonly pairingCompletedEvents: Broadcast<BlePairingCompleted>;

  abstract start(): Promise<void>;
  abstract resume(): Promise<void>;

  abstract startGame(request: StartGameRequest): Promise<void>;
  abstract stopGame(deviceId: string): Promise<void>;
  abstract addLimitAllowance(
    deviceId: string,
    change: KeloLimitAllowanceChange,
  ): Promise<KeloLimitAllowanceAdjustmentResult>;

  abstract refreshInitialShots(deviceId: string): Promise<void>;
  abstract setInitialShots(deviceId: string, value: number): Promise<void>;
  abstract renameBluetoothDevice(deviceId: string, suffix: string): Promise<void>;
  abstract keepBluetoothAvailable(deviceId: string): Promise<void>;
  abstract setLaneNumber(deviceId: string, laneNumber: number | undefined): Promise<void>;
  abstract clearSavedLaneNumberForSerial(serialNumber: string): Promise<void>;

  abstract prepareSourceShotCapture(request: PrepareSourceShotCaptureRequest): Promise<boolean>;
  abstract currentSourceShotCapture(deviceId: string): KeloSourceShotCapture | undefined;
  abstract drainSourceShotBuffer(deviceId: string): Promise<void>;
  abstract pendingSourceShotEvents(deviceId: string): readonly KeloSourceShotEvent[];
  abstract confirmSourceShotProcessed(deviceId: string, captureKey: string): void;
  abstract isSourceShotProcessed(deviceId: string, captureKey: string): boolean;
  abstract finishSourceShotCapture(deviceId: string): Promise<void>;
  abstract abandonSourceShotCapture(deviceId: string): void;

  abstract firmwareUpdatesFor(deviceId: string): Promise<readonly FirmwareRelease[]>;
  abstract firmwareReleasesFor(deviceId: string): Promise<readonly FirmwareRelease[]>;
  abstract installFirmware(deviceId: string, release: FirmwareRelease): Promise<void>;

  abstract pairingRecoveryIssueFor(deviceId: string): BlePairingRecoveryIssue | undefined;
  abstract retryPairing(deviceId: string): Promise<void>;
}
