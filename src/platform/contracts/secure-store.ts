/*
 * Registers the tests that a secure store must pass: entries are shared between instances,
 * deletion may be repeated, and a lost key empties the store without breaking it.
 */
import { beforeEach, expect, it } from 'vitest';
import type { SecureValueStore } from '@/platform/ports';

interface SecureStoreStage {
  /** Another object over the same entries. */
  open(): SecureValueStore;
  loseKey(): Promise<void>;
}

export function secureStoreContract(prepare: () => Promise<SecureStoreStage>): void {
  let stage: SecureStoreStage;
  let store: SecureValueStore;
  beforeEach(async () => {
    stage = await prepare();
    store = stage.open();
  });

  it('keeps texts for every instance', async () => {
    const long = 'я'.repeat(65_536);
    await store.write('session', 'first');
    await store.write('session', long);
    await store.write('grant', '');
    // An instance opened after the writes must find them, so values may not live only in the
    // object that wrote them.
    const later = stage.open();
    expect(await later.read('session')).toBe(long);
    expect(await later.readAll()).toEqual(new Map([['session', long]]).set('grant', ''));
  });

  it('forgets what is deleted, also when it was never there', async () => {
    await store.write('session', 'text');
    await store.delete('session');
    await store.delete('session');
    expect(await store.read('session')).toBeUndefined();
    expect((await store.readAll()).size).toBe(0);
  });

  // Each access takes its turn as the first one after the key is lost, since that is the one which
  // meets entries that cannot be decrypted; it must not throw.
  it.each([
    ['read', (lost: SecureValueStore) => lost.read('session')],
    ['readAll', (lost: SecureValueStore) => lost.readAll()],
    ['write', (lost: SecureValueStore) => lost.write('grant', 'new')],
  ])('is empty and works again when it cannot be decrypted: %s', async (_, access) => {
    await store.write('session', 'text');
    await stage.loseKey();
    await access(store);
    expect(await store.read('session')).toBeUndefined();
    // In the `write` case `grant` may already hold `new`. Writing it again gives the three cases
    // the same end: one entry, and no trace of `session`.
    await store.write('grant', 'newer');
    expect(await stage.open().readAll()).toEqual(new Map([['grant', 'newer']]));
  });
}
