/*
 * Runs the offline coordinator of a simulated tablet and checks when a game may start without the
 * server. One table feeds single changes of an otherwise valid check to the rule for starts. The
 * other tests work through the coordinator, then restart it with `crash` or `start`, because
 * access held in memory and access written to storage can differ. Each test gets its own tablet,
 * so played failures and damaged rows do not leak into the next.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { addMs, instantFromUs } from '@/core/time/instant';
import { RangeDeviceRecord } from '@/features/range/domain';
import { type OfflineStartCheck, offlineStartBlockedReason } from '../domain';
import { OfflineTablet, offlineArena, offlineNorth } from '../testing/offline-tablet';

let range: OfflineTablet;

beforeEach(async () => {
  range = await OfflineTablet.ready();
});
// Tests that have already closed the coordinator can still end here, since a second close returns
// the first one's promise.
afterEach(() => range.coordinator.close());

const minute = 60_000;
const board = RangeDeviceRecord.fromJson({ id: 'dev_1', serial_number: 'PLX-0001', display_name: 'Привод 1' });
/**
 * Reads `range.coordinator` at each call, so the answer after a restart comes from the coordinator
 * that is there then. Undefined means that the board may start.
 */
const blocked = () => range.coordinator.startBlockedReason({ device: board, at: range.now });
/**
 * Looks at the secure storage itself, because the coordinator's answer would not show a token left
 * behind by an older grant.
 */
const storedGrants = () =>
  [...range.tablet.platform.secure.entries.keys()].filter((key) => key.startsWith('kelo.range.offline_grant.v1.'));

describe('the right to start a game', () => {
  type Change = (check: OfflineStartCheck) => Partial<OfflineStartCheck>;
  const grantOf = ({ bootstrap }: OfflineStartCheck) => {
    if (!bootstrap) throw new Error('The tablet is not ready.');
    return bootstrap.grant;
  };

  // The rows around the end fix the limits: with exactly 600,000 ms left a start is allowed, with
  // 599,999 ms it is refused, and at `expiresAt` itself the grant already counts as ended. The row
  // with instant 0 expects the clock's message though that time lies before the grant begins, so
  // the clock has to be judged before the dates.
  it.each<[string, Change, string | undefined]>([
    ['is there', () => ({}), undefined],
    [
      'needs a grant',
      () => ({ bootstrap: undefined }),
      'Нет подтверждённого офлайн-доступа. Подключитесь к интернету.',
    ],
    ['is not for others', () => ({ user: undefined }), 'Офлайн-доступ выдан другому пользователю.'],
    ['is for one place', () => ({ scope: offlineNorth }), 'Офлайн-доступ выдан для другой точки.'],
    [
      'is not for every role',
      ({ user }) => ({ user: user?.withGrants([]) }),
      'Ваша роль не разрешает запуск игр без интернета.',
    ],
    ['begins', (check) => ({ at: addMs(grantOf(check).notBefore, -1) }), 'Офлайн-доступ ещё не начал действовать.'],
    ['lasts', (check) => ({ at: addMs(grantOf(check).expiresAt, -10 * minute) }), undefined],
    [
      'comes to its end',
      (check) => ({ at: addMs(grantOf(check).expiresAt, -10 * minute + 1) }),
      'Срок офлайн-доступа скоро закончится. Подключитесь к интернету для обновления.',
    ],
    ['ends', (check) => ({ at: grantOf(check).expiresAt }), 'Срок офлайн-запуска истёк. Подключитесь к интернету.'],
    [
      'needs the time, whatever the tablet shows',
      () => ({ clockQuality: 'unavailable', at: instantFromUs(0) }),
      'На планшете неверные дата или время. Исправьте их или подключитесь к интернету.',
    ],
    ['names its boards', () => ({ deviceId: 'dev_6' }), 'Устройство отсутствует в подтверждённом снимке точки.'],
    [
      'leaves boards out',
      ({ bootstrap }) => ({
        bootstrap: bootstrap && { ...bootstrap, snapshot: { ...bootstrap.snapshot, startableDevices: new Set() } },
      }),
      'Для этого устройства офлайн-запуск запрещён.',
    ],
  ])('%s', (_, change, reason) => {
    const check: OfflineStartCheck = {
      bootstrap: range.coordinator.verifiedBootstrap,
      user: range.tablet.session.user,
      scope: offlineArena,
      clockQuality: 'networkSynchronized',
      deviceId: 'dev_1',
      at: range.now,
    };
    // The change is spread last, and a key set to undefined still replaces the valid value; that
    // is how the rows take away the user or the bootstrap.
    expect(offlineStartBlockedReason({ ...check, ...change(check) })).toBe(reason);
  });
});

