/*
 * Plays whole games against simulated boards and checks which shots reach the server when
 * something goes wrong: a lost link, a page that dies, a full disk, a power cycle. Each test gets
 * a fresh tablet and orchestrator; typically it starts a game, lets boards fire, disturbs them,
 * ends the game and compares the delivered shots with those fired. Time is simulated, so the waits
 * are exact and their order matters. One table test checks directly how capture failures are
 * merged.
 */
import { ShotRing } from '@sim/boards/shot-ring';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { StateError } from '@/core/errors';
import { KeloSourceShotSessionLostException } from '@/features/devices/domain';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { done, failureOf, GameTablet } from '@/features/range/testing/game-tablet';
import { BoardLinkError } from '@/platform/board-connection';
import type { RangeGameOrchestrator } from '../game-orchestrator';
import { throwCaptureFailures } from './shot-captures';

let console_: GameTablet;
/**
 * Replaced after a crash: the old orchestrator belongs to the page that is gone, so a test goes on
 * with a new one.
 */
let game: RangeGameOrchestrator;

withFakeTime();

beforeEach(async () => {
  console_ = await GameTablet.open();
  game = console_.orchestrator();
});
afterEach(() => {
  console_.dispose();
  vi.restoreAllMocks();
});

/**
 * upTo(3) is [1, 2, 3]. Compared with the server's shots it fails on a gap, a duplicate or a wrong
 * order.
 */
const upTo = (count: number) => Array.from({ length: count }, (_, index) => index + 1);
const board = (number: number) => console_.boards.board(number);
const blocked = { shots: 0, timeSeconds: 0 };

async function shotsDelivered(): Promise<readonly unknown[]> {
  await done(console_.outbox.synchronize());
  return console_.shotsOnServer(console_.gamesOnServer.at(-1)?.id);
}

function sourcesDelivered(): ReadonlySet<unknown> {
  const played = console_.tablet.world.shots.filter(({ gameId }) => gameId === game.activeGame?.game.id);
  return new Set(played.map(({ event }) => (event.payload as { source: string }).source));
}

// The shots are fired out of range, so the console learns of them when the board is back. The game
// is finished at the moment when the limits already read 0 shots but the board is still in its
// readingInfo phase.
it('does not end without the last shots of a board that only counts and is just coming back', async () => {
  board(1).fit('countersOnly');
  await console_.boards.ready(1);
  await done(game.createAndStart(console_.draft({ shotLimit: 3, timeLimitMs: 3000 })));
  board(1).moveInRange(false);
  board(1).fire(3, 100);
  await passTime(5000);
  const { fleet } = console_.boards;
  const ending = new Promise((resolve) => {
    const leave = fleet.listen(() => {
      const { phase, limits } = console_.boards.device(1);
      if (phase !== 'readingInfo' || limits?.shots !== 0) return;
      leave();
      resolve(game.finish());
    });
  });
  board(1).moveInRange(true);
  await done(ending);
  expect(await shotsDelivered()).toEqual(upTo(3));
});

// The limits become 0/0 after the page has ended. Taken for shots fired, that 0 would cost the
// player the rest of his allowance; resuming has to give back 20 - 3 = 17.
it('leaves a player his shots when a board that only counts was blocked before a restart', async () => {
  board(1).fit('countersOnly');
  await console_.boards.ready(1);
  await done(game.createAndStart(console_.draft({ shotLimit: 20, timeLimitMs: 90_000 })));
  board(1).fire(3, 100);
  await passTime(2000);
  console_.killAfter(0);
  await until(() => console_.isKilled, 'the end of the page');
  board(1).writeLimits(blocked, false);
  await console_.crash(1);
  game = console_.orchestrator();
  await done(game.restoreActiveGame());
  await until(() => game.phase === 'paused', 'a paused game');
  await done(game.resume());
  expect(board(1).limits.shots).toBe(17);
});

