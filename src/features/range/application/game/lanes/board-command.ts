import type { Work } from '@/core/async';
import type { BleId } from '@/platform/ports';
import { refuseStart } from '../start/start-refusals';
import { laneErrorText, operationInProgress } from './lane-errors';
import type { LanesContext } from './lanes-context';

interface CommandOptions {
  /** Only what blocks a board may run while the commands are halted. */
  readonly evenWhileHalted?: boolean;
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
  return holdBoard(lanes, boardId, command);
}

export function requireArming(lanes: LanesContext): void {
  if (lanes.halted || lanes.disposed) throw refuseStart('stoppingAll');
}

export function requireFreeBoard(
  lanes: LanesContext,
  boardId: BleId,
  { evenWhileHalted = false }: CommandOptions = {},
): void {
  if (lanes.halted && !evenWhileHalted) throw refuseStart('stoppingAll');
  if (lanes.commands.has(boardId)) throw operationInProgress();
}

export async function holdBoard<T>(lanes: LanesContext, boardId: BleId, command: Work<T>): Promise<T> {
  lanes.commands.add(boardId);
  lanes.boardErrors.delete(boardId);
  lanes.notify();
  try {
    return await command();
  } catch (error) {
    showFailure(lanes, boardId, error);
    throw error;
  } finally {
    lanes.commands.delete(boardId);
    lanes.notify();
  }
}

function showFailure(lanes: LanesContext, boardId: BleId, error: unknown): void {
  lanes.boardErrors.set(boardId, laneErrorText(error));
  lanes.notify();
}
