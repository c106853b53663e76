/*
 * Drives the statistics controller through a simulated tablet and server, and checks what a screen
 * would read from it. A test opens its own desk, sets the server's behaviour with `play`, `hold`
 * or `change` on the tablet or its wire, then calls the controller and compares its getters.
 * `desk.asked` counts requests of one action, from a given position in `wire.sent` where one is
 * passed, so that tests can also prove that something was not read again. Order matters
 * throughout: trouble is set before the load it should hit, and `desk.settled` lets background
 * loads finish first.
 */
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { StatisticsDesk } from '../testing/statistics-desk';
import { TabletGames } from '../testing/tablet-game';

/**
 * The server did answer here, so this must not be taken for an outage; its message is expected in
 * `errorMessage` unchanged.
 */
const refused = { status: 403, code: 'forbidden', message: 'Нет доступа к статистике.' };
/**
 * Success without any data: the answer arrives but cannot be read.
 */
const garbled = { status: 200 };
/**
 * In seconds, as `desk.pass` takes it; the `clock` of `play` gets the same day in milliseconds,
 * hence `day * 1000`.
 */
const day = 86_400;

// Some tests fake the date or the interval timer, and the next test would inherit that.
afterEach(() => void vi.useRealTimers());

describe('without the server', () => {
  it('the games of the tablet are shown and named as such', async () => {
    const offline = new TabletGames();
    const desk = await StatisticsDesk.open({ offline });
    const { statistics } = desk;
    offline.games = [desk.playedNow('a')];
    desk.tablet.play({ outage: true });
    await statistics.activate();
    expect(statistics).toMatchObject({
      state: 'ready',
      hasConfirmedOfflineData: true,
      summary: { games: 1, shots: 5 },
    });

    const before = desk.tablet.wire.sent.length;
    await statistics.refresh();
    expect(desk.tablet.session.state).toBe('signedInOffline');
    // Once the session is `signedInOffline`, `fetch` shows the tablet's games and returns before
    // it reaches the server, even for a refresh by hand.
    expect(desk.asked('stats.summary', before)).toBe(0);

    desk.tablet.play({ outage: false });
    await desk.tablet.session.revalidate();
    // Nobody looks in this test, so the controller's own reaction to the returning session loads
    // nothing; the call has to be made here.
    await statistics.activate();
    expect(statistics.hasConfirmedOfflineData).toBe(false);
    expect(statistics.games.length).toBeGreaterThan(1);
  });

  it('are asked for again by themselves while somebody looks, though the first answer after the outage was lost', async () => {
    const desk = await StatisticsDesk.open({ offline: new TabletGames() });
    const { statistics } = desk;
    desk.tablet.play({ outage: true });
    const leave = statistics.look();
    await expect.poll(() => statistics.hasConfirmedOfflineData).toBe(true);
    desk.tablet.play({ outage: false, fail: { 'stats.summary': { status: 503, code: 'unavailable', times: 1 } } });
    await desk.tablet.session.revalidate();
    await statistics.activate();
    // A 503 counts as a failure, not as an outage: the tablet's picture, with 0 games, is shown
    // again and the error is still thrown after it.
    expect(statistics).toMatchObject({ state: 'error', summary: { games: 0 } });
    // No call from the test brings this about. The picture is still an offline one while the
    // session is online, so `run` plans `nextTry`, and that loads only because `look` still counts
    // somebody.
    await expect.poll(() => statistics.state, { timeout: 10_000 }).toBe('ready');
    expect(statistics.games.length).toBeGreaterThan(0);
    leave();
  });

  it.each([
    ['the internet is gone', { outage: true }, undefined, true],
    ['the server cannot tell', { fail: { 'stats.summary': refused } }, refused.message, false],
  ])('figures of the morning never pass for those of the evening: %s', async (_, trouble, errorMessage, isOffline) => {
    const offline = new TabletGames();
    const desk = await StatisticsDesk.open({ offline });
    const { statistics } = desk;
    await statistics.activate();
    const morning = statistics.games.length;
    offline.games = [desk.playedNow('a')];
    desk.tablet.play(trouble);
    // As at each visit of the tab.
    await statistics.activate();
    // Both troubles put the tablet's new game on screen. An outage ends there, without a failure;
    // a refusal is thrown again afterwards, which sets the message and makes
    // `hasConfirmedOfflineData` false.
    expect(statistics).toMatchObject({ errorMessage, hasConfirmedOfflineData: isOffline });
    expect(statistics.games).toHaveLength(morning + 1);
  });

  it('what the server has told before stays, with the games of the tablet', async () => {
    const offline = new TabletGames();
    const desk = await StatisticsDesk.open({ offline });
    const { statistics } = desk;
    await statistics.activate();
    const told = statistics.games.length;
    offline.games = [desk.playedNow('a')];
    desk.tablet.play({ outage: true });
    await statistics.refresh();
    // The picture on screen answers the same question, so `toldBefore` hands it to `ofTablet`,
    // which adds the tablet's game: 4 games told would become 5.
    expect(statistics).toMatchObject({ hasConfirmedOfflineData: true, summary: { games: told + 1 } });
  });

  it.each([
    ['a refusal', refused, 'forbidden', refused.message],
    ['an answer that cannot be read', garbled, 'invalid_response', undefined],
  ])('%s is no lost connection: it never shows as a day without games', async (_, failure, __, message) => {
    const desk = await StatisticsDesk.open({ offline: new TabletGames() });
    const { statistics } = desk;
    desk.tablet.play({ fail: { 'stats.summary': failure } });
    await statistics.activate();
    // Nothing was told before for this day and the server is reachable, so the tablet's empty list
    // is not shown; an empty summary would look like a day without games.
    expect(statistics).toMatchObject({ state: 'error', summary: undefined });
    if (message) expect(statistics.errorMessage).toBe(message);

    desk.tablet.play({ fail: undefined });
    await statistics.retry();
    const { summary } = statistics;
    expect(summary?.games).toBeGreaterThan(0);
    desk.tablet.play({ fail: { 'stats.summary': failure } });
    await statistics.refresh();
    // This time there is an earlier picture, so it stays under the error.
    expect(statistics).toMatchObject({ state: 'error', summary, hasConfirmedOfflineData: false });
  });
});

