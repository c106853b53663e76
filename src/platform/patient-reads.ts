import { sleep, type Work } from '@/core/async';
import { logFailure } from '@/core/log';
import type { Platform, Preferences } from './ports';

/** A disk that is busy for a moment must not pass for one that knows nothing. */
const pausesMs = [50, 500];

/** The machine, whose small stores are read again before anybody believes that they cannot be read. */
export function withPatientReads(machine: Platform): Platform {
  const { openPreferences, secure } = machine;
  let patient: Preferences | undefined;
  return {
    ...machine,
    openPreferences: async () => {
      const preferences = await again(openPreferences);
      patient ??= {
        get: (key) => again(() => preferences.get(key)),
        set: (key, value) => preferences.set(key, value),
        remove: (key) => preferences.remove(key),
      };
      return patient;
    },
    secure: {
      read: (key) => again(() => secure.read(key)),
      readAll: () => again(() => secure.readAll()),
      write: (key, value) => secure.write(key, value),
      delete: (key) => secure.delete(key),
    },
  };
}

async function again<T>(read: Work<T>): Promise<T> {
  for (const pauseMs of pausesMs) {
    try {
      return await read();
    } catch (error) {
      logFailure('read what is stored', error);
      await sleep(pauseMs);
    }
  }
  return read();
}
