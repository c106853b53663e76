/*
 * Each row makes one or more witnesses fall short of the moment and checks, through `awaitedUntil`
 * and `isPatienceOver` together, after how many seconds the shot stops waiting.
 */
import { expect, it } from 'vitest';
import { awaitedUntil, isPatienceOver, type Witnesses } from './what-a-shot-waits-for';

const momentUs = 1000;

/**
 * By default all have told up to 2000, past the moment at 1000; a row's 999 falls one microsecond
 * short of it.
 */
function witnesses({ boards = 2000, hub = 2000, target = 2000, reach = 'here' as Witnesses['hub']['reach'] } = {}) {
  // Only B can lag: one silent target of two is enough to wait.
  const marks = { toldUntilUs: hub, toldOfUntilUs: (uid: string) => (uid === 'B' ? target : 2000) };
  return { boardsToldUntilUs: boards, hub: { reach, marks }, targetUids: new Set(['A', 'B']) };
}

it.each([
  ['nobody', 'everybody has told more', {}, 0],
  ['nobody', 'the hub went away after it had told everything', { reach: 'away' }, 0],
  ['a board', 'a gun that plays has no link', { boards: 999 }, 20],
  ['the hub', 'it has no link', { hub: 999, reach: 'away' }, 20],
  ['the hub', 'it went away before it could tell of one target', { target: 999, reach: 'away' }, 20],
  ['a target', 'the hub does not hear it', { target: 999 }, 20],
  ['the hub', 'it has not been asked since', { hub: 999 }, 180],
  ['the hub', 'it looks for its targets', { target: 999, reach: 'busy' }, 180],
  ['the hub', 'it looks for its targets, and a gun is dead', { boards: 999, target: 999, reach: 'busy' }, 180],
] as const)('a shot waits for %s when %s', (_, __, state, seconds) => {
  const awaited = awaitedUntil(momentUs, witnesses(state));
  // One millisecond before the limit and exactly at it. For 0 seconds even -1 ms is enough, as
  // nobody is awaited.
  expect([isPatienceOver(awaited, seconds * 1000 - 1), isPatienceOver(awaited, seconds * 1000)]).toEqual([
    seconds === 0,
    true,
  ]);
});
