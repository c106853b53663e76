/*
 * Pins down, for a range of board states, exactly which of the limit predicates say yes. Each row
 * builds a snapshot, puts it to every predicate that `yes` collects from the module, and compares
 * the names that answered true. A predicate that changes its answer for one state therefore shows
 * up by name in that row.
 */
import { expect, it } from 'vitest';
import { instantFromUs } from '@/core/time/instant';
import { bleId } from '@/platform/ports';
import * as predicates from './board-predicates';
import { KeloDeviceSnapshot, type KeloDeviceSnapshotFields } from './device-snapshot';

const now = instantFromUs(1);
/**
 * `verifiedReadback` is set here because `hasCanonicalIdleLimits` needs it and the snapshot's own
 * default is `unknown`. `fields` comes last, so a row can override anything.
 */
const board = (fields: Partial<KeloDeviceSnapshotFields>) =>
  new KeloDeviceSnapshot({
    id: bleId('1'),
    name: 'Kelo 1',
    phase: 'ready',
    firstSeenAt: now,
    lastSeenAt: now,
    limitsSafetyCapability: 'verifiedReadback',
    ...fields,
  });
const blocked = { shots: 0, timeSeconds: 0 };
const running = { shots: 5, timeSeconds: 5 };

/** Which of the questions about a board's limits are answered with yes. */
function yes(subject: KeloDeviceSnapshot | undefined): string[] {
  // `isUpdating` is not about limits, and `knownLimits` returns limits instead of a yes or no. Any
  // other function exported from the module is asked automatically, so a new one may have to be
  // added to the expected lists.
  const { isUpdating, knownLimits, ...questions } = predicates;
  return Object.entries(questions).flatMap(([name, ask]) => (ask(subject) ? [name] : []));
}

// The two half-exhausted rows differ because `mayStillShoot` and `needsStop` look at shots alone:
// 0 shots with 9 seconds needs no stop, 9 shots with 0 seconds does.
it.each<[string, KeloDeviceSnapshot | undefined, string[]]>([
  ['none', undefined, []],
  [
    'ready at 0/0',
    board({ limits: blocked }),
    ['hasCanonicalIdleLimits', 'isConfirmedStopped', 'isConfirmedZero', 'isConnected', 'showsZero'],
  ],
  [
    'just connected at 0/0',
    board({ limits: blocked, phase: 'readingInfo' }),
    ['isConfirmedStopped', 'isConfirmedZero', 'isConnected', 'showsZero'],
  ],
  ['gone at 0/0', board({ limits: blocked, phase: 'reconnectWaiting' }), ['isConfirmedZero', 'showsZero']],
  ['in doubt at 0/0', board({ limits: blocked, requiresSafetyStop: true }), ['isConnected', 'mayBeArmed', 'showsZero']],
  [
    'in doubt at 0/0 and gone',
    board({ limits: blocked, requiresSafetyStop: true, phase: 'reconnectWaiting' }),
    ['isZeroInDoubt', 'showsZero'],
  ],
  [
    'gone while it was being armed',
    board({ limits: blocked, isArming: true, phase: 'reconnectWaiting' }),
    ['isConfirmedZero', 'isZeroInDoubt', 'showsZero'],
  ],
  ['never read', board({}), ['isConnected', 'needsStop']],
  [
    'running',
    board({ limits: running }),
    ['hasLiveLimits', 'hasRecoverableLimits', 'isConnected', 'mayBeArmed', 'mayStillShoot', 'needsStop'],
  ],
  [
    'out of shots',
    board({ limits: { shots: 0, timeSeconds: 9 } }),
    ['hasRecoverableLimits', 'isConnected', 'isHalfExhausted'],
  ],
  [
    'out of time',
    board({ limits: { shots: 9, timeSeconds: 0 } }),
    ['hasRecoverableLimits', 'isConnected', 'isHalfExhausted', 'mayBeArmed', 'mayStillShoot', 'needsStop'],
  ],
])('a board that is %s', (_name, subject, expected) => {
  // Sorted, so the expected names must be listed alphabetically.
  expect(yes(subject).sort()).toEqual(expected);
});
