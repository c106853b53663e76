type Mode = 'readonly' | 'readwrite';

/** A small key-value database of the browser. What is written is on disk when the promise resolves. */
export class IndexedDatabase<Store extends string> {
  private readonly name: string;
  private readonly stores: readonly Store[];
  private opening?: Promise<IDBDatabase>;

  constructor(name: string, stores: readonly Store[]) {
    this.name = name;
    this.stores = stores;
  }

  /** Shared by all callers; a failure is not remembered. */
  open(): Promise<IDBDatabase> {
    this.opening ??= this.connect().catch((error) => {
      this.opening = undefined;
      throw error;
    });
    return this.opening;
  }

  /** Transactions take effect in the order of the calls. Inside `work` nothing else may be awaited. */
  async transact<T>(mode: Mode, work: (store: (name: Store) => IDBObjectStore) => IDBRequest<T>): Promise<T> {
    const database = await this.open();
    const transaction = database.transaction(this.stores, mode, { durability: 'strict' });
    const request = work((name) => transaction.objectStore(name));
    return new Promise((resolve, reject) => {
      transaction.oncomplete = () => resolve(request.result);
      transaction.onabort = () => reject(transaction.error ?? new DOMException('Aborted.', 'AbortError'));
    });
  }

  private connect(): Promise<IDBDatabase> {
    return new Promise((resolve, reject) => {
      const request = indexedDB.open(this.name, 1);
      request.onupgradeneeded = () => {
        for (const store of this.stores) request.result.createObjectStore(store);
      };
      request.onerror = () => reject(request.error);
      request.onsuccess = () => {
        const database = request.result;
        const forget = () => {
          this.opening = undefined;
        };
        database.onclose = forget;
        // A window with a newer build waits until this one lets go.
        database.onversionchange = () => {
          database.close();
          forget();
        };
        resolve(database);
      };
    });
  }
}
