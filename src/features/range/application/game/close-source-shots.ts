import { logFailure } from '@/core/log';
import { KeloSourceShotSessionLostException } from '@/features/devices/domain';
import { finishSourceShotCaptures } from './captures';
import { tryRecoverExhaustedSourceTail } from './exhausted-tail';
import type { GameContext } from './game-context';

interface Closing {
  /** The lanes had used up their shots before the console stopped them, so lost shots can be counted. */
  readonly proven: boolean;
  /** Shots that a restarted board has forgotten must not keep the game from ending. */
  readonly mayLoseShots?: boolean;
}

/** Reads the last shots of the blocked boards. */
export async function closeSourceShots(game: GameContext, { proven, mayLoseShots = false }: Closing): Promise<void> {
  try {
    await recoveringTail(game, proven, () => finishSourceShotCaptures(game));
  } catch (error) {
    const isDisputed = error instanceof KeloSourceShotSessionLostException && error.kind !== 'noSession';
    if (!mayLoseShots || isDisputed) throw error;
    logFailure('read the last shots of a game', error);
    // The fleet tells a forgotten session once. Whatever else can be read is still required.
    await finishSourceShotCaptures(game);
  }
}

/** Runs work that reads the boards' memory; a lost memory is fine when its shots can be made up exactly. */
export async function recoveringTail(game: GameContext, proven: boolean, work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (lost) {
    if (!(lost instanceof KeloSourceShotSessionLostException)) throw lost;
    const detail = game.requireActiveGame();
    if (!(await tryRecoverExhaustedSourceTail(game, { lost, detail, proven }))) throw lost;
  }
}
