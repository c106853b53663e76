import { tryAll } from '@/core/async';
import { StateError } from '@/core/errors';
import { logFailure } from '@/core/log';
import { isConfirmedStopped, serialKey, showsZero } from '@/features/devices/domain';
import type { RangeGameDetail } from '@/features/range/domain';
import type { GameContext, LaunchConfiguration } from './game-runtime';
import { changeRuntimeStateUnawaited } from './stored-game';

const boardMissing = 'Плата рубежа не найдена по Bluetooth. Серверная игра не завершена.';

/** Lets the guns fire. Completes when every board has confirmed its limits; otherwise all are blocked again. */
export async function startBoards(game: GameContext, launch: LaunchConfiguration): Promise<void> {
  game.boardsLocked = false;
  const failures = await tryAll(
    launch.lanes.map(
      ({ bleId, ...limits }) =>
        () =>
          game.collaborators.fleet.startGame({ deviceId: bleId, ...limits }),
    ),
    'parallel',
  );
  if (failures.length === 0) return;
  for (const failure of failures) logFailure('arm a board', failure);
  await stopBoards(game, boardsOf(launch), { confirmed: false });
  throw new StateError('Не все платы подтвердили лимиты. Игра остановлена безопасно.');
}

export function boardsOf(launch: LaunchConfiguration): string[] {
  return launch.lanes.map(({ bleId }) => bleId);
}

/**
 * Writes 0/0 to all boards at once. Confirmed: fails unless every one of them reads it back. Unconfirmed: the fleet
 * goes on with boards that are in doubt.
 */
export async function stopBoards(
  game: GameContext,
  bleIds: Iterable<string>,
  { confirmed }: { readonly confirmed: boolean },
): Promise<void> {
  const boards = [...new Set(bleIds)];
  if (confirmed && boards.length === 0) throw new StateError(boardMissing);
  const { fleet } = game.collaborators;
  const stop = async (bleId: string) => {
    try {
      await fleet.stopGame(bleId);
    } catch (error) {
      if (!confirmed) fleet.blockWhenReached(bleId);
      throw error;
    }
  };
  const failures = await tryAll(
    boards.map((bleId) => () => stop(bleId)),
    'parallel',
  );
  if (!confirmed) return;
  for (const failure of failures) logFailure('block a board', failure);
  if (failures.length > 0) throw new StateError('Не удалось безопасно заблокировать все платы.');
  if (!boards.every((bleId) => showsZero(game.board(bleId)))) {
    throw new StateError('Плата не подтвердила нулевые лимиты. Повторите остановку.');
  }
}

/** The confirmed stop of the whole game. A lane without a board counts as armed; the others are blocked in any case. */
export async function lockBoards(game: GameContext): Promise<void> {
  // For a restart in the middle of it; the boards do not wait for the storage.
  changeRuntimeStateUnawaited(game, (state) => state.copyWith({ boardsLocked: true }));
  const boards = laneBoards(game);
  const known = boards.filter((bleId) => bleId !== undefined);
  try {
    await stopBoards(game, known, { confirmed: true });
  } finally {
    game.boardsLocked ||= known.some((bleId) => mayBeBlockedByStop(game, bleId));
  }
  if (known.length < boards.length) throw new StateError(boardMissing);
}

/** Spares boards that are blocked beyond doubt a second stop. */
export async function ensureBoardsLocked(game: GameContext): Promise<void> {
  if (!boardsAreConfirmedStopped(game)) await lockBoards(game);
}

export function boardsAreConfirmedStopped(game: GameContext): boolean {
  const boards = laneBoards(game);
  return boards.length > 0 && boards.every((bleId) => isConfirmedStopped(game.board(bleId)));
}

/** The boards of the lanes by server device. Of two boards with the same serial number the later one counts. */
export function matchBleDevices(game: GameContext, lanes: RangeGameDetail['lanes']): ReadonlyMap<string, string> {
  const bySerial = new Map(game.collaborators.fleet.devices.map((board) => [serialKey(board.serialNumber), board.id]));
  bySerial.delete(null);
  return new Map(
    lanes.flatMap(({ deviceId, serialNumber }) => {
      const bleId = bySerial.get(serialKey(serialNumber));
      return bleId === undefined ? [] : [[deviceId, bleId] as const];
    }),
  );
}

function laneBoards(game: GameContext): (string | undefined)[] {
  return (game.activeGame?.lanes ?? []).map(({ deviceId }) => game.bleIdsByDevice.get(deviceId));
}

/** Also when the stop is still in doubt: the fleet repeats it. */
function mayBeBlockedByStop(game: GameContext, bleId: string): boolean {
  const board = game.board(bleId);
  return board?.requiresSafetyStop === true || showsZero(board);
}
