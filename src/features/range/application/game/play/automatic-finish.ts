import { unawaited } from '@/core/log';
import type { RangeGameDetail } from '@/features/range/domain';
import { clearCorrectionWindow, startOrResumeCorrectionWindow } from '../correction-window';
import { finishAutomatically } from '../end/finish';
import type { GameContext } from '../game-runtime';
import { knownBoardStates } from '../stored-game';
import { type LimitCompletion, limitCompletion } from './lane-completion';

/** Ends a game whose limits ran out on all lanes; one lane gets time for a correction first. Runs several times a second. */
export function maybeFinishByLimits(game: GameContext): void {
  const { activeGame, automaticFinish } = game;
  if (!activeGame || game.phase !== 'running' || automaticFinish.running || !game.operations.idle) {
    if (!activeGame || game.phase === 'idle' || game.phase === 'finished') clearCorrectionWindow(game);
    return;
  }
  if (game.recorder?.hasFailed) {
    game.background.emergencyStop('local_statistics_failure');
    return;
  }
  if (activeGame.game.finishRule === 'manual' || game.boardsLocked) return;
  const completion = limitCompletion(game, activeGame, knownBoardStates(game));
  if (!completion.everyLaneComplete) {
    automaticFinish.failed = false;
    clearCorrectionWindow(game);
    return;
  }
  if (automaticFinish.failed) return;
  if (activeGame.lanes.length === 1 && startOrResumeCorrectionWindow(game)) return;
  unawaited(finishByLimits(game, finishReason(activeGame, completion)), 'finish a game whose limits ran out');
}

async function finishByLimits(game: GameContext, reason: string): Promise<void> {
  game.automaticFinish.running = true;
  try {
    await finishAutomatically(game, reason);
  } catch (error) {
    // Not again by itself: the operator decides.
    game.automaticFinish.failed = true;
    game.recordError(error);
    game.notify();
    throw error;
  } finally {
    game.automaticFinish.running = false;
  }
}

function finishReason({ lanes }: RangeGameDetail, { anyOutOfShots, anyOutOfTime }: LimitCompletion): string {
  if (lanes.length > 1) return 'limits_reached';
  if (anyOutOfShots && anyOutOfTime) return 'both_limits';
  return anyOutOfShots ? 'shot_limit' : 'time_limit';
}