describe('leafing', () => {
  it('shows the neighbours at once, and asks again behind the scenes', async () => {
    const desk = await StatisticsDesk.open();
    const { statistics } = desk;
    await statistics.activate();
    expect(statistics.canNavigateToNextInterval).toBe(false);
    // A finished load fetches the neighbouring days without waiting for them. Leafing can show
    // yesterday at once only when it is in the cache by now.
    await desk.settled();
    const today = statistics.games;
    const leafing = statistics.showPreviousInterval();
    // Checked before the promise is awaited: `leaf` shows the cached picture synchronously and
    // then starts a background load, which leaves the state at `ready`.
    expect(statistics).toMatchObject({ state: 'ready', pendingCalendarInterval: undefined, isRefreshing: true });
    expect(statistics.games).not.toEqual(today);
    await leafing;
    await desk.settled();
    const back = statistics.showNextInterval();
    expect(statistics.games).toEqual(today);
    await back;
  });

  it('names a day that is on its way, and opens the last one that was leafed to', async () => {
    const desk = await StatisticsDesk.open();
    const { statistics } = desk;
    await statistics.refresh({ period: 'month' });
    await statistics.refresh({ period: 'day' });
    const release = desk.tablet.wire.hold('stats.summary');
    const start = statistics.calendarInterval;
    // Nothing is awaited in between. A step counts from the pending day if there is one, otherwise
    // from the day shown, so two steps add up to -2, and the refresh must not lead back to the
    // start.
    const steps = [statistics.showPreviousInterval(), statistics.showPreviousInterval(), statistics.refresh()];
    release();
    await Promise.all(steps);
    expect(statistics.calendarInterval?.equals(start?.shifted(-2))).toBe(true);
    expect(statistics).toMatchObject({ state: 'ready', pendingCalendarInterval: undefined });
  });

  it('waits while another period is loading, and repeats that choice when it fails', async () => {
    const desk = await StatisticsDesk.open();
    const { statistics } = desk;
    await statistics.activate();
    desk.tablet.play({ fail: { 'stats.summary': { ...refused, times: 1 } } });
    const change = statistics.refresh({ period: 'week' });
    // During a switch `leafable` is undefined, so leafing is off, while the period is still read
    // from the old picture.
    expect(statistics).toMatchObject({ canNavigateToPreviousInterval: false, state: 'loading', period: 'day' });
    // `activate` must join the switch under way. A load of its own would become the newest one,
    // and the outcome of the week would be dropped.
    await Promise.all([change, statistics.activate()]);
    expect(statistics).toMatchObject({ state: 'error', period: 'day', canNavigateToPreviousInterval: true });
    // The failure keeps the wish for the week, so it is repeated although a day is on screen.
    await statistics.retry();
    expect(statistics).toMatchObject({ state: 'ready', period: 'week' });
  });
});

