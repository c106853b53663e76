/*
 * Wraps a machine's preferences and database so that writes take time and may be refused, as the
 * weather says. The weather is asked for anew at each write, so a change takes effect at once.
 * Preferences tell of a refusal by returning false, the database by throwing a StorageFullError.
 */
import { SerialQueue, SharedTurn, sleep, type Work } from '@/core/async';
import { StorageFullError } from '@/core/errors';
import type { OpenPreferences, Platform, Preferences, SqlDatabase } from '@/platform/ports';
import { drawn, type Weather } from './weather';

type Storage = Pick<Platform, 'openPreferences' | 'sqlite'>;

/** The machine with a storage that is as slow as the weather, and that refuses as much. */
export function withWeatheredStorage<P extends Storage>(
  machine: P,
  weather: () => Weather,
): Omit<P, keyof Storage> & Storage {
  const { openPreferences, sqlite } = machine;
  return {
    ...machine,
    openPreferences: weatheredPreferences(openPreferences, weather),
    sqlite: {
      exists: (file) => sqlite.exists(file),
      open: async (file, schema) => weatheredDatabase(await sqlite.open(file, schema), weather),
      delete: (file) => sqlite.delete(file),
    },
  };
}

/** False: the write is refused. */
async function takesPlace(weather: Weather): Promise<boolean> {
  await write(weather);
  return isTaken(weather);
}

async function write(weather: Weather): Promise<void> {
  const ms = drawn(weather, weather.writeMs);
  if (ms > 0) await sleep(ms);
}

function isTaken(weather: Weather): boolean {
  // With 2 refused writes of a hundred, a draw of 1.5 is refused and one of 2 is taken. With 0
  // nothing is drawn.
  return weather.refusedWrites === 0 || drawn(weather, [0, 100]) >= weather.refusedWrites;
}

interface Operation {
  readonly writes: boolean;
  readonly run: Work<unknown>;
}

/** As in a browser: whatever is asked for while the disk is busy goes to it together, in the order of the calls. */
export function weatheredPreferences(open: OpenPreferences, weather: () => Weather): OpenPreferences {
  const operations = new SharedTurn(new SerialQueue(), async (group: readonly Operation[]) => {
    // The whole group waits once, however many writes are in it, and a group of reads does not
    // wait at all.
    if (group.some(({ writes }) => writes)) await write(weather());
    return group.map(({ run }) => run());
  });
  const slowed = (preferences: Preferences): Preferences => ({
    get: (key) => operations.add({ writes: false, run: () => preferences.get(key) }),
    set: async (key, value) => {
      // A refused write never reaches the real preferences and gives false.
      const run = async () => isTaken(weather()) && preferences.set(key, value);
      return (await operations.add({ writes: true, run })) === true;
    },
    remove: async (key) => {
      // Removing takes its time like a write, but is never refused.
      await operations.add({ writes: true, run: () => preferences.remove(key) });
    },
  });
  return async () => slowed(await open());
}

function weatheredDatabase(database: SqlDatabase, weather: () => Weather): SqlDatabase {
  const transaction: SqlDatabase['transaction'] = (body) =>
    database.transaction(async (tx) => {
      const result = await body(tx);
      // Decided after the body but still inside the transaction, so that the refusal fails the
      // transaction as an error of the body would.
      if (!(await takesPlace(weather()))) throw new StorageFullError();
      return result;
    });
  return {
    all: (...call) => database.all(...call),
    // A single statement gets a transaction of its own, so it is slowed and refused by the same
    // rule.
    run: (...call) => transaction((tx) => tx.run(...call)),
    transaction,
    close: () => database.close(),
  };
}
