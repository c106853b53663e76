import type { BlePairingCompleted } from '@/core/bluetooth/pairing';
import type { Broadcast, Watchable } from '@/core/state';
import type { EquipmentMaintenanceGate } from '@/features/devices/application/equipment-maintenance-gate';
import type { HubFleetInfo, TestLeds } from '@/platform/hub-wire';
import type {
  TargetConfigField,
  TargetConfiguration,
  TargetHallAutoCalibrationStatus,
  TargetHallCalibration,
  TargetHubConnectionPhase,
  TargetHubSession,
  TargetLifetimeStatistics,
  TargetLighting,
  TargetMotorSpeedCalibrationStatus,
  TargetNode,
  TargetPlacement,
  TargetSensorSnapshot,
  TargetSettingsData,
  TargetStatus,
} from '../domain';
import type { ShownDemonstration } from './demonstration/hub-demonstration';
import type { ShownFirmware } from './firmware/hub-firmware';
import type { HubJournal } from './hub/hub-journal';

/** What screens may know of a session. A reconnect gives another object: compare it to notice one. */
export type ShownHubSession = Pick<
  TargetHubSession,
  'peripheral' | 'info' | 'sessionFlags' | 'offers' | 'firmwareRevision' | 'hardwareRevision' | 'modelNumber'
>;

/** The commands that a target's buttons send: raise 16, lower 17, stop 19, clear fault 20. */
export type TargetButtonCommand = 16 | 17 | 19 | 20;

/** The link to the location's hub and the targets behind it. */
export interface HubOverview {
  readonly phase: TargetHubConnectionPhase;
  readonly session: ShownHubSession | undefined;
  /** None on hubs that do not speak the fleet protocol. */
  readonly hubFleetInfo: HubFleetInfo | undefined;
  readonly journal: HubDiagnostics;
  /** The last failure, for the operator. */
  readonly lastError: unknown;
  readonly pairingCompletedEvents: Broadcast<BlePairingCompleted>;

  /** By their address on the bus. */
  readonly nodes: ReadonlyMap<number, TargetNode>;
  /** In the order of their places, those without one last. */
  readonly orderedTargets: readonly TargetNode[];
  /** The target that is being worked with. */
  readonly busyTargetAddress: number | undefined;

  /** A board's firmware update has the tablet's radio for itself. */
  externalBleBusy(): boolean;
  readonly maintenanceGate: EquipmentMaintenanceGate;

  /** The operator's wish to connect again: nothing happens while a session is open. */
  retryNow(): Promise<void>;
  /** Has the hub look for its targets again. */
  refreshInventory(): Promise<void>;
}

/** Whether the hub's clock and the pairing of shots with falls work. */
export type HubDiagnostics = Pick<HubJournal, 'clockUncertaintyUs' | 'discardedCount' | 'evidence'>;

/**
 * What is done to one target. Everything fails with a `TargetHubException` in words for the operator; while another
 * operation runs with a `TargetHubBusyException`.
 */
export interface TargetOperations {
  /** Its buttons may be used, also while the hub still looks for the others. */
  targetVerifiedForQuickCommands(address: number): boolean;
  runTargetCommand(address: number, command: TargetButtonCommand): Promise<void>;
  /** 1 to 50000 times up and down. */
  runTargetCycles(address: number, count: number): Promise<void>;
  setLighting(address: number, lighting: TargetLighting): Promise<void>;
  setTestLeds(address: number, leds: TestLeds): Promise<void>;
  setStatusIndicationEnabled(address: number, enabled: boolean): Promise<void>;

  readTargetStatus(address: number): Promise<TargetStatus>;
  readTargetSensors(address: number): Promise<TargetSensorSnapshot>;
  readTargetSettings(address: number): Promise<TargetSettingsData>;
  readTargetLifetimeStatistics(address: number): Promise<TargetLifetimeStatistics>;
  /** Gives the configuration that the target holds now. */
  updateTargetConfiguration(address: number, field: TargetConfigField, value: number): Promise<TargetConfiguration>;

  /** Moves the motor to where a setting of steps would bring it. */
  positionTargetMotorSetting(address: number, field: TargetConfigField, steps: number): Promise<void>;
  /** One step further; `delta` can only be 1. */
  jogTargetMotorSetting(address: number, field: TargetConfigField, delta: number): Promise<void>;
  autoCalibrateTargetMotorSpeed(
    address: number,
    onProgress: (status: TargetMotorSpeedCalibrationStatus) => void,
  ): Promise<TargetMotorSpeedCalibrationStatus>;
  /** Their calibration broke off: they get the operator's settings back when they answer and stand still. */
  readonly targetsWithTrialSettings: readonly TargetOfTrial[];
  autoCalibrateTargetHall(
    address: number,
    onProgress: (status: TargetHallAutoCalibrationStatus) => void,
  ): Promise<TargetHallCalibration>;
  /** 9 takes the neutral position, 10 the raised and locked one, 11 the raised and free one. */
  captureTargetHallCalibration(address: number, command: number): Promise<TargetHallCalibration>;
}

export interface TargetOfTrial {
  readonly uid: string;
  /** Like 1-2-3; empty for a target without one. */
  readonly place: string;
}

/** Where targets hang, on the bus and in the cabinets. */
export interface TargetPlacing {
  /** For a board fresh from the factory. Gives it as it answers at its new address. */
  provisionFactoryTarget(newAddress: number, placement: TargetPlacement): Promise<TargetNode>;
  provisionTarget(target: ProvisionedTarget): Promise<void>;
  changeTargetAddress(previousAddress: number, newAddress: number): Promise<TargetNode>;
  suggestFreeTargetAddress(options?: { readonly excludingAddress?: number }): number | undefined;

  setPlacement(address: number, placement: TargetPlacement): Promise<void>;
  /** Raises them and waits until all stand. */
  prepareTargetsForAutoNumbering(addresses: readonly number[]): Promise<void>;
  applyAutoNumberingShelf(shelf: {
    readonly cabinet: number;
    readonly shelf: number;
    readonly placements: ReadonlyMap<number, TargetPlacement>;
  }): Promise<void>;
  /** A place on the shelf whose numbering broke off, by a lost link or the end of the console. */
  readonly unfinishedShelf: TargetPlacement | undefined;
  finishShelf(): Promise<void>;
}

export interface ProvisionedTarget {
  readonly address: number;
  readonly placement: TargetPlacement;
  readonly serialNumber: string;
  readonly uid: Uint8Array;
}

/** The location's hub with its targets, as screens see and use it. Read it with `useNotifier`. */
export interface TargetHub extends Watchable, HubOverview, TargetOperations, TargetPlacing {
  readonly firmware: ShownFirmware;
  readonly demonstration: ShownDemonstration;
}
