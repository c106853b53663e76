/*
 * Gives the page SQLite databases whose statements run in a worker. A call becomes a numbered
 * message, and its promise waits in a map until the reply with that number settles it. Connections
 * hold just a file name, so they stay usable when a failed worker is replaced by a new one. File
 * names are checked before anything is sent.
 */
import { StateError, StorageDamagedError, StorageFullError, TimeoutError } from '@/core/errors';
import type { SqliteFactory } from '@/platform/ports';
import { checkFileName, type SqlConnection } from '@/platform/sqlite/connection';
import { openDatabase } from '@/platform/sqlite/database';
import type { SqliteCalls, SqliteReply, SqliteRequest } from './sqlite-calls';

interface Waiting {
  readonly resolve: (result: never) => void;
  readonly reject: (error: Error) => void;
}

/** The worker that holds the database files, and the calls that wait for its answers. */
class SqliteWorker {
  private readonly waiting = new Map<number, Waiting>();
  private worker?: Worker;
  private nextId = 1;

  call<Name extends keyof SqliteCalls>(
    call: Name,
    ...args: Parameters<SqliteCalls[Name]>
  ): ReturnType<SqliteCalls[Name]> {
    this.worker ??= this.start();
    const request: SqliteRequest = { id: this.nextId++, call, args };
    // The promise executor runs at once, so the entry is in the map before the request is posted.
    const answer = new Promise((resolve, reject) => this.waiting.set(request.id, { resolve, reject }));
    this.worker.postMessage(request);
    return answer as ReturnType<SqliteCalls[Name]>;
  }

  private start(): Worker {
    const worker = new Worker(new URL('./sqlite-worker.ts', import.meta.url), { type: 'module' });
    worker.onmessage = ({ data }: MessageEvent<SqliteReply>) => this.settle(data);
    worker.onerror = (event) => this.fail(new Error(`The database worker failed: ${event.message}`));
    return worker;
  }

  private settle({ id, result, failure }: SqliteReply): void {
    // An id without an entry is ignored, since its promise has been settled already.
    const waiting = this.waiting.get(id);
    this.waiting.delete(id);
    if (failure) waiting?.reject(revived(failure));
    else waiting?.resolve(result as never);
  }

  /** The next call starts a new worker. */
  private fail(error: Error): void {
    // The databases that were open end with the worker. A new one does not know them and answers
    // execute with StorageDamagedError until the file is opened again.
    this.worker?.terminate();
    this.worker = undefined;
    for (const { reject } of this.waiting.values()) reject(error);
    this.waiting.clear();
  }
}

/**
 * The reply carries no class, so callers that test with instanceof depend on this mapping. A name
 * not listed, such as TypeError, becomes a plain Error with the same message.
 */
function revived({ name, message }: NonNullable<SqliteReply['failure']>): Error {
  if (name === 'StorageFullError') return new StorageFullError();
  if (name === 'StorageDamagedError') return new StorageDamagedError();
  if (name === 'StateError') return new StateError(message);
  return name === 'TimeoutError' ? new TimeoutError(message) : new Error(message);
}

/** One for the page's whole life: a second worker could not open the files. */
const worker = new SqliteWorker();

function connectionTo(file: string): SqlConnection {
  return {
    execute: (statement) => worker.call('execute', file, statement),
    reopen: () => worker.call('reopen', file),
    close: () => worker.call('close', file),
  };
}

/** The first database opens sooner when the engine is loaded already. */
export async function loadDatabaseEngine(): Promise<void> {
  await worker.call('load');
}

export const webSqlite: SqliteFactory = {
  async exists(file) {
    checkFileName(file);
    return worker.call('exists', file);
  },

  async open(file, schema) {
    checkFileName(file);
    // The worker must have the file open first, because execute fails for a file it does not hold.
    await worker.call('open', file);
    return openDatabase(connectionTo(file), schema);
  },

  async delete(file) {
    checkFileName(file);
    await worker.call('delete', file);
  },
};