describe('the stored access', () => {
  it('is found again after a restart without the server', async () => {
    // The outage comes before the restart, so whatever is known afterwards was read from storage.
    range.tablet.play({ outage: true });
    await range.crash();
    expect(blocked()).toBeUndefined();
    expect(range.coordinator.signedDevices.map(({ id }) => id)).toEqual(['dev_1', 'dev_2', 'dev_3']);
  });

  // The three cases break different things: JSON that cannot be parsed, JSON that parses but names
  // another board than the one downloaded, and a row whose grant id was changed.
  it.each([
    ['the snapshot is damaged', "UPDATE range_offline_bootstraps SET snapshot_json = '{'"],
    [
      'a board was added',
      `UPDATE range_offline_bootstraps SET snapshot_json = replace(snapshot_json, 'dev_3', 'dev_6')`,
    ],
    ['the grant is gone', "UPDATE range_offline_bootstraps SET grant_id = 'ofg_gone'"],
  ])('counts as none when %s, until the next download', async (_, damage) => {
    // The coordinator lets go of its database before the test changes the file directly; the new
    // one then has only the damaged row to read.
    await range.coordinator.close();
    const file = await range.tablet.platform.sqlite.open('kelo_offline_usr_operator.sqlite');
    await file.run(damage);
    await file.close();
    await range.start();
    expect(await range.coordinator.loadBootstrap(offlineArena)).toEqual({ verifiedBootstrap: undefined });
    expect(blocked()).toBe('Нет подтверждённого офлайн-доступа. Подключитесь к интернету.');
    await range.coordinator.refreshBootstrap(offlineArena);
    expect(blocked()).toBeUndefined();
  });

  it('stays in force when the server does not give another one', async () => {
    const details = { retry_after: 30 };
    // A 429 says nothing about the user's rights, so `download` passes the error on without
    // touching the access in memory or in storage. The check after the crash covers the stored
    // half.
    range.tablet.play({ fail: { 'offline.bootstrap': { status: 429, code: 'rate_limit_exceeded', details } } });
    await expect(range.coordinator.refreshBootstrap(offlineArena)).rejects.toMatchObject({
      code: 'rate_limit_exceeded',
      details,
    });
    expect(blocked()).toBeUndefined();
    await range.crash();
    expect(blocked()).toBeUndefined();
  });

  it('is replaced by the next one, and its token with it', async () => {
    const [first] = storedGrants();
    // Both calls are made before either is awaited, so they find the same single flight under the
    // scope's key and share one request.
    const refreshes = [1, 2].map(() => range.coordinator.refreshBootstrap(offlineArena));
    expect(await range.tablet.actionsDuring(() => Promise.all(refreshes))).toHaveLength(1);
    expect(storedGrants()).toHaveLength(1);
    expect(storedGrants()).not.toContain(first);
  });

  it('is gone once the server says that the user has no access any more', async () => {
    // Unlike the 429, a refusal clears the access in memory and removes the stored one; without
    // the removal the crash would bring it back.
    range.tablet.play({ fail: { 'offline.bootstrap': { status: 403, code: 'forbidden' } } });
    await expect(range.coordinator.refreshBootstrap(offlineArena)).rejects.toMatchObject({ code: 'forbidden' });
    expect(blocked()).toBeDefined();
    await range.crash();
    expect(blocked()).toBeDefined();
  });

  it('does not come back when the user leaves during a download', async () => {
    // Left unawaited on purpose. `deactivate` ends the current life before its first await, so the
    // download finds itself outdated when it reaches the storage step and throws before storing
    // anything.
    const refresh = range.coordinator.refreshBootstrap(offlineArena);
    await range.coordinator.deactivateBootstrapOnLogout(offlineArena);
    await expect(refresh).rejects.toThrow('withdrawn');
    expect(blocked()).toBeDefined();
    expect(storedGrants()).toEqual([]);
    await range.crash();
    expect(range.coordinator.verifiedBootstrap).toBeUndefined();
  });

  it('is that of the current location, whatever arrives late for another one', async () => {
    // Loading the other location changes the current scope but does not end the download's life.
    // `late` therefore resolves, and only the comparison of scopes in `accept` keeps its result
    // from becoming the current access.
    const late = range.coordinator.refreshBootstrap(offlineArena);
    await range.coordinator.loadBootstrap(offlineNorth);
    await late;
    expect(range.coordinator.verifiedBootstrap).toBeUndefined();
  });
});

it('needs a signed-in user, and closes once', async () => {
  // `toBe` asks for the very same promise, not merely for a second close that succeeds.
  const closing = range.coordinator.close();
  expect(range.coordinator.close()).toBe(closing);
  await closing;
  await range.tablet.session.logout();
  await expect(range.start()).rejects.toThrow('A restored signed-in user is required offline.');
});
