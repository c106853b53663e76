/*
 * Uses plain promises in place of real calls to check that a waiting connect can be taken out of
 * the queue, and that urgent connects which cut one another off still get through in the end.
 */
import { expect, it, vi } from 'vitest';
import { sleep } from '@/core/async';
import { messageOf } from '@/core/errors';
import { ConnectTurns } from './connect-turns';

it('a connect that waits for its turn is over as soon as its device is hung up', async () => {
  const turns = new ConnectTurns();
  const opened: string[] = [];
  let end = () => {};
  const call = new Promise<void>((resolve) => {
    end = resolve;
  });
  const absent = turns.take({}, () => call);
  const hub = {};
  const waiting = turns.take(hub, async () => void opened.push('hub')).catch(messageOf);
  const gun = turns.take({}, async () => void opened.push('gun'));
  turns.callOff(hub);
  expect(await waiting).toBe('The connect was called off.');
  end();
  await Promise.all([absent, gun]);
  expect(opened).toEqual(['gun']);
});

it('live guns whose links all broke get new ones also where each takes long', async () => {
  vi.useFakeTimers();
  try {
    const turns = new ConnectTurns();
    const linked = new Set<number>();
    const link = async (gun: number): Promise<void> => {
      await turns.take({}, (life) => life.run(() => sleep(4000)), true).catch(() => link(gun));
      linked.add(gun);
    };
    // The first call is cut after 3 s, so the next one may take 6 s and its 4 s suffice; that
    // success sets the allowance back to 3 s. Seven such rounds take 49 s and the last gun, alone,
    // 4 s: 53 of the 60 s.
    for (let gun = 1; gun <= 8; gun += 1) void link(gun);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(linked.size).toBe(8);
  } finally {
    vi.useRealTimers();
  }
});
