/*
 * Finds and deletes the secure values and database files that belong to one user. Grants are
 * recognised in two ways: by the ids in the user's offline database and by the subject inside the
 * token itself. The ids have to be read while that database still exists, so the files go last.
 * Values that cannot be read are left alone, since they may be somebody else's.
 */
import { bytesOfBase64url, textOfUtf8 } from '@/core/bytes';
import { FormatError, parseJson } from '@/core/errors';
import { isObject } from '@/core/json';
import type { Platform } from '@/platform/ports';
import { grantKeyPrefix } from './grant-token-store';
import { userFiles } from './user-files';
import { personKeyPrefix } from './waiting-games';

const sessionKey = 'kelo.range.session.v1';
const maxTokenLength = 16_384;

/** Removes what a deleted account has left on this device. Every step can run again after a failure. */
export class RangeAccountDataEraser {
  private readonly platform: Pick<Platform, 'sqlite' | 'secure'>;

  constructor(platform: Pick<Platform, 'sqlite' | 'secure'>) {
    this.platform = platform;
  }

  async erase(userId: string): Promise<void> {
    const { sqlite, secure } = this.platform;
    // A malformed id is refused here, before anything is read or deleted.
    const files = userFiles(userId);
    const grantIds = await this.grantIdsOf(userId, files.offlineStore);
    for (const [key, value] of await secure.readAll()) {
      if (belongsTo(userId, grantIds, key, value)) await secure.delete(key);
    }
    // After the keys: if deleting one of them fails, the next run can still read the grant ids
    // from this file.
    await sqlite.delete(files.offlineStore);
    await sqlite.delete(files.outbox);
  }

  private async grantIdsOf(userId: string, file: string): Promise<ReadonlySet<string>> {
    const { sqlite } = this.platform;
    if (!(await sqlite.exists(file))) return new Set();
    const database = await sqlite.open(file);
    try {
      const table = 'range_offline_bootstraps';
      // The file may exist without this table, and selecting from it would then fail.
      const found = await database.all("SELECT name FROM sqlite_master WHERE type = 'table' AND name = ?", [table]);
      if (found.length === 0) return new Set();
      const rows = await database.all(`SELECT grant_id FROM ${table} WHERE user_id = ?`, [userId]);
      return new Set(rows.map((row) => String(row.grant_id)));
    } finally {
      await database.close();
    }
  }
}

function belongsTo(userId: string, grantIds: ReadonlySet<string>, key: string, value: string): boolean {
  if (key === personKeyPrefix + userId) return true;
  if (key === sessionKey) return holderIs(userId, () => userOf(parseJson(value)));
  if (!key.startsWith(grantKeyPrefix)) return false;
  // A token whose row is gone can only be recognised by its subject.
  return grantIds.has(key.slice(grantKeyPrefix.length)) || holderIs(userId, () => subjectOf(value));
}

/** Whatever cannot be read names nobody. */
function holderIs(userId: string, read: () => unknown): boolean {
  try {
    return read() === userId;
  } catch (error) {
    // Other errors stop the erasing instead of passing for a value of somebody else.
    if (error instanceof FormatError) return false;
    throw error;
  }
}

function userOf(session: unknown): unknown {
  return isObject(session) && isObject(session.user) ? session.user.id : undefined;
}

/** The signature does not matter: the subject only tells whose the grant is. */
function subjectOf(token: string): unknown {
  // "a.b.c" gives the claims "b" and one more part. Two or four parts give none or two more and
  // are refused; a token over the limit gives no parts at all.
  const [, claims, ...more] = token.length <= maxTokenLength ? token.split('.') : [];
  if (claims === undefined || more.length !== 1) return undefined;
  const decoded = parseJson(textOfUtf8(bytesOfBase64url(claims)));
  return isObject(decoded) ? decoded.sub : undefined;
}
