import type { BlePairingCompleted } from '@/core/bluetooth/pairing';
import type { Broadcast, Watchable } from '@/core/state';
import type { EquipmentMaintenanceGate } from '@/features/devices/application/equipment-maintenance-gate';
import type { TargetNode, TargetPlacement } from '../domain';
import type { ShownDemonstration } from './demonstration/hub-demonstration';
import type { ShownFirmware } from './firmware/hub-firmware';
import type { ShownLink } from './hub/hub-connection';
import type { HubJournal } from './hub/hub-journal';
import type { ShownTargets } from './operations/hub-targets';

/** Whether the hub's clock and the pairing of shots with falls work. */
export type HubDiagnostics = Pick<HubJournal, 'clockUncertaintyUs' | 'discardedCount' | 'evidence'>;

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
export interface TargetHub extends Watchable, TargetPlacing {
  readonly link: ShownLink;
  readonly targets: ShownTargets;
  readonly firmware: ShownFirmware;
  readonly demonstration: ShownDemonstration;
  readonly journal: HubDiagnostics;

  /** The last failure of any of them, for the operator. */
  readonly lastError: unknown;
  readonly pairingCompletedEvents: Broadcast<BlePairingCompleted>;
  /** A board's firmware update has the tablet's radio for itself. */
  externalBleBusy(): boolean;
  readonly maintenanceGate: EquipmentMaintenanceGate;
}
