/*
 * Starts an operation that arms guns, lets a chosen number of milliseconds pass, stops it, and
 * measures how long a gun is live until the stop has settled. The tests repeat this over a range
 * of moments, so that the stop falls into different steps of a start, a resume or an addition of
 * shots. The bound on the live time counts only where no gun was live before the stop. The rounds
 * of a test share one stage, so what a round leaves behind has to be cleared before the next.
 */
import { expect, it } from 'vitest';
import { KeloLimitAllowanceChange } from '@/features/devices/domain';
import { passTime } from '@/features/devices/testing/simulated-fleet';
import { GameProfile } from '@/features/games/domain';
import { GameStage } from '@/features/range/testing/game-stage';
import { done, failureOf } from '@/features/range/testing/game-tablet';
import { weathers } from '@/platform/sim/weather';

const on = GameStage.forEachTest();
const answerMs = 100;
const isLive = () => [1, 2].some((number) => on.board(number).limits.shots > 0);

/** Milliseconds for which a gun was live after the stop, as far as it was not live before. */
async function liveAfterStop(stop: Promise<unknown>): Promise<number> {
  let isOver = false;
  let liveMs = 0;
  // Callers pass the stop through failureOf first: if it rejected here, the promise that finally
  // returns would reject too, with nobody to handle it.
  void stop.finally(() => {
    isOver = true;
  });
  while (!isOver) {
    await passTime(10);
    // Adds up samples, whether or not a gun was live before the stop: ten live samples give 100,
    // which still meets a bound of answerMs.
    if (isLive()) liveMs += 10;
  }
  return liveMs;
}

// The numbers are the milliseconds from the start to the stop. The name also picks the branch
// below: only 'a duel' creates a game on both boards.
it.each([
  ['a duel', [0, 300, 900, 1500, 3500, 3900, 4100, 4300, 4500, 4700]],
  ['a lane', [0, 100, 300, 500, 600, 700, 800, 900, 1000]],
])('a stop of all lanes while %s starts leaves no gun live', async (what, moments) => {
  const lanes = on.console_.laneGames();
  await done(lanes.initialize());
  for (const number of [1, 2]) on.board(number).faults.answerDelayMs = answerMs;
  for (const moment of moments) {
    // Marks where this round's games begin, so that the slice below passes over those of earlier
    // moments.
    const known = on.console_.gamesOnServer.length;
    const starting =
      what === 'a duel'
        ? on.game.createAndStart(on.console_.draft({ boards: [1, 2], shotLimit: 10 }))
        : lanes.start(on.console_.boards.device(1), new GameProfile({ id: 'p', name: 'P', shots: 20 }));
    const started = failureOf(starting);
    await passTime(moment);
    const wasLive = isLive();
    const stopped = failureOf(
      (async () => {
        // One promise covers both stops, so the live time is measured until the second has settled
        // as well.
        await lanes.emergencyStopAll('operator_stop_all');
        await on.game.emergencyStop('operator_stop_all');
      })(),
    );
    const liveMs = await liveAfterStop(stopped);
    // What was sent to a board before the stop cannot be called back; it is blocked as soon as it has answered.
    if (!wasLive) expect(liveMs, `after ${moment} ms`).toBeLessThanOrEqual(answerMs);
    // The start has to settle too: a board that it armed late would otherwise escape the check
    // that follows.
    await Promise.all([started, stopped]);
    expect(isLive()).toBe(false);
    expect(on.console_.gamesOnServer.slice(known).filter(({ status }) => status === 'running')).toEqual([]);
    lanes.resumeCommands();
    await on.console_.boards.ready(1, 2);
    await done(on.console_.operations.refresh());
  }
});

