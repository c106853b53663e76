/*
 * Runs databases in the SQLite WebAssembly engine and keeps them in memory under their file names.
 * `open` reserves the name, waits for the shared engine and passes a connection from `connect` to
 * `openDatabase`; its statements then go through the private `execute`, where an injected failure
 * can strike. Closing a connection just frees the name, while the `Database` stays in `files` for
 * the next `open`.
 */
import type { Database, Sqlite3Static } from '@sqlite.org/sqlite-wasm';
import { StateError } from '@/core/errors';
import type { SqlDatabase, SqliteFactory, SqlSchema } from '@/platform/ports';
import { checkFileName, type SqlConnection, type SqlOutcome, type SqlStatement } from '@/platform/sqlite/connection';
import { openDatabase } from '@/platform/sqlite/database';
import { execute, startEngine } from '@/platform/sqlite/engine';

/** Only tests that open a database wait for it. */
let engine: Promise<Sqlite3Static> | undefined;

/** The real engine without a disk: a closed database keeps its data until it is deleted. */
export class MemorySqlite implements SqliteFactory {
  /** What a change waits for before it is durable; a test can hold it back. */
  durable: () => Promise<void> = () => Promise.resolve();
  private readonly files = new Map<string, Database>();
  private readonly inUse = new Set<string>();
  private nextFailure?: Error;

  /** The next statement of any database fails and changes nothing. */
  failNextStatement(error = new Error('disk I/O error')): void {
    this.nextFailure = error;
  }

  async exists(file: string): Promise<boolean> {
    checkFileName(file);
    return this.files.has(file);
  }

  async open(file: string, schema?: SqlSchema): Promise<SqlDatabase> {
    checkFileName(file);
    if (this.inUse.has(file)) throw new StateError(`The database ${file} is open already.`);
    // Reserved before the await below, so a second `open` of this name is refused even while the
    // engine is still starting.
    this.inUse.add(file);
    // The promise is stored, not its result, so databases opened at the same moment share one
    // start.
    engine ??= startEngine();
    return openDatabase(this.connect(await engine, file), schema);
  }

  async delete(file: string): Promise<void> {
    checkFileName(file);
    if (this.inUse.has(file)) throw new StateError(`The database ${file} is still open.`);
    // A name that was never opened is no error; nothing happens.
    this.files.get(file)?.close();
    this.files.delete(file);
  }

  private connect(sqlite: Sqlite3Static, file: string): SqlConnection {
    // SQLite drops a ':memory:' database when its connection closes, so the object itself has to
    // be kept and reused.
    const database = this.files.get(file) ?? new sqlite.oo1.DB(':memory:');
    this.files.set(file, database);
    // SQLite keeps this setting per connection, not in the database.
    database.exec('PRAGMA foreign_keys = ON');
    return {
      execute: async (statement) => {
        const outcome = this.execute(sqlite, database, statement);
        // Inside a transaction only the COMMIT waits, since nothing is final before it; outside, a
        // statement waits if it changed rows. The text must be exactly 'COMMIT'.
        const isWritten = statement.inTransaction ? statement.sql === 'COMMIT' : outcome.changes > 0;
        if (isWritten) await this.durable();
        return outcome;
      },
      reopen: async () => {
        if (sqlite.capi.sqlite3_txn_state(database, 'main') !== sqlite.capi.SQLITE_TXN_NONE) database.exec('ROLLBACK');
      },
      close: async () => {
        this.inUse.delete(file);
      },
    };
  }

  private execute(sqlite: Sqlite3Static, database: Database, statement: SqlStatement): SqlOutcome {
    const failure = this.nextFailure;
    // Cleared before the throw, so it strikes once, and the engine never sees the failed
    // statement.
    this.nextFailure = undefined;
    if (failure) throw failure;
    const { rows, changes } = execute(sqlite, database, statement);
    return { rows: rows.map((row) => ({ ...row })), changes };
  }
}
