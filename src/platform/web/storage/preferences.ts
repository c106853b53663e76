/*
 * Keeps preferences in one object store and gathers the operations into shared transactions.
 * `get`, `set` and `remove` add an operation to `operations`, which passes whole groups to
 * `runAll`; `transact` runs a group and returns its results in the same order. The database is
 * opened through the function from `createWebPreferences`, which gives every caller the same
 * instance.
 */
import { SerialQueue, SharedTurn } from '@/core/async';
import { unawaited } from '@/core/log';
import { type OpenPreferences, type Preferences, PreferencesUnavailableError } from '@/platform/ports';
import { IndexedDatabase } from './indexed-database';

interface Operation {
  readonly mode: IDBTransactionMode;
  readonly request: (values: IDBObjectStore) => IDBRequest;
}

/** A slow disk takes one change as long as many: whatever is asked for while it is busy goes to it together. */
class WebPreferences implements Preferences {
  readonly database = new IndexedDatabase('kelo-preferences', ['values']);
  private readonly operations = new SharedTurn(new SerialQueue(), (group: readonly Operation[]) => this.runAll(group));

  get(key: string): Promise<unknown> {
    return this.operations.add({ mode: 'readonly', request: (values) => values.get(key) });
  }

  async set(key: string, value: string | boolean): Promise<boolean> {
    try {
      await this.operations.add({ mode: 'readwrite', request: (values) => values.put(value, key) });
      return true;
    } catch (error) {
      // Lack of room is an answer for the caller; other failures are thrown.
      if (error instanceof DOMException && error.name === 'QuotaExceededError') return false;
      throw error;
    }
  }

  async remove(key: string): Promise<void> {
    await this.operations.add({ mode: 'readwrite', request: (values) => values.delete(key) });
  }

  /** One that finds no room undoes the whole group: then each has to go by itself, in the same order. */
  private async runAll(group: readonly Operation[]): Promise<readonly unknown[]> {
    try {
      return await this.transact(group);
    } catch (error) {
      if (group.length === 1) throw error;
      // Not awaited together: each operation gets its own promise, so one that fails again does
      // not take the others with it.
      return group.map(async (operation) => (await this.transact([operation]))[0]);
    }
  }

  private async transact(group: readonly Operation[]): Promise<readonly unknown[]> {
    let requests: readonly IDBRequest[] = [];
    // One write makes the whole group "readwrite"; a read in it sees the writes asked for before
    // it.
    const mode = group.some((operation) => operation.mode === 'readwrite') ? 'readwrite' : 'readonly';
    await this.database.transact(mode, (store) => {
      requests = group.map(({ request }) => request(store('values')));
      return requests[0] as IDBRequest;
    });
    // The results are read only after the transaction is complete, so a write is not reported
    // before it is kept.
    return requests.map(({ result }) => result);
  }
}

export function createWebPreferences(): OpenPreferences {
  const preferences = new WebPreferences();
  let asked = false;
  const keepForGood = () => {
    if (asked) return;
    // Set before the browser answers, so that further opens do not ask again.
    asked = true;
    unawaited(navigator.storage.persist(), 'make the storage persistent');
  };
  return async () => {
    try {
      await preferences.database.open();
    } catch (error) {
      throw new PreferencesUnavailableError(`Preferences cannot be opened: ${error}`);
    }
    keepForGood();
    return preferences;
  };
}
