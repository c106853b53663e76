import { type KeloDeviceSnapshot, serialKey } from '@/features/devices/domain';
import type { RangeShotCorrectionWindow } from '@/features/range/application/game/correction-window';
import type { RangeGameOrchestrator } from '@/features/range/application/game/game-orchestrator';
import { type PlayedLane, playedLanes } from '@/features/range/application/game/lanes/played-lanes';
import type { RangeGameLimitMaximums } from '@/features/range/application/game/play/allowance';
import type { RangeServerGameLane } from '@/features/range/domain';
import type { DeviceList } from './device-list';

/*
 * What the list asks about a board's game. A board of the running duel is asked of the duel, every other one of the
 * one-lane games.
 */

type Group = Pick<DeviceList, 'groupOrchestrator'>;
type Lanes = Pick<DeviceList, 'groupOrchestrator' | 'laneGames'>;

export function groupGameNeedsStopAll({ groupOrchestrator: { hasActiveGame, isLaunching } }: Group): boolean {
  return hasActiveGame && !isLaunching;
}

function groupLaneOf(list: Group, board: KeloDeviceSnapshot): RangeServerGameLane | undefined {
  const serial = serialKey(board.serialNumber);
  if (serial === null || !list.groupOrchestrator.hasActiveGame) return undefined;
  return list.groupOrchestrator.activeGame?.lanes.find((lane) => serialKey(lane.serialNumber) === serial);
}

/** The board's game: a duel, or the lane's own. */
export function gameOf(list: Lanes, board: KeloDeviceSnapshot): RangeGameOrchestrator | undefined {
  return isGroupGameDevice(list, board) ? list.groupOrchestrator : list.laneGames.gameForDevice(board);
}

/** Everybody who plays in the board's game: a duel ends and goes on for both. */
export function lanesOfGame(
  list: Lanes & Pick<DeviceList, 'operations'>,
  board: KeloDeviceSnapshot,
): readonly PlayedLane[] {
  const game = hasActiveGame(list, board) ? gameOf(list, board) : undefined;
  const lanes = game ? playedLanes(game, list.operations.devices) : [];
  return lanes.length > 0 ? lanes : [board];
}

/** The board takes part in the running duel. */
export function isGroupGameDevice(list: Group, board: KeloDeviceSnapshot): boolean {
  return groupLaneOf(list, board) !== undefined;
}

export function hasActiveGame(list: Lanes, board: KeloDeviceSnapshot): boolean {
  return isGroupGameDevice(list, board) || list.laneGames.hasActiveGameForDevice(board);
}

/** Also a board that holds limits without a known game. */
export function isGameRunning(list: Lanes, board: KeloDeviceSnapshot): boolean {
  if (isGroupGameDevice(list, board)) return list.groupOrchestrator.phase !== 'paused';
  return list.laneGames.isRunning(board);
}

export function isGamePaused(list: Lanes, board: KeloDeviceSnapshot): boolean {
  if (isGroupGameDevice(list, board)) return list.groupOrchestrator.phase === 'paused';
  return list.laneGames.isPaused(board);
}

/** A game in whatever state, or limits on the board without a known game. */
export function hasSomeGame(list: Lanes, board: KeloDeviceSnapshot): boolean {
  return hasActiveGame(list, board) || isGameRunning(list, board) || isGamePaused(list, board);
}

export function isGameBusy(list: Lanes & Pick<DeviceList, 'state'>, board: KeloDeviceSnapshot): boolean {
  const { groupOrchestrator, laneGames, state } = list;
  const isGroupBusy = isGroupGameDevice(list, board) && groupOrchestrator.isBusy;
  return state.isBusy(board.id) || isGroupBusy || laneGames.isBusy(board);
}

export function limitMaximumsFor(list: Lanes, board: KeloDeviceSnapshot): RangeGameLimitMaximums | undefined {
  const lane = groupLaneOf(list, board);
  return lane
    ? list.groupOrchestrator.limitMaximumsForServerDevice(lane.deviceId)
    : list.laneGames.limitMaximumsFor(board);
}

export function shotCorrectionWindowFor(list: Lanes, board: KeloDeviceSnapshot): RangeShotCorrectionWindow | undefined {
  return isGroupGameDevice(list, board)
    ? list.groupOrchestrator.shotCorrectionWindow
    : list.laneGames.shotCorrectionWindowFor(board);
}
