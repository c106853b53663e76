import type { Work } from '@/core/async';
import type { GameRuntime } from '../game-runtime';
import { emergencyStop } from './emergency-stop';

/**
 * Whoever stands there may stop. Without the right to play, the gun is blocked and the game waits, with its rest, for
 * somebody who may end it.
 */
export async function endOrHold(game: GameRuntime, end: Work<void>): Promise<void> {
  if (game.collaborators.operations.canOperateGames) return end();
  await emergencyStop(game, 'stopped_without_right');
}