// Three shots before the pause and two after it belong to the game, which makes five. The nine
// between them are fired under limits that the game did not write, and must not be counted.
it.each(['plays on', 'starts again before', 'starts again meanwhile'])(
  'takes no shots of others who play with the board of a paused game, when the console %s',
  async (after) => {
    board(1).fit('countersOnly');
    await console_.boards.ready(1);
    await done(game.createAndStart(console_.draft({ shotLimit: 20 })));
    board(1).fire(3, 100);
    await passTime(2000);
    await done(game.pause());
    const startAgain = async (...boards: readonly number[]) => {
      await console_.crash(...boards);
      game = console_.orchestrator();
      await done(game.restoreActiveGame());
    };
    if (after === 'starts again before') await startAgain(1);
    board(1).moveInRange(false);
    await passTime(1000);
    board(1).writeLimits({ shots: 9, timeSeconds: 60 }, false);
    board(1).fire(9, 100);
    await passTime(2000);
    board(1).writeLimits(blocked, false);
    if (after === 'starts again meanwhile') await startAgain();
    board(1).moveInRange(true);
    await console_.boards.ready(1);
    await until(() => game.canResume, 'a game that can go on');
    await done(game.resume());
    board(1).fire(2, 100);
    await passTime(2000);
    await done(game.finish());
    expect(await shotsDelivered()).toEqual(upTo(5));
  },
);

it('keeps what is fired on a board that only counts and goes away while its game is being resumed', async () => {
  board(1).fit('countersOnly');
  await console_.boards.ready(1);
  await done(game.createAndStart(console_.draft({ shotLimit: 20 })));
  board(1).fire(3, 100);
  await passTime(2000);
  await done(game.pause());
  board(1).faults.answerDelayMs = 50;
  const resuming = failureOf(game.resume());
  // Answers take 50 ms, so steps of 1 ms catch the board when it has its new limits but the resume
  // is not through yet. A longer step could miss that gap.
  while (board(1).limits.shots === 0) await passTime(1);
  board(1).moveInRange(false);
  board(1).fire(5, 100);
  await resuming;
  await passTime(2000);
  board(1).moveInRange(true);
  await until(() => game.canResume, 'the paused game');
  await done(game.finish());
  expect(await shotsDelivered()).toEqual(upTo(8));
});

it('records a board that only counts beside one that remembers', async () => {
  board(2).fit('countersOnly');
  await console_.boards.ready(1, 2);
  await done(game.createAndStart(console_.draft({ boards: [1, 2], shotLimit: 10 })));
  board(1).fire(10, 70);
  board(2).fire(10, 70);
  await until(() => game.phase === 'finished');
  // Shots are numbered per lane, so each number from 1 to 10 occurs twice. The comparison keeps
  // the order numeric; by default 10 would sort before 2.
  expect(await shotsDelivered()).toEqual([...upTo(10), ...upTo(10)].sort((a, b) => a - b));
  expect(sourcesDelivered()).toEqual(new Set(['palvex_shot_event', 'stats_odo_notify']));
});

it('blocks a lane whose shots cannot be stored, and loses none of them', async () => {
  await done(game.createAndStart(console_.draft()));
  const counted = board(1).statistics.totalShots;
  // The board is still read, but nothing can be queued. The failure stops the lane in the middle
  // of its burst, so fewer than 8 shots are fired.
  const full = vi.spyOn(console_.outbox, 'enqueueShot').mockRejectedValue(new Error('The disk is full.'));
  board(1).fire(8, 10);
  await until(() => game.phase === 'error');
  expect(board(1).limits).toEqual(blocked);
  const fired = board(1).statistics.totalShots - counted;
  expect(fired).toBeLessThan(8);
  // While storing fails, the game must refuse to end, or the shots not yet stored would be given
  // up.
  expect(await failureOf(game.finish())).toBeDefined();
  full.mockRestore();
  await done(game.finish());
  expect(await shotsDelivered()).toEqual(upTo(fired));
});

