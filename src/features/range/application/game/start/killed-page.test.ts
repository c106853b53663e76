/*
 * Kills the page of a game at chosen moments, restarts it and checks that shots, limits and the
 * game's status still come out right. The first test moves the kill one answer further in each
 * round; the others aim at single moments around arming. They all act on the shared stage `on`,
 * whose simulated boards go on counting while the page is dead. Order matters: the server is read
 * only after the restarted page has settled the game and synchronized.
 */
import { expect, it } from 'vitest';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { GameStage } from '@/features/range/testing/game-stage';
import { done } from '@/features/range/testing/game-tablet';

const on = GameStage.forEachTest();
const blocked = { shots: 0, timeSeconds: 0 };

interface Place {
  readonly isLocal: boolean;
  readonly boards: readonly number[];
}

const places: Readonly<Record<string, Place>> = {
  'a local game': { isLocal: true, boards: [1] },
  'a duel on the server': { isLocal: false, boards: [1, 2] },
};

const start = ({ isLocal, boards }: Place) => {
  const draft = on.console_.draft({ boards, shotLimit: 20, countdownMs: 0 });
  return isLocal ? on.game.createAndStartOffline(draft) : on.game.createAndStart(draft);
};

async function begin(place: Place): Promise<void> {
  await done(start(place));
  await Promise.all(place.boards.map((board) => on.shoot(board, 6)));
}

interface Deed {
  readonly before?: (place: Place) => Promise<void>;
  readonly run: (place: Place) => Promise<unknown>;
}

/**
 * The functions read `on.game` only when they are called, because the test puts a new orchestrator
 * there in each round.
 */
const deeds: Readonly<Record<string, Deed>> = {
  start: { run: start },
  pause: { before: begin, run: () => on.game.pause() },
  resume: {
    before: async (place) => {
      await begin(place);
      await done(on.game.pause());
    },
    run: () => on.game.resume(),
  },
  end: { before: begin, run: () => on.game.finish() },
  'emergency stop': { before: begin, run: () => on.game.emergencyStop('device_disconnected') },
};

/** False: the deed was over before. */
async function isCutOff({ before, run }: Deed, place: Place, answers: number): Promise<boolean> {
  await before?.(place);
  // Set only after `before`, so that the answers of the preparation do not use up the number and
  // the kill falls into the deed itself.
  on.console_.killAfter(answers);
  let isOver = false;
  void run(place).finally(() => {
    isOver = true;
  });
  // A deed may never settle once its page is dead, so its promise is not awaited: whichever comes
  // first ends the wait.
  await until(() => isOver || on.console_.isKilled, 'the death of the page');
  return on.console_.isKilled;
}

/** What a person would do with what is left of the game. */
async function playToTheEnd({ boards }: Place): Promise<void> {
  if (on.game.canResume) {
    await done(on.game.resume());
    // `begin` has fired 6 of 20 on each board, so a resume has to arm each with exactly 14.
    expect(boards.map((board) => on.board(board).limits.shots)).toEqual(boards.map(() => 14));
  }
  if (on.game.phase === 'running') await Promise.all(boards.map((board) => on.shoot(board, 2)));
  if (['running', 'paused'].includes(on.game.phase)) await done(on.game.finish());
}

