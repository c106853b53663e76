/*
 * Defines the behaviour that an SQLite adapter must show, as a set of vitest cases that run
 * against whatever factory is handed in. Cases work on files of their own and mostly open them
 * with the same small schema, so they share nothing but the counter behind the file names.
 * Together they cover the exactness of bound values, the life of a file from creation to deletion,
 * upgrades, transactions, recovery from damage, foreign keys and the order of concurrent calls.
 * The checks read results back through SQL, so they hold for what was stored and not just for what
 * a call reported.
 */
import { expect, it } from 'vitest';
import { ArgumentError, StateError } from '@/core/errors';
import type { SqlDatabase, SqlExecutor, SqliteFactory, SqlSchema } from '@/platform/ports';

/**
 * Counts up for each name, so no case finds a file that an earlier one left behind.
 */
let files = 0;
const newFile = () => `contract_${++files}.sqlite`;

const shots: SqlSchema = {
  version: 1,
  async migrate(tx) {
    await tx.run('CREATE TABLE games (id TEXT PRIMARY KEY)');
    // The reference names no column and so means the primary key of games. A null game passes the
    // foreign key check, which is why the plain insert below needs no row in games.
    await tx.run('CREATE TABLE shots (id INTEGER PRIMARY KEY, at INTEGER, raw BLOB, game TEXT REFERENCES games)');
  },
};

const insert = 'INSERT INTO shots (id, at) VALUES (?, ?)';
const ids = async (database: SqlDatabase) =>
  (await database.all('SELECT id FROM shots ORDER BY id')).map(({ id }) => id);

