import { describe, expect, it } from 'vitest';
import { MemoryPreferences } from '@/platform/sim/memory';
import { defaultTargetDemoSettings } from '../domain/target-demo-settings';
import { SharedPreferencesTargetDemoSettingsStore } from './target-demo-settings-store';

describe('the settings of the demonstration', () => {
  const key = 'kelo.target.demo.settings.v1';

  it.each([
    [
      '{"startDelayMs":75000,"betweenRaisesMs":-5,"allRaisedHoldMs":1200.7,"betweenLowersMs":"9","mode":"exhibition"}',
      { startDelayMs: 60_000, betweenRaisesMs: 0, allRaisedHoldMs: 1200, mode: 'exhibition' },
    ],
    ['{"mode":"loud"}', {}],
    ['[]', {}],
    ['{', {}],
  ])('stored as %s are read as far as they make sense', async (stored, kept) => {
    const preferences = new MemoryPreferences();
    await preferences.set(key, stored);
    const store = new SharedPreferencesTargetDemoSettingsStore(preferences.open);
    expect(await store.read()).toEqual({ ...defaultTargetDemoSettings, ...kept });
    expect(await preferences.get(key)).toBe(stored);
  });

  it('are kept, or the operator hears that they are not', async () => {
    const preferences = new MemoryPreferences();
    const store = new SharedPreferencesTargetDemoSettingsStore(preferences.open);
    const settings = { ...defaultTargetDemoSettings, startDelayMs: 5, mode: 'randomRange' as const };
    await store.write(settings);
    expect(await store.read()).toEqual(settings);
    preferences.set = async () => false;
    await expect(store.write(settings)).rejects.toThrow('Не удалось сохранить настройки демонстрации');
  });
});
