/*
 * Tests that wanting a game stopped blocks its guns before storage, open questions or a slow link
 * can hold that up, and that the game still pauses or ends properly afterwards. A typical case
 * starts a game, brings in trouble through the weather or a board's faults, calls the game without
 * awaiting it and moves the simulated clock on by a chosen time. The board's own limits then tell
 * what the gun does, while phase and stored shots tell what the console made of it. Weather and
 * answer delays stay as set until a line puts them back.
 */
import { describe, expect, it } from 'vitest';
import { isConfirmedZero, KeloLimitAllowanceChange } from '@/features/devices/domain';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { GameStage } from '@/features/range/testing/game-stage';
import { done, failureOf } from '@/features/range/testing/game-tablet';
import { weathers } from '@/platform/sim/weather';

const on = GameStage.forEachTest();
const blocked = { shots: 0, timeSeconds: 0 };
const isFull = 'Память планшета заполнена. Освободите место.';
const stopBoard = () => done(on.console_.boards.fleet.stopGame(on.console_.boards.id(1)));
/**
 * Replaces the whole weather with the fair one plus the change, so changes do not add up and
 * weather({}) brings fair weather back.
 */
const weather = (change: object) => {
  on.console_.tablet.world.usualWeather = { ...weathers.fair, ...change };
};

describe.each(['finish', 'pause'] as const)('the guns do not wait when a person wants a %s', (wish) => {
  it.each([
    ['the storage is slow', () => weather({ writeMs: [2000, 2000] })],
    ['the storage refuses every write', () => weather({ refusedWrites: 100 })],
    [
      'shots are being added',
      () => {
        weather({ writeMs: [200, 200] });
        void failureOf(on.game.addLimitAllowance(new KeloLimitAllowanceChange({ shots: 5 })));
        return passTime(700);
      },
    ],
  ])('while %s', async (_, trouble) => {
    await on.startLocal();
    await on.shoot(1, 3);
    await trouble();
    // Held and not awaited: with writes of 2000 ms nothing can have been stored 50 ms later, so
    // limits at zero by then show that the block did not wait for the storage.
    const ending = failureOf(on.game[wish]());
    await passTime(50);
    expect(on.board(1).limits).toEqual(blocked);
    // Looks again at 2050 ms, because work that was already under way could still arm the board
    // after the first check; blockAtOnce gives up arming for this.
    await passTime(2000);
    expect(on.board(1).limits).toEqual(blocked);
    weather({});
    await ending;
  });

  it('while a board answers a question about its shots', async () => {
    await on.start({ boards: [1, 2], shotLimit: 20 });
    for (const number of [1, 2]) on.board(number).faults.answerDelayMs = 1000;
    on.board(1).pullTrigger();
    await passTime(600);
    const ending = failureOf(on.game[wish]());
    await passTime(1100);
    expect([on.board(1).limits, on.board(2).limits]).toEqual([blocked, blocked]);
    for (const number of [1, 2]) on.board(number).faults.answerDelayMs = 0;
    await ending;
  });

  it.each([1500, 2500])('over a link that has just become slow: %i ms for each answer', async (answerDelayMs) => {
    await on.start({ shotLimit: 200 });
    on.board(1).faults.answerDelayMs = answerDelayMs;
    await passTime(300);
    const ending = failureOf(on.game[wish]());
    // Without the answer the link is given up, and the next one takes three ways before it carries the stop.
    await passTime(500 + 3 * answerDelayMs);
    expect(on.board(1).limits).toEqual(blocked);
    on.board(1).faults.answerDelayMs = 0;
    await ending;
  });

  it.each([
    [1500, 7000],
    [2500, 11_000],
  ])('and nobody reads that it has failed which is only slow: %i ms for each answer', async (delayMs, confirmedMs) => {
    await on.start({ shotLimit: 200 });
    await on.shoot(1, 3);
    on.board(1).faults.answerDelayMs = delayMs;
    await passTime(300);
    const ending = failureOf(on.game[wish]());
    // The test above allows 5000 and 8000 ms for the block to arrive. These times are 2000 and
    // 3000 ms longer, which leaves room for one more answer of 1500 or 2500 ms to confirm it to
    // the console.
    await passTime(confirmedMs);
    expect(isConfirmedZero(on.console_.boards.device(1))).toBe(true);
    expect(await ending).toBeUndefined();
    expect(on.game).toMatchObject({ phase: wish === 'pause' ? 'paused' : 'finished', errorMessage: undefined });
  });

  it('while a setting of the board is being saved', async () => {
    await on.start();
    // Set before the save begins, so that the setting is what loses its write. The save may
    // succeed or fail, as failureOf accepts both; the ending has to succeed.
    on.board(1).faults.loseWrites = 1;
    const { fleet } = on.console_.boards;
    const saving = failureOf(fleet.setInitialShots(on.console_.boards.id(1), 5));
    await passTime(100);
    const ending = on.game[wish]();
    await passTime(1500);
    expect(on.board(1).limits).toEqual(blocked);
    await done(ending);
    await saving;
  });

  it('and a lost command is made up for over the next link', async () => {
    await on.start();
    on.board(1).faults.loseWrites = 1;
    const ending = on.game[wish]();
    await passTime(1000);
    expect(on.board(1).limits).toEqual(blocked);
    await done(ending);
    expect(on.game.phase).toBe(wish === 'pause' ? 'paused' : 'finished');
  });
});

