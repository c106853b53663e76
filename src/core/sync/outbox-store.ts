import type { JsonObject } from '@/core/api';
import { FormatError, parseJson, StateError } from '@/core/errors';
import { isObject, sameJson } from '@/core/json';
import { type Instant, instantFromMs, toMs } from '@/core/time/instant';
import type { SqlDatabase, SqlExecutor, SqliteFactory, SqlRow, SqlValue } from '@/platform/ports';
import { steps } from '@/platform/sqlite/steps';
import { type NewOutboxEntry, type OutboxEntry, OutboxKeyReusedError } from './entry';
import { GroupedWrites } from './grouped-writes';

const pageSize = 500;

/** Ids are never given twice: reports and callers name entries by them long after the rows are gone. */
const schema = steps([
  `CREATE TABLE outbox_entries (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    endpoint TEXT NOT NULL,
    action TEXT NOT NULL,
    client_id TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    event_at INTEGER NOT NULL,
    stream TEXT NOT NULL,
    body TEXT NOT NULL,
    state TEXT NOT NULL DEFAULT 'pending' CHECK (state IN ('pending', 'needs_attention')),
    last_error_code TEXT,
    UNIQUE (action, client_id))`,
  'CREATE INDEX outbox_by_state ON outbox_entries (state, id)',
]);

/** An entry as the delivery reads it; its body is parsed only when it is sent. */
export interface PendingEntry {
  readonly id: number;
  readonly action: string;
  readonly stream: string;
  readonly bodyText: string;
  readonly bytes: number;
}

export interface RefusedKind {
  readonly action: string;
  readonly errorCode?: string;
}

interface NewRow {
  readonly entry: NewOutboxEntry;
  readonly createdAt: Instant;
  readonly stream: string;
  readonly bodyText: string;
}

const columnsToInsert = ['endpoint', 'action', 'client_id', 'created_at', 'event_at', 'stream', 'body'];
const placeholders = `(${columnsToInsert.map(() => '?').join(', ')})`;

/** The outbox's rows in one database file. Rows meant for another server stay untouched. */
export class OutboxStore {
  private readonly database: SqlDatabase;
  private readonly endpoint: string;
  private readonly waiting = new WaitingStreams((action) => this.readStreamsWaitingFor(action));
  private readonly inserts = new GroupedWrites((rows: readonly NewRow[]) => this.insert(rows));

  private constructor(database: SqlDatabase, endpoint: string) {
    this.database = database;
    this.endpoint = endpoint;
  }

  static async open(sqlite: SqliteFactory, file: string, endpoint: string): Promise<OutboxStore> {
    return new OutboxStore(await sqlite.open(file, schema), endpoint);
  }

  /** What was added before is stored first. */
  async close(): Promise<void> {
    await this.inserts.idle();
    await this.database.close();
  }

  /** Gives the stored entry, which is the earlier one when the same was added before. */
  async add(entry: NewOutboxEntry, createdAt: Instant, stream: string): Promise<OutboxEntry> {
    const bodyText = JSON.stringify(entry.body);
    const stored = await this.inserts.add({ entry, createdAt, stream, bodyText });
    if (!stored) throw new StateError('The outbox event could not be persisted.');
    const known = stored.body === bodyText ? entry.body : readableBody(String(stored.body));
    if (!known) await this.mend(Number(stored.id), bodyText);
    const isSame =
      stored.endpoint === this.endpoint &&
      stored.event_at === toMs(entry.eventAt) &&
      (!known || known === entry.body || sameJson(known, parseJson(bodyText)));
    if (!isSame) throw new OutboxKeyReusedError();
    if (stored.state === 'pending') this.waiting.add(entry.action, stream);
    return entryOf(stored, entry.body);
  }

  /** A board tells its shots again after a restart, which brings back what storage has damaged. */
  private async mend(id: number, bodyText: string): Promise<void> {
    await this.database.run(
      "UPDATE outbox_entries SET body = ?, state = 'pending', last_error_code = NULL WHERE id = ?",
      [bodyText, id],
    );
    this.waiting.forget();
  }

  /** Undelivered entries after an id, oldest first, without those of some streams. */
  async pending(after: number, exceptStreams: Iterable<string>, limit: number): Promise<readonly PendingEntry[]> {
    const rows = await this.database.all(
      `SELECT id, action, stream, body, length(CAST(body AS BLOB)) AS bytes FROM outbox_entries
       WHERE state = 'pending' AND id > ? AND endpoint = ? AND stream NOT IN (SELECT value FROM json_each(?))
       ORDER BY id LIMIT ?`,
      [after, this.endpoint, JSON.stringify([...exceptStreams]), limit],
    );
    return rows.map((row) => ({
      id: Number(row.id),
      action: String(row.action),
      stream: String(row.stream),
      bodyText: String(row.body),
      bytes: Number(row.bytes),
    }));
  }

  /** Streams with an entry that was added before an instant and is not delivered. */
  pendingStreams(addedBefore: Instant): Promise<readonly string[]> {
    return pendingStreams(this.database, addedBefore);
  }

  async hasPending(stream: string, actions: readonly string[]): Promise<boolean> {
    const rows = await this.database.all(
      `SELECT 1 FROM outbox_entries WHERE state = 'pending' AND endpoint = ? AND stream = ?
       AND action IN (SELECT value FROM json_each(?)) LIMIT 1`,
      [this.endpoint, stream, JSON.stringify(actions)],
    );
    return rows.length > 0;
  }

  async countRefused(stream: string, action: string): Promise<number> {
    const [row] = await this.database.all(
      `SELECT COUNT(*) AS refused FROM outbox_entries
       WHERE state = 'needs_attention' AND endpoint = ? AND stream = ? AND action = ?`,
      [this.endpoint, stream, action],
    );
    return Number(row?.refused);
  }

