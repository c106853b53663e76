/*
 * Runs the whole console against a simulated server and simulated boards, and checks what survives
 * restarts, outages, sign-outs and late answers. Each test puts its console into the shared
 * variable, turns server switches through play(), lets simulated time pass and then compares the
 * console with the server's own tables. The hook after each test ends whichever console the
 * variable holds, so a test that needs one must assign it before anything else.
 */
import { SEED_PASSWORD } from '@sim/server/seed/accounts';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { type RangeDeviceRecord, RangeDeviceUpdate } from '@/features/range/domain';
import { done } from '@/features/range/testing/game-tablet';
import { SimCentral } from '@/platform/sim/sim-central';
import { ApplicationRuntime } from './application-runtime';
import { presentScreen } from './screens/present-screen';
import { WholeConsole } from './testing/whole-console';

let tablet: WholeConsole;

withFakeTime();
afterEach(() => tablet.end());

it('works at the location of the last time, also after a restart without the server', async () => {
  tablet = await WholeConsole.signedIn();
  await tablet.user.workspace.selectLocation('loc_north');
  await tablet.atLocation('loc_north');

  // The outage begins before the restart, so the new console can learn the location and its boards
  // only from what the device kept.
  tablet.play({ outage: true });
  await tablet.restart();
  await until(() => tablet.screen === 'shell', 'the shell');
  expect(tablet.location.operations.scope.locationId).toBe('loc_north');
  expect(tablet.location.operations.devices).not.toEqual([]);
});

it.each([
  ['fetched the access since', false],
  ['got no new access', true],
])('knows after a restart without the server which boards were taken off or moved (%s)', async (_, isAccessOld) => {
  tablet = await WholeConsole.signedIn();
  const { operations } = tablet.location;
  // In the second case new downloads of the access fail from here on. The access stored on the
  // device then still describes both boards as they were, and the changes below have to be
  // remembered in some other way.
  if (isAccessOld) tablet.play({ fail: { 'offline.bootstrap': { status: 500, code: 'internal_error' } } });
  const [moved, detached] = operations.devices as [RangeDeviceRecord, RangeDeviceRecord];
  const update = new RangeDeviceUpdate({ displayName: 'У окна', laneNumber: 42, status: 'active' });
  await done(operations.updateDevice({ deviceId: moved.id, update }));
  await done(operations.detachDevice(detached));
  await passTime(1000);

  tablet.play({ outage: true });
  await tablet.restart();
  await until(() => tablet.screen === 'shell', 'the shell');
  const known = tablet.location.operations.devices;
  expect(known.map(({ id }) => id)).not.toContain(detached.id);
  expect(known.find(({ id }) => id === moved.id)).toMatchObject({ displayName: 'У окна', laneNumber: 42 });
});

it('goes where the person went last, whatever arrives later of the place before', async () => {
  tablet = new WholeConsole();
  // Holds back the answer to the download until arrive() is called, so the test decides when the
  // first location's data comes in.
  const arrive = tablet.wire.hold('offline.bootstrap');
  await tablet.signIn('owner');
  await until(() => tablet.wire.sent.includes('offline.bootstrap'), 'the download');
  expect(tablet.screen).toBe('Подготавливаем оборудование…');
  await done(tablet.user.workspace.selectLocation('loc_north'));
  await tablet.atLocation('loc_north');
  // The answer for the first place arrives only now, when the second one is already open. It must
  // neither switch the location back nor mix that place's boards, such as dev_1, into the list.
  arrive();
  await passTime(1000);
  expect(tablet.location.operations.scope.locationId).toBe('loc_north');
  expect(tablet.location.operations.devices.map(({ id }) => id)).not.toContain('dev_1');
});

it('lets a person leave in the middle of an opening and come back at once', async () => {
  tablet = new WholeConsole();
  const arrive = tablet.wire.hold('offline.bootstrap');
  await tablet.signIn('owner');
  await until(() => tablet.wire.sent.includes('offline.bootstrap'), 'the download');
  // The same person signs in twice, so the user id cannot tell the two runtimes apart; the object
  // itself can. The application drops the first runtime at the sign-out and begins another only
  // when that one has ended.
  const first = tablet.user;
  await tablet.user.logout();
  await tablet.signIn('owner');
  arrive();
  await tablet.atLocation('loc_arena');
  expect(tablet.user).not.toBe(first);
  // The late answer must not open a location in the runtime that was left.
  expect(first.location.runtime).toBeUndefined();
});

