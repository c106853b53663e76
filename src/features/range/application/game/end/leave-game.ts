import type { RangeGameDetail } from '@/features/range/domain';
import { clearCorrectionWindow } from '../correction-window';
import { changeTimerStatus, stopTicker } from '../game-clock';
import type { GameContext } from '../game-runtime';
import { forgetActiveGame } from '../stored-game';

/** The game has ended and its end is recorded. It goes on showing its result; a restart no longer finds it. */
export async function leaveGame(game: GameContext, ended: RangeGameDetail): Promise<void> {
  game.phase = 'finished';
  game.automaticFinish.failed = false;
  game.unconfirmedEnds.clear();
  game.recoveryDone();
  clearCorrectionWindow(game);
  game.activeGame = ended;
  changeTimerStatus(game, ended.game.status);
  stopTicker(game);
  await forgetActiveGame(game);
  game.notify();
}
