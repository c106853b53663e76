import { SerialQueue } from '@/core/async';
import { StateError, StorageDamagedError, StorageError } from '@/core/errors';
import { logFailure } from '@/core/log';
import type { SqlDatabase, SqlExecutor, SqlRow, SqlSchema, SqlValue } from '@/platform/ports';
import type { SqlConnection } from './connection';

/** Brings the file to the version of the schema, in one transaction with its mark. */
export async function openDatabase(connection: SqlConnection, schema?: SqlSchema): Promise<SqlDatabase> {
  const database = new QueuedDatabase(connection);
  try {
    if (schema) await upgrade(database, schema);
    return database;
  } catch (error) {
    await database.close().catch((failure) => logFailure('close a database', failure));
    throw error;
  }
}

async function upgrade(database: SqlDatabase, schema: SqlSchema): Promise<void> {
  const [mark] = await database.all('PRAGMA user_version');
  const from = Number(mark?.user_version);
  if (from > schema.version) {
    throw new StateError(`The database has version ${from}, this build knows version ${schema.version}.`);
  }
  if (from === schema.version) return;
  await database.transaction(async (tx) => {
    await schema.migrate(tx, from);
    await tx.run(`PRAGMA user_version = ${schema.version}`);
  });
}

class QueuedDatabase implements SqlDatabase {
  private readonly connection: SqlConnection;
  private readonly queue = new SerialQueue();
  private closing?: Promise<void>;

  constructor(connection: SqlConnection) {
    this.connection = connection;
  }

  all(sql: string, args?: readonly SqlValue[]): Promise<SqlRow[]> {
    return this.enqueue(() => executorOf(this.connection, false).all(sql, args));
  }

  run(sql: string, args?: readonly SqlValue[]): Promise<{ changes: number }> {
    return this.enqueue(() => executorOf(this.connection, false).run(sql, args));
  }

  transaction<T>(body: (tx: SqlExecutor) => Promise<T>): Promise<T> {
    return this.enqueue(() => runTransaction(this.connection, body));
  }

  /** Waits for what was called before. */
  close(): Promise<void> {
    this.closing ??= this.queue.run(() => this.connection.close());
    return this.closing;
  }

  private enqueue<T>(work: () => Promise<T>): Promise<T> {
    if (this.closing) return Promise.reject(new StateError('The database is closed.'));
    return this.queue.run(() => this.insist(work));
  }

  /**
   * A write that comes back short passes for a full tablet, and a database that calls itself malformed is so mostly in
   * memory alone, where it would refuse everything until the console is started anew. What was asked for is done once
   * more from its beginning: nothing of it was committed.
   */
  private async insist<T>(work: () => Promise<T>): Promise<T> {
    try {
      return await work();
    } catch (error) {
      if (!(error instanceof StorageError)) throw error;
      logFailure('use a database, which is tried again', error);
      if (error instanceof StorageDamagedError) await this.connection.reopen().catch(() => Promise.reject(error));
      return work();
    }
  }
}

function executorOf(connection: SqlConnection, inTransaction: boolean): SqlExecutor {
  return {
    all: async (sql, args = []) => (await connection.execute({ sql, args, inTransaction })).rows,
    run: async (sql, args = []) => ({ changes: (await connection.execute({ sql, args, inTransaction })).changes }),
  };
}

async function runTransaction<T>(connection: SqlConnection, body: (tx: SqlExecutor) => Promise<T>): Promise<T> {
  const outside = executorOf(connection, false);
  const inside = executorOf(connection, true);
  let ended = false;
  /** A statement that comes too late would be written on its own. */
  const whileOpen = <R>(statement: () => Promise<R>) =>
    ended ? Promise.reject(new StateError('The transaction has ended.')) : statement();

  await outside.run('BEGIN IMMEDIATE');
  try {
    const result = await body({
      all: (sql, args) => whileOpen(() => inside.all(sql, args)),
      run: (sql, args) => whileOpen(() => inside.run(sql, args)),
    });
    ended = true;
    await inside.run('COMMIT');
    return result;
  } catch (error) {
    ended = true;
    // There is nothing left to roll back when the engine has done it by itself.
    await inside.run('ROLLBACK').catch(() => undefined);
    throw error;
  }
}
