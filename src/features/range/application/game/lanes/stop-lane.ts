import { conflict } from '@/core/api';
import { StateError } from '@/core/errors';
import { isConfirmedZero, isConnected, type KeloDeviceSnapshot, serialKey } from '@/features/devices/domain';
import type { BleId } from '@/platform/ports';
import type { GameOutcome } from '../end/end-or-hold';
import { commandBoard } from './board-command';
import { hasActiveGame, isArming } from './lane-state';
import type { LanesContext } from './lanes-context';

/**
 * Ends the lane's game and gives what has become of it: a moment later the lane may have another one. Blocks a board that
 * holds limits without a known game, and gives nothing.
 */
export function stopLane(lanes: LanesContext, boardId: BleId): Promise<GameOutcome | undefined> {
  const board = lanes.board(boardId);
  // Whatever lets the gun fire is still the board's command, and gives way.
  if (board && (isArming(lanes, board) || lanes.gameOf(board)?.isLaunchGivenUp)) return stopNow(lanes, boardId);
  return commandBoard(lanes, boardId, () => stopNow(lanes, boardId), { evenWhileHalted: true });
}

/** Ends the lane's game though its board may never return. */
export function endWithoutBoard(lanes: LanesContext, board: KeloDeviceSnapshot): Promise<void> {
  const end = async () => {
    const game = lanes.gameOf(board);
    if (hasActiveGame(game)) await game.finishWithoutBoards();
  };
  return commandBoard(lanes, board.id, end, { evenWhileHalted: true });
}

async function stopNow(lanes: LanesContext, boardId: BleId): Promise<GameOutcome | undefined> {
  const board = lanes.board(boardId);
  if (!board) throw conflict('device_binding_unverified', 'Плата больше не обнаружена. Повторите подключение.');
  const game = lanes.gameOf(board);
  if (hasActiveGame(game)) return game.finish(game === lanes.games.duel ? 'duel_stop_from_lane' : undefined);
  if (holdsLimits(board)) await blockOrphan(lanes, board);
  return undefined;
}

function holdsLimits(board: KeloDeviceSnapshot): boolean {
  return isConnected(board) && board.limits !== undefined && !isConfirmedZero(board);
}

async function blockOrphan(lanes: LanesContext, board: KeloDeviceSnapshot): Promise<void> {
  requireAuthorizedOrphanStop(lanes, board);
  await lanes.collaborators.fleet.stopGame(board.id);
  requireConfirmedZero(lanes, board.id);
}

/** Whoever is here may block it, also without the right to play; but it may belong to a game of another location. */
function requireAuthorizedOrphanStop(lanes: LanesContext, board: KeloDeviceSnapshot): void {
  const { operations } = lanes.collaborators;
  const serial = serialKey(board.serialNumber);
  if (serial === null) {
    throw conflict('device_not_bound_here', 'Не удалось подтвердить привязку платы к текущей точке.');
  }
  const namesakes = lanes.boards.filter(({ serialNumber }) => serialKey(serialNumber) === serial);
  if (namesakes.length !== 1 || namesakes[0]?.id !== board.id) {
    throw conflict('device_binding_unverified', 'Не удалось однозначно подтвердить физическую плату.');
  }
  // A live gun does not wait for the server: without it, only what is known of the board speaks against its stop.
  const isListCurrent = operations.state === 'ready' && !operations.isUsingCachedDevices;
  if ((isListCurrent || lanes.deviceOf(board)) && !isBoundHere(lanes, board, serial)) {
    throw conflict('device_not_bound_here', 'Плата привязана не к текущей точке.');
  }
}

function isBoundHere(lanes: LanesContext, board: KeloDeviceSnapshot, serial: string): boolean {
  const { operations } = lanes.collaborators;
  const device = lanes.deviceOf(board);
  if (!device || operations.pendingResolutionForSerial(serial)) return false;
  const { organizationId, locationId } = operations.scope;
  return (
    device.bindingState === 'bound' &&
    (device.organizationId ?? organizationId) === organizationId &&
    (device.locationId ?? locationId) === locationId
  );
}

function requireConfirmedZero(lanes: LanesContext, boardId: BleId): void {
  if (isConfirmedZero(lanes.board(boardId))) return;
  throw new StateError('Плата не подтвердила нулевые лимиты. Повторите остановку.');
}
