import { logLine } from '@/core/log';
import { GameStatus, type RangeGameDetail } from '@/features/range/domain';
import type { GameContext } from '../game-runtime';

/** Brings the score of a duel up to date, beside everything else. Does nothing while the game is busy. */
export async function refreshActiveGameScoreboard(game: GameContext): Promise<void> {
  const { activeGame } = game;
  if (activeGame && canRefresh(game, activeGame)) await game.scoreboardRefreshes.run(() => refresh(game, activeGame));
}

async function refresh(game: GameContext, shown: RangeGameDetail): Promise<void> {
  const { phase } = game;
  try {
    const loaded = await game.collaborators.operations.loadGameDetailInBackground(shown.game.id);
    const isCurrent = !game.disposed && game.phase === phase && game.activeGame?.game.id === shown.game.id;
    if (!isCurrent || !fits(game, loaded, shown)) return;
    game.activeGame = loaded;
    game.notify();
  } catch (error) {
    logLine(`Could not refresh live duel scoreboard: ${error}`, error instanceof Error ? error.stack : '');
  }
}

/** An answer of the server that is behind the console, or ahead of it, is left to the game's own procedures. */
function fits(game: GameContext, loaded: RangeGameDetail, shown: RangeGameDetail): boolean {
  return game.phase === 'finished'
    ? GameStatus.isTerminal(loaded.game.status)
    : loaded.game.status === shown.game.status;
}

function canRefresh(game: GameContext, shown: RangeGameDetail): boolean {
  const { phase, operations, scoreboardRefreshes, collaborators } = game;
  return (
    !game.disposed &&
    !scoreboardRefreshes.busy &&
    operations.idle &&
    collaborators.operations.canPerformServerMutations &&
    !game.ownsOffline(shown.game.id) &&
    phase !== 'idle' &&
    phase !== 'error'
  );
}