it('finds more guns than its radio has links for', async () => {
  // Replaced on the prototype, so the limit of three also holds for a radio object that the
  // console creates later.
  const links = vi.spyOn(SimCentral.prototype, 'maxLinks', 'get').mockReturnValue(3);
  tablet = new WholeConsole();
  for (const number of [1, 3, 4]) tablet.board(number).switchPower(false);
  tablet.board(7).switchPower(true);
  await tablet.signIn('owner');
  await tablet.atLocation('loc_arena');
  await Promise.all([tablet.seen(2), tablet.seen(7)]);
  tablet.board(1).switchPower(true);
  await tablet.seen(1);
  links.mockRestore();
});

describe('a session that ends while a game runs', () => {
  it('stops the boards, and the game reaches the server with the next sign-in', async () => {
    tablet = await WholeConsole.signedIn();
    // These are the server's live collections, so later arrivals show up in them. A reset of the
    // world would put new ones in their place and leave these behind.
    const { games, shots } = tablet.wire.server.world;
    // Ids from before the sale; the one game that is not among them is the one sold here.
    const known = new Set(games.keys());
    await tablet.playOn(1);
    tablet.board(1).fire(3, 100);
    await passTime(1000);

    tablet.play({ session: 'revoke' });
    // The console learns of the revoked session only by asking the server, and this refresh is
    // that question.
    await tablet.location.operations.refresh();
    expect(tablet.screen).toBe('signIn');
    await until(() => tablet.isBlocked(1), 'a blocked board');
    const stoppedAt = Date.now();

    await passTime(120_000);
    await tablet.signIn('owner');
    await tablet.atLocation('loc_arena');
    // Looked up again on each call, because the game may reach the server only after the next
    // sign-in.
    const sold = () => [...games.values()].find(({ id }) => !known.has(id));
    await until(() => sold()?.status === 'finished', 'the game on the server');
    // The end must carry the time of the stop, not of the delivery. Stamped at the second sign-in,
    // it would lie at least 120,000 ms after stoppedAt, far beyond the 10,000 allowed.
    expect(sold()?.endedAt).toBeLessThan(stoppedAt + 10_000);
    expect(shots.filter(({ gameId }) => gameId === sold()?.id)).toHaveLength(3);
  });
});

it('erases a deleted account only when nothing of it is open any more', async () => {
  tablet = await WholeConsole.signedIn('operator');
  const { userId } = tablet.user;
  const files = [`kelo_outbox_${userId}.sqlite`, `kelo_offline_${userId}.sqlite`];
  const exist = () => Promise.all(files.map((file) => tablet.platform.sqlite.exists(file)));
  expect(await exist()).toEqual([true, true]);
  // The application first waits for the person's runtime to end, since open databases cannot be
  // erased. The files have to be gone as soon as this call completes, so nothing is waited for
  // afterwards.
  await tablet.application.session.deleteAccount(SEED_PASSWORD);
  expect(await exist()).toEqual([false, false]);
  expect([...tablet.platform.secure.entries.keys()].join()).not.toMatch(/session|offline_grant/);
});

it.each([
  ['', 'В сборке нет ключей проверки. Обратитесь к администратору и установите корректную сборку Kelo Range.'],
  ['{"key":"short"}', 'Ключи проверки в этой сборке повреждены. Обратитесь к администратору.'],
])('asks nobody to sign in when the build trusts the keys "%s"', (trustedKeysJson, message) => {
  tablet = new WholeConsole();
  const application = new ApplicationRuntime(tablet.application.platform, {
    // Would reject if it were called, but start() returns at the configuration error before it
    // loads or restores anything. That is also why the session stays at "restoring" below.
    loadWork: () => Promise.reject(new Error('Nothing to work with.')),
    trustedKeysJson,
  });
  application.start();
  expect(presentScreen(application)).toMatchObject({ name: 'notConfigured', message });
  expect(application.session.state).toBe('restoring');
});

