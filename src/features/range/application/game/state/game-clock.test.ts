/*
 * Plays whole games on simulated boards and checks the game's time against what those boards still
 * show. One group sets the server's clock back in the middle of a game; the other gives players
 * seconds that the game's own limit would no longer cover. Time moves through passTime, so the
 * order of shots, waits and restarts in a test decides its result.
 */
import { describe, expect, it, vi } from 'vitest';
import { addMs } from '@/core/time/instant';
import { KeloLimitAllowanceChange } from '@/features/devices/domain';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { GameStage } from '@/features/range/testing/game-stage';
import { done } from '@/features/range/testing/game-tablet';

const on = GameStage.forEachTest();
const addSeconds = (timeSeconds: number) =>
  done(on.game.addLimitAllowance(new KeloLimitAllowanceChange({ timeSeconds })));

/** The players get each second that their boards still show. */
async function playsToTheEnd(seconds: number): Promise<void> {
  expect(on.board(1).limits.timeSeconds).toBe(seconds);
  // Stops about two seconds short of the end: for 20 seconds it passes 18, so the game must still
  // run with more than 1000 ms left. The 2500 ms after that carry the board past zero.
  await passTime((seconds - 2) * 1000);
  expect(on.game).toMatchObject({ phase: 'running', shotCorrectionWindow: undefined });
  expect(on.game.remainingMilliseconds).toBeGreaterThan(1000);
  await passTime(2500);
  expect(on.board(1).limits.timeSeconds).toBe(0);
}

describe("when the server's clock is set back", () => {
  const setBack = () => {
    const { serverClock } = on.console_.tablet.session;
    // Bound before the spy replaces the method; otherwise the mock would call itself without end.
    const now = serverClock.nowUtc.bind(serverClock);
    vi.spyOn(serverClock, 'nowUtc').mockImplementation(() => addMs(now(), -3_600_000));
  };

  it('a local game goes on after its pause, and reaches the server', async () => {
    await on.startLocal();
    await on.shoot(1, 6);
    await done(on.game.pause());
    setBack();
    await done(on.game.resume());
    expect(on.board(1).limits.shots).toBe(14);
    await done(on.game.finish());
    await done(on.console_.coordinator.synchronize({ forcePending: true }));
    expect(on.onServer.status).toBe('finished');
  });

  it('the time for corrections does not last an hour', async () => {
    await on.start({ shotLimit: 5 });
    await on.shoot(1, 5);
    await until(() => on.game.shotCorrectionWindow !== undefined);
    setBack();
    // Measured by the clock that was set back, this would be about 3630 seconds.
    expect(on.game.shotCorrectionWindow?.remainingSeconds).toBe(30);
    await passTime(31_000);
    await on.becomes('finished');
  });
});

describe('seconds that were given are played to the end', () => {
  it('also by somebody who takes his time before the first shot', async () => {
    await on.start({ shotLimit: 20, timeLimitMs: 30_000 });
    // Longer than the whole limit of 30 seconds, yet a lone player's time counts from his first
    // shot. The 25 seconds after it still fit.
    await passTime(50_000);
    await on.shoot(1, 1);
    expect(on.game).toMatchObject({ phase: 'running', shotCorrectionWindow: undefined });
    await passTime(25_000);
    await on.shoot(1, 1);
    expect(on.board(1).limits.shots).toBe(18);
  });

  it('of a duel by the clock that both players see from the countdown on', async () => {
    await on.start({ boards: [1, 2], shotLimit: 20, timeLimitMs: 30_000 });
    await passTime(20_000);
    await on.shoot(1, 1);
    expect(on.game.phase).toBe('running');
    // 20 + 10 reaches the limit of 30: the first shot did not start the time anew.
    await passTime(10_000);
    expect(on.game.phase).toBe('finished');
  });

  it('added late, when the game had run out long before', async () => {
    await on.start({ timeLimitMs: 20_000 });
    on.board(1).fire(1);
    await until(() => on.game.shotCorrectionWindow !== undefined);
    // By now at least 45 seconds have passed since the start, more than the 20 + 20 granted in
    // all, so only the seconds left on the board can keep the game running.
    await passTime(25_000);
    await addSeconds(20);
    await playsToTheEnd(20);
  });

  it('after a board was without power for longer than the game, and a restart of the console', async () => {
    await on.start({ boards: [1, 2], timeLimitMs: 60_000 });
    await Promise.all([on.shoot(1, 1), on.shoot(2, 1)]);
    on.board(1).switchPower(false);
    await passTime(90_000);
    on.board(1).switchPower(true);
    await on.becomes('paused');
    await done(on.game.resume());
    await Promise.all([on.shoot(1, 1), on.shoot(2, 1)]);
    await on.restart(1, 2);
    await playsToTheEnd(on.board(1).limits.timeSeconds);
  });

  it('added, and not yet known to the server when the console restarts', async () => {
    await on.start({ timeLimitMs: 60_000 });
    await on.shoot(1, 1);
    // The server refuses the addition, so the restarted console cannot learn of the 120 seconds
    // from there.
    on.console_.tablet.play({ fail: { 'game.limitAllowance.add': { status: 503, code: 'temporary_failure' } } });
    await addSeconds(120);
    await on.restart(1);
    await playsToTheEnd(on.board(1).limits.timeSeconds);
  });
});
