/*
 * Starts games against simulated boards and disturbs them around the moment a gun goes live: a
 * full disk, a lost link, an early shot or a finish. Time is moved by hand, and the checks compare
 * the board's limits with what the server holds afterwards.
 */
import { expect, it } from 'vitest';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { GameStage } from '@/features/range/testing/game-stage';
import { done, failureOf } from '@/features/range/testing/game-tablet';
import { weathers } from '@/platform/sim/weather';

const on = GameStage.forEachTest();
const limits = (board: number) => on.board(board).limits;

it('leaves a lane that can be sold again, at whatever step the tablet was full for some seconds', async () => {
  const known = on.console_.gamesOnServer.length;
  on.console_.tablet.world.usualWeather = { ...weathers.fair, writeMs: [20, 20] };
  // Twenty starts, with the disk filling up 0, 20, 40 and so on up to 380 ms after each begins. As
  // a write takes 20 ms, the trouble shifts by about one write per round.
  for (let moment = 0; moment < 400; moment += 20) {
    const starting = failureOf(on.game.createAndStartOffline(on.console_.draft({ shotLimit: 20, countdownMs: 0 })));
    await passTime(moment);
    on.console_.fillStorage(3000);
    const failure = await starting;
    await passTime(10_000);
    // A start may succeed or fail here, but a failed one must not leave an active game.
    expect(on.game.hasActiveGame, `after ${moment} ms`).toBe(failure === undefined);
    if (!failure) await done(on.game.finish());
    expect(on.board(1).limits).toEqual({ shots: 0, timeSeconds: 0 });
    await on.console_.boards.ready(1);
  }
  await done(on.console_.coordinator.synchronize({ forcePending: true }));
  expect(on.console_.gamesOnServer.slice(known).filter(({ status }) => status !== 'cancelled')).toEqual([]);
});

it('leaves a game as any other when its board is lost in the moment after it went live', async () => {
  await done(on.game.createAndStart(on.console_.draft()));
  on.board(1).moveInRange(false);
  on.board(1).fire(1);
  await passTime(5000);
  on.board(1).moveInRange(true);
  await on.becomes('paused');
  await done(on.game.resume());
  // The draft gives 10 shots and one was fired out of range, so resuming must give 9, not 10.
  expect(limits(1).shots).toBe(9);
});

it.each([
  ['its link breaks', 'paused'],
  ['somebody presses Stop', 'finished'],
] as const)(
  'is a game like any other when the player has fired before its gun had confirmed it, and %s',
  async (_, phase) => {
    on.board(1).faults.answerDelayMs = 400;
    const leave = on.board(1).limitsChanged.listen(({ shots }) => {
      // 20 shots less the 3 fired below make 17, so the disturbance comes right after the third
      // shot, while the board's answers are still held back by 400 ms.
      if (shots !== 17) return;
      leave();
      if (phase === 'paused') on.board(1).dropLink();
      else void on.game.finish();
    });
    const starting = failureOf(on.game.createAndStartOffline(on.console_.draft({ shotLimit: 20, countdownMs: 0 })));
    await until(() => limits(1).shots === 20, 'the live gun');
    on.board(1).fire(3, 50);
    expect(await starting).toBeDefined();
    on.board(1).faults.answerDelayMs = 0;
    await on.becomes(phase);
    if (phase === 'paused') {
      await done(on.game.resume());
      expect(limits(1).shots).toBe(17);
      await done(on.game.finish());
    }
    await done(on.console_.coordinator.synchronize({ forcePending: true }));
    expect([on.onServer.status, on.onServer.endReason, on.storedShots]).toEqual(['finished', 'manual', 3]);
  },
);
