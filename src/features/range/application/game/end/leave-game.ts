import { logFailure, unawaited } from '@/core/log';
import type { RangeGameDetail } from '@/features/range/domain';
import type { GameRuntime } from '../game-runtime';

/** The game has ended and its end is recorded. It goes on showing its result; a restart no longer finds it. */
export async function leaveGame(game: GameRuntime, ended: RangeGameDetail): Promise<void> {
  await game.boards.release();
  const isDuel = ended.lanes.length > 1;
  if (isDuel && ended.game.status === 'finished') {
    unawaited(game.stored.keepResult(ended), 'remember who has won until somebody has read it');
  }
  game.played.end(ended);
  game.boards.leave();
  game.ends.recorded();
  game.recovery.done();
  game.correction.close();
  game.clock.changeStatus(ended.game.status);
  game.clock.stop();
  await forgetGame(game);
}

/** A restart no longer finds the game. Never fails. */
export async function forgetGame({ captures, stored, records }: GameRuntime): Promise<void> {
  const { gameId } = stored;
  captures.abandon();
  await stored.forget();
  try {
    if (gameId !== undefined) await records.recorder?.forgetGame(gameId);
  } catch (error) {
    logFailure('delete the shot checkpoints of an ended game', error);
  }
}
