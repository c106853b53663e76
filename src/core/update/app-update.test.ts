/*
 * Covers the rules for download links, version order and catalog reading as plain functions, then
 * runs the controller against an in-memory platform. In the second part the fake server records
 * each request and replies with whatever the test has put into the shared answer, while the clock
 * is moved by hand. That makes both the number of requests and the six-hour limit observable.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { utf8 } from '@/core/bytes';
import type { HttpRequest } from '@/platform/ports';
import { createMemoryPlatform } from '@/platform/sim/memory';
import { RangeAppUpdateController } from './app-update-controller';
import { isTrustedDownload, rangeCompareAppVersions, readReleaseCatalog } from './release-catalog';

const origin = 'https://update.example';
const folder = `${origin}/programm_update/app/range`;
/**
 * The version follows the build unless given: release(7) is version 1.7, build 7.
 */
const release = (build: number, version = `1.${build}`) => ({
  version,
  build_number: build,
  link: `${folder}/${build}.apk`,
});
/**
 * A foreign entry stands first, so the reader has to search by id and cannot just take the first
 * one.
 */
const catalog = (entry: object) => [{ app_id: 'other' }, { app_id: 'kelo_range', ...entry }];

// URL parsing does part of the work: it lowercases scheme and host, and resolves the plain two
// dots so that the path leaves the folder. The encoded slash survives parsing and needs its own
// rule, as does the bare # at the end, which leaves an empty hash.
it.each([
  [`${folder}/a.apk`, true],
  [`HTTPS://UPDATE.example/programm_update/app/range/A.APK?x=1`, true],
  [`http://update.example/programm_update/app/range/a.apk`, false],
  [`https://someone@update.example/programm_update/app/range/a.apk`, false],
  [`https://elsewhere.example/programm_update/app/range/a.apk`, false],
  [`${folder}/a.apk#`, false],
  [`${folder}/../a.apk`, false],
  [`${folder}/..%2fa.apk`, false],
  [`${folder}/a.exe`, false],
])('a download from %s is trusted: %s', (link, trusted) => {
  expect(isTrustedDownload(new URL(link), origin)).toBe(trusted);
});

// Only runs of digits count, so beta3 supplies a third number 3. The 20-digit pair would become
// equal as ordinary numbers; it holds the comparison to BigInt.
it.each([
  ['1.2', '1.2.0', 0],
  ['1.10', '1.9', 1],
  ['2.0-beta3', '2.0.3', 0],
  ['1.99999999999999999998', '1.99999999999999999999', -1],
] as const)('version %s beside %s: %i', (a, b, order) => {
  expect(rangeCompareAppVersions(a, b)).toBe(order);
});

it('a catalog keeps its valid releases, newest first, and names the present one', () => {
  // Five entries, of which the link test below refuses build 12 and null is no object, so 5, 9 and
  // 7 remain.
  const versions = [release(5), release(9), { ...release(12), link: 'https://x.example/a.apk' }, release(7), null];
  const read = (entry: object) => readReleaseCatalog(catalog({ versions, ...entry }), () => true);
  expect(readReleaseCatalog(catalog({ versions }), (link) => link.host === 'update.example').releases).toHaveLength(3);
  expect(read({ last_version: '1.7', last_build_number: '7' }).latest?.displayVersion).toBe('1.7 (7)');
  // Release versions are trimmed but the name of the present one is not, so the leading space
  // prevents a match.
  expect(read({ last_version: ' 1.7' }).latest).toBeUndefined();
  // A catalog for another platform is empty, not an error.
  expect(read({ last_version: '1.7', platform: 'other' })).toEqual({ latest: undefined, releases: [] });
  expect(() => readReleaseCatalog({ applications: {} }, () => true)).toThrow('Unexpected release catalog root.');
  expect(() => readReleaseCatalog([], () => true)).toThrow('Kelo Range catalog entry is absent.');
});

describe('the check', () => {
  let requests: HttpRequest[];
  let answer: { status: number; body: unknown };
  let platform: ReturnType<typeof tablet>;
  let updates: RangeAppUpdateController;

  const tablet = () =>
    createMemoryPlatform({
      http: {
        // Reads the answer when the request arrives, so a test can change it between two checks.
        send: async (request: HttpRequest) => {
          requests.push(request);
          return { status: answer.status, headers: new Map(), body: utf8(JSON.stringify(answer.body)) };
        },
      },
      info: {
        package: async () => ({ version: '1.7', build: '7' }),
        device: async () => ({ manufacturer: '', model: '' }),
      },
    });

  beforeEach(() => {
    requests = [];
    // Build 9 is the present release and build 7 is installed, so a check finds an update.
    answer = { status: 200, body: catalog({ versions: [release(9), release(7)], last_version: '1.9' }) };
    platform = tablet();
    updates = new RangeAppUpdateController(platform, origin);
  });

  it('offers a newer build, and keeps the offer when the server fails later', async () => {
    await updates.initialize({ checkNow: true });
    expect(updates.state).toBe('updateAvailable');
    expect(updates.installedDisplayVersion).toBe('1.7 (7)');
    answer = { status: 503, body: {} };
    await updates.check({ force: true });
    expect(updates.state).toBe('unavailable');
    // The failed check changed the state but left the offer, which can still be opened.
    expect(updates.availableRelease?.buildNumber).toBe(9);
    expect(await updates.openAvailableUpdate()).toBe(true);
  });

  it('asks once in six hours, however many ask, and at once when told to', async () => {
    // All three wait for the same reading of the installed build; the one that starts the check is
    // joined by the others, the forced one included.
    await Promise.all([updates.initialize({ checkNow: true }), updates.check(), updates.check({ force: true })]);
    expect(requests).toHaveLength(1);
    platform.clock.advance(5.9 * 3600e6);
    await updates.check();
    expect(requests).toHaveLength(1);
    // Now 6.1 hours after the first check, just past the limit; the 5.9 before were just short of
    // it.
    platform.clock.advance(0.2 * 3600e6);
    await updates.check();
    expect(requests).toHaveLength(2);
    await updates.check({ force: true });
    expect(requests).toHaveLength(3);
  });
});
