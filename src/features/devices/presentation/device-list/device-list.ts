import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import type { GameProfilesController } from '@/features/games/application/game-profiles-controller';
import type { GameProfile } from '@/features/games/domain';
import type { RangeGameOrchestrator } from '@/features/range/application/game/game-orchestrator';
import type { RangeLaneGamesController } from '@/features/range/application/game/lanes/lane-games-controller';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';
import type { DeviceListState } from './device-list-state';

/** What the board list is given. */
export interface DeviceListInputs {
  readonly fleet: MultiKeloFleetController;
  readonly gameProfiles: GameProfilesController;
  /** The one-lane games. */
  readonly laneGames: RangeLaneGamesController;
  /** The duel of the location. */
  readonly groupOrchestrator: RangeGameOrchestrator;
  readonly operations: RangeOperationsController;
  readonly canOperateGames: boolean;
  readonly canConfigureEquipment: boolean;
  readonly operateGamesDeniedReason: string;
  readonly onOpenDuelSetup: (board: KeloDeviceSnapshot, profile: GameProfile) => Promise<void>;
}

/** What every flow of the board list works with, as its first argument. */
export interface DeviceList extends DeviceListInputs {
  readonly state: DeviceListState;
}

/** The board as the fleet sees it now. Its lane is the one saved on this console, not the one on the card. */
export function currentDevice({ fleet }: Pick<DeviceList, 'fleet'>, board: KeloDeviceSnapshot): KeloDeviceSnapshot {
  return fleet.devices.find(({ id }) => id === board.id) ?? board;
}
