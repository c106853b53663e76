import { SerialQueue, sleep } from '@/core/async';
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
  const ms = drawn(weather, weather.writeMs);
  if (ms > 0) await sleep(ms);
  return weather.refusedWrites === 0 || drawn(weather, [0, 100]) >= weather.refusedWrites;
}

export function weatheredPreferences(open: OpenPreferences, weather: () => Weather): OpenPreferences {
  const queue = new SerialQueue();
  const slowed = (preferences: Preferences): Preferences => ({
    get: (key) => queue.run(() => preferences.get(key)),
    set: (key, value) => queue.run(async () => (await takesPlace(weather())) && preferences.set(key, value)),
    remove: (key) =>
      queue.run(async () => {
        await takesPlace(weather());
        await preferences.remove(key);
      }),
  });
  return async () => slowed(await open());
}

function weatheredDatabase(database: SqlDatabase, weather: () => Weather): SqlDatabase {
  const transaction: SqlDatabase['transaction'] = (body) =>
    database.transaction(async (tx) => {
      const result = await body(tx);
      if (!(await takesPlace(weather()))) throw new StorageFullError();
      return result;
    });
  return {
    all: (...call) => database.all(...call),
    run: (...call) => transaction((tx) => tx.run(...call)),
    transaction,
    close: () => database.close(),
  };
}
