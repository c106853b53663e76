/*
 * Runs the preferences contract on a small storage bucket and checks how grouped writes behave
 * when one finds no room or the disk is busy.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { preferencesContract, room } from '@/platform/contracts/preferences';
import { createWebPreferences } from './preferences';

interface StorageBucket {
  readonly indexedDB: IDBFactory;
}

// A disk of its own: the browser remembers for a while how much room other tests had on the common one.
beforeAll(async () => {
  const { storageBuckets } = navigator as unknown as {
    storageBuckets: { open(name: string, options: { quota: number }): Promise<StorageBucket> };
  };
  // Early enough although `createWebPreferences` is called before this hook: the database looks up
  // `indexedDB` only when it is opened.
  vi.stubGlobal('indexedDB', (await storageBuckets.open('small', { quota: room })).indexedDB);
});
afterAll(() => vi.unstubAllGlobals());

const open = createWebPreferences();
preferencesContract({ open });

it('refuses only the value that finds no room, whatever is written beside it', async () => {
  const preferences = await open();
  const results = await Promise.all([
    preferences.set('lane 1', 'first'),
    preferences.set('lane 1', 'x'.repeat(room + 1)),
    preferences.get('lane 1'),
    preferences.set('lane 2', 'first'),
    preferences.set('lane 1', 'second'),
  ]);
  // The value that is too long undoes their common transaction, so each operation is repeated
  // alone and in order: the read still sees "first", and "second" is written after it.
  expect(results).toEqual([true, false, 'first', true, true]);
  expect([await preferences.get('lane 1'), await preferences.get('lane 2')]).toEqual(['second', 'first']);
});

it('writes together what eight lanes ask for while the disk is busy', async () => {
  const preferences = await open();
  const transactions = vi.spyOn(IDBDatabase.prototype, 'transaction');
  const first = preferences.set('lane 0', 'shot');
  // The other eight must come after the first transaction has begun, or they could join it.
  await vi.waitFor(() => expect(transactions).toHaveBeenCalledTimes(1));
  await Promise.all([first, ...[1, 2, 3, 4, 5, 6, 7, 8].map((lane) => preferences.set(`lane ${lane}`, 'shot'))]);
  // One for lane 0 and one for the other eight together.
  expect(transactions).toHaveBeenCalledTimes(2);
  transactions.mockRestore();
});
