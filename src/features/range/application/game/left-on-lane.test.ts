/*
 * Checks what a lane has left against one stored state of 14 shots and 255 seconds, varying what
 * the board shows, whether it may have restarted or is paused, and who brought it to zero.
 */
import { expect, it } from 'vitest';
import { RangeActiveGameDeviceRuntimeState } from '@/features/range/domain';
import { leftOnLane } from './left-on-lane';

const left = (remainingShots: number, remainingTimeSeconds = 255) =>
  new RangeActiveGameDeviceRuntimeState({ remainingShots, remainingTimeSeconds });
const stored = left(14);
const facts = { stored, mayHaveRestarted: false, isPaused: false, zero: 'ranOut' } as const;

it.each([
  ['it plays', { shown: left(9) }, left(9)],
  ['nothing is known of it yet', { shown: left(9), stored: undefined }, left(9)],
  ['it has run out', { shown: left(0, 0) }, left(0, 0)],
  ['it has run out of shots alone', { shown: left(0) }, left(0)],
  ['the console has blocked it', { shown: left(0, 0), zero: 'stopped' }, stored],
  ['it lost its power and stands blocked', { shown: left(0, 0), mayHaveRestarted: true }, stored],
  ['all games are over', { shown: left(0, 0), mayHaveRestarted: true, zero: 'over' }, left(0, 0)],
  ['it has unlocked itself with more than it had', { shown: left(30) }, stored],
  ['it has unlocked itself while its game is paused', { shown: left(5), isPaused: true }, stored],
  ['it may have unlocked itself with less', { shown: left(5), believed: undefined }, stored],
  ['the same, and it had fired before', { shown: left(5), believed: left(12) }, left(12)],
] as const)('what a lane has left when %s', (_, lane, expected) => {
  // `believed` follows `shown` unless the row names it, and an explicit `undefined` counts as
  // named. In the last row 14 are stored, 12 believed and 5 shown: 12 is expected, as the doubtful
  // 5 is not taken.
  expect(leftOnLane({ ...facts, believed: lane.shown, ...lane })).toEqual(expected);
});
