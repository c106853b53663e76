import type { Database, SAHPoolUtil, Sqlite3Static } from '@sqlite.org/sqlite-wasm';
import { SerialQueue, sleep } from '@/core/async';
import { StateError, StorageDamagedError, StorageFullError, TimeoutError } from '@/core/errors';
import { execute, startEngine, tellingOfStorage } from '@/platform/sqlite/engine';
import type { SqliteCalls, SqliteReply, SqliteRequest } from './sqlite-calls';

interface Engine {
  readonly sqlite: Sqlite3Static;
  readonly pool: SAHPoolUtil;
}

const installWithinMs = 5000;
const retryEveryMs = 50;

const durable = `
  PRAGMA locking_mode = exclusive;
  PRAGMA journal_mode = WAL;
  PRAGMA synchronous = FULL;
  PRAGMA foreign_keys = ON;`;

const databases = new Map<string, Database>();
let loading: Promise<Sqlite3Static> | undefined;
let starting: Promise<Engine> | undefined;

function load(): Promise<Sqlite3Static> {
  loading ??= startEngine().catch((error) => {
    loading = undefined;
    throw error;
  });
  return loading;
}

function engine(): Promise<Engine> {
  starting ??= start().catch((error) => {
    starting = undefined;
    throw error;
  });
  return starting;
}

async function start(): Promise<Engine> {
  const sqlite = await load();
  return { sqlite, pool: await installPool(sqlite) };
}

/** The files belong to one worker at a time: after a reload the old one may need a moment to let go. */
async function installPool(sqlite: Sqlite3Static): Promise<SAHPoolUtil> {
  const options = {
    name: 'kelo-databases',
    // Without this a failed try deletes every database.
    preserveOnInitFailure: true,
    forceReinitIfPreviouslyFailed: true,
  };
  const deadline = performance.now() + installWithinMs;
  for (;;) {
    try {
      return await sqlite.installOpfsSAHPoolVfs(options);
    } catch (error) {
      if (!isHeldByAnother(error)) throw error;
      if (performance.now() > deadline) throw new TimeoutError('Another window holds the databases.');
      await sleep(retryEveryMs);
    }
  }
}

function isHeldByAnother(error: unknown): boolean {
  return error instanceof DOMException && error.name === 'NoModificationAllowedError';
}

const pathOf = (file: string) => `/${file}`;
const companions = ['', '-wal', '-journal'];

/** Every database may need a journal beside it, and the pool cannot grow while a statement runs. */
async function reserveFiles(pool: SAHPoolUtil, file: string): Promise<void> {
  const files = new Set(pool.getFileNames().filter((name) => !/-(wal|journal)$/.test(name))).add(pathOf(file));
  await pool.reserveMinimumCapacity(2 * files.size + 2);
}

function openDatabase(pool: SAHPoolUtil, file: string): Database {
  const database = new pool.OpfsSAHPoolDb(pathOf(file));
  try {
    database.exec(durable);
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}

/** Closing brings what the journal holds into the file, which one that cannot be read would spoil. */
function closeAsItIs({ capi }: Sqlite3Static, database: Database): void {
  capi.sqlite3_db_config(database, capi.SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, 1, 0);
  database.close();
}

/** A private window loses them when nothing is written for ten minutes, and then refuses each write as if it were full. */
async function hasFiles(folder: FileSystemDirectoryHandle): Promise<boolean> {
  for await (const entry of folder.values()) {
    if (entry.kind === 'file' || (await hasFiles(entry as FileSystemDirectoryHandle))) return true;
  }
  return false;
}

const calls: SqliteCalls = {
  // The files themselves stay free for a window whose person works with them.
  async load() {
    await load();
  },

  async exists(file) {
    const { pool } = await engine();
    return pool.getFileNames().includes(pathOf(file));
  },

  async open(file) {
    const { sqlite, pool } = await engine();
    if (databases.has(file)) throw new StateError(`The database ${file} is open already.`);
    await reserveFiles(pool, file);
    databases.set(
      file,
      tellingOfStorage(sqlite, durable, () => openDatabase(pool, file)),
    );
  },

  async execute(file, statement) {
    const { sqlite } = await engine();
    const database = databases.get(file);
    // An earlier worker had it, and has failed.
    if (!database) throw new StorageDamagedError();
    try {
      return execute(sqlite, database, statement);
    } catch (error) {
      const isGone = error instanceof StorageFullError && !(await hasFiles(await navigator.storage.getDirectory()));
      throw isGone ? new StorageDamagedError() : error;
    }
  },

  async reopen(file) {
    const { sqlite } = await engine();
    const database = databases.get(file);
    databases.delete(file);
    if (database) closeAsItIs(sqlite, database);
    await calls.open(file);
  },

  async close(file) {
    databases.get(file)?.close();
    databases.delete(file);
  },

  async delete(file) {
    const { pool } = await engine();
    if (databases.has(file)) throw new StateError(`The database ${file} is still open.`);
    for (const companion of companions) pool.unlink(pathOf(file) + companion);
  },
};

const queue = new SerialQueue();

async function answer({ id, call, args }: SqliteRequest): Promise<SqliteReply> {
  try {
    const run = calls[call] as (...args: readonly unknown[]) => Promise<unknown>;
    return { id, result: await run(...args) };
  } catch (error) {
    const { name, message } = error instanceof Error ? error : new Error(String(error));
    return { id, failure: { name, message } };
  }
}

addEventListener('message', ({ data }: MessageEvent<SqliteRequest>) => {
  void queue.run(async () => postMessage(await answer(data)));
});
