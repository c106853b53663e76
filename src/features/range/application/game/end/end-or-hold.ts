import type { Work } from '@/core/async';
import type { GameRuntime } from '../game-runtime';
import { emergencyStop } from './emergency-stop';

/**
 * What has become of a game that somebody wanted to end. `played`: it is paid for. `unplayed`: nobody has fired, and nobody
 * pays. `calledOff`: it had not begun. `held`: it waits for somebody who may end it.
 */
export type GameOutcome = 'played' | 'unplayed' | 'calledOff' | 'held';

/**
 * Whoever stands there may stop. Without the right to play, the gun is blocked and the game waits, with its rest, for
 * somebody who may end it.
 */
export async function endOrHold(game: GameRuntime, end: Work<void>): Promise<GameOutcome> {
  const { played } = game;
  const wasLaunching = played.isLaunching;
  await (game.collaborators.operations.canOperateGames ? end() : emergencyStop(game, 'stopped_without_right'));
  if (played.outcome === 'played') return 'played';
  return wasLaunching ? 'calledOff' : (played.outcome ?? 'held');
}
