import { logFailure } from '@/core/log';

/** A database that opens in its own time. One that is no longer wanted when it arrives is closed at once. */
export class OpeningStore<T extends { close(): Promise<void> }> {
  private readonly name: string;
  private readonly openStore: () => Promise<T>;
  private readonly opened: (store: T) => void;
  private opening: Promise<T | undefined> | undefined;
  private store: T | undefined;
  private closed = false;

  constructor(name: string, open: () => Promise<T>, opened: (store: T) => void = () => {}) {
    this.name = name;
    this.openStore = open;
    this.opened = opened;
  }

  get current(): T | undefined {
    return this.store;
  }

  /** Gives nothing when it cannot be opened; the next call tries again. */
  open(): Promise<T | undefined> {
    if (this.closed) return Promise.resolve(undefined);
    this.opening ??= this.openNow();
    return this.opening;
  }

  /** Completes when nothing of it is open any more. */
  async close(): Promise<void> {
    this.closed = true;
    this.store = undefined;
    const store = await this.opening;
    await store?.close();
  }

  private async openNow(): Promise<T | undefined> {
    try {
      const store = await this.openStore();
      if (this.closed) return store;
      this.store = store;
      this.opened(store);
      return store;
    } catch (error) {
      logFailure(`open ${this.name}`, error);
      this.opening = undefined;
      return undefined;
    }
  }
}
