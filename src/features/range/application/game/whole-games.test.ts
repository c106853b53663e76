/*
 * Plays whole games through the real console code on simulated boards and then checks what the
 * server holds. The first four scenarios run twice, once started with the server and once locally,
 * and must give the same result either way. Each follows one path: start, shoot on the board, let
 * the game end, hand over what is pending, and only then read the server's copy. The last two
 * tests cover late calls and a duel.
 */
import { describe, expect, it } from 'vitest';
import { KeloLimitAllowanceChange } from '@/features/devices/domain';
import { passTime } from '@/features/devices/testing/simulated-fleet';
import { GameStage } from '@/features/range/testing/game-stage';
import { done, failureOf } from '@/features/range/testing/game-tablet';

const on = GameStage.forEachTest();
/**
 * `upTo(3)` gives [1, 2, 3], so equality with it shows that no shot is lost, repeated or out of
 * order.
 */
const upTo = (count: number) => Array.from({ length: count }, (_, index) => index + 1);

describe.each(['on the server', 'without the server'])('a game %s', (place) => {
  const isLocal = place === 'without the server';
  const start = (...options: Parameters<typeof on.start>) =>
    isLocal ? on.startLocal(...options) : on.start(...options);
  // Has to run before `onServer` is read: a local game goes up through the coordinator, the other
  // one through the outbox.
  const handOver = async () => {
    if (isLocal) await done(on.console_.coordinator.synchronize({ forcePending: true }));
    else await done(on.console_.outbox.synchronize());
  };

  it('is shot to its end, corrected in its thirty seconds, and stands on the server with every shot', async () => {
    await start({ shotLimit: 20 });
    await on.shoot(1, 20);
    expect(on.game.shotCorrectionWindow?.remainingSeconds).toBeGreaterThan(25);
    // The allowance comes while the correction window is still open. It closes the window and the
    // game goes on, so the server ends with 20 + 3 = 23 shots.
    await done(on.game.addLimitAllowance(new KeloLimitAllowanceChange({ shots: 3 })));
    expect(on.game.shotCorrectionWindow).toBeUndefined();
    await on.shoot(1, 3);
    await on.becomes('finished');
    await handOver();
    expect(on.onServer).toMatchObject({
      status: 'finished',
      endReason: 'shot_limit',
      price: { amountMinor: 50_000, currency: 'RUB' },
    });
    expect(on.console_.shotsOnServer(on.onServer.id)).toEqual(upTo(23));
    expect(on.console_.boards.board(1).limits).toEqual({ shots: 0, timeSeconds: 0 });
  });

  it('that ran out frees its lane by itself, thirty seconds later', async () => {
    await start({ shotLimit: 5 });
    await on.shoot(1, 5);
    // 28 seconds fall short of the thirty, and 4 more make 32, so the two checks enclose the
    // deadline.
    await passTime(28_000);
    expect(on.game.phase).toBe('running');
    await passTime(4000);
    expect(on.game.phase).toBe('finished');
  });

  it('goes on after the page was killed in the middle of it', async () => {
    await start({ shotLimit: 20 });
    await on.shoot(1, 6);
    // Fired just before the crash. The final list must hold 6 + 8 + 2 = 16 shots, these eight
    // among them.
    on.console_.boards.board(1).fire(8, 100);
    await on.console_.crash(1);
    // The former orchestrator went with its page, so later calls on `on.game` must reach a new
    // one.
    on.game = on.console_.orchestrator();
    await done(on.game.restoreActiveGame());
    expect(on.game.phase).toBe('running');
    await on.shoot(1, 2);
    await done(on.game.finish());
    await handOver();
    expect(on.onServer.status).toBe('finished');
    expect(on.console_.shotsOnServer(on.onServer.id)).toEqual(upTo(16));
  });

  it('is paused, keeps what was left, and goes on with it', async () => {
    await start({ shotLimit: 20 });
    await on.shoot(1, 6);
    await done(on.game.pause());
    expect(on.console_.boards.board(1).pullTrigger()).toBe(false);
    // The minute must cost the game nothing: 20 - 6 = 14 shots are left on resuming.
    await passTime(60_000);
    await done(on.game.resume());
    expect(on.console_.boards.board(1).limits.shots).toBe(14);
    await on.shoot(1, 14);
    await on.becomes('finished');
    await handOver();
    expect(on.console_.shotsOnServer(on.onServer.id)).toEqual(upTo(20));
  });
});

it('gives a running game no shots for a resume that comes too late, and leaves the boards of a finished one alone', async () => {
  await done(on.game.createAndStart(on.console_.draft()));
  await on.shoot(1, 4);
  expect(await failureOf(on.game.resume())).toMatchObject({ message: 'Игра сейчас не находится на паузе.' });
  // Ten shots less four: the refused resume has not loaded the board again.
  expect(on.console_.boards.board(1).limits.shots).toBe(6);
  await done(on.game.finish());
  await done(on.console_.operations.refresh());
  const next = on.console_.orchestrator({ ownershipKey: 'next' });
  await done(next.createAndStart(on.console_.draft()));
  // The board now belongs to the next game. A late call of the finished one that reached it would
  // disturb its full limit of 10.
  for (const late of [() => on.game.pause(), () => on.game.finish(), () => on.game.emergencyStop('user_logout')]) {
    await failureOf(late());
    expect(on.console_.boards.board(1).limits.shots).toBe(10);
  }
});

it('plays a duel on two boards with both results', async () => {
  await done(on.game.createAndStart(on.console_.draft({ boards: [1, 2], shotLimit: 10 })));
  // Board 1 is through while board 2 has six shots left, so the game must still run.
  await Promise.all([on.shoot(1, 10), on.shoot(2, 4)]);
  expect(on.game.phase).toBe('running');
  await on.shoot(2, 6);
  await on.becomes('finished');
  await done(on.console_.outbox.synchronize());
  expect(on.onServer).toMatchObject({ status: 'finished', endReason: 'limits_reached' });
  expect(on.onServer.lanes.map(({ shotsCount }) => shotsCount)).toEqual([10, 10]);
});
