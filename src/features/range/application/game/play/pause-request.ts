import type { GameContext } from '../game-runtime';

/** Live input stops at once, long before the boards do, and goes on when the game runs on after all. */
export async function withPauseRequested<T>(game: GameContext, work: () => Promise<T>): Promise<T> {
  game.pauseRequested = true;
  game.notify();
  try {
    return await work();
  } finally {
    if (!game.disposed && game.phase === 'running') {
      game.pauseRequested = false;
      game.notify();
    }
  }
}
