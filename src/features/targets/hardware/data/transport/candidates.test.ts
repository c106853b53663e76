/*
 * Checks in which order CandidateMemory offers hubs and how long rejections and failed direct
 * calls count. Each test builds its own memory and moves a fake clock, so minutes pass at once.
 */
import { expect, it, vi } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { bleId } from '@/platform/ports';
import { CandidateMemory, severalHubs } from './candidates';

const hub = (id: string) => ({ remoteId: bleId(id), name: '' });
/**
 * Deliberately out of order: A as the first answer shows that equal candidates are sorted by id.
 */
const hubs = [hub('B'), hub('A'), hub('C')];

withFakeTime();

function memory({ boards = [] as string[], bound = true } = {}): CandidateMemory {
  return new CandidateMemory({
    isBoardPeripheral: (id) => boards.includes(id),
    hubSerialBindingRequired: () => bound,
  });
}

it('tries hubs one after the other, and a rejected one again after two minutes', () => {
  const known = memory();
  const chosen = () => known.select(hubs)?.remoteId;
  expect(chosen()).toBe('A');
  known.reject(bleId('A'));
  vi.advanceTimersByTime(60_000);
  expect(chosen()).toBe('B');
  known.reject(bleId('B'));
  known.reject(bleId('C'));
  expect([chosen(), known.anyRejected]).toEqual([undefined, true]);
  // Now 121 seconds have passed since A was rejected, but only 61 for B and C, so A alone is free
  // again.
  vi.advanceTimersByTime(61_000);
  expect(chosen()).toBe('A');
});

it('prefers the accepted hub and never takes a board', () => {
  const known = memory({ boards: ['B'] });
  // Makes the hub count as recently there, so that only the board rule can keep direct undefined
  // for B.
  known.isThere();
  known.accept(bleId('B'));
  expect([known.select(hubs)?.remoteId, known.direct]).toEqual(['A', undefined]);
  known.accept(bleId('C'));
  expect([known.select(hubs)?.remoteId, known.direct]).toEqual(['C', 'C']);
});

it('cannot choose between hubs where the place names none', () => {
  expect(() => memory({ bound: false }).select(hubs)).toThrow(severalHubs);
  // B is listed twice but counts once, and A and C are boards, so a single hub is left and nothing
  // throws.
  expect(memory({ bound: false, boards: ['A', 'C'] }).select([...hubs, hub('B')])?.remoteId).toBe('B');
});

it('looks around for a while after the accepted hub was not there', () => {
  const known = memory();
  known.accept(bleId('A'));
  known.isThere();
  known.failed({ remoteId: bleId('A'), direct: true });
  expect(known.direct).toBeUndefined();
  // The pause is over at exactly 4000 ms, and the hub was there less than ten seconds ago.
  vi.advanceTimersByTime(4000);
  expect(known.direct).toBe('A');
});

it('tries those first that have not failed', () => {
  const known = memory();
  const tried = [1, 2, 3, 4].map(() => {
    const next = known.select(hubs);
    // Gives each failure its own time; in the fourth round A's is the oldest.
    vi.advanceTimersByTime(1000);
    if (next) known.failed({ ...next, direct: false });
    return next?.remoteId;
  });
  expect(tried).toEqual(['A', 'B', 'C', 'A']);
});

it('forgets the accepted hub on a retry only when it would not pair', () => {
  const known = memory();
  known.isThere();
  known.accept(bleId('A'));
  known.resetRejected();
  expect(known.direct).toBe('A');
  // Takes effect only with the next reset, so direct still answers here.
  known.pairingFailed();
  expect(known.direct).toBe('A');
  known.resetRejected();
  expect(known.direct).toBeUndefined();
});
