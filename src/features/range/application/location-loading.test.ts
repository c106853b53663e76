/*
 * Checks what a location shows after loading: from the server, from the boards stored last time,
 * or from neither. Most tests load once with the server present, which stores the boards, then cut
 * the server off or spoil its records and open new operations on the same tablet. The state tells
 * the outcome: "ready" for a full answer, "offlineReady" when stored or otherwise usable boards
 * stand in, and "error" when the location cannot be used. Without the first load there is nothing
 * to fall back on.
 */
import { describe, expect, it, vi } from 'vitest';
import { addMs, instantFromMs } from '@/core/time/instant';
import { RangeDeviceBinding } from '@/features/range/domain';
import { north, SignedInTablet } from '../testing/signed-in-location';

const incomplete = 'Сервер вернул неполные данные тира.';
const ids = (items: readonly { id: string }[]) => items.map((item) => item.id);

describe('a refresh', () => {
  it('loads the whole location, once for all who ask', async () => {
    const tablet = await SignedInTablet.of('operator');
    const operations = tablet.open();
    // Both calls start before either ends, so they share one run and each action appears once. The
    // sorting keeps the order of the requests out of the check.
    const actions = await tablet.actionsDuring(() => Promise.all([operations.refresh(), operations.refresh()]));
    expect(actions.sort()).toEqual(['device.list', 'game.list', 'gameMode.list', 'player.list']);
    expect(operations.state).toBe('ready');
    expect(ids(operations.devices)).toEqual(['dev_1', 'dev_2', 'dev_3']);
    expect(ids(operations.gameModes)).toEqual(['gm_20', 'gm_60', 'gm_free']);
    // This is only the first page; `loadMoreGames` brings the others.
    expect(operations.games).toHaveLength(50);
  });

  it('asks for players only where the user operates games', async () => {
    const tablet = await SignedInTablet.of('tech');
    expect(await tablet.actionsDuring(() => tablet.openReady())).not.toContain('player.list');
  });

  it('loads further games page by page until the last one, each once though others create games', async () => {
    const tablet = await SignedInTablet.of('owner');
    const operations = await tablet.openReady();
    const [newest] = operations.games;
    const elsewhere = tablet.world.games.get(newest?.id ?? '');
    // A newer game at the front can shift the others across the page borders, so a later page may
    // bring one that is already held.
    if (elsewhere) tablet.world.games.set('gam_new', { ...elsewhere, id: 'gam_new', createdAt: Date.now() });
    while (operations.hasMoreGames) await operations.loadMoreGames();
    // The newcomer only served to shift the pages and is not expected in the list, so it goes
    // before the comparison.
    tablet.world.games.delete('gam_new');
    const atArena = [...tablet.world.games.values()].filter((game) => game.locationId === 'loc_arena');
    expect(new Set(ids(operations.games))).toEqual(new Set(ids(atArena)));
    // The sets above would hide a repeated game; the length does not.
    expect(operations.games).toHaveLength(atArena.length);
    expect(await tablet.actionsDuring(() => operations.loadMoreGames())).toEqual([]);
  });
});

describe('with the server cut off', () => {
  it('is told only when it is: not while the boards of the last time stand in for an answer', async () => {
    const tablet = await SignedInTablet.of('owner');
    await tablet.openReady();
    const told = async () => {
      const operations = tablet.open();
      const seen = new Set<string>();
      // Listens before the refresh starts, or the first showing of the stored boards would be
      // missed. The set keeps each kind once, in the order in which it was first seen.
      operations.listen(() => operations.devices.length > 0 && seen.add(operations.isOffline ? 'offline' : 'boards'));
      await operations.refresh();
      return [...seen];
    };
    // Stored boards appear first here too, but `isOffline` stays false until the server has been
    // looked for.
    expect(await told()).toEqual(['boards']);
    tablet.play({ outage: true });
    expect(await told()).toEqual(['boards', 'offline']);
  });

  it('the boards of the last time stand in, and say so', async () => {
    const tablet = await SignedInTablet.of('owner');
    const fetchedAt = (await tablet.openReady()).devicesCachedAt;
    tablet.play({ outage: true });
    const operations = await tablet.openReady();
    expect(operations.state).toBe('offlineReady');
    expect(ids(operations.devices)).toEqual(['dev_1', 'dev_2', 'dev_3']);
    expect(operations.isUsingCachedDevices).toBe(true);
    // The time is that of the successful load, not of the failed attempt, so the user sees how old
    // the boards are.
    expect(operations.devicesCachedAt).toBe(fetchedAt);
    expect(operations.errorMessage).toBe('Не удалось выполнить запрос к серверу.');
    expect(operations.canPerformServerMutations).toBe(false);

    tablet.play({ outage: false });
    await tablet.session.revalidate();
    await operations.refresh();
    expect(operations.isUsingCachedDevices).toBe(false);
    expect(operations.canPerformServerMutations).toBe(true);
  });

  it('a location that was never loaded ends in an error', async () => {
    const tablet = await SignedInTablet.of('owner');
    await tablet.openReady();
    tablet.play({ outage: true });
    // The boards stored for the first location must not stand in for another one.
    expect((await tablet.openReady(north)).state).toBe('error');
  });

  it('the boards of a verified offline grant take their place, but never that of a younger list', async () => {
    const tablet = await SignedInTablet.of('owner');
    const ready = await tablet.openReady();
    const fetchedAt = ready.devicesCachedAt ?? instantFromMs(0);
    // Both grants hold one board instead of three, so the length tells which list is shown. One is
    // a millisecond older than the stored list, the other a minute younger.
    const earlier = { devices: ready.devices.slice(0, 1), fetchedAt: addMs(fetchedAt, -1) };
    const later = { ...earlier, fetchedAt: addMs(fetchedAt, 60_000) };
    // Left running on purpose: while the server is being read, even the younger grant must not
    // replace the three boards.
    const refresh = ready.refresh();
    await ready.applyVerifiedOfflineDevices(later);
    expect(ready.devices).toHaveLength(3);
    await refresh;

    tablet.play({ outage: true });
    const operations = tablet.open();
    // These operations were never refreshed, so the three boards come from the stored list, which
    // wins by its one millisecond.
    await operations.applyVerifiedOfflineDevices(earlier);
    expect(operations.devices).toHaveLength(3);
    await operations.applyVerifiedOfflineDevices(later);
    expect(ids(operations.devices)).toEqual(['dev_1']);
    expect(operations.devicesCachedAt).toBe(later.fetchedAt);
  });
});

