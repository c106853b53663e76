/*
 * Plays whole games on a stage of simulated boards, console and server, and checks that a pause
 * and a resume neither give away nor take back a shot or a second. A typical test starts a game,
 * fires a known number of shots, pauses, resumes, and compares the limits on the boards with the
 * limit of the start less what was fired. Faults are set between those steps, so that they hit one
 * chosen command. The stage held in `on` is shared by the tests and carries the current game, its
 * boards and its server.
 */
import { describe, expect, it } from 'vitest';
import { StateError } from '@/core/errors';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { GameStage } from '@/features/range/testing/game-stage';
import { done, failureOf } from '@/features/range/testing/game-tablet';

const on = GameStage.forEachTest();
/**
 * A board is blocked when both of its limits are zero.
 */
const blocked = { shots: 0, timeSeconds: 0 };

describe('a pause', () => {
  it.each([
    ['answers with a page of its proxy', { fail: { 'game.pause': { status: 502, times: 1 } } }],
    ['fails', { fail: { 'game.pause': { status: 500, code: 'internal_error', times: 1 } } }],
    ['does not answer', { lose: { 'game.pause': 1 } }],
  ])('is kept for the queue when the server %s', async (_, fault) => {
    await on.start();
    on.console_.tablet.play(fault);
    await done(on.game.pause());
    expect(on.game.phase).toBe('paused');
    // The pause has succeeded for the operator by now, whatever the server answered. Emptying the
    // queue must bring the server to the same status.
    await done(on.console_.outbox.synchronize());
    expect(on.onServer.status).toBe('paused');
  });

  it('is kept for the queue while another request of the console keeps the server busy', async () => {
    await on.start();
    on.console_.tablet.play({ delay: { 'game.detail': 5000 } });
    // Not awaited here, so that the slow request is still under way when the pause is asked for.
    const reading = on.console_.operations.loadGameDetail(on.onServer.id);
    await done(on.game.pause());
    expect(on.game.phase).toBe('paused');
    await done(reading);
    await done(on.console_.outbox.synchronize());
    expect(on.onServer.status).toBe('paused');
  });

  it('holds though the server refuses it, and the game goes on with what was left', async () => {
    await on.start({ boards: [1, 2], shotLimit: 20 });
    await on.shoot(1, 6);
    on.console_.tablet.play({ fail: { 'game.pause': { status: 403, code: 'forbidden', times: 1 } } });
    await done(on.game.pause());
    expect(on.game.phase).toBe('paused');
    await done(on.game.resume());
    // Board 1 fired 6 of 20 and gets 14; board 2 fired nothing and keeps its 20.
    expect([on.board(1).limits.shots, on.board(2).limits.shots]).toEqual([14, 20]);
  });

  it('gives no shot away that is fired until the board has heard of it', async () => {
    await on.start({ shotLimit: 30 });
    // The counter of the board is compared with this starting value, so that just the shots of
    // this game count.
    const before = on.board(1).statistics.totalShots;
    on.board(1).faults.answerDelayMs = 300;
    on.board(1).fire(20, 60);
    await passTime(500);
    await done(on.game.pause());
    await done(on.game.resume());
    // How many shots of the burst fall before the block arrives depends on timing, so the sum is
    // checked: 12 fired would have to leave 18.
    expect(on.board(1).limits.shots + on.board(1).statistics.totalShots - before).toBe(30);
  });

  it('gives no second back that was played while the board was out of reach', async () => {
    await on.start({ shotLimit: 20, timeLimitMs: 90_000 });
    on.board(1).faults.loseWrites = 1;
    // Not awaited, as the board is about to go out of reach. The empty catch keeps a rejection
    // from failing the test by itself.
    void on.game.pause().catch(() => undefined);
    await passTime(400);
    on.board(1).moveInRange(false);
    on.board(1).fire(3, 200);
    await passTime(20_000);
    on.board(1).moveInRange(true);
    await on.becomes('paused');
    await done(on.game.resume());
    expect(on.board(1).limits.shots).toBe(17);
    // About 20 of the 90 seconds go by out of reach, which leaves 70, and one more is tolerated.
    expect(on.board(1).limits.timeSeconds).toBeLessThanOrEqual(71);
  });

  it('waits for nothing and changes nothing while a board has not told its limits', async () => {
    await on.start();
    on.hideLimits(1);
    // A block would overwrite limits that nobody has read yet, so the pause has to fail before it
    // touches the board, which still shows its 20 shots below.
    expect(await failureOf(on.game.pause())).toMatchObject({ code: 'resume_limits_unavailable' });
    expect(on.board(1).limits.shots).toBe(20);
    expect(on.game).toMatchObject({ phase: 'running', isPauseRequested: false });
  });
});