describe('at a range that has had thousands of games', () => {
  it('the list of games is read only as far back as somebody may leaf', async () => {
    const desk = await StatisticsDesk.openInBusyMonth();
    const { statistics } = desk;
    // Two days before the present one have 400 games.
    expect(desk.asked('game.list')).toBeLessThan(10);
    const before = desk.tablet.wire.sent.length;
    await statistics.showPreviousInterval();
    expect(statistics.games.length).toBeGreaterThanOrEqual(200);
    // Yesterday comes from the cache, and the background load asks for the sums first. They are
    // unchanged and its games have ended, so the list is not read.
    expect(desk.asked('game.list', before)).toBe(0);
  });

  it('a day is read again when something has changed there', async () => {
    const desk = await StatisticsDesk.openInBusyMonth();
    const { statistics } = desk;
    await statistics.showPreviousInterval();
    // The loads started by leafing must be over before the server's data changes, or they might
    // pick up the change themselves.
    await desk.settled();
    const [row] = statistics.games;
    const lane = desk.world.games.get(row?.game.id ?? '')?.lanes[0];
    if (!row || !lane) throw new Error('Yesterday has no games.');
    // Changes the simulated server's own record, so the sums of that day no longer match the known
    // ones and `readOnce` reads the games again.
    lane.shotsCount += 3;
    await statistics.activate();
    expect(statistics.games.find(({ game }) => game.id === row.game.id)?.game.shotsCount).toBe(row.game.shotsCount + 3);
  });

  it('of a month that is not over only the present day is read again', async () => {
    const desk = await StatisticsDesk.openInBusyMonth();
    const { statistics } = desk;
    await statistics.refresh({ period: 'month' });
    await desk.settled();
    const games = statistics.games.length;
    // One second ago, so that the game belongs to the present day and not to the past days of the
    // month.
    const now = desk.world.now() - 1000;
    const [before] = desk.world.games.values();
    if (!before) throw new Error('There are no games.');
    desk.world.games.set('gam_new', {
      ...before,
      ...{ id: 'gam_new', clientRequestId: 'new', createdAt: now, startedAt: now, endedAt: now },
    });
    const sent = desk.tablet.wire.sent.length;
    await statistics.activate();
    expect(statistics.games).toHaveLength(games + 1);
    // The sums up to midnight are the same, so the games of those days are kept. The list is read
    // back only to one hour before today's start, which takes one request.
    expect(desk.asked('game.list', sent)).toBe(1);
  });

  it('a game counts on the day of its start, however long ago it was made', async () => {
    const desk = await StatisticsDesk.openInBusyMonth();
    const { statistics } = desk;
    const games = [...desk.world.games.values()].filter(({ locationId }) => locationId === 'loc_arena');
    const oldest = games.reduce((a, b) => (a.createdAt < b.createdAt ? a : b));
    // Only the start moves; the game keeps its old place in a list ordered by age. The first
    // reading stops an hour before the day and misses it, the summary then counts one game more
    // than the list, and `read` starts again thoroughly, back to the beginning.
    oldest.startedAt = desk.world.now() - 1000;
    await statistics.refresh();
    expect(statistics.games.map(({ game }) => game.id)).toContain(oldest.id);
  });
});

