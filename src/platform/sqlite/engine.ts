import type { Database, Sqlite3Static } from '@sqlite.org/sqlite-wasm';
import { StateError, StorageDamagedError, StorageFullError } from '@/core/errors';
import type { SqlRow } from '@/platform/ports';
import type { SqlOutcome, SqlStatement } from './connection';

/** Other ways to the disk need headers that the page does not send, and a failure reaches its caller anyway. */
const config = { disable: { vfs: { opfs: true, 'opfs-vfs': true, 'opfs-wl': true } }, warn: () => undefined };

export async function startEngine(): Promise<Sqlite3Static> {
  const { default: start } = await import('@sqlite.org/sqlite-wasm');
  Object.assign(globalThis, { sqlite3ApiConfig: config });
  return start();
}

/** Runs one statement at once, in a worker or in Node. */
export function execute(sqlite: Sqlite3Static, database: Database, statement: SqlStatement): SqlOutcome {
  const { capi } = sqlite;
  // A full disk rolls back by itself. What was still to come must not be written alone.
  if (statement.inTransaction && capi.sqlite3_txn_state(database, 'main') === capi.SQLITE_TXN_NONE) {
    throw new StateError('The transaction was rolled back.');
  }
  const changesBefore = database.changes(true);
  const rows = tellingOfStorage(
    sqlite,
    statement.sql,
    () =>
      database.exec(statement.sql, {
        bind: statement.args.length > 0 ? statement.args : undefined,
        rowMode: 'object',
        returnValue: 'resultRows',
      }) as SqlRow[],
  );
  // The engine repeats the count of an earlier statement when this one is no change at all.
  return { rows, changes: database.changes(true) === changesBefore ? 0 : Number(database.changes()) };
}

/** A browser without room refuses the write itself, and tells the engine no more than that its disk has failed. */
export function tellingOfStorage<T>({ SQLite3Error, capi }: Sqlite3Static, sql: string, run: () => T): T {
  try {
    return run();
  } catch (error) {
    if (!(error instanceof SQLite3Error)) throw error;
    const { resultCode } = error;
    const refusals: readonly number[] = [
      capi.SQLITE_FULL,
      capi.SQLITE_IOERR_WRITE,
      ...(isReading(sql) ? [] : [capi.SQLITE_IOERR]),
    ];
    if (refusals.includes(resultCode)) throw new StorageFullError();
    const damages: readonly number[] = [capi.SQLITE_CORRUPT, capi.SQLITE_NOTADB];
    if (damages.includes(resultCode & 0xff)) throw new StorageDamagedError();
    throw error;
  }
}

function isReading(sql: string): boolean {
  return /^\s*SELECT\b/i.test(sql);
}
