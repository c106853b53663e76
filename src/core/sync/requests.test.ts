/*
 * Checks how `planRequests` groups queued entries, comparing only their ids. The planner takes the
 * stream from the entry and asks the rules for `listOf` alone, so the other rules have no effect
 * here.
 */
import { expect, it } from 'vitest';
import type { PendingEntry } from './outbox-store';
import { planRequests } from './requests';

const rules = {
  streamOf: () => '',
  listOf: (action: string) => (action === 'shots' ? 'events' : undefined),
  isAwaited: () => false,
  isPremature: () => false,
};

/**
 * Ids count from 1 in the order given: `[1, 3]` means the first and third entry.
 */
function entries(...kinds: readonly (readonly [stream: string, action: string, bytes?: number])[]): PendingEntry[] {
  return kinds.map(([stream, action, bytes = 100], index) => ({
    id: index + 1,
    stream,
    action,
    bytes,
    bodyText: '{}',
  }));
}

/**
 * Two of these meet the limit exactly and still travel together; 100 bytes more open another
 * request.
 */
const mebibyte = 1 << 20;

it.each<[string, PendingEntry[], number[][]]>([
  [
    'joins the shots of each game',
    entries(['a', 'shots'], ['b', 'shots'], ['a', 'shots'], ['b', 'shots']),
    [
      [1, 3],
      [2, 4],
    ],
  ],
  ['joins none across a pause of the game', entries(['a', 'shots'], ['a', 'pause'], ['a', 'shots']), [[1], [2], [3]]],
  ['sends each transition alone', entries(['a', 'pause'], ['a', 'pause']), [[1], [2]]],
  [
    'stays below two mebibytes',
    entries(['a', 'shots', mebibyte], ['a', 'shots', mebibyte], ['a', 'shots'], ['a', 'shots', 3 * mebibyte]),
    [[1, 2], [3], [4]],
  ],
])('%s', (_, pending, expected) => {
  const planned = planRequests(pending, rules).map((request) => request.entries.map(({ id }) => id));
  expect(planned).toEqual(expected);
});
