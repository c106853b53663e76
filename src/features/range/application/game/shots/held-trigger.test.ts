/*
 * Plays one game after another on a board whose trigger is pulled steadily from before the start,
 * with different delays for writes and for the board's answers. Extra shots are granted in the
 * middle, and at the end the stored shots must match what the board's own counter gained.
 */
import { expect, it } from 'vitest';
import { sleep } from '@/core/async';
import { KeloLimitAllowanceChange } from '@/features/devices/domain';
import { passTime } from '@/features/devices/testing/simulated-fleet';
import { GameStage } from '@/features/range/testing/game-stage';
import { done } from '@/features/range/testing/game-tablet';

const on = GameStage.forEachTest();
/**
 * The 3 seconds of play hold about 3000 / 77 = 38 shots, fewer than the 60 allowed, so the limit
 * does not end the game early.
 */
const shotEveryMs = 77;

/** As long as the board lets it. */
function holdTrigger(board: number): () => void {
  const trigger = setInterval(() => on.board(board).pullTrigger(), shotEveryMs);
  return () => clearInterval(trigger);
}

it.each([0, 10, 40])(
  'a player who holds the trigger plays, and gets more shots, while each write takes %i ms',
  async (writeMs) => {
    on.console_.tablet.platform.preferences.durable = () => sleep(writeMs);
    for (const answerDelayMs of [0, 5, 15, 24, 33, 60]) {
      on.board(1).faults.answerDelayMs = answerDelayMs;
      const before = on.board(1).statistics.totalShots;
      const release = holdTrigger(1);
      await on.start({ shotLimit: 60, countdownMs: 0 });
      await passTime(1000);
      await done(on.game.addLimitAllowance(new KeloLimitAllowanceChange({ shots: 5 })));
      expect(on.game).toMatchObject({ phase: 'running', errorMessage: undefined });
      await passTime(2000);
      release();
      await done(on.game.finish());
      await done(on.console_.outbox.synchronize());
      expect(on.storedShots).toBe(on.board(1).statistics.totalShots - before);
      await done(on.console_.operations.refresh());
    }
  },
);
