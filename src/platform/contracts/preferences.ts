/*
 * Registers the tests that a preferences store must pass: values come back unchanged, operations
 * keep their order, and a value that is too large does no harm to the old one.
 */
import { expect, it } from 'vitest';
import type { OpenPreferences } from '@/platform/ports';

/** Bytes that the disk has room for. */
export const room = 16_000_000;

interface PreferencesStage {
  readonly open: OpenPreferences;
  /** Whatever is written in `work` is more than the room. */
  overflow?(work: () => Promise<void>): Promise<void>;
}

/**
 * Without an `overflow` of its own a stage just runs the work, so its store must really refuse a
 * text longer than `room`.
 */
export function preferencesContract({ open, overflow = (work) => work() }: PreferencesStage): void {
  it('keeps texts and switches as they are', async () => {
    const preferences = await open();
    expect(await preferences.set('sound', false)).toBe(true);
    expect(await preferences.set('cache', 'я'.repeat(2_000_000))).toBe(true);
    // Opening again must give the very same object, not a second one over the same values.
    expect(await open()).toBe(preferences);
    expect(await preferences.get('sound')).toBe(false);
    expect(await preferences.get('cache')).toHaveLength(2_000_000);
    expect(await preferences.get('absent')).toBeUndefined();
  });

  it('lets operations take effect in the order of the calls', async () => {
    const preferences = await open();
    // The six calls start without waiting for one another. The first writes 400,000 characters and
    // may be slow, yet the short write after it must win: the reads give `2`, then undefined after
    // the removal.
    const results = await Promise.all([
      preferences.set('lane', 'long'.repeat(100_000)),
      preferences.set('lane', '2'),
      preferences.get('lane'),
      preferences.remove('lane'),
      preferences.get('lane'),
      preferences.remove('lane'),
    ]);
    expect(results.slice(2, 5)).toEqual(['2', undefined, undefined]);
  });

  it('answers false when a value finds no room, and keeps the old one', async () => {
    const preferences = await open();
    await preferences.set('shots', 'old');
    await overflow(async () => {
      expect(await preferences.set('shots', 'x'.repeat(room + 1))).toBe(false);
    });
    expect(await preferences.get('shots')).toBe('old');
    expect(await preferences.set('shots', 'new')).toBe(true);
  });
}