  /** Streams in which the action waits. */
  streamsWaitingFor(action: string): Promise<ReadonlySet<string>> {
    return this.waiting.of(action);
  }

  /** Found by the action: a long queue is mostly shots. */
  private async readStreamsWaitingFor(action: string): Promise<readonly string[]> {
    const rows = await this.database.all(
      `SELECT DISTINCT stream FROM outbox_entries WHERE action = ? AND endpoint = ? AND +state = 'pending'`,
      [action, this.endpoint],
    );
    return rows.map((row) => String(row.stream));
  }

  async delete(ids: readonly number[]): Promise<void> {
    await this.change('DELETE FROM outbox_entries WHERE', ids);
  }

  async markRefused(ids: readonly number[], errorCode: string): Promise<void> {
    await this.change(`UPDATE outbox_entries SET state = 'needs_attention', last_error_code = ? WHERE`, ids, errorCode);
  }

  async markPending(ids: readonly number[]): Promise<void> {
    await this.change(`UPDATE outbox_entries SET state = 'pending', last_error_code = NULL WHERE`, ids);
  }

  async deleteRefused(ids: readonly number[]): Promise<void> {
    await this.change(`DELETE FROM outbox_entries WHERE state = 'needs_attention' AND`, ids);
  }

  async findRefused({ action, clientId }: Pick<OutboxEntry, 'action' | 'clientId'>): Promise<OutboxEntry | undefined> {
    const [row] = await this.database.all(
      `SELECT * FROM outbox_entries WHERE action = ? AND client_id = ? AND state = 'needs_attention'`,
      [action, clientId],
    );
    return row && entryOf(row);
  }

  /** Everything of an action that the server refused, or only what it refused for one reason; oldest first. */
  async *refused({ action, errorCode }: RefusedKind): AsyncGenerator<OutboxEntry> {
    let after = 0;
    for (;;) {
      const rows = await this.database.all(
        `SELECT * FROM outbox_entries WHERE state = 'needs_attention' AND id > ? AND endpoint = ?
         AND action = ? AND last_error_code = coalesce(?, last_error_code) ORDER BY id LIMIT ?`,
        [after, this.endpoint, action, errorCode ?? null, pageSize],
      );
      for (const row of rows) yield entryOf(row);
      if (rows.length < pageSize) return;
      after = Number(rows.at(-1)?.id);
    }
  }

  private async change(statement: string, ids: readonly number[], ...args: SqlValue[]): Promise<void> {
    const sql = `${statement} id IN (SELECT value FROM json_each(?))`;
    await this.database.run(sql, [...args, JSON.stringify(ids)]);
    this.waiting.forget();
  }

  /** One statement, so that a group costs one write to the disk. An entry known before is given as it is stored. */
  private async insert(rows: readonly NewRow[]): Promise<readonly (SqlRow | undefined)[]> {
    const stored = await this.database.all(
      `INSERT INTO outbox_entries (${columnsToInsert.join(', ')})
       VALUES ${rows.map(() => placeholders).join(', ')}
       ON CONFLICT (action, client_id) DO UPDATE SET created_at = created_at
       RETURNING *`,
      rows.flatMap(({ entry, createdAt, stream, bodyText }) => [
        this.endpoint,
        entry.action,
        entry.clientId,
        toMs(createdAt),
        toMs(entry.eventAt),
        stream,
        bodyText,
      ]),
    );
    const byKey = new Map(stored.map((row) => [keyOf(String(row.action), String(row.client_id)), row]));
    return rows.map(({ entry }) => byKey.get(keyOf(entry.action, entry.clientId)));
  }
}

/** While the server is away much waits, and is asked for all the time: the disk is read once, and again after a delivery. */
class WaitingStreams {
  private readonly read: (action: string) => Promise<readonly string[]>;
  private readonly known = new Map<string, Promise<Set<string>>>();

  constructor(read: (action: string) => Promise<readonly string[]>) {
    this.read = read;
  }

  of(action: string): Promise<ReadonlySet<string>> {
    const known = this.known.get(action) ?? this.read(action).then((streams) => new Set(streams));
    this.known.set(action, known);
    known.catch(() => this.known.delete(action));
    return known;
  }

  add(action: string, stream: string): void {
    this.known
      .get(action)
      ?.then((streams) => streams.add(stream))
      .catch(() => undefined);
  }

  forget(): void {
    this.known.clear();
  }
}

/** Also of a queue that nobody delivers now. */
export async function pendingStreams(db: SqlExecutor, addedBefore?: Instant): Promise<readonly string[]> {
  const before = addedBefore === undefined ? null : toMs(addedBefore);
  const rows = await db.all(
    "SELECT DISTINCT stream FROM outbox_entries WHERE state = 'pending' AND (? IS NULL OR created_at < ?)",
    [before, before],
  );
  return rows.map((row) => String(row.stream));
}

/** Nothing for a text that is no JSON object. */
export function readableBody(text: string): JsonObject | undefined {
  try {
    const body = parseJson(text);
    return isObject(body) ? body : undefined;
  } catch (error) {
    if (!(error instanceof FormatError)) throw error;
    return undefined;
  }
}

function keyOf(action: string, clientId: string): string {
  return `${action} ${clientId}`;
}

/** An entry whose body is damaged has an empty one. */
function entryOf(row: SqlRow, body = readableBody(String(row.body)) ?? {}): OutboxEntry {
  return {
    id: Number(row.id),
    action: String(row.action),
    clientId: String(row.client_id),
    createdAt: instantFromMs(Number(row.created_at)),
    eventAt: instantFromMs(Number(row.event_at)),
    body,
    lastErrorCode: row.last_error_code === null ? undefined : String(row.last_error_code),
  };
}
