/*
 * Holds the in-memory platform to the shared contract suites. Most suites work on the one platform
 * created here, so its state carries over between them; the secure store gets a new platform for
 * each setup. The callbacks passed along translate what a contract wants to happen, such as time
 * passing or a write being refused, into the switches of the twins. SQLite also has a test of its
 * own for injected failures.
 */
import { describe, expect, it } from 'vitest';
import { StorageFullError } from '@/core/errors';
import { infoContract, lifecycleContract, linksContract, networkContract } from '@/platform/contracts/application';
import { clockContract } from '@/platform/contracts/clock';
import { httpContract } from '@/platform/contracts/http';
import { contractServer } from '@/platform/contracts/http-server';
import { audioContract, cameraContract, filesContract, microphoneContract } from '@/platform/contracts/media';
import { preferencesContract } from '@/platform/contracts/preferences';
import { secureStoreContract } from '@/platform/contracts/secure-store';
import { sqliteContract } from '@/platform/contracts/sqlite';
import { createMemoryPlatform } from '.';

const platform = createMemoryPlatform();
const { clock, files, info, lifecycle, links, microphone, network, preferences, qr, sqlite } = platform;
// Has to be set before a request is sent: without a server `ServerHttp` fails with 'network'.
platform.http.server = contractServer;

describe('http', () => httpContract(platform.http));

describe('clock', () =>
  clockContract(() => ({
    clock,
    // The contract counts in milliseconds, the clock in microseconds: 5 ms advance it by 5000.
    pass: (ms) => clock.advance(ms * 1000),
    // The same step as `pass`, because the monotonic time of `ManualClock` runs on during sleep.
    sleep: (ms) => clock.advance(ms * 1000),
    // Moves the wall clock alone; the monotonic one must not go back.
    setWallBack: (ms) => clock.setWall(clock.wallUs() - ms * 1000),
  })));

describe('secure store', () =>
  secureStoreContract(async () => {
    // Losing the key empties a store, so each setup starts with its own.
    const { secure } = createMemoryPlatform();
    return { open: () => secure, loseKey: async () => secure.makeUndecryptable() };
  }));

describe('preferences', () =>
  preferencesContract({
    open: platform.openPreferences,
    async overflow(work) {
      // Makes `set` resolve to false and store nothing. It is switched back because later cases
      // use the same store.
      preferences.refuseWrites = true;
      await work();
      preferences.refuseWrites = false;
    },
  }));

describe('sqlite', () => {
  sqliteContract(sqlite);

  it('fails one statement when told to', async () => {
    const database = await sqlite.open('failing.sqlite');
    sqlite.failNextStatement();
    // The failure is used up by this statement, so the next query succeeds.
    await expect(database.all('SELECT 1')).rejects.toThrow('disk');
    expect(await database.all('SELECT 1 AS one')).toEqual([{ one: 1 }]);
    // One that the disk has refused is tried again.
    sqlite.failNextStatement(new StorageFullError());
    // The injected error is thrown at the first attempt, so this row proves a second one. The
    // plain error above reached the caller instead.
    expect(await database.all('SELECT 2 AS two')).toEqual([{ two: 2 }]);
  });
});

describe('network', () =>
  networkContract({ network, setOnline: (online) => network.change(online ? 'wifi' : 'none') }));

describe('lifecycle', () =>
  lifecycleContract(() => ({
    lifecycle,
    setForeground: (foreground) => {
      lifecycle.resumed = foreground;
    },
    pressBack: async () => void lifecycle.pressBack(),
  })));

describe('links', () =>
  linksContract(links, (allowed) => {
    links.accept = allowed;
  }));

describe('info', () => infoContract(info));
describe('audio', () => audioContract(platform.audio));
// Zero, a middle level, the lowest value and one out of range: they become 0, 16384, -32768 and
// the clamped 32767.
describe('microphone', () => microphoneContract(microphone, () => microphone.hear([0, 0.5, -1, 2])));

describe('camera', () =>
  cameraContract(() => ({ camera: qr, view: {} as HTMLVideoElement, show: (code) => qr.show(code) })));

describe('files', () =>
  filesContract((extension, chosen) => {
    // With nothing chosen the list stays empty and `pick` resolves to null, which means cancelled.
    if (chosen) files.next.push(chosen);
    return files.pick(extension);
  }));