it.each(Object.keys(deeds).flatMap((deed) => Object.keys(places).map((place) => [deed, place] as const)))(
  'a page that is killed at any step of the %s of %s loses no shot, no game and no money',
  async (name, where) => {
    const [deed, place] = [deeds[name] as Deed, places[where] as Place];
    const fired = () => place.boards.reduce((sum, board) => sum + on.board(board).statistics.totalShots, 0);
    // Needs no upper bound: once `answers` exceeds what the deed waits for, the deed ends unkilled
    // and the loop breaks.
    for (let answers = 1; ; answers += 1) {
      // Server games and shot totals add up over the rounds, so each round is judged only by what
      // it adds to these two marks.
      const known = on.console_.gamesOnServer.length;
      const firedBefore = fired();
      on.game = on.console_.orchestrator();
      if (!(await isCutOff(deed, place, answers))) break;
      await on.restart(...place.boards);
      await passTime(45_000);
      await playToTheEnd(place);
      expect(['idle', 'finished'], `after ${answers} answers`).toContain(on.game.phase);
      expect(place.boards.map((board) => on.board(board).limits)).toEqual(place.boards.map(() => blocked));
      await done(on.console_.coordinator.synchronize({ forcePending: true }));
      await done(on.console_.outbox.synchronize());
      const games = on.console_.gamesOnServer.slice(known);
      expect(games.length).toBeLessThanOrEqual(1);
      for (const { id, status } of games) {
        expect(on.console_.shotsOnServer(id)).toHaveLength(fired() - firedBefore);
        // A single shot from either gun makes the game a finished one; a start that was killed
        // before any shot has to end as cancelled.
        expect(status).toBe(fired() > firedBefore ? 'finished' : 'cancelled');
      }
      await done(on.console_.operations.refresh());
    }
  },
  60_000,
);

it.each([
  ['nobody has touched it', () => Promise.resolve()],
  ['somebody has just stopped it', () => on.game.finish()],
])('nobody pays for a duel whose second gun never went live when %s and the page is reloaded', async (_, stop) => {
  void on.game.createAndStart(on.console_.draft({ boards: [1, 2], shotLimit: 14 })).catch(() => undefined);
  await until(() => on.game.phase === 'countdown', 'the countdown');
  on.board(2).faults.loseWrites = 1;
  // Without this wait the one for 0 below would be met at once, as a gun that is not yet armed
  // holds 0 too. Five shots of 14 leave 9, so a 0 after them means blocked and not used up.
  await until(() => on.board(1).limits.shots > 0, 'the first gun');
  on.board(1).fire(5, 100);
  void stop().catch(() => undefined);
  await until(() => on.board(1).limits.shots === 0, 'the first gun to be blocked again');
  await on.restart(1, 2);
  await until(() => !on.game.hasActiveGame, 'the end of the start');
  await done(on.console_.outbox.synchronize());
  // Cancelled although the first gun has fired: `stopArmedStart` keeps a start with shots only for
  // a single lane, while a duel is rolled back.
  expect(on.onServer.status).toBe('cancelled');
});

async function beKilledWhenLive(): Promise<void> {
  // Listens before the start, so that the moment in which the full 20 appears is not missed; the
  // page dies one answer later.
  on.board(1).limitsChanged.listen(({ shots }) => {
    if (shots === 20 && !on.console_.isKilled) on.console_.killAfter(1);
  });
  void on.game.createAndStart(on.console_.draft({ shotLimit: 20, countdownMs: 0 }));
  await until(() => on.console_.isKilled, 'the death of the page');
}

it('whoever has fired goes on with the rest though his gun was blocked before anything was noted of his game', async () => {
  await beKilledWhenLive();
  await on.shoot(1, 6);
  // From here on the board's limits no longer tell what is left, so the 14 has to come from the
  // six shots that were counted.
  on.board(1).writeLimits(blocked, false);
  await on.restart(1);
  await on.becomes('paused');
  await done(on.game.resume());
  expect(on.board(1).limits.shots).toBe(14);
});

it('a game whose page was killed in the moment in which its gun went live is paused and paid as any other', async () => {
  await beKilledWhenLive();
  await on.restart(1);
  await on.becomes('running');
  await on.shoot(1, 6);
  on.board(1).moveInRange(false);
  await passTime(5000);
  on.board(1).moveInRange(true);
  await on.becomes('paused');
  await done(on.game.resume());
  expect(on.board(1).limits.shots).toBe(14);
  await done(on.game.finish());
  await done(on.console_.outbox.synchronize());
  expect(on.onServer.status).toBe('finished');
});
