/*
 * Describes the messages between the page and its database worker: a request names a SqliteCalls
 * method and its arguments, and the reply with the same id carries the result or the failure.
 */
import type { SqlOutcome, SqlStatement } from '@/platform/sqlite/connection';

/** What the page asks of the worker that holds the database files. */
export interface SqliteCalls {
  load(): Promise<void>;
  exists(file: string): Promise<boolean>;
  open(file: string): Promise<void>;
  execute(file: string, statement: SqlStatement): Promise<SqlOutcome>;
  reopen(file: string): Promise<void>;
  close(file: string): Promise<void>;
  delete(file: string): Promise<void>;
}

export interface SqliteRequest {
  readonly id: number;
  readonly call: keyof SqliteCalls;
  readonly args: readonly unknown[];
}

export interface SqliteReply {
  readonly id: number;
  readonly result?: unknown;
  /**
   * Reduced to two strings, from which the page rebuilds the error.
   */
  readonly failure?: { readonly name: string; readonly message: string };
}
