/*
 * Tests how the shots and details of a single game are loaded, kept and read again. Each test
 * opens a simulated desk, takes a row from the statistics and passes it to gameShots, then checks
 * the result or the requests that went over the wire. Some tests add games held by the tablet
 * itself, to show which source answers when both know a game, when the server is out of reach and
 * when the tablet has lost its copy.
 */
import { describe, expect, it, vi } from 'vitest';
import { ChangeNotifier } from '@/core/state';
import { completeTally } from '@/features/range/domain';
import { StatisticsDesk } from '../testing/statistics-desk';
import { TabletGames, tabletGame } from '../testing/tablet-game';

const refused = { status: 403, code: 'forbidden', message: 'Нет доступа к статистике.' };

describe('a game', () => {
  it('tells how long it was shot, and a lost connection is no answer', async () => {
    const desk = await StatisticsDesk.open();
    const { statistics } = desk;
    await statistics.refresh({ period: 'month' });
    const [row] = statistics.games;
    if (!row) throw new Error('The month has no games.');
    // The refusal comes once only. It counts as an answer: the row is resolved although its
    // duration stays undefined, and the refresh below makes it open again.
    desk.tablet.play({ fail: { 'stats.shots': { ...refused, times: 1 } } });
    await statistics.gameShots.loadGameShotDuration(row);
    expect(statistics.gameShots.isGameShotDurationResolved(row)).toBe(true);
    expect(statistics.gameShots.gameShotDuration(row)).toBeUndefined();

    await statistics.refresh();
    const [again = row] = statistics.games;
    expect(statistics.gameShots.isGameShotDurationResolved(again)).toBe(false);
    await statistics.gameShots.loadGameShotDuration(again);
    const last = Math.max(
      ...desk.world.shots.filter(({ gameId }) => gameId === again.game.id).map((shot) => shot.shotAt),
    );
    // Shots are timed in seconds and the start in milliseconds, hence the division. A start at
    // 1,000,000 ms with the last shot at 1,090 s gives 90 seconds.
    expect(statistics.gameShots.gameShotDuration(again)).toBe(last - (again.game.startedAt ?? 0) / 1000);

    // Requests still under way must finish first, or they would be counted among those sent after
    // this point.
    await desk.settled();
    const before = desk.tablet.wire.sent.length;
    await statistics.gameShots.loadGameShotDuration(again);
    const { detail, shots } = await statistics.gameShots.loadGameDetails(again);
    expect(shots).toHaveLength(detail.game.shotsCount);
    // The duration is known and its shots are kept, so the second load sends nothing and opening
    // the details asks only for the game itself.
    expect(desk.tablet.wire.sent.slice(before)).toEqual(['game.detail']);
  });

  it('that has been scrolled away before its turn is not asked for', async () => {
    const desk = await StatisticsDesk.openInBusyMonth();
    const { statistics } = desk;
    await statistics.showPreviousInterval();
    await desk.settled();
    const before = desk.tablet.wire.sent.length;
    let turns = 0;
    // Says yes to the first three questions and no from then on. All twenty rows are requested
    // together, yet only three requests for shots may leave: the question has to be put when a
    // row's turn comes, not when it joins the queue.
    const isStillInSight = () => {
      turns += 1;
      return turns <= 3;
    };
    const rows = statistics.games.slice(0, 20);
    await Promise.all(rows.map((row) => statistics.gameShots.loadGameShotDuration(row, isStillInSight)));
    expect(desk.asked('stats.shots', before)).toBe(3);
  });

  it('of exactly one page of shots opens, also when the server names no next page', async () => {
    const desk = await StatisticsDesk.open();
    const { statistics } = desk;
    await statistics.refresh({ period: 'month' });
    await statistics.showPreviousInterval();
    const marathon = [...desk.world.games.values()].find(({ title }) => title === 'Марафон');
    // Starts one month back and leafs forward, looking at three intervals at most, so the test
    // does not depend on which of them holds the marathon.
    const leaf = async () => {
      for (let months = 0; months < 3; months += 1) {
        const found = statistics.games.find(({ game }) => game.id === marathon?.id);
        if (found) return found;
        await statistics.showNextInterval();
      }
      throw new Error('There was no marathon.');
    };
    const row = await leaf();
    expect(row.game.shotsCount).toBe(500);
    // A full page of 500 without a cursor is accepted as the end, since the game itself counts 500
    // shots.
    desk.tablet.wire.change('stats.shots', ({ data }) => delete data.next_after_id);
    expect((await statistics.gameShots.loadGameDetails(row)).shots).toHaveLength(500);
    await statistics.refresh();
    desk.tablet.wire.change('stats.shots', ({ data }) => (data.next_after_id = 0));
    // A cursor of 0 is refused with an error and not followed. The copy is built with the
    // constructor of the original game, because a plain spread would keep the fields but lose
    // whatever the class defines on its prototype.
    const other = {
      ...row,
      game: new (Object.getPrototypeOf(row.game).constructor)({ ...row.game, extraShotsGranted: 1 }),
    };
    await expect(statistics.gameShots.loadGameDetails(other)).rejects.toThrow('Invalid stats.shots cursor.');
  });

  it('that this tablet has handed over opens with the hits that the server knows, without it with what the tablet saw', async () => {
    const offline = new TabletGames();
    const desk = await StatisticsDesk.open({ offline });
    const { statistics } = desk;
    await statistics.activate();
    const known = statistics.games.find(({ game }) => game.hitsCount > 0)?.game;
    if (!known?.clientRequestId) throw new Error('Nobody has hit anything today.');
    const { id: serverGameId, clientRequestId, startedAt } = known;
    // The tablet's copy shares the request id and the server's id with the known game but claims
    // no hits. The number of hits thus tells which of the two sources has answered.
    const own = { game: { clientRequestId, startedAt, hitsCount: 0 }, shots: known.shotsCount };
    offline.games = [tabletGame('a', { ...own, clientRequestId, serverGameId, pendingUpload: false })];
    await statistics.refresh();
    const row = statistics.games.find(({ game }) => game.id === serverGameId);
    if (!row?.isOffline) throw new Error('The game of the tablet is not listed.');
    const hitsOf = async () => (await statistics.gameShots.loadGameDetails(row)).detail.game.hitsCount;
    expect(await hitsOf()).toBe(known.hitsCount);
    // Without the server the same row still opens, now with the 0 hits of the tablet's copy.
    desk.tablet.play({ outage: true });
    expect(await hitsOf()).toBe(0);
  });

  it('whose hits are still being counted is read again when all are known', async () => {
    // A minimal source of hits: it has one game in progress at most and notifies its listeners at
    // each change, which is the signal the statistics react to.
    const hits = new (class extends ChangeNotifier {
      counting: string | undefined;
      readonly tallyOf = () => completeTally;
      isCounting = (gameId: string) => gameId === this.counting;
      count(gameId: string | undefined): void {
        this.counting = gameId;
        this.notify();
      }
    })();
    const desk = await StatisticsDesk.open({ hits });
    const { statistics } = desk;
    statistics.look();
    await statistics.activate();
    const [row] = statistics.games;
    if (!row) throw new Error('Nobody has played today.');
    hits.count(row.game.id);
    expect(statistics.gameShots.isCounting(row)).toBe(true);
    const game = desk.world.games.get(row.game.id);
    const lane = game?.lanes[0];
    if (!lane) throw new Error('The server does not know the game.');
    // The hit is added on the server between the two notifications, so the listed number can grow
    // only if the game is read again. The reading follows the signal asynchronously, hence the
    // waiting.
    lane.hitsCount += 1;
    hits.count(undefined);
    await vi.waitFor(() => expect(statistics.games[0]?.game.hitsCount).toBe(row.game.hitsCount + 1));
  });

  it('that only this tablet had and has no more cannot be opened', async () => {
    const offline = new TabletGames();
    const desk = await StatisticsDesk.open({ offline });
    const { statistics } = desk;
    offline.games = [desk.playedNow('a')];
    await statistics.activate();
    const row = statistics.games.find(({ clientGameId }) => clientGameId === 'cgm_a');
    if (!row) throw new Error('The game is not listed.');
    expect((await statistics.gameShots.loadGameDetails(row)).shots).toHaveLength(5);
    // The row was taken before the refresh and outlives the game it stands for. Opening it must
    // fail with a message, since neither the tablet nor the server can supply the game.
    offline.games = [];
    await statistics.refresh();
    await expect(statistics.gameShots.loadGameDetails(row)).rejects.toThrow('Локальная история игры недоступна.');
  });
});
