import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import type { GameProfilesController } from '@/features/games/application/game-profiles-controller';
import type { GameProfile } from '@/features/games/domain';
import type { RangeLaneGamesController } from '@/features/range/application/game/lanes/lane-games-controller';
import { type PlayedLane, playedLanes } from '@/features/range/application/game/lanes/played-lanes';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';
import type { DeviceListState } from './device-list-state';

/** What the board list is given. */
export interface DeviceListInputs {
  readonly fleet: MultiKeloFleetController;
  readonly gameProfiles: GameProfilesController;
  readonly laneGames: RangeLaneGamesController;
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

/** A command was given for the board, or something else is being done with its game. */
export function isGameBusy({ state, laneGames }: DeviceList, board: KeloDeviceSnapshot): boolean {
  return state.isBusy(board.id) || laneGames.isBusy(board);
}

/** Everybody who plays in the board's game: a duel ends and goes on for both. */
export function lanesOfGame({ laneGames, operations }: DeviceList, board: KeloDeviceSnapshot): readonly PlayedLane[] {
  const game = laneGames.hasActiveGameForDevice(board) ? laneGames.gameForDevice(board) : undefined;
  const lanes = game ? playedLanes(game, operations.devices) : [];
  return lanes.length > 0 ? lanes : [board];
}

/** The board as the fleet sees it now. Its lane is the one saved on this console, not the one on the card. */
export function currentDevice({ fleet }: Pick<DeviceList, 'fleet'>, board: KeloDeviceSnapshot): KeloDeviceSnapshot {
  return fleet.devices.find(({ id }) => id === board.id) ?? board;
}
