import { logFailure, unawaited } from '@/core/log';
import type { GameRuntime } from '../game-runtime';

/** As the operator wants it: one lost radio command must not leave a game half stopped. */
export async function blockForGood(game: GameRuntime): Promise<void> {
  try {
    await game.boards.ensureLocked();
  } catch (error) {
    if (game.boards.absent.length > 0) throw error;
    logFailure('block the boards of a game', error);
    await game.boards.ensureLocked();
  }
}

/**
 * For whoever wants the game stopped, before he asks, stores or waits for anything. Whatever the game is doing just now
 * may not arm its boards any more.
 */
export function blockAtOnce(game: GameRuntime): void {
  game.played.giveUpArming();
  if (game.played.isOver) return;
  unawaited(game.boards.ensureLocked(), 'block the boards of a game at once');
}

/**
 * A stop or a pause has failed, and the guns are blocked, or are by the fleet as soon as they answer: nobody plays, so the
 * game waits with what its players have. One whose end was begun is ended then.
 */
export function restAfterFailedStop({ played, boards, background, isEnding }: GameRuntime): void {
  if (isEnding || (played.phase === 'running' && boards.areLocked)) background.emergencyStop('stop_failed');
}
