/*
 * Watches a running game and ends it once its finish rule is met on every lane. Each call first
 * rules out games that are not running or are busy, then stops the game if its records or boards
 * are in trouble, and only then judges the limits.
 */
import { unawaited } from '@/core/log';
import type { RangeGameDetail } from '@/features/range/domain';
import { finishAutomatically } from '../end/finish';
import { boardTrouble } from '../fleet-watch';
import type { GameRuntime } from '../game-runtime';
import { type LimitCompletion, limitCompletion } from './lane-completion';

/** Ends a game whose limits ran out on all lanes; one lane gets time for a correction first. Runs several times a second. */
export function maybeFinishByLimits(game: GameRuntime): void {
  if (game.disposed) return;
  const { played, ends, correction } = game;
  const { detail } = played;
  if (!detail || played.phase !== 'running' || ends.runsAutomatically || !game.commands.idle) {
    // While the game is still open, a command or a pause leaves the window for corrections as it
    // is.
    if (!played.isOpen) correction.close();
    return;
  }
  if (game.records.recorder?.hasFailed) {
    game.background.emergencyStop('local_statistics_failure');
    return;
  }
  const trouble = boardTrouble(game);
  if (trouble) {
    game.background.emergencyStop(trouble);
    return;
  }
  if (detail.game.finishRule === 'manual' || game.boards.areLocked) return;
  const completion = limitCompletion(game, detail, game.remainders.played);
  if (!completion.everyLaneComplete) {
    // Shots or seconds were added, or nothing has run out yet. The next time limits run out counts
    // afresh.
    ends.allowAutomatic();
    correction.close();
    return;
  }
  if (!ends.mayRunAutomatically) return;
  // True means the window is still open, so the game waits for a later call.
  if (detail.lanes.length === 1 && correction.openOrGoOn()) return;
  unawaited(finishByLimits(game, finishReason(detail, completion)), 'finish a game whose limits ran out');
}

async function finishByLimits(game: GameRuntime, reason: string): Promise<void> {
  try {
    // While this runs, runsAutomatically keeps further calls from starting a second end.
    await game.ends.automatically(() => finishAutomatically(game, reason));
  } catch (error) {
    game.sayFailure(error);
    throw error;
  }
}

function finishReason({ lanes }: RangeGameDetail, { anyOutOfShots, anyOutOfTime }: LimitCompletion): string {
  if (lanes.length > 1) return 'limits_reached';
  if (anyOutOfShots && anyOutOfTime) return 'both_limits';
  return anyOutOfShots ? 'shot_limit' : 'time_limit';
}
