/*
 * Translates between flat records with camel-case fields and table rows with snake-case columns,
 * and builds the INSERT and UPDATE statements for such rows. Only values are bound; table and
 * column names become part of the SQL text and must therefore come from code.
 */
import type { SqlExecutor, SqlRow, SqlValue } from '@/platform/ports';

type Columns = Readonly<Record<string, SqlValue>>;

/** The columns of a flat record: "clientGameId" is stored as "client_game_id", and nothing as null. */
export function columnsOf(record: object): Columns {
  return Object.fromEntries(
    Object.entries(record).map(([field, value]) => [
      field.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`),
      (value ?? null) as SqlValue,
    ]),
  );
}

/**
 * The way back from `columnsOf`: "client_game_id" becomes "clientGameId", and null becomes
 * undefined.
 */
export function fieldsOf(row: SqlRow): Record<string, SqlValue | undefined> {
  return Object.fromEntries(
    Object.entries(row).map(([column, value]) => [
      column.replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase()),
      value ?? undefined,
    ]),
  );
}

export async function insert(tx: SqlExecutor, table: string, columns: Columns): Promise<void> {
  const names = Object.keys(columns);
  const places = names.map(() => '?').join(', ');
  await tx.run(`INSERT INTO ${table} (${names.join(', ')}) VALUES (${places})`, Object.values(columns));
}

/** Writes the columns that differ. */
export async function update(
  tx: SqlExecutor,
  table: string,
  key: Columns,
  { before, after }: { readonly before: Columns; readonly after: Columns },
): Promise<void> {
  // A column missing in `before` counts as null. From {state: "armed", ended_at: null} to {state:
  // "running", ended_at: null} only `state` is written.
  const changed = Object.entries(after).filter(([name, value]) => value !== (before[name] ?? null));
  const settings = changed.map(([name]) => `${name} = ?`).join(', ');
  const condition = Object.keys(key)
    .map((name) => `${name} = ?`)
    .join(' AND ');
  // With nothing to set, the statement would have an empty SET and be invalid SQL.
  if (changed.length === 0) return;
  await tx.run(`UPDATE ${table} SET ${settings} WHERE ${condition}`, [
    ...changed.map(([, value]) => value),
    ...Object.values(key),
  ]);
}
