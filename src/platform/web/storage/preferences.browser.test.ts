import { afterAll, beforeAll, vi } from 'vitest';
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
  vi.stubGlobal('indexedDB', (await storageBuckets.open('small', { quota: room })).indexedDB);
});
afterAll(() => vi.unstubAllGlobals());

preferencesContract({ open: createWebPreferences() });