describe('a paused game', () => {
  it.each([
    ['with more shots than were left', 30, 'plays on'],
    ['with fewer', 5, 'plays on'],
    ['with fewer, while the page was killed', 5, 'starts again'],
  ])('has a board blocked again that unlocks itself %s', async (_, initialShots, console_) => {
    await on.start({ boards: [1, 2], shotLimit: 20 });
    await on.shoot(1, 6);
    await done(on.game.pause());
    on.board(1).initialShots = initialShots;
    on.board(1).powerCycle();
    // Makes sure that the board really came back unlocked; otherwise the wait for its block below
    // would prove nothing.
    expect(on.board(1).limits.shots).toBe(initialShots);
    if (console_ === 'starts again') await on.restart(1, 2);
    await until(() => on.board(1).limits.shots === 0, 'the blocked board');
    await until(() => on.game.canResume, 'a game that can go on');
    await done(on.game.resume());
    // The rest comes from what the console had kept at the pause, 20 - 6 = 14, and not from the 30
    // or 5 the board woke up with.
    expect([on.board(1).limits.shots, on.board(2).limits.shots]).toEqual([14, 20]);
  });
});

describe('a resume', () => {
  it('does not overtake a pause that still waits in the queue', async () => {
    await on.start();
    on.console_.tablet.play({ outage: true });
    await done(on.game.pause());
    on.console_.tablet.play({ outage: false });
    await done(on.game.resume());
    await done(on.console_.outbox.synchronize());
    // Had the queued pause reached the server after the resume, the server would end up paused.
    expect(on.onServer.status).toBe('running');
    expect(on.game.phase).toBe('running');
  });

  it('counts the pause, and the game goes on with its time', async () => {
    await on.start({ timeLimitMs: 60_000 });
    await on.shoot(1, 2);
    await done(on.game.pause());
    const { elapsedMilliseconds } = on.game;
    await passTime(12_500);
    expect(on.game.elapsedMilliseconds).toBe(elapsedMilliseconds);
    await done(on.game.resume());
    expect(on.game.activeGame?.game.pauseAccumulatedMs).toBeGreaterThanOrEqual(12_500);
    // Had the 12.5 seconds of the pause been counted as played, at most 47.5 of the 60 would be
    // left.
    expect(on.board(1).limits.timeSeconds).toBeGreaterThan(55);
  });

  it('that may not arm its boards leaves the game paused, for the server too', async () => {
    let isStopping = false;
    // Reads the flag at each call, so the same game can first be refused and later be allowed to
    // arm.
    const hardwareArmGuard = () => {
      if (isStopping) throw new StateError('stopping');
    };
    on.game = on.console_.orchestrator({ hardwareArmGuard });
    await on.start({ boards: [1, 2], shotLimit: 20 });
    await on.shoot(1, 6);
    await done(on.game.pause());
    isStopping = true;
    expect(await failureOf(on.game.resume())).toMatchObject({ message: 'stopping' });
    expect(on.game.phase).toBe('paused');
    expect(on.onServer.status).toBe('paused');
    isStopping = false;
    await done(on.game.resume());
    expect([on.board(1).limits.shots, on.board(2).limits.shots]).toEqual([14, 20]);
  });

  it('that loses a board while arming it blocks all, and the game can be taken up again', async () => {
    await on.start({ boards: [1, 2], shotLimit: 20 });
    await on.shoot(1, 6);
    await done(on.game.pause());
    on.board(2).faults.loseWrites = 1;
    expect(await failureOf(on.game.resume())).toBeDefined();
    // Board 1 could be reached and is blocked by the time the resume fails. Board 2 is checked
    // after the recovery.
    expect(on.board(1).limits).toEqual(blocked);
    await until(() => on.game.canResume, 'the recovery');
    expect(on.board(2).limits).toEqual(blocked);
    expect(on.onServer.status).toBe('paused');
    await done(on.game.resume());
    expect([on.board(1).limits.shots, on.board(2).limits.shots]).toEqual([14, 20]);
  });

  it('that fails for one board leaves the other player what he has not fired by then', async () => {
    await on.start({ boards: [1, 2], shotLimit: 20 });
    await on.shoot(1, 6);
    await done(on.game.pause());
    on.board(2).faults.loseWrites = 1;
    const resumed = failureOf(on.game.resume());
    // Waits for the gap in which board 1 is live and the resume has not failed yet. The 3 shots
    // fired in it count: 14 - 3 = 11.
    await until(() => on.board(1).limits.shots === 14, 'the armed board');
    on.board(1).fire(3, 100);
    expect(await resumed).toBeDefined();
    await until(() => on.game.canResume, 'the recovery');
    await done(on.game.resume());
    expect([on.board(1).limits.shots, on.board(2).limits.shots]).toEqual([11, 20]);
  });

  it.each(['current', 'countersOnly'] as const)(
    'that somebody stops while its board is being armed gives no fired shot back: %s',
    async (variant) => {
      on.board(1).fit(variant);
      await on.console_.boards.ready(1);
      await on.start();
      await on.shoot(1, 6);
      await done(on.game.pause());
      const before = on.board(1).statistics.totalShots;
      on.board(1).faults.answerDelayMs = 50;
      const resumed = failureOf(on.game.resume());
      // Goes on in steps of one millisecond, to pull the trigger as soon as the board is armed and
      // before its slow answer lets the resume get further.
      while (on.board(1).limits.shots === 0) await passTime(1);
      for (let shot = 0; shot < 3; shot += 1) on.board(1).pullTrigger();
      await failureOf(on.game.pause());
      expect(await resumed).toBeDefined();
      // Proves that the board was live for all three shots, without which the rest checked below
      // would mean nothing.
      expect(on.board(1).statistics.totalShots - before).toBe(3);
      await until(() => on.game.canResume, 'the paused game');
      await done(on.game.resume());
      // 20 less the 6 before the pause and the 3 during the resume.
      expect(on.board(1).limits.shots).toBe(11);
    },
  );

  it('is refused when nobody has anything left, with the reason shown before', async () => {
    await on.start({ shotLimit: 5 });
    await on.shoot(1, 5);
    await done(on.game.pause());
    const text = 'Один из лимитов уже закончился. Игру можно только завершить.';
    expect(on.game.resumeBlockedReason).toBe(text);
    expect(await failureOf(on.game.resume())).toMatchObject({ code: 'resume_limit_exhausted', message: text });
    // A game that cannot go on must still be possible to end.
    await done(on.game.finish());
    expect(on.onServer.status).toBe('finished');
  });

  it.each([
    ['a pause', async () => undefined],
    ['a pause and a restart', () => on.restart()],
  ])(
    'after %s gives one player of a duel his rest though the other one is done, and no second more',
    async (_, meanwhile) => {
      await on.start({ boards: [1, 2], shotLimit: 5, timeLimitMs: 60_000 });
      await passTime(10_000);
      await on.shoot(1, 5);
      await on.shoot(2, 2);
      // Of 60 seconds, 10 pass first and the shots take a few more, which leaves about 46. The 20
      // seconds of each pause cost nothing, and the 10 played at the end of the first round bring
      // it down to 36.
      for (const seconds of [46, 36]) {
        await done(on.game.pause());
        await passTime(20_000);
        await meanwhile();
        await on.becomes('paused');
        await done(on.game.resume());
        // One player with shots left is enough for a resume; the other board stays at zero.
        expect([on.board(1).limits.shots, on.board(2).limits.shots]).toEqual([0, 3]);
        expect(Math.abs(on.board(2).limits.timeSeconds - seconds)).toBeLessThanOrEqual(2);
        await passTime(10_000);
      }
      await on.shoot(2, 3);
      await on.becomes('finished');
    },
  );

  it('is not needed for a duel whose last shot has fallen while it was being paused', async () => {
    await on.start({ boards: [1, 2], shotLimit: 5 });
    await on.shoot(1, 5);
    await on.shoot(2, 4);
    const paused = on.game.pause();
    // The trigger still works, as the block has not arrived yet. This fifth shot is the last of
    // the duel, so the game ends instead of staying paused, with 5 + 5 shots stored.
    expect(on.board(2).pullTrigger()).toBe(true);
    await done(paused);
    expect(on.game.phase).toBe('finished');
    expect(on.storedShots).toBe(10);
  });

  it('gives both players of a duel the same seconds, whoever has shot first', async () => {
    await on.start({ boards: [1, 2], shotLimit: 20, timeLimitMs: 60_000 });
    await on.shoot(1, 1);
    await passTime(20_000);
    await done(on.game.pause());
    await done(on.game.resume());
    const [first, second] = [on.board(1).limits.timeSeconds, on.board(2).limits.timeSeconds];
    // Compares the two boards exactly, while the tolerance below is for the clock alone.
    expect([first, second]).toEqual([first, first]);
    expect(Math.abs(first - 39)).toBeLessThanOrEqual(2);
  });
});
