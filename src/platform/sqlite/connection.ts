import { ArgumentError } from '@/core/errors';
import type { SqlRow, SqlValue } from '@/platform/ports';

export interface SqlStatement {
  readonly sql: string;
  readonly args: readonly SqlValue[];
  /** Refused when the transaction it belongs to has ended by itself. */
  readonly inTransaction: boolean;
}

export interface SqlOutcome {
  readonly rows: SqlRow[];
  readonly changes: number;
}

/** One open file. Statements run in the order in which they are handed over. */
export interface SqlConnection {
  /** Fails with a StorageDamagedError where it may help to open the file anew. */
  execute(statement: SqlStatement): Promise<SqlOutcome>;
  /** Finds what was committed, and nothing of a transaction that was not. */
  reopen(): Promise<void>;
  close(): Promise<void>;
}

/** A file is nothing but its name; there are no folders. */
export function checkFileName(file: string): void {
  if (!/^[A-Za-z0-9_][A-Za-z0-9_.-]*$/.test(file)) throw new ArgumentError('Invalid database file name.', 'file');
}
