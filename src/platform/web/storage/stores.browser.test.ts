/*
 * Runs the shared storage contracts against the web implementations in a real browser, and adds
 * cases that need its own means. The secure store is checked by reading and changing its records
 * behind its back, SQLite by failing its worker and shrinking the storage quota.
 */
import { describe, expect, it, vi } from 'vitest';
import { cdp } from 'vitest/browser';
import { StorageFullError } from '@/core/errors';
import { secureStoreContract } from '@/platform/contracts/secure-store';
import { sqliteContract } from '@/platform/contracts/sqlite';
import { IndexedDatabase } from './indexed-database';
import { WebSecureStore } from './secure-store';
import { webSqlite } from './sqlite';

/**
 * The same database and object stores that WebSecureStore uses, so the tests see the raw records.
 */
const secureDatabase = new IndexedDatabase('kelo-secure', ['keys', 'values']);

function clearSecureStore(): Promise<unknown> {
  return secureDatabase.transact('readwrite', (store) => {
    store('keys').clear();
    return store('values').clear();
  });
}

/** The stored key was wrapped by a pair that the browser has no more. */
async function loseKey(): Promise<void> {
  // Replaces the pair but keeps the wrapped key, so the next unwrapping fails as a decryption and
  // not as a missing record.
  const stored = await secureDatabase.transact('readonly', (store) => store('keys').get('master'));
  const { algorithm, usages } = stored.pair.privateKey;
  // A private key lists just unwrapKey among its usages; wrapKey is added for the public half.
  const pair = await crypto.subtle.generateKey(algorithm, false, ['wrapKey', ...usages]);
  await secureDatabase.transact('readwrite', (store) => store('keys').put({ ...stored, pair }, 'master'));
}

describe('secure store', () => {
  secureStoreContract(async () => {
    await clearSecureStore();
    return { open: () => new WebSecureStore(), loseKey };
  });

  it('leaves nothing readable in the database', async () => {
    await clearSecureStore();
    await new WebSecureStore().write('session', 'secret-token');
    const stored = await secureDatabase.transact('readonly', (store) => store('values').get('session'));
    expect(new TextDecoder().decode(stored.data)).not.toContain('secret');
    const { pair } = await secureDatabase.transact('readonly', (store) => store('keys').get('master'));
    expect(pair.privateKey.extractable).toBe(false);
  });

  it('does not give one value out as another', async () => {
    await clearSecureStore();
    const store = new WebSecureStore();
    await store.write('mine', 'my grant');
    const stored = await secureDatabase.transact('readonly', (database) => database('values').get('mine'));
    // The copy keeps its iv and data, but the entry key is authenticated too: encrypted for mine,
    // it fails to decrypt as yours, and read gives undefined.
    await secureDatabase.transact('readwrite', (database) => database('values').put(stored, 'yours'));
    expect(await store.read('yours')).toBeUndefined();
  });
});

describe('sqlite', () => {
  sqliteContract(webSqlite);

  it('goes on where the worker that held the files has failed', async () => {
    const database = await webSqlite.open('left.sqlite');
    await database.run('CREATE TABLE shots (id INTEGER)');
    // The page's worker is not exported, so the spy catches it as the object on which postMessage
    // is called.
    const post = vi.spyOn(Worker.prototype, 'postMessage');
    await database.run('INSERT INTO shots VALUES (1)');
    const [worker] = post.mock.contexts as Worker[];
    worker?.dispatchEvent(new ErrorEvent('error'));
    // The error event made the page drop its worker, so this runs on a new one that must open the
    // file again and find the committed row.
    expect(await database.all('SELECT id FROM shots')).toEqual([{ id: 1 }]);
    await database.close();
  });

  it('says that the tablet is full, and goes on when there is room', async () => {
    const database = await webSqlite.open('full.sqlite', {
      version: 1,
      migrate: async (tx) => void (await tx.run('CREATE TABLE shots (raw BLOB)')),
    });
    // Random bytes cannot be compressed, and 200,000 of them are far more than the quota of 1 byte
    // set below.
    const write = () => database.run('INSERT INTO shots VALUES (randomblob(200000))');
    const { origin } = location;
    await cdp().send('Storage.overrideQuotaForOrigin', { origin, quotaSize: 1 });
    await expect(write()).rejects.toThrow(StorageFullError);
    // Without quotaSize the override is lifted, and the same connection must be able to write
    // again.
    await cdp().send('Storage.overrideQuotaForOrigin', { origin });
    expect(await write()).toEqual({ changes: 1 });
    await database.close();
  });
});