it('a stop while a paused game is resumed leaves no gun live, and the game can go on', async () => {
  on.board(1).faults.answerDelayMs = answerMs;
  for (const moment of [0, 100, 200, 300, 400, 500, 600]) {
    await on.start({ shotLimit: 20 });
    await on.shoot(1, 6);
    await done(on.game.pause());
    const resumed = failureOf(on.game.resume());
    await passTime(moment);
    const wasLive = isLive();
    const stopped = failureOf(on.game.emergencyStop('device_disconnected'));
    const liveMs = await liveAfterStop(stopped);
    if (!wasLive) expect(liveMs, `after ${moment} ms`).toBeLessThanOrEqual(3 * answerMs);
    await resumed;
    expect(on.board(1).limits.shots).toBe(0);
    expect(on.game.phase).toBe('paused');
    await done(on.game.resume());
    // 20 shots less the 6 fired leave 14: the stop must not cost the player any of them.
    expect(on.board(1).limits.shots).toBe(14);
    await done(on.game.finish());
    await done(on.console_.operations.refresh());
  }
});

it('a stop of all lanes while shots are being added leaves no gun live', async () => {
  const lanes = on.console_.laneGames();
  await done(lanes.initialize());
  on.console_.tablet.world.usualWeather = { ...weathers.fair, writeMs: [50, 50] };
  for (let moment = 0; moment < 900; moment += 60) {
    const board = on.console_.boards.device(1);
    await done(lanes.start(board, new GameProfile({ id: 'p', name: 'P', shots: 3, timeSeconds: 100 })));
    await on.shoot(1, 3);
    // Set only after the three shots have used up the limit of 3, so that the delay falls on the
    // addition and the stop.
    on.board(1).faults.answerDelayMs = answerMs;
    const edit = lanes.beginLimitAllowanceEdit(board);
    const added = failureOf(edit?.addLimits(new KeloLimitAllowanceChange({ shots: 5 })) ?? Promise.reject());
    await passTime(moment);
    const wasLive = isLive();
    const stopped = failureOf(lanes.emergencyStopAll('operator_stop_all'));
    const liveMs = await liveAfterStop(stopped);
    if (!wasLive) expect(liveMs, `after ${moment} ms`).toBeLessThanOrEqual(answerMs);
    await Promise.all([added, stopped]);
    edit?.release();
    on.board(1).faults.answerDelayMs = 0;
    lanes.resumeCommands();
    await on.console_.boards.ready(1);
  }
});

async function pausedGame(): Promise<() => Promise<unknown>> {
  await on.startLocal({ shotLimit: 20 });
  await on.shoot(1, 2);
  await done(on.game.pause());
  // Handed back uncalled, so that the caller decides when the resume begins.
  return () => on.game.resume();
}

const preset = new GameProfile({ id: 'p', name: 'P', shots: 20 });

it.each(['a stop of all lanes during a start', 'the end of a game during its resume'])(
  'leaves no gun live, at whatever moment it comes and however slow the storage is: %s',
  async (what) => {
    const lanes = on.console_.laneGames();
    await done(lanes.initialize());
    on.board(1).faults.answerDelayMs = answerMs;
    on.console_.tablet.world.usualWeather = { ...weathers.fair, writeMs: [100, 100] };
    const isStart = what.endsWith('start');
    // Starts are probed every 60 ms, 30 rounds from 0 to 1740; resumes every 120 ms, 15 rounds up
    // to 1680.
    for (let moment = 0; moment < 1800; moment += isStart ? 60 : 120) {
      const arm = isStart ? () => lanes.start(on.console_.boards.device(1), preset) : await pausedGame();
      const armed = failureOf(arm());
      await passTime(moment);
      const wasLive = isLive();
      const stop = () => (isStart ? lanes.emergencyStopAll('operator_stop_all') : on.game.finish());
      const liveMs = await liveAfterStop(failureOf(stop()));
      if (!wasLive) expect(liveMs, `live after a stop at ${moment} ms`).toBeLessThanOrEqual(answerMs);
      await armed;
      // Gives an arming that was held up time to show itself after both operations have settled.
      await passTime(2000);
      expect(isLive(), `2 s after a stop at ${moment} ms`).toBe(false);
      if (isStart) lanes.resumeCommands();
      else if (on.game.phase !== 'finished') await done(on.game.finish());
      await on.console_.boards.ready(1);
    }
  },
);
