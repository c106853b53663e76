import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import { isConnected, type KeloDeviceSnapshot, serialKey } from '@/features/devices/domain';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';
import type { RangeDeviceResolution } from '@/features/range/domain';

/** What the server knows of the location's boards, beside what the console sees of them. */
export interface Registry {
  readonly operations: RangeOperationsController;
  readonly fleet: MultiKeloFleetController;
}

/** Of two boards with one serial number the first counts. */
export function boardInReach(fleet: Registry['fleet'], serialNumber: string): KeloDeviceSnapshot | undefined {
  const wanted = serialKey(serialNumber);
  const board = fleet.devices.find((device) => wanted !== null && serialKey(device.serialNumber) === wanted);
  return isConnected(board) ? board : undefined;
}

interface BoardToAdd {
  readonly board: KeloDeviceSnapshot;
  readonly resolution: RangeDeviceResolution;
}

/** Boards in reach that belong to no location and come here only by a person's word: detached ones, for example. */
export function boardsToAdd({ operations, fleet }: Registry): readonly BoardToAdd[] {
  if (!operations.canConfigureEquipment) return [];
  return operations.pendingDeviceResolutions.flatMap((resolution) => {
    const board = boardInReach(fleet, resolution.serialNumber);
    return board && resolution.binding.canBind ? [{ board, resolution }] : [];
  });
}
