/*
 * Checks the session store against an in-memory secure store whose next write or deletion can be
 * made to fail. The cases break a sign-out or a save half-way and then look at the raw entries, as
 * well as at what `load` returns, to show that an ended session does not come back. Each test
 * starts with an empty store.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import type { Instant } from '@/core/time/instant';
import { MemorySecureStore } from '@/platform/sim/memory';
import { AuthSession } from '../domain';
import { SecureSessionStore } from './secure-session-store';

const key = 'kelo.range.session.v1';
const marker = 'kelo.range.session.logout_pending.v1';
const deletedUsers = 'kelo.range.deleted_users_cleanup.v1';

function session(accessToken = 'a'): AuthSession {
  const end = 1_800_000_000_000_000 as Instant;
  return new AuthSession({ accessToken, refreshToken: 'r', accessExpiresAt: end, refreshExpiresAt: end });
}

let secure: MemorySecureStore;
let store: SecureSessionStore;

beforeEach(() => {
  secure = new MemorySecureStore();
  store = new SecureSessionStore(secure);
});

describe('a sign-out', () => {
  it('is finished at the next start when the session could not be deleted', async () => {
    await store.save(session());
    secure.failNextDelete();
    await store.clear();
    expect(secure.entries.has(key)).toBe(true);
    // The marker outlived the failed deletion, so this load returns nothing and deletes both the
    // session and the marker.
    expect(await store.load()).toBeUndefined();
    expect(secure.entries.size).toBe(0);
  });

  it('works without its marker, and fails only when nothing worked', async () => {
    await store.save(session());
    // Without the marker `clear` falls back to deleting the session directly, and only that
    // deletion can make it fail.
    secure.failNextWrite();
    await store.clear();
    expect(secure.entries.size).toBe(0);

    await store.save(session());
    secure.failNextWrite();
    secure.failNextDelete();
    await expect(store.clear()).rejects.toThrow('The deletion failed.');
  });
});

describe('a session', () => {
  it('is never stored beside the marker of a pending sign-out', async () => {
    secure.entries.set(marker, '1');
    // The session is written first and the marker deleted next; when that fails, `save` takes the
    // session out again and rethrows.
    secure.failNextDelete();
    await expect(store.save(session())).rejects.toThrow('The deletion failed.');
    expect(secure.entries.has(key)).toBe(false);
    await store.save(session());
    expect(await store.load()).toEqual(session());
  });

  it('that is too large leaves the old one', async () => {
    await store.save(session());
    // The token alone fills the limit of 131072 bytes, so the JSON around it goes over. The size
    // is checked before writing, which keeps the old entry.
    await expect(store.save(session('x'.repeat(131_072)))).rejects.toThrow('unexpectedly large');
    expect(await store.load()).toEqual(session());
  });

  // In turn: an object without the fields of a session, JSON that is not an object, broken JSON,
  // and a text one byte over the limit.
  it.each(['{}', '[]', '{', 'x'.repeat(131_073)])('that cannot be read is cleared: %.5s', async (text) => {
    secure.entries.set(key, text);
    expect(await store.load()).toBeUndefined();
    expect(secure.entries.size).toBe(0);
  });
});

it('remembers deleted accounts until their data are gone', async () => {
  await store.markDeletedUserCleanup('u1');
  await store.markDeletedUserCleanup('u2');
  await store.finishDeletedUserCleanup('u1');
  expect(await store.pendingDeletedUserCleanups()).toEqual(new Set(['u2']));
  await store.finishDeletedUserCleanup('u2');
  expect(secure.entries.size).toBe(0);
  // Valid JSON, but not a list: it is refused rather than taken for an empty one, which would
  // forget pending cleanups.
  secure.entries.set(deletedUsers, '{"u":1}');
  await expect(store.pendingDeletedUserCleanups()).rejects.toThrow('Invalid deleted account cleanup marker.');
});