it.each(['with a memory', 'countersOnly'] as const)(
  'a live gun that was away is blocked over a slow link before it is asked anything: %s',
  async (make) => {
    if (make === 'countersOnly') on.board(1).fit(make);
    await passTime(1000);
    await on.console_.boards.ready(1);
    await on.start({ shotLimit: 20 });
    await on.shoot(1, 3);
    on.board(1).faults.answerDelayMs = 1500;
    await passTime(300);
    on.board(1).dropLink();
    on.board(1).fire(2, 50);
    // 3500 ms has room for two answers of 1500 ms but not for a third, so the block must come
    // early on the new link.
    await passTime(3500);
    expect(on.board(1).limits).toEqual(blocked);
    await on.becomes('paused');
    on.board(1).faults.answerDelayMs = 0;
    await passTime(10_000);
    await done(on.game.resume());
    // 3 shots over the link and 2 fired while it was down make 5 stored, and 20 - 5 = 15 are given
    // back.
    expect([on.storedShots, on.board(1).limits.shots]).toEqual([5, 15]);
  },
);

it('a stop that is lost does not pass for the one that was confirmed before, over the same link', async () => {
  await on.start({ shotLimit: 200 });
  on.board(1).faults.answerDelayMs = 1500;
  await passTime(300);
  await done(on.game.pause());
  on.board(1).faults.answerDelayMs = 0;
  await passTime(10_000);
  await done(on.game.resume());
  // The pause left a confirmed zero on this link, and the resume armed the gun again. With the
  // next write lost, a stop that relied on the old zero would report success over a live gun.
  on.board(1).faults.loseWrites = 1;
  await stopBoard();
  expect(on.board(1).limits).toEqual(blocked);
});

it('whoever wants a gun stopped that is blocked already, and still being linked, does not hold up its game', async () => {
  await on.start({ shotLimit: 200 });
  on.board(1).faults.answerDelayMs = 1500;
  await passTime(300);
  on.board(1).dropLink();
  await until(() => isConfirmedZero(on.console_.boards.device(1)), 'its stop');
  expect(on.console_.boards.device(1).phase).toBe('connecting');
  await stopBoard();
  await on.becomes('paused');
});

it('a board that only counts its shots has told the last of them before its game ends, also over a slow link', async () => {
  on.board(1).fit('countersOnly');
  await passTime(1000);
  await on.console_.boards.ready(1);
  await on.start({ shotLimit: 200 });
  await on.shoot(1, 3);
  on.board(1).faults.answerDelayMs = 1500;
  await passTime(300);
  on.board(1).fire(2, 50);
  // The 2 shots are fired just before the end is asked for, so finish may only return once they
  // are read: 3 + 2 = 5.
  await done(on.game.finish());
  expect([on.board(1).limits, on.storedShots]).toEqual([blocked, 5]);
});

it.each([
  ['finish', 'finished', () => on.startLocal()],
  ['cancel', 'cancelled', () => on.startLocal()],
  // A duel, which is the server's.
  ['finish', 'finished', () => on.start({ boards: [1, 2], shotLimit: 20 })],
] as const)(
  'a game whose gun hears no stop for a while ends by itself once it does: %s',
  async (wish, status, start) => {
    await start();
    await on.shoot(1, 6);
    on.board(1).faults.loseWrites = 20;
    expect(await failureOf(on.game[wish]())).toMatchObject({
      message: 'Не удалось безопасно заблокировать все платы.',
    });
    // Nobody asks a second time: the end that was begun is carried out later. The phase is
    // 'finished' for a cancelled game too, so it is the status that shows a cancel has not turned
    // into a finish.
    await on.becomes('finished');
    expect(on.board(1).limits).toEqual(blocked);
    expect(on.game).toMatchObject({ activeGame: { game: { status } }, errorMessage: undefined });
  },
);

it('a game that could not be ended for want of storage says so, rests, and goes on with what was left', async () => {
  await on.startLocal();
  await on.shoot(1, 6);
  weather({ refusedWrites: 100 });
  expect(await failureOf(on.game.finish())).toMatchObject({ message: isFull });
  await passTime(30_000);
  expect(on.game.errorMessage).toBe(isFull);
  weather({});
  await on.becomes('paused');
  await done(on.game.resume());
  expect(on.board(1).limits.shots).toBe(14);
});

it('a lane whose shots could not be stored for some seconds goes on by itself when they are', async () => {
  await on.start({ shotLimit: 30 });
  await on.shoot(1, 4);
  weather({ refusedWrites: 100 });
  await on.shoot(1, 3);
  await passTime(60_000);
  expect(on.game).toMatchObject({ phase: 'error', errorMessage: isFull });
  weather({});
  await on.becomes('paused');
  await done(on.game.resume());
  // How many of the 3 shots get out before the gun is blocked is left open, so the rest is worked
  // out from the board's counter, starting at make.totalShots: 7 fired would leave 23, 5 fired
  // would leave 25.
  expect(on.board(1).limits.shots).toBe(30 - on.board(1).statistics.totalShots + on.board(1).make.totalShots);
});

it('a gun that goes live just as the storage fills up is blocked with the first shot that cannot be kept', async () => {
  await on.start({ shotLimit: 30 });
  await on.shoot(1, 4);
  await done(on.game.pause());
  on.board(1).limitsChanged.listen(({ shots }) => {
    if (shots > 0) weather({ refusedWrites: 100 });
  });
  await done(on.game.resume());
  await on.shoot(1, 1);
  expect(on.board(1).limits).toEqual(blocked);
  weather({});
  await on.becomes('paused');
  await done(on.game.resume());
  // 30 - 4 - 1 = 25: the shot that could not be stored at first is still taken off.
  expect(on.board(1).limits.shots).toBe(25);
});
