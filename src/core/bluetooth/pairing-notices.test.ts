/*
 * Adds three notices, one of them a repeat, and closes them by hand to see that they are shown
 * singly and in order.
 */
import { expect, it } from 'vitest';
import { sleep } from '@/core/async';
import { bleId } from '@/platform/ports';
import type { BlePairingCompleted } from './pairing';
import { PairingNotices } from './pairing-notices';

it('tells of each device once, one after another', async () => {
  const shown: string[] = [];
  let close = () => {};
  const notices = new PairingNotices(({ displayName }) => {
    shown.push(displayName);
    return new Promise((resolve) => (close = resolve));
  });
  const board: BlePairingCompleted = { remoteId: bleId('AA'), displayName: 'Board', kind: 'palvex' };
  notices.add(board);
  // The same `remoteId` with another kind counts as a device of its own, so this one is shown
  // while the repeated board is dropped.
  notices.add({ ...board, displayName: 'Hub', kind: 'targetHub' });
  notices.add(board);
  await sleep(0);
  expect(shown).toEqual(['Board']);
  close();
  await sleep(0);
  close();
  await sleep(0);
  expect(shown).toEqual(['Board', 'Hub']);
});
