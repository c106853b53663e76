/*
 * Runs the commands of a board one at a time and keeps their failures as errors to show on it. A
 * command passes `requireFreeBoard` and then runs in `holdBoard`; no await may come between the
 * two, or a second command could slip in. The lanes context holds the shared state: `commands` has
 * the boards that are taken, `boardErrors` the last failure by board. An error with `isOver` stops
 * showing once that condition holds; one without it stays until the next command takes the board.
 */
import { RangeApiException } from '@/core/api';
import type { Work } from '@/core/async';
import { isConfirmedZero } from '@/features/devices/domain';
import type { BleId } from '@/platform/ports';
import { operationInProgress } from '../operation-gate';
import { isRefusedDuringStop, refuseStart, StartCalledOff } from '../start/start-refusals';
import { GunsInDoubt } from '../state/game-boards';
import { laneErrorText } from './lane-errors';
import { isRunning } from './lane-state';
import type { LanesContext } from './lanes-context';
import { gameStartBlockedReason } from './start-blocked-reason';

interface CommandOptions {
  /** Only what blocks a board may run while the commands are halted. */
  readonly evenWhileHalted?: boolean;
  /**
   * A failed start then stops showing as soon as the board may start again.
   */
  readonly isStart?: boolean;
}

/** One command per board at a time. Its failure, also the refusal of a second one, shows on the board. */
export async function commandBoard<T>(
  lanes: LanesContext,
  boardId: BleId,
  command: Work<T>,
  options?: CommandOptions,
): Promise<T> {
  try {
    requireFreeBoard(lanes, boardId, options);
  } catch (error) {
    showFailure(lanes, boardId, error);
    throw error;
  }
  return holdBoard(lanes, boardId, command, options);
}

export function requireArming(lanes: LanesContext): void {
  if (lanes.halted || lanes.disposed) throw refuseStart('stoppingAll');
}

/**
 * `evenWhileHalted` lifts only the first check: a board with a command under way is refused even
 * then.
 */
export function requireFreeBoard(
  lanes: LanesContext,
  boardId: BleId,
  { evenWhileHalted = false }: CommandOptions = {},
): void {
  if (lanes.halted && !evenWhileHalted) throw refuseStart('stoppingAll');
  if (lanes.commands.has(boardId)) throw operationInProgress();
}

/**
 * The caller must have checked that the board is free. A set keeps no count, so with two holders
 * the first to finish would free the board for both.
 */
export async function holdBoard<T>(
  lanes: LanesContext,
  boardId: BleId,
  command: Work<T>,
  options?: CommandOptions,
): Promise<T> {
  lanes.commands.add(boardId);
  lanes.boardErrors.delete(boardId);
  lanes.notify();
  try {
    return await command();
  } catch (error) {
    showFailure(lanes, boardId, error, options);
    throw error;
  } finally {
    lanes.commands.delete(boardId);
    lanes.notify();
  }
}

function showFailure(lanes: LanesContext, boardId: BleId, error: unknown, options?: CommandOptions): void {
  // Whoever has called it off knows.
  if (error instanceof StartCalledOff) return;
  const text = laneErrorText(error);
  // The order matters: a refusal during the halt ends with the halt, even for a command that may
  // run while halted.
  if (isRefusedDuringStop(error)) lanes.boardErrors.set(boardId, { text, isOver: () => !lanes.halted });
  else if (options?.evenWhileHalted || error instanceof GunsInDoubt)
    lanes.boardErrors.set(boardId, { text, isOver: () => isStopped(lanes, boardId) });
  else if (isDeviceBusy(error)) lanes.boardErrors.set(boardId, { text, isHeldElsewhere: true });
  else lanes.boardErrors.set(boardId, options?.isStart ? { text, isOver: () => mayStart(lanes, boardId) } : { text });
  lanes.notify();
}

function isDeviceBusy(error: unknown): boolean {
  return error instanceof RangeApiException && error.code === 'device_busy';
}

/**
 * A board that is no longer known counts as not ready, so its error stays.
 */
function mayStart(lanes: LanesContext, boardId: BleId): boolean {
  const board = lanes.board(boardId);
  return board !== undefined && gameStartBlockedReason(lanes, board) === undefined;
}

/** The fleet goes on with a stop that failed. What is still to be said of the game then, that says itself. */
function isStopped(lanes: LanesContext, boardId: BleId): boolean {
  const board = lanes.board(boardId);
  return isConfirmedZero(board) && !(board && isRunning(lanes, board));
}
