import { logLine } from '@/core/log';
import { GameStatus, type RangeGameDetail } from '@/features/range/domain';
import type { GameRuntime } from '../game-runtime';

/** Brings the score of a duel up to date, beside everything else. Does nothing while the game is busy. */
export async function refreshActiveGameScoreboard(game: GameRuntime): Promise<void> {
  await readScore(game);
}

/** All hits have reached the server: what was asked before that may lack some. False: ask again later. */
export async function readFinalScore(game: GameRuntime): Promise<boolean> {
  await game.scoreboardRefreshes.idle();
  return readScore(game);
}

async function readScore(game: GameRuntime): Promise<boolean> {
  const { detail } = game.played;
  if (!detail || !canRefresh(game, detail)) return false;
  return game.scoreboardRefreshes.run(() => refresh(game, detail));
}

/** True when the score is shown as the server has it. */
async function refresh(game: GameRuntime, shown: RangeGameDetail): Promise<boolean> {
  const { played, collaborators } = game;
  const { phase } = played;
  try {
    const gameId = await serverIdOf(game, shown);
    if (gameId === undefined) return false;
    const loaded = await collaborators.operations.loadGameDetailInBackground(gameId);
    const isCurrent = played.phase === phase && played.detail?.game.id === shown.game.id;
    if (!isCurrent || !fits(loaded, shown, phase === 'finished')) return false;
    played.update(loaded);
    return true;
  } catch (error) {
    logLine(`Could not refresh live duel scoreboard: ${error}`, error instanceof Error ? error.stack : '');
    return false;
  }
}

/** A game that was played without the server gets another id there, once it has ended. */
async function serverIdOf({ records, collaborators }: GameRuntime, { game: { id } }: RangeGameDetail) {
  return records.isLocal(id) ? collaborators.offlineGameGateway?.serverGameId(id) : id;
}

/** An answer of the server that is behind the console, or ahead of it, is left to the game's own procedures. */
function fits(loaded: RangeGameDetail, shown: RangeGameDetail, isFinished: boolean): boolean {
  return isFinished ? GameStatus.isTerminal(loaded.game.status) : loaded.game.status === shown.game.status;
}

function canRefresh(game: GameRuntime, shown: RangeGameDetail): boolean {
  const { played, operations, scoreboardRefreshes, collaborators, records } = game;
  return (
    !game.disposed &&
    !scoreboardRefreshes.busy &&
    operations.idle &&
    collaborators.operations.canPerformServerMutations &&
    (played.phase === 'finished' || !records.isLocal(shown.game.id)) &&
    played.phase !== 'idle' &&
    played.phase !== 'error'
  );
}
