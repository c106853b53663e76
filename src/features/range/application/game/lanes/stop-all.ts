import { StateError } from '@/core/errors';
import { isConfirmedZero, needsStop } from '@/features/devices/domain';
import { hasActiveGame, hasActiveGames } from './lane-state';
import type { LanesContext } from './lanes-context';
import { lanesEnded } from './refusals';

/**
 * Blocks every board that may still fire and stops every one-lane game. Lane commands stay halted afterwards, whatever
 * came of it, until `resumeCommands`.
 */
export async function emergencyStopAll(lanes: LanesContext, reason: string): Promise<void> {
  try {
    await lanes.stopAll.run(() => {
      if (lanes.disposed) throw lanesEnded();
      lanes.halted = true;
      lanes.notify();
      return stopEverything(lanes, reason);
    });
  } finally {
    lanes.notify();
  }
}

async function stopEverything(lanes: LanesContext, reason: string): Promise<void> {
  await stopBoards(lanes, boardsToStop(lanes));
  // A start that has not armed its board by now fails, and takes its game back.
  await Promise.all(lanes.starts);
  const games = [...lanes.games.values()].filter(hasActiveGame);
  const stops = await Promise.allSettled(games.map((game) => game.emergencyStop(reason)));
  await requireEverythingBlocked(lanes);
  const failed = stops.find((stop) => stop.status === 'rejected');
  if (failed) throw failed.reason;
}

async function requireEverythingBlocked(lanes: LanesContext): Promise<void> {
  const ids = boardsToStop(lanes);
  const allAnswered = await stopBoards(lanes, ids);
  if (allAnswered && ids.every((id) => isConfirmedZero(lanes.board(id)))) return;
  throw new StateError('Не все платы подтвердили нулевые лимиты. Повторите остановку.');
}

function boardsToStop(lanes: LanesContext): readonly string[] {
  return lanes.boards.filter(needsStop).map(({ id }) => id);
}

/** All at once: a board that does not answer must not keep the next one armed. */
async function stopBoards({ collaborators }: LanesContext, ids: readonly string[]): Promise<boolean> {
  const stops = await Promise.allSettled(ids.map((id) => collaborators.fleet.stopGame(id)));
  return stops.every(({ status }) => status === 'fulfilled');
}

export function resumeCommands(lanes: LanesContext): void {
  if (!lanes.halted) return;
  if (lanes.disposed || lanes.stopAll.busy || lanes.starts.size > 0 || hasActiveGames(lanes)) {
    throw new StateError('Сначала остановите все рубежи и дождитесь завершения команд.');
  }
  lanes.halted = false;
  lanes.notify();
}
