import { logFailure, unawaited } from '@/core/log';
import type { RangeGameOrchestrator } from '../game-orchestrator';
import { laneErrorText } from './lane-errors';
import type { LanesContext } from './lanes-context';

/** Follows the location's list of devices. One that is new may have been played on before. */
export function followDevices(lanes: LanesContext): void {
  if (lanes.disposed) return;
  const { operations } = lanes.collaborators;
  const added = lanes.games.follow(operations.devices);
  if (!lanes.initialized || operations.state !== 'ready') return;
  for (const game of added) unawaited(restoreGame(lanes, game), 'restore a lane');
}

export async function restoreGames(lanes: LanesContext): Promise<void> {
  await Promise.all(lanes.games.all.map((game) => restoreGame(lanes, game)));
}

/** Somebody may have ended them at another console, while their guns were there. */
export async function lookForEnds({ games }: LanesContext): Promise<void> {
  const waiting = games.all.filter(({ phase }) => phase === 'paused' || phase === 'error');
  await Promise.all(waiting.map((game) => game.leaveWhenEndedElsewhere()));
}

/** Takes back the game that ran before a restart. A failure shows on its boards. */
function restoreGame(lanes: LanesContext, game: RangeGameOrchestrator): Promise<void> {
  const restore = restoreNow(lanes, game).finally(() => {
    lanes.restored.add(game);
    if (lanes.restores.get(game) === restore) lanes.restores.delete(game);
  });
  lanes.restores.set(game, restore);
  return restore;
}

async function restoreNow(lanes: LanesContext, game: RangeGameOrchestrator): Promise<void> {
  // It has begun before the server was heard, and may have missed that the game is over.
  await lanes.restores.get(game);
  try {
    await game.restoreActiveGame();
    clearRestoreError(lanes, game);
    if (game === lanes.games.duel) await game.recallResult();
  } catch (error) {
    logFailure('take a game of before back', error);
    recordRestoreError(lanes, game, laneErrorText(error));
  }
}

function recordRestoreError(lanes: LanesContext, game: RangeGameOrchestrator, text: string): void {
  lanes.restoreErrors.set(game, text);
  for (const boardId of boardsOf(lanes, game)) lanes.boardErrors.set(boardId, { text });
  lanes.audience.notifySoon();
}

/** A newer failure of a command stays. */
function clearRestoreError(lanes: LanesContext, game: RangeGameOrchestrator): void {
  const text = lanes.restoreErrors.get(game);
  if (text === undefined) return;
  lanes.restoreErrors.delete(game);
  for (const boardId of boardsOf(lanes, game)) {
    if (lanes.boardErrors.get(boardId)?.text === text) lanes.boardErrors.delete(boardId);
  }
  lanes.audience.notifySoon();
}

function boardsOf(lanes: LanesContext, game: RangeGameOrchestrator): readonly string[] {
  return lanes.boards.filter((board) => lanes.gameOf(board) === game).map(({ id }) => id);
}
