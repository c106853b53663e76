import type { Database, Sqlite3Static } from '@sqlite.org/sqlite-wasm';
import { StateError, StorageFullError } from '@/core/errors';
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
  const rows = whileThereIsRoom(
    sqlite,
    statement,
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
function whileThereIsRoom<T>({ SQLite3Error, capi }: Sqlite3Static, { sql }: SqlStatement, run: () => T): T {
  try {
    return run();
  } catch (error) {
    const refusals: readonly number[] = [
      capi.SQLITE_FULL,
      capi.SQLITE_IOERR_WRITE,
      ...(isReading(sql) ? [] : [capi.SQLITE_IOERR]),
    ];
    if (error instanceof SQLite3Error && refusals.includes(error.resultCode)) throw new StorageFullError();
    throw error;
  }
}

function isReading(sql: string): boolean {
  return /^\s*SELECT\b/i.test(sql);
}
