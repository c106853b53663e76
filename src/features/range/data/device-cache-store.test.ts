/*
 * Checks the rules of a cached device list and the store that keeps it, against preferences held
 * in memory. The store cases write through the store, then spoil the stored text, refuse writes or
 * block the opening, and look at what the store returns and what stays in the preferences.
 */
import { describe, expect, it, vi } from 'vitest';
import { instantFromUs } from '@/core/time/instant';
import {
  maxCachedDevices,
  RangeDeviceCacheScope,
  RangeDeviceCacheSnapshot,
  RangeDeviceRecord,
} from '@/features/range/domain';
import { MemoryPreferences } from '@/platform/sim/memory';
import { RangeDeviceCacheUnavailableException, SharedPreferencesRangeDeviceCacheStore } from './device-cache-store';

/**
 * The spaces around u1 are deliberate: the case that swaps '"u1"' for '"u2"' only finds its text
 * if the scope has trimmed them.
 */
const scope = new RangeDeviceCacheScope({ userId: ' u1 ', organizationId: 'o1', locationId: 'l1' });
const device = (number: number, more = {}) =>
  RangeDeviceRecord.fromJson({ id: `d${number}`, serial_number: `s${number}`, display_name: 'Kelo', ...more });
/**
 * The time is 2023-11-14T22:13:20.123456Z in microseconds, so a round trip that lost the last
 * three digits would fail the comparison.
 */
const snapshot = (devices = [device(1)]) =>
  new RangeDeviceCacheSnapshot({ scope, fetchedAt: instantFromUs(1_700_000_000_123_456), devices });

function open() {
  const preferences = new MemoryPreferences();
  return { preferences, store: new SharedPreferencesRangeDeviceCacheStore(preferences.open) };
}

describe('a device list', () => {
  // ' S1' clashes with 's1', so serial numbers must be compared without regard to case and outer
  // spaces. The devices are built while the table is set up; only the snapshot is expected to
  // throw.
  it.each([
    ['Too many cached devices.', Array.from({ length: maxCachedDevices + 1 }, (_, index) => device(index))],
    ['Duplicate device id.', [device(1), device(1)]],
    ['Duplicate device serial number.', [device(1), device(2, { serial_number: ' S1' })]],
    ['Device belongs to another organization.', [device(1, { organization_id: 'o2' })]],
    ['Device belongs to another location.', [device(1, { location_id: 'l2' })]],
  ])('%s', (message, devices) => {
    expect(() => snapshot(devices)).toThrow(message);
  });

  it('belongs to a user and a location', () => {
    expect(() => new RangeDeviceCacheScope({ ...scope, userId: 'a\nb' })).toThrow('Invalid cache scope identifier.');
  });
});

describe('the device cache', () => {
  it('gives back what was stored, under a key that shows no id', async () => {
    const { store, preferences } = open();
    const stored = snapshot([device(1), device(2, { binding_version: 4 })]);
    // Not awaited on purpose: the read below must wait for the write already queued and return its
    // list.
    const writing = store.replace(stored);
    expect(await store.read(scope)).toEqual(stored);
    await writing;
    // The literal pins the key format. With another prefix or digest, lists already stored would
    // no longer be found.
    expect([...preferences.values.keys()]).toEqual([
      'kelo.range.devices.cache.v1.e7a0e90acf236c2224d7356bb0f457db9ba6fddf4da2a13b861b5cedb5a41dd7',
    ]);
    await store.delete(scope);
    expect(await store.read(scope)).toBeUndefined();
  });

  // Each function turns the valid stored text into an unusable value. The replacements rely on the
  // exact spelling that the store writes, such as '"lane_number":null'.
  it.each([
    ['an empty text', () => ''],
    ['a flag', () => true],
    ['broken JSON', (text: string) => text.slice(1)],
    ['another schema', (text: string) => text.replace('"schema_version":1', '"schema_version":2')],
    ['the list of another user', (text: string) => text.replace('"u1"', '"u2"')],
    ['no date', (text: string) => text.replace('2023-', 'x')],
    ['a device that breaks its rules', (text: string) => text.replace('"lane_number":null', '"lane_number":0')],
  ])('removes %s', async (_, spoil) => {
    const { store, preferences } = open();
    await store.replace(snapshot());
    const [[key, text] = ['', '']] = preferences.values;
    preferences.values.set(key, spoil(String(text)));
    expect(await store.read(scope)).toBeUndefined();
    expect(preferences.values.size).toBe(0);
  });

  it('keeps a list that was written while an unusable one was read', async () => {
    const { store, preferences } = open();
    await store.replace(snapshot());
    const [key = ''] = preferences.values.keys();
    preferences.values.set(key, '{}');
    const reading = store.read(scope);
    // Lets the read get under way before the new list is queued. Whichever of removal and write
    // then runs first, the new list must remain.
    await Promise.resolve();
    await Promise.all([reading, store.replace(snapshot())]);
    expect(await store.read(scope)).toEqual(snapshot());
  });

  it('refuses a list that is too large, and tells a refused write', async () => {
    const { store, preferences } = open();
    // Each device carries 502 Cyrillic letters of two bytes, 1004 bytes in UTF-8. The index keeps
    // the serial numbers distinct, as the snapshot would refuse duplicates.
    const large = Array.from({ length: maxCachedDevices }, (_, index) =>
      device(index, {
        organization_id: 'o1',
        firmware_version: 'ж'.repeat(64),
        device_type: 'ж'.repeat(128),
        display_name: 'ж'.repeat(190),
        serial_number: 'ж'.repeat(120) + index,
      }),
    );
    await expect(store.replace(snapshot(large))).rejects.toThrow('The device cache snapshot is unexpectedly large.');
    preferences.refuseWrites = true;
    await expect(store.replace(snapshot())).rejects.toThrow('Память планшета заполнена. Освободите место.');
  });

  it('gives up for good when the preferences cannot be opened within two seconds', async () => {
    // Only the timeout functions are faked.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const { store, preferences } = open();
    preferences.opening = 'neverEnds';
    // The expectation is attached before the clock moves, so the rejection already has a handler
    // when it comes.
    const reading = expect(store.read(scope)).rejects.toBeInstanceOf(RangeDeviceCacheUnavailableException);
    await vi.advanceTimersByTimeAsync(2000);
    await reading;
    vi.useRealTimers();
    // Opening would work again, yet the same store must still refuse.
    preferences.opening = 'works';
    await expect(store.delete(scope)).rejects.toBeInstanceOf(RangeDeviceCacheUnavailableException);
  });
});