it('shows a location that was given to a person while the console was online', async () => {
  tablet = await WholeConsole.signedIn('operator');
  const locations = () => tablet.user.workspace.locations.map(({ id }) => id);
  expect(locations()).toEqual(['loc_arena']);
  // Changes the membership directly on the server, behind the console's back; the console sees the
  // second location only after it asks again.
  Object.assign(tablet.wire.server.world.members.get('mem_operator') ?? {}, {
    locationIds: ['loc_arena', 'loc_north'],
  });
  await done(tablet.user.workspace.retry());
  expect(locations()).toEqual(['loc_arena', 'loc_north']);
});

it('takes no board of others for a person who works nowhere yet', async () => {
  tablet = new WholeConsole();
  Object.assign(tablet.wire.server.world.users.get('usr_new') ?? {}, { emailConfirmed: true });
  await tablet.signIn('new');
  await until(() => tablet.screen === 'workspace', 'the choice of a location');
  await done(tablet.user.resume());
  // Leaves the radio time to find boards, so that the empty list means they were refused and not
  // merely unseen so far.
  await passTime(5000);
  expect(tablet.user.fleet.devices).toEqual([]);
});

it('offers a newer build of the console once, and not while somebody plays', async () => {
  tablet = new WholeConsole();
  await tablet.signIn('owner');
  await tablet.atLocation('loc_arena');
  await tablet.playOn(1);
  tablet.play({ releases: ['app'] });
  await tablet.user.updates.check({ force: true });
  expect(tablet.user.updates.state).toBe('updateAvailable');
  // The update is known but held back, because the game on board 1 still runs.
  expect(tablet.offeredUpdates).toEqual([]);
  // Not awaited: the offer that follows the end of the game is what the test waits for.
  void tablet.location.laneGames.stop(await tablet.seen(1));
  await until(() => tablet.offeredUpdates.length > 0, 'the offer');
  await tablet.user.updates.check({ force: true });
  // The second forced check finds the same build and must not add another entry.
  expect(tablet.offeredUpdates).toEqual(['1.1.0 (2)']);
});

/** For each key, the first time that anybody asks for it. */
function failOnce<T>(read: (key: string) => Promise<T>): (key: string) => Promise<T> {
  const known = new Set<string>();
  return async (key) => {
    if (known.has(key)) return read(key);
    // Noted before the throw, so the next attempt gets through. Reading "a", "a", "b" gives an
    // error, the value, then an error again.
    known.add(key);
    throw new Error('disk I/O error');
  };
}

it('a game goes on without the server and loses no shot when a restarted console can read nothing at the first attempt', async () => {
  tablet = await WholeConsole.signedIn('operator');
  const { games, shots } = tablet.wire.server.world;
  // Plain numbers taken before the game, since the collections themselves go on growing.
  const known = [games.size, shots.length] as const;
  await tablet.playOn(1);
  tablet.board(1).fire(12, 200);
  await passTime(1000);
  tablet.play({ outage: true });
  const { preferences, secure } = tablet.platform;
  // Bound, because failOnce calls the method without its object.
  preferences.get = failOnce(preferences.get.bind(preferences));
  secure.read = failOnce(secure.read.bind(secure));
  await tablet.crash();
  await until(() => tablet.screen === 'shell', 'the shell');
  const board = await tablet.seen(1);
  await until(() => tablet.location.laneGames.isRunning(board), 'the game');
  await passTime(5000);
  // Twelve of the game's 20 shots were fired before the crash, so the board may fire 8 more. A
  // console that forgot them would allow too many.
  expect(tablet.board(1).limits.shots).toBe(8);
  tablet.board(1).fire(8, 200);
  await until(() => !tablet.location.laneGames.hasActiveGameForDevice(board), 'the end of the game');
  tablet.play({ outage: false });
  await passTime(60_000);
  // One new game and 12 + 8 = 20 shots: none lost in the outage and none delivered twice.
  expect([games.size - known[0], shots.length - known[1]]).toEqual([1, 20]);
});