describe('a board that was switched off', () => {
  /** Before the console could read the last shots from its memory. */
  async function fireAndSwitchOff(number: number, shots: number): Promise<void> {
    // For 14 shots the wait below is 14 * 10 + 155 = 295 ms, just under this delay. It is lifted
    // after the power cycle, so that reconnecting is not slowed down.
    board(number).faults.answerDelayMs = 300;
    board(number).fire(shots, 10);
    // The last report has arrived, the first question for the shots has not.
    await passTime(shots * 10 + 155);
    board(number).powerCycle();
    board(number).faults.answerDelayMs = 0;
  }

  // 6 + 14 = 20 uses up the limit, so the number of forgotten shots is certain and they are
  // recorded under a source of their own.
  it('has its last shots made up when it had fired them all', async () => {
    await done(game.createAndStart(console_.draft({ shotLimit: 20, timeLimitMs: 60_000 })));
    board(1).fire(6, 100);
    await passTime(3000);
    await fireAndSwitchOff(1, 14);
    await until(() => game.phase === 'finished');
    expect(await shotsDelivered()).toEqual(upTo(20));
    expect(sourcesDelivered()).toEqual(new Set(['palvex_shot_event', 'palvex_exhausted_allowance_recovery']));
  });

  // Only 3 of 20 shots are fired in the 5 seconds. A board that was switched off and on may show 0
  // shots left as well; taking that for a used up limit would invent 17 shots.
  it('has no shots made up when its time ran out, whoever stops it afterwards', async () => {
    await done(game.createAndStart(console_.draft({ shotLimit: 20, timeLimitMs: 5000 })));
    board(1).fire(3, 100);
    await until(() => game.shotCorrectionWindow !== undefined);
    console_.tablet.play({ outage: true });
    await until(() => game.shotCorrectionWindow === undefined);
    await passTime(2000);
    board(1).powerCycle();
    await passTime(10_000);
    await failureOf(game.emergencyStop('operator_stop_all'));
    board(1).powerCycle();
    await passTime(10_000);
    console_.tablet.play({ outage: false });
    await done(console_.outbox.resume());
    await done(game.restoreActiveGame());
    expect(await shotsDelivered()).toEqual(upTo(3));
  });

  // The power goes while the correction window is still open. Whether the last finish reports a
  // failure is left open, but the game must end up finished with its 3 shots.
  it('has no shots made up when that happens after its time ran out', async () => {
    await done(game.createAndStart(console_.draft({ shotLimit: 20, timeLimitMs: 5000 })));
    board(1).fire(3, 100);
    await until(() => game.shotCorrectionWindow !== undefined);
    board(1).powerCycle();
    await passTime(50);
    await failureOf(game.emergencyStop('operator_stop_all'));
    await passTime(10_000);
    await failureOf(game.finish());
    expect(game.phase).toBe('finished');
    expect(await shotsDelivered()).toEqual(upTo(3));
  });

  // Five of 20 shots do not use up the limit, so those of board 1 cannot be made up. The game
  // still ends, with the 4 shots of board 2.
  it('does not keep the operator from ending a duel', async () => {
    await done(game.createAndStart(console_.draft({ boards: [1, 2], shotLimit: 20 })));
    board(2).fire(4, 100);
    await passTime(3000);
    await fireAndSwitchOff(1, 5);
    await console_.boards.ready(1);
    await passTime(10_000);
    await done(game.finish());
    expect([board(1).limits, board(2).limits]).toEqual([blocked, blocked]);
    expect(await shotsDelivered()).toEqual(upTo(4));
  });
});

