/*
 * Runs the pairing handshake against a simulated phone and device and compares its outcome and the
 * order of its calls. `shake` builds both sides from a `Peer` and returns the result, or the
 * reason or name of the error, followed by the log. Time is faked, so waits of many seconds pass
 * at once.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { SerialQueue } from '@/core/async';
import { type BleBondState, bleId } from '@/platform/ports';
import { BlePairingRecoveryRequiredException, BlePairingStatus } from './pairing';
import { runBlePairingHandshake } from './pairing-handshake';

beforeEach(() => {
  // `performance` is faked together with the timers because the handshake measures its time limits
  // with it.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'] });
});
afterEach(() => {
  vi.useRealTimers();
});

const bonded = 1;
const pairedNow = 2;
const encrypted = 4;

interface Peer {
  phone: BleBondState | undefined;
  flags: number;
  /** What the device reports once the link was secured. */
  securedFlags?: number;
  createBond?: () => Promise<void>;
  settlesAfterMs?: number;
  stopAt?: string;
}

async function shake({ phone, flags, securedFlags = bonded | encrypted, createBond, settlesAfterMs, stopAt }: Peer) {
  const log: string[] = [];
  let state = phone;
  let status = flags;
  // Both sides change together, as when the operator confirms a request that was already open at
  // the start.
  if (settlesAfterMs) {
    setTimeout(() => {
      state = 'bonded';
      status |= bonded;
    }, settlesAfterMs);
  }
  const done = runBlePairingHandshake({
    remoteId: bleId('board'),
    async createBond() {
      // Logged before the peer's own behaviour runs, so a declined request still shows up as
      // `create`.
      log.push('create');
      await createBond?.();
    },
    async removeBond() {
      log.push('remove');
    },
    readBondState: async () => state,
    // The leading 2 is the format that `tryParse` accepts; the flags are read afresh on each call.
    readStatus: async () => BlePairingStatus.tryParse(Uint8Array.of(2, status)) as BlePairingStatus,
    async triggerSecurity(timeoutMs) {
      log.push(`trigger ${timeoutMs}`);
      status = securedFlags;
    },
    checkActive() {
      if (stopAt && log.includes(stopAt)) throw new Error('given up');
    },
    pairingStarted: () => log.push('started'),
    questions: new SerialQueue(),
  }).catch((error) => (error instanceof BlePairingRecoveryRequiredException ? error.issue.reason : error.name));
  // Longer than the 45 seconds for which a bond in progress is awaited. The catch handler is
  // already attached, so a failure on the way is not an unhandled rejection.
  await vi.advanceTimersByTimeAsync(60_000);
  return [await done, ...log];
}

// The first expected value is the outcome, the rest is the log. Where the operator still confirms,
// the bond settles after 9 seconds, yet the trigger gets 45000, because its limit follows the
// first status, read while the flags were 0.
it.each<[string, Peer, unknown[]]>([
  ['known to each other', { phone: 'bonded', flags: bonded }, [false, 'trigger 12000']],
  [
    'new to each other',
    { phone: 'none', flags: 0, securedFlags: bonded | pairedNow | encrypted },
    [true, 'started', 'create', 'trigger 45000'],
  ],
  ['the device was reset', { phone: 'bonded', flags: 0 }, ['BlePairingReconnectRequiredException', 'remove']],
  ['the device belongs to another phone', { phone: 'none', flags: bonded }, ['phoneBondMissing']],
  [
    'the operator declines',
    { phone: 'none', flags: 0, createBond: () => Promise.reject(new Error('declined')) },
    ['pairingRequestFailed', 'started', 'create'],
  ],
  ['the operator still confirms', { phone: 'bonding', flags: 0, settlesAfterMs: 9000 }, [false, 'trigger 45000']],
  ['the phone does not tell', { phone: undefined, flags: bonded }, [false, 'trigger 12000']],
  [
    'the link stays open to all',
    { phone: 'bonded', flags: bonded, securedFlags: bonded },
    ['securityVerificationFailed', 'trigger 12000'],
  ],
  ['given up meanwhile', { phone: 'none', flags: 0, stopAt: 'create' }, ['Error', 'started', 'create']],
])('pairs phone and device: %s', async (_name, peer, expected) => {
  expect(await shake(peer)).toEqual(expected);
});

it('reads only statuses that it knows', () => {
  expect(BlePairingStatus.tryParse(Uint8Array.of(2))).toBeUndefined();
  expect(BlePairingStatus.tryParse(Uint8Array.of(1, 7))).toBeUndefined();
});
