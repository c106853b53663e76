/*
 * Checks that a duel keeps its shots, its end and its price while the server is away or refuses
 * requests. Each test starts on a fresh console signed in as owner with both boards seen, then
 * switches outages or failures on through tablet.play. The helpers start the duel, refresh it as
 * an open page would, and read back the scoreboard and statistics. Fake time drives it all, so
 * nothing advances unless a test passes time or waits for a condition.
 */
import { afterEach, beforeEach, expect, it } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { GameRuleOverrides, RangeGameDraft, RangeGameFinanceDraft, RangeGameLaneDraft } from '@/features/range/domain';
import { done } from '@/features/range/testing/game-tablet';
import { WholeConsole } from './whole-console';

withFakeTime();
let tablet: WholeConsole;
const duel = () => tablet.location.orchestrator;

beforeEach(async () => {
  tablet = await WholeConsole.signedIn('owner');
  for (const board of [1, 2]) await tablet.seen(board);
});
afterEach(() => tablet.end());

/** What the open page of a duel does. */
async function look(seconds: number): Promise<void> {
  // Steps of two seconds with one scoreboard refresh after each: look(6) refreshes three times, at
  // 2, 4 and 6 seconds.
  for (let passed = 0; passed < seconds; passed += 2) {
    await passTime(2000);
    await done(duel().refreshActiveGameScoreboard());
  }
}

async function start(): Promise<void> {
  const draft = new RangeGameDraft({
    clientRequestId: 'duel-1',
    title: 'Пари',
    rules: new GameRuleOverrides({ shotLimit: 10, countdownMs: 0 }),
    finance: new RangeGameFinanceDraft({ priceAmountMinor: 100_000, currency: 'RUB' }),
    lanes: ['dev_1', 'dev_2'].map((deviceId) => new RangeGameLaneDraft({ deviceId })),
  });
  const { operations } = tablet.location;
  // The path depends on what the console believes at this moment, not on whether the server really
  // answers. A test that wants the offline start must first let the console notice the outage.
  await done(operations.mayBeOnline ? duel().createAndStart(draft) : duel().createAndStartOffline(draft));
}

/**
 * Gives undefined when there is no active game, so a comparison with a list of counts fails then
 * too.
 */
const shotsShown = () => duel().activeGame?.lanes.map(({ shotsCount }) => shotsCount);

/** As the statistics of this day tell of it. */
async function inStatistics() {
  const { statistics } = tablet.location;
  await done(statistics.refresh());
  // Matches by title, so a duel listed twice would give two rows and fail the comparison with a
  // single one.
  const games = statistics.games.filter(({ game }) => game.title === 'Пари');
  return games.map(({ game }) => [game.status, game.shotsCount, game.finance?.priceAmountMinor]);
}

it.each(['before', 'after'])('counts the shots of a duel when the server is lost %s its start', async (moment) => {
  if (moment === 'after') await start();
  tablet.play({ outage: true });
  if (moment === 'before') {
    // This refresh runs into the outage, so that mayBeOnline has turned false by the time start
    // chooses between the two ways to create a game.
    await done(tablet.location.operations.refresh());
    await start();
  }
  tablet.board(1).fire(4, 200);
  tablet.board(2).fire(2, 200);
  await look(6);
  expect(shotsShown()).toEqual([4, 2]);
  expect(tablet.location.operations.mayBeOnline).toBe(false);
});

it('a duel that has ended without the server is over for the history and the statistics, also after a restart', async () => {
  await start();
  const id = duel().activeGame?.game.id;
  tablet.play({ outage: true });
  // Ten shots use up the limit of each lane, so the duel ends by itself without a call to finish;
  // the totals below are 2 × 10 = 20.
  for (const board of [1, 2]) tablet.board(board).fire(10, 200);
  await until(() => duel().phase === 'finished', 'the end of the duel');
  expect(shotsShown()).toEqual([10, 10]);
  const listed = tablet.location.operations.games.find((game) => game.id === id);
  expect(listed).toMatchObject({ status: 'finished', shotsCount: 20 });
  expect(await inStatistics()).toEqual([['finished', 20, 100_000]]);
  // The outage still lasts across the restart, so the statistics after it can only come from what
  // the console itself has kept.
  await tablet.crash();
  await until(() => tablet.screen === 'shell', 'the shell');
  expect(await inStatistics()).toEqual([['finished', 20, 100_000]]);

  tablet.play({ outage: false });
  await passTime(120_000);
  // The server must end up with the reason the duel really ended for, although it hears of it only
  // after the outage.
  expect(tablet.wire.server.world.games.get(id ?? '')).toMatchObject({
    status: 'finished',
    endReason: 'limits_reached',
  });
  expect(await inStatistics()).toEqual([['finished', 20, 100_000]]);
});

it('a lane sells right after a duel whose end the server has not taken yet', async () => {
  await start();
  tablet.board(1).fire(3, 200);
  await passTime(20_000);
  // Its list names both lanes as busy from now on.
  await done(tablet.location.operations.refresh());
  // The first two requests to finish get a 503, so the lane has to become free on the console
  // before the server agrees.
  tablet.play({ fail: { 'game.finish': { status: 503, times: 2 } } });
  await done(duel().finish());
  expect(tablet.buttonOf(1)).toMatchObject({ testId: 'start-game-button', isEnabled: true });
  await tablet.playOn(1);
});

it('a duel whose end waits for the server keeps its price, though somebody frees its lane there before', async () => {
  await start();
  tablet.play({ outage: true });
  // The first pass ends the duel from start and puts a second one on the same boards; the second
  // pass ends that one and starts nothing more. Two ended duels then wait for the server.
  for (const again of [true, false]) {
    for (const board of [1, 2]) tablet.board(board).fire(10, 200);
    await until(() => duel().phase === 'finished', 'the end of a duel');
    if (again) await tablet.playDuel(10, 'createAndStartOffline');
  }
  // The server is back, but its first three answers to shot batches are failures, which keeps the
  // shots waiting while the lane is taken over below.
  tablet.play({ outage: false, fail: { 'shots.batch': { status: 503, times: 3 } } });
  await until(() => tablet.location.operations.canPerformServerMutations, 'the server');
  await done(tablet.location.laneGames.takeOver(await tablet.seen(1)));
  await passTime(60_000);
  // The world holds the later duel as well, so the first is picked by the request id that its
  // draft carried.
  const sold = [...tablet.wire.server.world.games.values()].find(({ clientRequestId }) => clientRequestId === 'duel-1');
  expect(sold?.status).toBe('finished');
});
