/*
 * Drives a whole statistics screen against a simulated server and checks that partial data never
 * passes for a complete picture. Each test opens a desk, then holds, delays, refuses or cuts off
 * answers to look at the state in between. The cases cover games known only to the tablet, days
 * visited during an outage, games that arrive late or in the middle of a reading, and quick
 * leafing.
 */
import { describe, expect, it } from 'vitest';
import { instantFromMs } from '@/core/time/instant';
import { StatisticsDesk } from '../testing/statistics-desk';
import { TabletGames, tabletGame } from '../testing/tablet-game';

/**
 * Replaced by each test, and read by handOver too, which therefore works only after the test has
 * opened its desk.
 */
let desk: StatisticsDesk;
const day = 86_400_000;
const refused = { status: 403, code: 'forbidden', message: 'Нет доступа.' };

/** The tablet has played one of the games of the day. */
async function openWithTabletGame() {
  const offline = new TabletGames();
  desk = await StatisticsDesk.open({ offline });
  // The games are filled in after opening because the start time comes from the server clock of
  // the desk's own session. They must be there before activate reads them.
  offline.games = [tabletGame('a', { game: { startedAt: desk.tablet.session.serverClock.nowUtc() } })];
  await desk.statistics.activate();
  await desk.settled();
  return desk.statistics;
}

describe('the games of this tablet do not pass for the whole', () => {
  it('while the server answers', async () => {
    const statistics = await openWithTabletGame();
    const { games } = statistics;
    // The held summary freezes the change to the week halfway. Until it is released the old period
    // and the very same games array must stay, so that the day's games are never shown under the
    // week's heading.
    const release = desk.tablet.wire.hold('stats.summary');
    const changing = statistics.refresh({ period: 'week' });
    await desk.settled();
    expect(statistics).toMatchObject({ period: 'day', isRefreshing: true });
    expect(statistics.games).toBe(games);
    release();
    await changing;
    expect(statistics.period).toBe('week');
  });

  it('when the server refuses', async () => {
    const statistics = await openWithTabletGame();
    const { summary } = statistics;
    desk.tablet.play({ fail: { 'stats.summary': refused } });
    await statistics.refresh({ period: 'week' });
    // A 403 is an answer, unlike an outage, so the tablet's own games must not step in as
    // confirmed data. The day and its summary stay on show beside the error.
    expect(statistics).toMatchObject({ state: 'error', period: 'day', summary, hasConfirmedOfflineData: false });
  });

  it('when the server is there again and has not answered yet', async () => {
    const offline = new TabletGames();
    desk = await StatisticsDesk.open({ offline });
    const { statistics, tablet } = desk;
    tablet.play({ outage: true });
    await statistics.activate();
    tablet.play({ outage: false });
    await tablet.session.revalidate();
    const release = tablet.wire.hold('stats.summary');
    const asking = statistics.activate();
    await desk.settled();
    // Being reachable again is not enough: the offline picture stays valid until the summary has
    // really arrived, and only the release below ends it.
    expect(statistics.hasConfirmedOfflineData).toBe(true);
    release();
    await asking;
    expect(statistics.hasConfirmedOfflineData).toBe(false);
  });
});

it('days that were looked at without the server are not remembered as days without games', async () => {
  desk = await StatisticsDesk.open({ offline: new TabletGames() });
  const { statistics, tablet } = desk;
  await statistics.refresh({ period: 'month' });
  await statistics.refresh({ period: 'day' });
  tablet.play({ outage: true });
  // Four steps back and four forward end on the starting day, with the four earlier days visited
  // only during the outage.
  for (let days = 0; days < 4; days += 1) await statistics.showPreviousInterval();
  for (let days = 0; days < 4; days += 1) await statistics.showNextInterval();

  tablet.play({ outage: false });
  await tablet.session.revalidate();
  await statistics.activate();
  const release = tablet.wire.hold('stats.summary');
  // The four steps are started without waiting for one another while the summary is held. A
  // pending interval proves that the day is being asked for; had the outage left it remembered as
  // empty, nothing would be pending.
  const leafing = [1, 2, 3, 4].map(() => statistics.showPreviousInterval());
  expect(statistics.pendingCalendarInterval).toBeDefined();
  release();
  await Promise.all(leafing);
  expect(statistics.summary?.games).toBeGreaterThan(0);
});

