/*
 * Runs the two preference stores against preferences held in memory. Damaged text is put under the
 * real keys, which pins down the stored format and shows that reading survives it.
 */
import { describe, expect, it } from 'vitest';
import { MemoryPreferences } from '@/platform/sim/memory';
import { defaultTargetDemoSettings, TargetPlacement } from '../domain';
import { SharedPreferencesTargetDemoSettingsStore } from './target-demo-settings-store';
import { SharedPreferencesTargetPlacementStore } from './target-placement-store';

describe('the settings of the demonstration', () => {
  const key = 'kelo.target.demo.settings.v1';

  // 75000 is cut to the upper limit of 60000, -5 is raised to 0 and 1200.7 loses its fraction. The
  // delay stored as the text "9" is not converted, so its default stays. An unknown mode, a list
  // and broken JSON leave the defaults untouched.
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
    // Reading must not write the corrected settings back.
    expect(await preferences.get(key)).toBe(stored);
  });

  it('are kept, or the operator hears that they are not', async () => {
    const preferences = new MemoryPreferences();
    const store = new SharedPreferencesTargetDemoSettingsStore(preferences.open);
    const settings = { ...defaultTargetDemoSettings, startDelayMs: 5, mode: 'randomRange' as const };
    await store.write(settings);
    expect(await store.read()).toEqual(settings);
    // Stands for a storage that declines the value without throwing; the store has to turn the
    // false into an error.
    preferences.set = async () => false;
    await expect(store.write(settings)).rejects.toThrow('Не удалось сохранить настройки демонстрации');
  });
});

it('the place of a target is remembered until it is forgotten', async () => {
  const preferences = new MemoryPreferences();
  const store = new SharedPreferencesTargetPlacementStore(preferences.open);
  const place = new TargetPlacement({ cabinet: 1, shelf: 2, position: 3 });
  await store.write('0A', place);
  expect(await store.read('0A')).toEqual(place);
  await store.remove('0A');
  expect(await store.read('0A')).toBeUndefined();
  // A position of 0, JSON of the wrong shape and text that does not parse take different ways to
  // fail, yet each must read as an unknown place and not reject.
  for (const damaged of ['{"cabinet":1,"shelf":2,"position":0}', '[]', '{']) {
    await preferences.set('kelo.target.placement.0A', damaged);
    expect(await store.read('0A')).toBeUndefined();
  }
});
