import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import { isConnected, serialKey } from '@/features/devices/domain';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';
import type { RangeDeviceResolution } from '@/features/range/domain';

/** What the server knows of the location's boards, beside what the console sees of them. */
export interface Registry {
  readonly operations: RangeOperationsController;
  readonly fleet: MultiKeloFleetController;
}

/** Of two boards with one serial number the first counts. */
export function isInReach({ fleet }: Pick<Registry, 'fleet'>, serialNumber: string): boolean {
  const wanted = serialKey(serialNumber);
  return isConnected(fleet.devices.find((board) => wanted !== null && serialKey(board.serialNumber) === wanted));
}

/** Boards in reach that belong to no location and come here only by a person's word: detached ones, for example. */
export function boardsToAdd({ operations, fleet }: Registry): readonly RangeDeviceResolution[] {
  if (!operations.canConfigureEquipment) return [];
  return operations.pendingDeviceResolutions.filter(
    ({ binding, serialNumber }) => binding.canBind && isInReach({ fleet }, serialNumber),
  );
}