describe('a game that reaches the server days late', () => {
  /** A game played four days ago. */
  function handOver(clientRequestId: string): number {
    const { world } = desk;
    // Looks for a game in the arena that started between five and four days ago, and stores a copy
    // under a new id, so that day gains exactly one game. A missing start counts as 0 and falls
    // outside the window.
    const played = [...world.games.values()].find(
      ({ locationId, startedAt = 0 }) =>
        locationId === 'loc_arena' && startedAt > world.now() - 5 * day && startedAt < world.now() - 4 * day,
    );
    if (!played) throw new Error('There was no game four days ago.');
    world.games.set('gam_late', { ...played, id: 'gam_late', clientRequestId });
    return played.startedAt ?? 0;
  }

  it.each(['another tablet', 'this tablet'])('from %s counts once on its day', async (origin) => {
    const offline = new TabletGames();
    desk = await StatisticsDesk.open({ offline });
    const { statistics } = desk;
    await statistics.selectLocation('loc_arena');
    await desk.settled();
    // The game is handed over only after the location has been read, so it is late for anything
    // already loaded.
    const startedAt = instantFromMs(handOver('order-a'));
    // The tablet's copy names the same server game and no longer waits for upload. Counting both
    // copies would make the day one game too large.
    const handedOver = { game: { startedAt }, serverGameId: 'gam_late', pendingUpload: false };
    if (origin === 'this tablet') offline.games = [tabletGame('a', handedOver)];
    while (!statistics.calendarInterval?.includes(startedAt)) {
      await statistics.showPreviousInterval();
      await desk.settled();
    }
    const onItsDay = [...desk.world.games.values()].filter(
      (game) =>
        game.locationId === 'loc_arena' && statistics.calendarInterval?.includes(instantFromMs(game.startedAt ?? 0)),
    );
    // Summary and list reach their numbers by different requests, so both are compared with what
    // the simulated world holds for that day.
    expect([statistics.summary?.games, statistics.games.length]).toEqual([onItsDay.length, onItsDay.length]);
  });
});

it('a game that ends while the day is being read is shown, too', async () => {
  desk = await StatisticsDesk.open();
  const { statistics, tablet, world } = desk;
  statistics.look();
  await statistics.activate();
  await desk.settled();
  const games = statistics.summary?.games ?? 0;
  const release = tablet.wire.hold('stats.shots');
  const reading = statistics.refresh();
  await desk.settled();
  const [game] = [...world.games.values()].filter(({ locationId }) => locationId === statistics.games[0]?.locationId);
  // The game enters the world while the shots are still held, after the other requests had time to
  // finish. A summary answered before this moment cannot contain it, so the expected count of
  // games + 1 needs another reading.
  world.games.set('gam_new', {
    ...(game ?? expect.fail()),
    id: 'gam_new',
    startedAt: world.now(),
    createdAt: world.now(),
  });
  const told = statistics.refreshForLookers();
  release();
  await Promise.all([reading, told]);
  expect(statistics.summary?.games).toBe(games + 1);
});

it('who leafs quickly and then reads finds the next day there at once', async () => {
  desk = await StatisticsDesk.open();
  const { statistics, tablet } = desk;
  tablet.play({ delay: { '*': 100 } });
  await statistics.activate();
  for (let days = 0; days < 3; days += 1) {
    // The pause of 20 ms is shorter than the 100 ms that every answer takes.
    await new Promise((resolve) => setTimeout(resolve, 20));
    await statistics.showPreviousInterval();
  }
  // Waiting 250 ms leaves room for two answers in a row of 100 ms each, so reading ahead can
  // finish.
  await desk.settled(250);
  const leafing = statistics.showPreviousInterval();
  // Checked before the await: the step must already be complete when the call returns.
  expect(statistics.pendingCalendarInterval).toBeUndefined();
  await leafing;
});
