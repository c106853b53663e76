import { FormatError, parseJson, StateError } from '@/core/errors';
import { isObject } from '@/core/json';
import type { SecureValueStore } from '@/platform/ports';
import { AuthSession } from '../domain/session';

const sessionKey = 'kelo.range.session.v1';
const logoutPendingKey = 'kelo.range.session.logout_pending.v1';
const deletedUsersKey = 'kelo.range.deleted_users_cleanup.v1';
const maxSessionBytes = 131_072;
const maxDeletedUsers = 1024;

/**
 * Keeps the session in secure storage. A marker stands there while a sign-out has not deleted it yet,
 * so that a failure half-way never brings the session back.
 */
export class SecureSessionStore {
  private readonly values: SecureValueStore;

  constructor(values: SecureValueStore) {
    this.values = values;
  }

  async save(session: AuthSession): Promise<void> {
    const text = JSON.stringify(session.toStorageJson());
    if (isTooLarge(text)) throw new StateError('Session payload is unexpectedly large.');
    await this.values.write(sessionKey, text);
    try {
      await this.values.delete(logoutPendingKey);
    } catch (error) {
      // Beside the marker the session would be lost at the next start without a word.
      await succeeds(this.values.delete(sessionKey));
      throw error;
    }
  }

  async load(): Promise<AuthSession | undefined> {
    if ((await this.values.read(logoutPendingKey)) !== undefined) {
      await this.finishLogout();
      return undefined;
    }
    const text = await this.values.read(sessionKey);
    if (!text) return undefined;
    const session = isTooLarge(text) ? undefined : decodeSession(text);
    if (!session) await this.clear();
    return session;
  }

  async clear(): Promise<void> {
    const isMarked = await succeeds(this.values.write(logoutPendingKey, '1'));
    if (isMarked) await this.finishLogout();
    else await this.values.delete(sessionKey);
  }

  /** Deleted accounts whose data still lie on this machine. */
  async pendingDeletedUserCleanups(): Promise<Set<string>> {
    const text = await this.values.read(deletedUsersKey);
    if (text === undefined) return new Set();
    const ids = parseJson(text);
    if (!Array.isArray(ids) || ids.length > maxDeletedUsers || !ids.every((id) => typeof id === 'string')) {
      throw new FormatError('Invalid deleted account cleanup marker.');
    }
    return new Set(ids);
  }

  async markDeletedUserCleanup(userId: string): Promise<void> {
    const ids = await this.pendingDeletedUserCleanups();
    await this.values.write(deletedUsersKey, JSON.stringify([...ids.add(userId)]));
  }

  async finishDeletedUserCleanup(userId: string): Promise<void> {
    const ids = await this.pendingDeletedUserCleanups();
    ids.delete(userId);
    if (ids.size === 0) await this.values.delete(deletedUsersKey);
    else await this.values.write(deletedUsersKey, JSON.stringify([...ids]));
  }

  /** Whatever fails here is done at the next start: the marker goes last. */
  private async finishLogout(): Promise<void> {
    if (await succeeds(this.values.delete(sessionKey))) await succeeds(this.values.delete(logoutPendingKey));
  }
}

function isTooLarge(text: string): boolean {
  return new TextEncoder().encode(text).length > maxSessionBytes;
}

/** Nothing for a text that cannot be read as a session. */
function decodeSession(text: string): AuthSession | undefined {
  try {
    const json = parseJson(text);
    return isObject(json) ? AuthSession.fromStorageJson(json) : undefined;
  } catch (error) {
    if (error instanceof FormatError) return undefined;
    throw error;
  }
}

async function succeeds(step: Promise<void>): Promise<boolean> {
  try {
    await step;
    return true;
  } catch {
    return false;
  }
}
