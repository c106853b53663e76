/*
 * Keeps the demonstration settings as one JSON text in the preferences. Reading falls back to the
 * defaults on any trouble, while writing reports failure, because the operator has just asked for
 * the change.
 */
import { parseJson, StateError } from '@/core/errors';
import type { OpenPreferences } from '@/platform/ports';
import {
  defaultTargetDemoSettings,
  type TargetDemoSettings,
  targetDemoDelays,
  targetDemoSettingsOf,
} from '../domain/target-demo-settings';

const key = 'kelo.target.demo.settings.v1';

/** The demonstration settings belong to the tablet, not to a user or a location. */
export class SharedPreferencesTargetDemoSettingsStore {
  private readonly open: OpenPreferences;

  constructor(open: OpenPreferences) {
    this.open = open;
  }

  async read(): Promise<TargetDemoSettings> {
    try {
      const stored = await (await this.open()).get(key);
      // Well-formed JSON with odd values is still passed on, so usable fields can be kept; text
      // that does not parse ends in the catch below.
      return typeof stored === 'string' ? targetDemoSettingsOf(parseJson(stored)) : defaultTargetDemoSettings;
    } catch {
      return defaultTargetDemoSettings;
    }
  }

  async write(settings: TargetDemoSettings): Promise<void> {
    // The list given to JSON.stringify is an allowlist: the delays and the mode are written, and
    // other properties of the object are dropped. A new setting must be named here or it will not
    // be stored.
    const isStored = await (await this.open()).set(key, JSON.stringify(settings, [...targetDemoDelays, 'mode']));
    if (!isStored) throw new StateError('Не удалось сохранить настройки демонстрации');
  }
}