// The last two columns are the state and the number of boards left. A passing failure and a plain
// refusal both keep the three boards, though only the first leaves the location usable; a lost
// right takes them away.
it.each([
  ['a busy server', { status: 503, code: 'temporary_failure' }, 'offlineReady', 3],
  ['a plain refusal', { status: 404, code: 'anything' }, 'error', 3],
  ['a lost right', { status: 403, code: 'forbidden' }, 'error', 0],
])('after %s the stored boards stay only where they may', async (_, failure, state, boards) => {
  const tablet = await SignedInTablet.of('owner');
  await tablet.openReady();
  // Only the games fail. The boards are judged by that failure although their own request is not
  // touched.
  tablet.play({ fail: { 'game.list': failure } });
  const operations = await tablet.openReady();
  expect(operations.state).toBe(state);
  expect(operations.devices).toHaveLength(boards);

  // With the server gone, only stored boards can show. Zero after the lost right means that they
  // were removed from storage, not just hidden.
  tablet.play({ outage: true });
  expect((await tablet.openReady()).devices).toHaveLength(boards);
});

describe('a record that breaks its rules', () => {
  // Returns a function because the table of cases is built before any tablet exists.
  const boardWith = (change: object) => (tablet: SignedInTablet) => {
    Object.assign(tablet.world.devices.get('dev_1') ?? {}, change);
  };
  const endlessTitles = ({ world }: SignedInTablet) => {
    for (const game of world.games.values()) Object.assign(game, { title: 'x'.repeat(191) });
  };

  // The last column is the state of a first load, with nothing stored. A bad board leaves no
  // usable list and ends in "error", while a bad title spoils only the games. The serial in small
  // letters with a space at its end still counts as the same one.
  it.each([
    ['a board on lane 0', boardWith({ laneNumber: 0 }), 'error'],
    ['two boards of one serial', boardWith({ serialNumber: 'plx-0002 ' }), 'error'],
    ['an endless title', endlessTitles, 'offlineReady'],
  ])('(%s) never leaves the location loading', async (_, spoil, firstState) => {
    const tablet = await SignedInTablet.of('owner');
    spoil(tablet);
    expect(await tablet.openReady()).toMatchObject({ state: firstState, errorMessage: incomplete });

    // The second round starts from sound data and stores a good list first, so each of the cases
    // can now fall back on it.
    tablet.world.reset();
    await tablet.openReady();
    spoil(tablet);
    expect(await tablet.openReady()).toMatchObject({ state: 'offlineReady', errorMessage: incomplete });
  });

  it('is told as a bad answer by operations, while a bad argument stays the fault of the caller', async () => {
    const tablet = await SignedInTablet.of('owner');
    const operations = await tablet.openReady();
    const game = operations.games[0]?.id ?? '';
    // Spoiled only after the list was loaded, so it is the detail that meets the bad title.
    for (const each of tablet.world.games.values()) Object.assign(each, { title: 'x'.repeat(191) });
    await expect(operations.loadGameDetail(game)).rejects.toMatchObject({ code: 'invalid_response' });
    expect(operations.errorMessage).toBe(incomplete);
    // An id of 21 characters is the caller's mistake, so the error names the argument instead of
    // blaming the answer.
    await expect(operations.loadGameDetail('x'.repeat(21))).rejects.toMatchObject({ argument: 'gameId' });

    Object.assign(tablet.world.devices.get('dev_1') ?? {}, { laneNumber: 0 });
    const binding = new RangeDeviceBinding({ serialNumber: 'PLX-0004' });
    // Automatic binding reports the same bad answer as an outcome; it does not throw.
    expect(await operations.ensureDeviceBound(binding)).toMatchObject({
      outcome: 'terminalFailure',
      error: { code: 'invalid_response', message: incomplete },
    });
  });
});

it('shows nothing of a location after its runtime has ended', async () => {
  const tablet = await SignedInTablet.of('owner');
  const operations = tablet.open();
  const changed = vi.fn();
  operations.listen(changed);
  const refresh = operations.refresh();
  operations.dispose();
  // Forgets the notifications of the start, so only those after the disposal count. The refresh is
  // still under way at this point and must end in silence.
  changed.mockClear();
  await refresh;
  expect(changed).not.toHaveBeenCalled();
});

it('opens without preferences, and without a list that the preferences refuse', async () => {
  const tablet = await SignedInTablet.of('owner');
  tablet.platform.preferences.refuseWrites = true;
  const operations = await tablet.openReady();
  expect(operations.state).toBe('ready');
  // Nothing could be stored, so there is no time of storing either, yet the location is ready.
  expect(operations.devicesCachedAt).toBeUndefined();
  tablet.platform.preferences.opening = 'fails';
  expect((await tablet.openReady()).state).toBe('ready');
});
