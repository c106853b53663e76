import { logFailure } from '@/core/log';
import { KeloSourceShotSessionLostException } from '@/features/devices/domain';
import type { GameRuntime } from '../game-runtime';
import { readLeftSessions } from '../restore/restored-captures';
import { tryRecoverExhaustedSourceTail } from './exhausted-tail';
import { isForgotten } from './shot-captures';

interface Closing {
  /** The lanes had used up their shots before the console stopped them, so lost shots can be counted. */
  readonly proven: boolean;
  /** Shots that a restarted board has forgotten must not keep the game from ending. */
  readonly mayLoseShots?: boolean;
}

/** Reads the last shots of the blocked boards. */
export async function closeSourceShots(game: GameRuntime, { proven, mayLoseShots = false }: Closing): Promise<void> {
  try {
    await recoveringTail(game, proven, async () => {
      await readLeftSessions(game);
      await game.intake.finish();
    });
  } catch (error) {
    if (!isForgotten(error)) throw error;
    game.played.loseShots(game.counters.forgottenShots, 'power');
    if (!mayLoseShots) throw error;
    logFailure('read the last shots of a game', error);
    // The fleet tells a forgotten session once. Whatever else can be read is still required.
    await game.intake.finish();
  }
}

/** Runs work that reads the boards' memory; a lost memory is fine when its shots can be made up exactly. */
export async function recoveringTail(game: GameRuntime, proven: boolean, work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (lost) {
    if (!(lost instanceof KeloSourceShotSessionLostException)) throw lost;
    const detail = game.played.require();
    if (!(await tryRecoverExhaustedSourceTail(game, { lost, detail, proven }))) throw lost;
  }
}