export function sqliteContract(sqlite: SqliteFactory): void {
  it('gives values back as they were bound', async () => {
    const database = await sqlite.open(newFile(), shots);
    // Too large for 32 bits but below 2^53, so a number holds it exactly and the adapter has to
    // bind it as an integer. The typeof column below shows how SQLite stored it.
    const microseconds = 1_736_931_600_123_456;
    const raw = new Uint8Array([0, 255, 7]);
    expect(await database.run('INSERT INTO shots VALUES (?, ?, ?, ?)', [1, microseconds, raw, null])).toEqual({
      changes: 1,
    });
    const rows = await database.all('SELECT *, typeof(at) AS kind FROM shots WHERE id = ?', [1]);
    expect(rows).toEqual([{ id: 1, at: microseconds, raw, game: null, kind: 'integer' }]);
    // 9,007,199,254,740,993 is 2^53 + 1, which a number would round, so it has to travel as a
    // bigint both ways. The text would drop the table if it were pasted into the SQL; the UPDATE
    // further down needs the table to be there still.
    const [large] = await database.all('SELECT ? AS n, ? AS t', [9_007_199_254_740_993n, "'; DROP TABLE shots; --"]);
    expect(large).toEqual({ n: 9_007_199_254_740_993n, t: "'; DROP TABLE shots; --" });
    expect(await database.run('UPDATE shots SET at = 0 WHERE id = 2')).toEqual({ changes: 0 });
    await database.close();
  });

  it('finds the data again after closing, and nothing after deleting', async () => {
    const file = newFile();
    expect(await sqlite.exists(file)).toBe(false);
    const database = await sqlite.open(file, shots);
    await database.run(insert, [1, 2]);
    // While one connection holds the file, a second open and a delete are both refused.
    await expect(sqlite.open(file)).rejects.toThrow(StateError);
    await expect(sqlite.delete(file)).rejects.toThrow(StateError);
    await database.close();
    await expect(database.all('SELECT 1')).rejects.toThrow(StateError);

    // No schema is passed this time: an existing file opens without one and keeps its row.
    const again = await sqlite.open(file);
    expect(await ids(again)).toEqual([1]);
    await again.close();
    expect(await sqlite.exists(file)).toBe(true);
    await sqlite.delete(file);
    // The second call finds no file and must still resolve, so deleting can be repeated.
    await sqlite.delete(file);
    expect(await sqlite.exists(file)).toBe(false);
  });

  it('upgrades once, and leaves nothing of a failed upgrade', async () => {
    const file = newFile();
    const seen: number[] = [];
    const second: SqlSchema = {
      version: 2,
      async migrate(tx, from) {
        seen.push(from);
        await tx.run('ALTER TABLE shots ADD COLUMN lane INTEGER');
      },
    };
    const broken: SqlSchema = {
      version: 2,
      async migrate(tx) {
        // This step succeeds before the next one fails. If the column stayed behind, the same
        // ALTER in the second schema would fail on a duplicate name.
        await tx.run('ALTER TABLE shots ADD COLUMN lane INTEGER');
        await tx.run('nonsense');
      },
    };
    await (await sqlite.open(file, shots)).close();
    await expect(sqlite.open(file, broken)).rejects.toThrow('nonsense');
    await (await sqlite.open(file, second)).close();
    await (await sqlite.open(file, second)).close();
    // One entry stands for two opens at version 2: the first migrated from 1, the next found the
    // file up to date. The failed upgrade must have left the version at 1 as well.
    expect(seen).toEqual([1]);
    // The file is at version 2 by now, and a schema of version 1 may not open it.
    await expect(sqlite.open(file, shots)).rejects.toThrow(StateError);
  });

  it('writes a transaction whole or not at all', async () => {
    const database = await sqlite.open(newFile(), shots);
    await database.transaction(async (tx) => {
      await Promise.all([1, 2, 3].map((id) => tx.run(insert, [id, 0])));
    });
    await expect(
      database.transaction(async (tx) => {
        // Row 4 is acceptable by itself, but 1 is already taken. The transaction has to fail as a
        // whole, so neither 4 nor 5 may appear in the list afterwards.
        await Promise.all([4, 1, 5].map((id) => tx.run(insert, [id, 0])));
      }),
    ).rejects.toThrow('UNIQUE');
    expect(await ids(database)).toEqual([1, 2, 3]);

    // Carries the executor out of its transaction. Using it after the end must be rejected, or the
    // write would land outside any transaction.
    let late: (() => Promise<unknown>) | undefined;
    await database.transaction(async (tx) => {
      late = () => tx.run(insert, [6, 0]);
    });
    await expect(late?.()).rejects.toThrow(StateError);
    await database.close();
  });

  it('writes nothing more once the engine has rolled back by itself', async () => {
    const database = await sqlite.open(newFile(), shots);
    await expect(
      database.transaction(async (tx) => {
        await tx.run(insert, [1, 0]);
        // On the conflict SQLite ends the transaction itself. A statement sent after that would
        // run in autocommit mode and stay in the file, so the adapter has to reject the second
        // insert too. As allSettled swallows both errors, the callback ends normally and the
        // transaction must still report a StateError.
        const results = await Promise.allSettled([
          tx.run('INSERT OR ROLLBACK INTO shots (id) VALUES (1)'),
          tx.run(insert, [2, 0]),
        ]);
        expect(results.map(({ status }) => status)).toEqual(['rejected', 'rejected']);
      }),
    ).rejects.toThrow(StateError);
    expect(await ids(database)).toEqual([]);
    // The connection has to remain usable after the engine's own rollback.
    await database.run(insert, [3, 0]);
    await database.close();
  });

  it('opens a file anew that cannot be read, and says what helps where that does not', async () => {
    const database = await sqlite.open(newFile(), shots);
    const damage = async (tx: SqlExecutor) => {
      await tx.run('PRAGMA writable_schema = ON');
      // Points the table at a page that the small file does not have, so later statements on shots
      // fail as on a damaged file. The RESET that follows makes the connection read the altered
      // schema.
      await tx.run("UPDATE sqlite_schema SET rootpage = 9999 WHERE name = 'shots'");
      await tx.run('PRAGMA writable_schema = RESET');
    };
    let isFirstTry = true;
    // The callback runs twice here. The first run inserts 1, does the damage and fails at 2;
    // rolling back undoes the damage, and the second run starts over. Had row 1 survived the first
    // run, the repeated insert would hit the primary key.
    await database.transaction(async (tx) => {
      await tx.run(insert, [1, 0]);
      if (isFirstTry) {
        isFirstTry = false;
        await damage(tx);
      }
      await tx.run(insert, [2, 0]);
    });
    expect(await ids(database)).toEqual([1, 2]);

    // Outside a transaction the damage is committed, so opening the file anew cannot cure it and
    // the error has to carry the advice instead.
    await damage(database);
    await expect(database.run(insert, [3, 0])).rejects.toThrow('Перезапустите приложение.');
    await database.close();
  });

  it('rolls back what the foreign keys refuse at the end', async () => {
    const database = await sqlite.open(newFile(), shots);
    const orphan = "INSERT INTO shots (id, game) VALUES (1, 'none')";
    await expect(database.run(orphan)).rejects.toThrow('FOREIGN KEY');
    await expect(
      database.transaction(async (tx) => {
        // Puts the check off until the commit, so the callback succeeds and the commit is what
        // fails. The adapter has to roll back then; otherwise the transaction would stay open
        // under the insert that follows.
        await tx.run('PRAGMA defer_foreign_keys = ON');
        await tx.run(orphan);
      }),
    ).rejects.toThrow('FOREIGN KEY');
    await database.run(insert, [2, 0]);
    expect(await ids(database)).toEqual([2]);
    await database.close();
  });

  it('runs one call after the other', async () => {
    const database = await sqlite.open(newFile(), shots);
    // All four calls start without waiting for each other. The pause inside the transaction gives
    // the others time to overtake, yet the list must show 1, 2 and 3, and the close must wait for
    // its turn.
    const [, , before] = await Promise.all([
      database.transaction(async (tx) => {
        await tx.run(insert, [1, 0]);
        await new Promise((resolve) => setTimeout(resolve, 20));
        await tx.run(insert, [2, 0]);
      }),
      database.run(insert, [3, 0]),
      ids(database),
      database.close(),
    ]);
    expect(before).toEqual([1, 2, 3]);
  });

  it.each(['../a.sqlite', '/a', 'a b', ''])('refuses the file name "%s"', async (file) => {
    await expect(sqlite.open(file)).rejects.toThrow(ArgumentError);
    await expect(sqlite.delete(file)).rejects.toThrow(ArgumentError);
  });
}