describe('a day that was left open', () => {
  it('gives way to the new one, and stays with the reason while that cannot be loaded', async () => {
    const desk = await StatisticsDesk.open();
    const { statistics } = desk;
    await statistics.activate();
    const yesterday = statistics.calendarInterval;
    const release = desk.tablet.wire.hold('stats.summary');
    const pulled = statistics.refresh();
    expect(statistics.state).toBe('loading');
    desk.pass(day);
    desk.tablet.play({ clock: day * 1000, fail: { 'stats.summary': refused } });
    // The day is over, so the wish has no interval and differs from the held refresh. A new load
    // starts and takes its place as the only one whose result counts.
    await statistics.activate();
    expect(statistics).toMatchObject({ state: 'error', errorMessage: refused.message, isRefreshing: false });
    // The same object, not just an equal one: a failed load does not touch the picture.
    expect(statistics.calendarInterval).toBe(yesterday);
    // The answer for yesterday arrives now, but its load is no longer current and is dropped.
    release();
    await pulled;

    desk.tablet.play({ fail: undefined });
    await statistics.activate();
    expect(statistics.calendarInterval?.equals(yesterday?.shifted(1))).toBe(true);
  });

  it('does so by itself while somebody looks', async () => {
    const desk = await StatisticsDesk.open();
    const { statistics } = desk;
    // Must come before `look`, which sets up its calendar check with `setInterval`. Other timers
    // stay real, so loads go on as usual.
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
    onTestFinished(statistics.look());
    await vi.waitUntil(() => statistics.state === 'ready');
    const yesterday = statistics.calendarInterval;
    desk.pass(day);
    desk.tablet.play({ clock: day * 1000 });
    // The calendar is checked every 30,000 ms, so this covers two checks.
    vi.advanceTimersByTime(60_000);
    await vi.waitUntil(() => statistics.calendarInterval?.equals(yesterday?.shifted(1)));
  });
});

it('the first hundred shots are those of both locations together', async () => {
  // Games have been played on this day in both time zones.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-12-15T12:00:00Z') });
  const desk = await StatisticsDesk.open();
  const { statistics } = desk;
  let answers = 0;
  desk.tablet.wire.change('stats.shots', (answer) => {
    const [shot] = answer.data.shots;
    // One answer gets the even ids 0 to 118, the next the odd ids 1 to 119. Neither has a hundred
    // shots alone, and putting one after the other would not give them in order.
    const first = answers % 2;
    answers += 1;
    answer.data = {
      shots: Array.from({ length: 60 }, (_, index) => ({
        ...shot,
        id: 2 * index + first,
        client_event_id: `${first}-${index}`,
      })),
    };
  });
  await statistics.activate();
  expect(statistics.shots).toHaveLength(100);
  expect(statistics.shotsNextAfterId).toBe(100);
});

it('people see what they may: an operator one location, an owner all', async () => {
  const { statistics } = await StatisticsDesk.open({ user: 'operator' });
  expect(statistics).toMatchObject({ selectedLocationId: 'loc_arena', canSelectAllLocations: false });
  // A blank id is trimmed to nothing, which means all locations, and an operator may not see those
  // together.
  await expect(statistics.selectLocation(' ')).rejects.toThrow('Organization-wide statistics are not available.');
  await expect(statistics.selectLocation('loc_north')).rejects.toThrow('Unknown location.');
});

it('a location in an unknown time zone is an error that can be repeated', async () => {
  const desk = await StatisticsDesk.open();
  const { statistics } = desk;
  desk.tablet.wire.change('location.list', ({ data }) => {
    for (const location of data.locations) location.timezone = 'Mars/Olympus';
  });
  // The changed time zone reaches the controller only when the workspace reads its locations
  // again.
  await desk.workspace.retry();
  await statistics.selectLocation('loc_north');
  // What is thrown during a load is caught in `run`, so `selectLocation` resolves and the error
  // shows in the state, ready for `retry`.
  expect(statistics).toMatchObject({ state: 'error', errorCode: 'statistics_refresh_failed', isRefreshing: false });
});

it.each(['stats.summary', 'stats.shots', 'game.list'])('ends in silence while it waits for %s', async (action) => {
  const desk = await StatisticsDesk.open();
  const { statistics } = desk;
  const release = desk.tablet.wire.hold(action);
  const loading = statistics.activate();
  // The request must be on its way before `dispose`, so that its answer comes to a closed
  // controller.
  await vi.waitFor(() => expect(desk.asked(action)).toBeGreaterThan(0));
  statistics.dispose();
  const { version } = statistics;
  const before = desk.tablet.wire.sent.length;
  release();
  await loading;
  await desk.settled();
  // An equal version means that nobody was notified after the end, and the late answer was not
  // shown.
  expect([statistics.version, statistics.summary]).toEqual([version, undefined]);
  expect(desk.asked('stats.summary', before)).toBe(0);
  // After `dispose`, `start` returns at once without setting a load.
  await statistics.activate();
  expect(statistics.isRefreshing).toBe(false);
});
