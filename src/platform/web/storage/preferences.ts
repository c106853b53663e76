import { unawaited } from '@/core/log';
import { type OpenPreferences, type Preferences, PreferencesUnavailableError } from '@/platform/ports';
import { IndexedDatabase } from './indexed-database';

class WebPreferences implements Preferences {
  readonly database = new IndexedDatabase('kelo-preferences', ['values']);

  get(key: string): Promise<unknown> {
    return this.database.transact('readonly', (store) => store('values').get(key));
  }

  async set(key: string, value: string | boolean): Promise<boolean> {
    try {
      await this.database.transact('readwrite', (store) => store('values').put(value, key));
      return true;
    } catch (error) {
      if (error instanceof DOMException && error.name === 'QuotaExceededError') return false;
      throw error;
    }
  }

  async remove(key: string): Promise<void> {
    await this.database.transact('readwrite', (store) => store('values').delete(key));
  }
}

export function createWebPreferences(): OpenPreferences {
  const preferences = new WebPreferences();
  let asked = false;
  const keepForGood = () => {
    if (asked) return;
    asked = true;
    unawaited(navigator.storage.persist(), 'make the storage persistent');
  };
  return async () => {
    try {
      await preferences.database.open();
    } catch (error) {
      throw new PreferencesUnavailableError(`Preferences cannot be opened: ${error}`);
    }
    keepForGood();
    return preferences;
  };
}
