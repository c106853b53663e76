import type { RunningClock } from '@/core/time/running-clock';
import type { EquipmentMaintenanceGate } from '@/features/devices/application/equipment-maintenance-gate';
import type { BleTargetHubClient } from '../../data/client/ble-target-hub-client';
import type {
  HubHearing,
  OwedTargetSettings,
  PlacedBoard,
  TargetFirmwareCatalog,
  TargetFirmwareRelease,
  TargetOperationAuditEvent,
  TargetPlacement,
  UnseenDemonstration,
} from '../../domain';

/**
 * Remembers where targets hang, for those that do not tell it themselves at the moment, and what a broken link has left to
 * be done. It never fails.
 */
export interface TargetPlacements {
  read(uidHex: string): Promise<TargetPlacement | undefined>;
  write(uidHex: string, placement: TargetPlacement): Promise<void>;
  remove(uidHex: string): Promise<void>;
  /** The UID of the new board that is being taken into use: it may answer at its address already and have no place yet. */
  readNewBoard(): Promise<string | undefined>;
  writeNewBoard(uidHex: string | undefined): Promise<void>;
  /** The UID of the board that is being given another address: it forgets that with its power until it has written it down. */
  readMovedBoard(): Promise<string | undefined>;
  writeMovedBoard(uidHex: string | undefined): Promise<void>;
  /** The targets of the shelf that is being numbered, with their new places: they may have lost the old ones already. */
  readNumbering(): Promise<readonly PlacedBoard[]>;
  writeNumbering(shelf: readonly PlacedBoard[]): Promise<void>;
  /** By UID: the new firmware that a target may still run on trial. */
  readUnconfirmedFirmware(): Promise<ReadonlyMap<string, string>>;
  writeUnconfirmedFirmware(versions: ReadonlyMap<string, string>): Promise<void>;
  /** By UID: the firmware of each target when this console last asked it. */
  readMetFirmware(): Promise<ReadonlyMap<string, string>>;
  writeMetFirmware(versions: ReadonlyMap<string, string>): Promise<void>;
  /** By UID: the operator's settings of targets that may still have those of a trial. */
  readOwedSettings(): Promise<ReadonlyMap<string, OwedTargetSettings>>;
  writeOwedSettings(owed: ReadonlyMap<string, OwedTargetSettings>): Promise<void>;
  /** What this console has heard of the location's hub. */
  readHearing(): Promise<HubHearing | undefined>;
  writeHearing(hearing: HubHearing): Promise<void>;
  /** What this console has begun at the location, and the hub may still play. */
  readDemonstration(): Promise<UnseenDemonstration | undefined>;
  writeDemonstration(demonstration: UnseenDemonstration | undefined): Promise<void>;
}

interface TargetFirmwareCatalogSource {
  fetch(): Promise<TargetFirmwareCatalog>;
  download(release: TargetFirmwareRelease, progress?: (fraction: number) => void): Promise<Uint8Array>;
}

/** Which hubs belong to the location, by the structure of its targets on the server. */
export interface HubBinding {
  /** The structure is known. */
  readonly hubBindingReady: () => boolean;
  /** Why it is not. */
  readonly hubBindingErrorText: () => string | undefined;
  readonly reloadHubBinding: () => Promise<void>;
  readonly hubSerialAllowed: (serial: string) => boolean;
  /** The structure names a hub: one that cannot tell its serial number does not do. */
  readonly hubSerialBindingRequired: () => boolean;
}

export interface TargetHubOptions extends HubBinding {
  readonly client: BleTargetHubClient;
  /** The console's running clock. */
  readonly clock: RunningClock;
  readonly maintenanceGate: EquipmentMaintenanceGate;
  readonly firmwareCatalog: TargetFirmwareCatalogSource;
  /** Opens the bootloader of a target: four characters. */
  readonly targetBootWord: string;
  readonly placements: TargetPlacements;
  /** Why the location has no such place. Asked before anything is written. */
  readonly placeRefusal: (placement: TargetPlacement) => string | undefined;
  /** Called before the board is told: the server has to learn of it, whatever breaks off then. It never fails. */
  readonly placing: (board: PlacedBoard) => Promise<void>;
  /** A board's firmware update has the tablet's radio for itself. */
  readonly externalBleBusy: () => boolean;
  /** Somebody here works with the targets. Otherwise another console may have the hub, which speaks with one at a time. */
  readonly isInUse: () => boolean;
  readonly recordTargetOperation: (event: TargetOperationAuditEvent) => Promise<void>;
}
