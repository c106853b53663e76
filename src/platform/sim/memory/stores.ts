/*
 * Keeps secure values and preferences in maps, with switches for the ways such stores fail. The
 * secure store can reject a single write or delete, or lose its key. Preferences send reads,
 * writes and removals through one queue, so a change held back by `durable` also holds back the
 * calls made after it.
 */
import { SerialQueue } from '@/core/async';
import {
  type OpenPreferences,
  type Preferences,
  PreferencesUnavailableError,
  type SecureValueStore,
} from '@/platform/ports';

export class MemorySecureStore implements SecureValueStore {
  readonly entries = new Map<string, string>();
  private nextWriteFailure?: Error;
  private nextDeleteFailure?: Error;
  private lost = false;

  failNextWrite(error = new Error('The write failed.')): void {
    this.nextWriteFailure = error;
  }

  failNextDelete(error = new Error('The deletion failed.')): void {
    this.nextDeleteFailure = error;
  }

  /** The key is gone: the next access finds an empty store. */
  makeUndecryptable(): void {
    // Removes nothing yet: `entries` shows the old values until `read`, `readAll` or `write` calls
    // `decrypt`.
    this.lost = true;
  }

  async read(key: string): Promise<string | undefined> {
    this.decrypt();
    return this.entries.get(key);
  }

  async write(key: string, value: string): Promise<void> {
    const failure = this.nextWriteFailure;
    this.nextWriteFailure = undefined;
    // Leaves before `decrypt`, so a failed write stores nothing and a lost key stays pending.
    if (failure) throw failure;
    this.decrypt();
    this.entries.set(key, value);
  }

  async delete(key: string): Promise<void> {
    const failure = this.nextDeleteFailure;
    this.nextDeleteFailure = undefined;
    if (failure) throw failure;
    this.entries.delete(key);
  }

  async readAll(): Promise<Map<string, string>> {
    this.decrypt();
    // A copy, so the caller cannot change the store through it.
    return new Map(this.entries);
  }

  private decrypt(): void {
    if (this.lost) this.entries.clear();
    // The loss counts once; what is written afterwards stays.
    this.lost = false;
  }
}

export class MemoryPreferences implements Preferences {
  readonly values = new Map<string, unknown>();
  /** Every `set` is refused. */
  refuseWrites = false;
  opening: 'works' | 'fails' | 'neverEnds' = 'works';
  /** What a write waits for before it is durable; a test can hold it back. */
  durable: () => Promise<void> = () => Promise.resolve();
  private readonly queue = new SerialQueue();

  /**
   * An arrow function, because `createMemoryPlatform` hands it out detached as `openPreferences`
   * and `this` must still be this store.
   */
  readonly open: OpenPreferences = async () => {
    if (this.opening === 'fails') throw new PreferencesUnavailableError('Preferences cannot be opened.');
    // This promise never settles, so a caller that wants to go on needs its own timeout.
    if (this.opening === 'neverEnds') await new Promise(() => undefined);
    return this;
  };

  get(key: string): Promise<unknown> {
    return this.queue.run(async () => this.values.get(key));
  }

  set(key: string, value: string | boolean): Promise<boolean> {
    return this.queue.run(async () => {
      // Checked when the write's turn comes, not when `set` is called.
      if (this.refuseWrites) return false;
      await this.durable();
      // Reached after `durable` has resolved; if that rejects, the old value stays and `set`
      // rejects.
      this.values.set(key, value);
      return true;
    });
  }

  remove(key: string): Promise<void> {
    return this.queue.run(async () => {
      await this.durable();
      this.values.delete(key);
    });
  }
}
