/*
 * Runs six transitions on games in six states and compares the outcomes with a table, then checks
 * how pauses add up. inState makes a fresh game for each call, so no outcome depends on the one
 * before.
 */
import { expect, it } from 'vitest';
import { instantFromMs } from '@/core/time/instant';
import { armed, ended, paused, resumed, running, stopping } from './game-transitions';
import type { RangeOfflineGameState, RangeOfflineLocalGame } from './local-game';

/**
 * The game is paused 10 seconds after its start, and `later` is 20 seconds after that.
 */
const started = instantFromMs(1_000_000);
const pausedAt = instantFromMs(1_010_000);
const later = instantFromMs(1_030_000);

/**
 * Holds just the fields that the transitions read, hence the cast.
 */
const inState = (state: RangeOfflineGameState) =>
  ({
    state,
    startedAt: state === 'prepared' ? undefined : started,
    pausedAt: state === 'paused' ? pausedAt : undefined,
    pauseAccumulatedMs: 500,
    syncState: 'pending',
  }) as RangeOfflineLocalGame;

/**
 * The order of the keys is the order of the table's columns: Object.values keeps it.
 */
const transitions = {
  // Arms at the very instant that inState uses as the start. With another one an armed or running
  // game would answer transition_conflict, not "same".
  arm: (game: RangeOfflineLocalGame) => armed(game, started, 7),
  run: running,
  pause: (game: RangeOfflineLocalGame) => paused(game, later),
  resume: (game: RangeOfflineLocalGame) => resumed(game, later),
  stop: stopping,
  finish: (game: RangeOfflineLocalGame) => ended(game, { status: 'finished', at: later }),
};

/** The state after each transition; "same": nothing changes; "-": refused. */
it.each<[RangeOfflineGameState, ...string[]]>([
  // from, arm, run, pause, resume, stop, finish
  ['prepared', 'armed', '-', '-', '-', '-', 'finished'],
  ['armed', 'same', 'running', '-', '-', 'stopping', 'finished'],
  ['running', 'same', 'same', 'paused', 'same', 'stopping', 'finished'],
  ['paused', '-', '-', 'same', 'running', 'stopping', 'finished'],
  ['stopping', '-', '-', 'same', '-', 'same', 'finished'],
  ['cancelled', '-', '-', '-', '-', '-', 'terminal_conflict'],
])('a %s game', (state, ...expected) => {
  const outcomes = Object.values(transitions).map((transition) => {
    const game = inState(state);
    try {
      const after = transition(game);
      // Compares identity, not content: an equal copy would count as a change.
      return after === game ? 'same' : after.state;
    } catch (error) {
      const { code, message } = error as { code: string; message: string };
      // A dash needs both the code and the exact message; another error shows up as its code, as
      // terminal_conflict does.
      return message === `Cannot transition a ${state} game.` && code === 'invalid_transition' ? '-' : code;
    }
  });
  expect(outcomes).toEqual(expected);
});

it('counts pauses, also one that lasts until the end, and none that ends before it began', () => {
  const game = inState('paused');
  // 500 ms from before plus 1,030,000 - 1,010,000 gives 20,500.
  expect(resumed(game, later)).toMatchObject({ pauseAccumulatedMs: 20_500, pausedAt: undefined });
  // stopping leaves pausedAt in place, so ended still has the pause to add.
  expect(ended(stopping(game), { status: 'finished', at: later })).toMatchObject({ pauseAccumulatedMs: 20_500 });
  expect(() => resumed(game, started)).toThrow(expect.objectContaining({ code: 'invalid_pause_interval' }));
});
