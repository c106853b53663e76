import type { BlePairingCompleted } from '@/core/bluetooth/pairing';
import type { Broadcast, Watchable } from '@/core/state';
import type { EquipmentMaintenanceGate } from '@/features/devices/application/equipment-maintenance-gate';
import type { ShownDemonstration } from './demonstration/hub-demonstration';
import type { ShownFirmware } from './firmware/hub-firmware';
import type { ShownLink } from './hub/hub-connection';
import type { HubJournal } from './hub/hub-journal';
import type { ShownTraffic } from './hub/hub-traffic';
import type { ShownTargets } from './operations/hub-targets';
import type { ShownPlaces } from './operations/target-places';

/** Whether the hub's clock and the pairing of shots with falls work. */
type HubDiagnostics = Pick<HubJournal, 'clockUncertaintyUs' | 'discardedCount' | 'evidence'>;

/** The location's hub with its targets, as screens see and use it. Read it with `useNotifier`. */
export interface TargetHub extends Watchable {
  readonly link: ShownLink;
  /** What has the hub for itself. */
  readonly traffic: ShownTraffic;
  readonly targets: ShownTargets;
  readonly places: ShownPlaces;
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