it('can be ended when one board shot and the other was switched off before the start was through', async () => {
  const starting = failureOf(game.createAndStart(console_.draft({ boards: [1, 2], shotLimit: 20 })));
  const { fleet } = console_.boards;
  const drain = fleet.drainSourceShotBuffer.bind(fleet);
  // Replaces a single read: board 1 fires and board 2 restarts just before it, while the start is
  // still under way. Later reads go to the real method again.
  vi.spyOn(fleet, 'drainSourceShotBuffer').mockImplementationOnce(async (bleId) => {
    board(1).fire(4, 10);
    board(2).powerCycle();
    await console_.boards.ready(2);
    await drain(bleId);
  });
  await starting;
  await until(() => !game.isBusy);
  await failureOf(game.finish());
  expect(game.activeGame === undefined || game.phase === 'finished').toBe(true);
  expect([board(1).limits, board(2).limits]).toEqual([blocked, blocked]);
});

it('takes a game back once the board is there whose memory it needs', async () => {
  await done(game.createAndStart(console_.draft({ shotLimit: 20 })));
  board(1).fire(8, 100);
  // The link breaks 450 ms into a burst of 800 ms, so the console lacks part of the eight shots.
  // Restoring fails until the board returns, then the game runs on by itself and 8 + 2 = 10 shots
  // arrive.
  await passTime(450);
  board(1).moveInRange(false);
  await console_.crash();
  game = console_.orchestrator();
  await failureOf(game.restoreActiveGame());
  expect(game).toMatchObject({ phase: 'error', isHardwareRecoveryPending: true });
  board(1).moveInRange(true);
  await until(() => game.phase === 'running');
  board(1).fire(2, 100);
  await passTime(2000);
  await done(game.finish());
  expect(await shotsDelivered()).toEqual(upTo(10));
});

describe('failures of several boards', () => {
  const lost = new KeloSourceShotSessionLostException('noSession');
  const replaced = new KeloSourceShotSessionLostException('captureReplaced');
  const other = new StateError('Плата не отвечает');
  const linkLost = new BoardLinkError('disconnected', 'The link to the board is lost.');
  // Each case assumes two boards. Two lost sessions give the loss itself, one gives a StateError
  // with the prefix. A kind other than noSession wins even from second place; otherwise the first
  // failure supplies the message.
  it.each([
    ['every board forgot its session', [lost, lost], lost],
    [
      'one did, the other is fine',
      [lost],
      new StateError('Не прочитан: Плата перезапустилась и потеряла журнал выстрелов'),
    ],
    ['one did, the other does not answer', [other, lost], new StateError('Не прочитан: Плата не отвечает')],
    ['shots are gone for good', [other, replaced], replaced],
    ['the link broke', [linkLost], new StateError('Не прочитан: связь с платой потеряна.')],
  ])('are told as one: %s', (_, failures, expected) => {
    expect(() => throwCaptureFailures(failures, 2, 'Не прочитан')).toThrow(expected);
  });
});

it('a board that gives every session the same number does not keep its next game from ending', async () => {
  // Taken before the spy is set, so it is the real method. The spy needs a plain function, as an
  // arrow function would not receive the ring as its this.
  const { open } = ShotRing.prototype;
  vi.spyOn(ShotRing.prototype, 'open').mockImplementation(function (this: ShotRing) {
    open.call(this, 1);
  });
  for (const shots of [3, 5]) {
    await done(game.createAndStartOffline(console_.draft()));
    board(1).fire(shots, 100);
    await passTime(1000);
    await done(game.finish());
    expect(game.phase).toBe('finished');
  }
});

it('records what a board still holds of more shots than it can keep, and says how many are missing', async () => {
  await done(game.createAndStart(console_.draft({ timeLimitMs: 100_000 })));
  // The ring keeps 10 of the 25 shots, so 15 are reported missing. Those kept are numbered 1 to
  // 10, without a gap.
  board(1).ring.capacity = 10;
  board(1).moveInRange(false);
  board(1).fire(25, 100);
  await passTime(10_000);
  board(1).moveInRange(true);
  await until(() => game.phase === 'paused');
  const errorMessage = 'Плата слишком долго была без связи. Не записано выстрелов: 15.';
  expect(game.errorMessage).toBe(errorMessage);
  await done(game.finish());
  expect(game.errorMessage).toBe(errorMessage);
  expect(await shotsDelivered()).toEqual(upTo(10));
});
