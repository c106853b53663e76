/*
 * Checks what a console says about the winner of a duel, above all when it may not name one: hits
 * still on their way, a hub that was away, refused or unplaced hits, foreign shots, or no target
 * to hit. Real shots are played on simulated boards, with or without a target address, and the
 * texts of the card are compared. The helpers build on each other: `atWork` gives a tablet with
 * hub and two guns, `end` waits for the last shot, `final` for the count of the hits. Many tests
 * read the result again after a crash, because it must not change with the page.
 */
import { usualFallMs } from '@sim/hub/target/fall-time';
import { cabinetsOf } from '@sim/server/targets/targets';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { fakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { resultOf } from '@/features/range/presentation/games/game-result';
import { duelOutcome, missingHits } from '@/features/range/presentation/games/game-texts';
import { done } from '@/features/range/testing/game-tablet';
import { weathers } from '@/platform/sim/weather';
import { WholeConsole } from './whole-console';

let tablet: WholeConsole;

beforeEach(fakeTime);
// The tablet ends while time is still simulated; only then does the hub lose its power and the
// real clock return.
afterEach(async () => {
  await tablet.end();
  tablet.hub?.switchPower(false);
  vi.useRealTimers();
});

async function atWork(): Promise<void> {
  tablet = await WholeConsole.signedIn('operator');
  await ready();
}

/**
 * The hub and both guns have to be there before a duel begins. It is separate from `atWork` for
 * tests that prepare the server before the sign-in.
 */
async function ready(): Promise<void> {
  await tablet.withHub();
  for (const board of [1, 2]) await tablet.seen(board);
}

/**
 * The duel ends by itself when both guns have used up their shots: playDuel(2) needs four shots in
 * all, hits or not. The hits may still be in counting at this point.
 */
async function end(): Promise<string> {
  const { orchestrator } = tablet.location;
  await until(() => orchestrator.phase === 'finished', 'the end of the duel');
  return orchestrator.activeGame?.game.id ?? expect.fail();
}

/** What the card says, line by line. */
function card({ orchestrator, hits } = tablet.location, shown = orchestrator.activeGame): readonly string[] {
  // Without an outcome in words the kind of the result stands in the first line, such as
  // 'counting'. The lines after it tell of missing hits, so a clear winner leaves exactly one
  // line.
  const { detail, result, tally } = resultOf(shown ?? expect.fail(), hits);
  return [duelOutcome(detail.lanes, result) ?? result.kind, ...missingHits(tally)];
}

/**
 * Takes the console as a parameter because a second one is asked as well. The games are sorted in
 * a copy, newest first, and the detail of the first is loaded before its card is read.
 */
async function lastOfHistory({ location }: WholeConsole): Promise<readonly string[]> {
  const { operations } = location;
  const { id } = operations.games.toSorted((a, b) => Number(b.createdAt) - Number(a.createdAt))[0] ?? expect.fail();
  return card(location, await done(operations.loadGameDetailInBackground(id)));
}

/**
 * May be called repeatedly for the same duel: the phase is still 'finished', and only a count that
 * has begun anew is waited for.
 */
async function final(): Promise<readonly string[]> {
  const id = await end();
  await until(() => !tablet.location.hits.isCounting(id), 'the result');
  return card();
}

it('a duel that was played without the server has its winner when the server knows it', async () => {
  await atWork();
  // Set before the duel, with half a minute to notice it, so that the game is created and played
  // to its end without the server.
  tablet.play({ outage: true });
  await passTime(30_000);
  await tablet.playDuel(1, 'createAndStartOffline');
  await tablet.shoot(1, 1);
  await tablet.shoot(2);
  await end();
  tablet.play({ outage: false });
  expect(await final()).toEqual([expect.stringMatching(/ победил · 1 очков$/)]);
});

it('nobody is named after a restart until it is known which hits are still on their way', async () => {
  await atWork();
  await tablet.playDuel(1, 'createAndStartOffline');
  await tablet.shoot(1, 1);
  await tablet.shoot(2);
  const id = await end();
  // From here on the storage and the server take their time, so that the new start has a phase in
  // which the hits are not yet known.
  tablet.weather = weathers.ordinary;
  await tablet.crash();
  // Steps of one millisecond catch the location as soon as its runtime exists. A longer wait could
  // step over the moment in which the hits are still being counted.
  while (!tablet.application.user?.location.runtime) await passTime(1);
  const { hits } = tablet.location;
  expect(hits.isCounting(id)).toBe(true);
  await until(() => !hits.isCounting(id), 'the result');
  await tablet.atLocation('loc_arena');
  expect(await lastOfHistory(tablet)).toEqual(['Привод 1 победил · 1 очков']);
});

it('nobody is named, and no draw, while the location is being read when the last hit is counted', async () => {
  await atWork();
  // An answer takes 150 ms and the loop below looks every 10 ms, so the card is seen about 15
  // times while one answer is on its way.
  tablet.weather = { ...weathers.ordinary, answerMs: [150, 150] };
  await tablet.playDuel(2);
  await tablet.shoot(1, 1);
  await tablet.shoot(1, 2);
  await tablet.shoot(2, 3);
  await tablet.shoot(2);
  const id = await end();
  const { hits, operations } = tablet.location;
  while (hits.isCounting(id)) {
    expect(card()).toEqual(['counting']);
    // A new reading is started whenever the last one is done, so that the end of the counting
    // falls into a reading.
    if (operations.state === 'ready') void operations.refresh();
    await passTime(10);
  }
  expect(card()).toEqual(['Привод 1 победил · 2 очков']);
});

it.each(['createAndStart', 'createAndStartOffline'] as const)(
  'a duel whose hub was away says that hits are missing, also after a restart: %s',
  async (start) => {
    await atWork();
    await tablet.playDuel(2, start);
    await tablet.shoot(1, 1);
    // The hub has told of the hit at target 1 and of none after it. The other three shots still
    // use up the duel, so it ends as usual.
    tablet.hub?.switchPower(false);
    await tablet.shoot(1, 2);
    for (const address of [3, 4]) await tablet.shoot(2, address);
    await end();
    const said = [
      'Победитель не определён',
      'Target Hub не на связи. Попадания засчитаются, когда он вернётся, если он не на другом планшете.',
    ];
    expect(await final()).toEqual(said);
    // A reconnect and then a crash: neither may turn the unknown result into a winner.
    await done(tablet.user.reconnect());
    await tablet.crash();
    await tablet.atLocation('loc_arena');
    await until(() => tablet.location.operations.games.length > 0, 'the history');
    expect(await lastOfHistory(tablet)).toEqual(said);

    // A second console on the same server has only what the server knows, which is the one hit
    // that was told. It therefore says who is ahead with 1 : 0 and does not speak of a winner.
    const phone = await WholeConsole.signedIn('owner', tablet);
    expect(await lastOfHistory(phone)).toEqual(['Впереди Привод 1 · 1 : 0']);
    await phone.end();
  },
);

it('nobody has won a duel that was cancelled', async () => {
  await atWork();
  await tablet.playDuel(2);
  await tablet.shoot(1, 1);
  // Gun 1 is ahead with one hit when the game is cancelled, and still the card must not name it.
  await done(tablet.location.orchestrator.cancel());
  await end();
  expect(card()).toEqual(['Игра отменена']);
});

it('nobody has won a close duel beside guns of which this console knows nothing', async () => {
  await atWork();
  await tablet.playDuel(2);
  // Of the five targets the first three are skipped, which leaves two. The loop therefore fires
  // both shots of gun 1, and beside each of them a target falls 250 ms later at which nobody here
  // had aimed.
  const [, , , ...others] = tablet.hub?.bus.targets ?? [];
  for (const { drive } of others) {
    setTimeout(() => drive.hit(), 250);
    await tablet.shoot(1, drive === others[0]?.drive ? 1 : undefined);
  }
  for (const address of [undefined, undefined]) await tablet.shoot(2, address);
  expect(await final()).toEqual(['Победитель не определён', expect.stringContaining('от чужих выстрелов')]);
});

/** The hub leaves after the first shot, and stays away for longer than anybody waits for the result. */
async function playWithoutHub(): Promise<string> {
  // In truth it ends 2 : 1. Gun 1 hits target 1 with the hub and target 2 without it, gun 2 hits
  // target 3 and then misses. The console has heard of the first hit alone.
  await tablet.playDuel(2);
  await tablet.shoot(1, 1);
  // Time for the hub to tell of the first hit before it goes.
  await passTime(1000);
  // Out of reach but still running, so it can tell of the later hits when it is back; switching
  // its power off would be another case.
  tablet.hub?.radio.moveInRange(false);
  await tablet.shoot(1, 2);
  await tablet.shoot(2, 3);
  await tablet.shoot(2);
  const id = await end();
  expect(await final()).toEqual([
    'Победитель не определён',
    'Target Hub не на связи. Попадания засчитаются, когда он вернётся, если он не на другом планшете.',
  ]);
  await passTime(60_000);
  return id;
}

it('a duel whose hub was away has its winner when that is back', async () => {
  await atWork();
  const id = await playWithoutHub();
  tablet.hub?.radio.moveInRange(true);
  // The returning hub makes the console count anew. Without this wait `final` could read the old
  // result, as nothing would be in counting yet.
  await until(() => tablet.location.hits.isCounting(id), 'the hits');
  expect(await final()).toEqual(['Привод 1 победил · 2 очков']);
});

/**
 * The tablet's own radio has to be off before the hub comes into reach, or the tablet could hear
 * the hits first. It is switched on again when the other console has gone.
 */
async function tellAnotherConsole(): Promise<void> {
  tablet.radio.switchAdapter('off');
  tablet.hub?.radio.moveInRange(true);
  const other = await WholeConsole.signedIn('admin', tablet);
  await other.withHub();
  // What the hub told shortly before a link ended it tells again.
  await passTime(5000);
  await other.end();
  tablet.radio.switchAdapter('on');
}

/**
 * The number of unchecked shots is left open, as the tests that share this text lose different
 * numbers of them.
 */
const notAllCounted = [
  'Победитель не определён',
  expect.stringMatching(/^Не проверено: . выстрел\S*\. Target Hub был не на связи\.$/),
];

// In both cases the hub comes back without the hits for this console. That it is there again must
// not be taken for proof that nobody hit anything.
it.each([
  ['starts anew', async () => tablet.hub?.restart()],
  ['tells another console', tellAnotherConsole],
])('nobody has won a duel whose hub was away and then %s, also after a restart', async (_, happens) => {
  await atWork();
  const id = await playWithoutHub();
  await happens();
  tablet.hub?.radio.moveInRange(true);
  // The wait is for the hub and not for the count: as long as the hub is awaited the card shows
  // another reason.
  await until(() => !tablet.location.hits.tallyOf(id)?.isHubAwaited, 'the hub');
  expect(await final()).toEqual(notAllCounted);
  await tablet.crash();
  await tablet.atLocation('loc_arena');
  // What was never told has to be known after the restart as well, otherwise the duel would look
  // fully counted.
  await until(() => tablet.location.hits.tallyOf(id)?.untold !== undefined, 'what is known of the game');
});

it('a duel has its winner though the link of the hub broke while that told of a hit', async () => {
  await atWork();
  // What the hub tells waits for a tick of the radio.
  tablet.weather = { ...weathers.fair, intervalMs: [50, 50] };
  // The link is dropped and made again so that the new one runs under the weather just set.
  tablet.hub?.radio.dropLink();
  await tablet.withHub();
  await tablet.playDuel(2);
  await tablet.shoot(1, 1);
  // The target falls after usualFallMs and the link breaks one millisecond later. With 50 ms
  // between the ticks, the news of the fall is then still waiting to be sent.
  setTimeout(() => tablet.hub?.radio.dropLink(), usualFallMs + 1);
  await tablet.shoot(1, 2);
  await tablet.shoot(2);
  await tablet.shoot(2, 3);
  expect(await final()).toEqual(['Привод 1 победил · 2 очков']);
});

it('a duel is no draw when its hit was told to another console, before this one noticed that it had lost the hub', async () => {
  await atWork();
  // A lost link goes unnoticed for 10 seconds. The duel is over before that, so this console still
  // believes that the hub would have told it of a hit.
  tablet.weather = { ...weathers.fair, silentMs: [10_000, 10_000] };
  tablet.hub?.radio.dropLink();
  await tablet.withHub();
  await tablet.playDuel(1);
  tablet.hub?.radio.dropLink();
  await tablet.shoot(1, 1);
  await tablet.shoot(2);
  const id = await end();
  await tellAnotherConsole();
  // Compared with false on purpose: a tally that does not exist yet must not end the wait.
  await until(() => tablet.location.hits.tallyOf(id)?.isHubAwaited === false, 'the hub');
  expect(await final()).toEqual(notAllCounted);
});

it('a duel without a standing target says so before it begins, and names nobody', async () => {
  await atWork();
  const { toHit } = tablet.location.targets;
  expect(toHit.count).toEqual({ standing: 5, all: 5 });
  // All targets lie down before the duel. The shots at addresses 1 and 2 then find nothing that
  // could fall.
  for (const { drive } of tablet.hub?.bus.targets ?? []) drive.hit();
  await until(() => toHit.count?.standing === 0, 'targets that lie');
  await tablet.playDuel(1);
  await tablet.shoot(1, 1);
  await tablet.shoot(2, 2);
  const nobodyCould = ['Победитель не определён', 'Попасть было нельзя: ни одна мишень не стояла.'];
  expect(await final()).toEqual(nobodyCould);

  await tablet.playDuel(1);
  // The target at address 1 is the only one standing now. Gun 1 can score with it, gun 2 aims at
  // one that still lies, and so the second duel has a winner with one point.
  tablet.hub?.bus.targets[0]?.drive.raise();
  await until(() => toHit.count?.standing === 1, 'a target that stands');
  await tablet.shoot(1, 1);
  await tablet.shoot(2, 2);
  expect(await final()).toEqual(['Привод 1 победил · 1 очков']);
  expect(toHit.isHubAway).toBe(false);
  tablet.hub?.switchPower(false);
  await until(() => toHit.isHubAway, 'a hub that is missed');
});

it('a duel at a location without targets names nobody, also after a restart', async () => {
  tablet = new WholeConsole();
  const { world } = tablet.wire.server;
  // The cabinets go before the sign-in, so the console never reads a structure with targets in it.
  for (const { id } of cabinetsOf(world, 'loc_arena')) world.cabinets.delete(id);
  await tablet.signIn('operator');
  await tablet.atLocation('loc_arena');
  for (const board of [1, 2]) await tablet.seen(board);
  await until(() => tablet.location.targets.toHit.count?.all === 0, 'the structure');
  await tablet.playDuel(1);
  await tablet.crash();
  await tablet.atLocation('loc_arena');
  // The duel was begun before the crash and has to be running again before the guns fire.
  await until(() => tablet.location.orchestrator.phase === 'running', 'the duel');
  for (const board of [1, 2]) await tablet.shoot(board);
  expect(await final()).toEqual(['Победитель не определён', 'Попасть было нельзя: ни одна мишень не стояла.']);
});

it('a hit that the server refuses for good is missing in the result', async () => {
  await atWork();
  await tablet.playDuel(2);
  await tablet.shoot(1, 1);
  await tablet.shoot(1, 2);
  await tablet.shoot(2, 3);
  // One batch of hits is refused with 400, and `times: 1` lets later ones through. The hit must
  // stay missing even so, since this answer is final and is not tried again.
  tablet.play({ fail: { 'target.hit.batch': { status: 400, code: 'bad_request', times: 1 } } });
  await tablet.shoot(2);
  const refused = ['Победитель не определён', 'Сервер не принял: 1 попадание.'];
  expect(await final()).toEqual(refused);
  await tablet.crash();
  await tablet.atLocation('loc_arena');
  await until(() => tablet.location.operations.games.length > 0, 'the history');
  await passTime(1000);
  expect(await lastOfHistory(tablet)).toEqual(refused);
});

it('nobody waits for a gun on another lane that was silent before the duel', async () => {
  await atWork();
  await tablet.playOn(3);
  await tablet.shoot(3);
  // Gun 3 falls silent after a shot of its own, 10 seconds before the duel. It was away at the
  // beginning, so the result of lanes 1 and 2 must not wait for its memory.
  tablet.board(3).moveInRange(false);
  await passTime(10_000);
  await tablet.playDuel(1);
  await tablet.shoot(1, 1);
  await tablet.shoot(2);
  await end();
  // Three seconds have to be enough here; `final` would wait longer and hide a result that came
  // late.
  await passTime(3000);
  expect(card()).toEqual(['Привод 1 победил · 1 очков']);
});

it('a hit that either player may have made decides nothing, and is told of', async () => {
  await atWork();
  await tablet.playDuel(2);
  // Gun 2 fires just before the shot of gun 1 that brings target 1 down, so the hit could be that
  // of either. It also spends one of gun 2's two shots, which is why only one more follows below.
  expect(tablet.board(2).pullTrigger()).toBe(true);
  await tablet.shoot(1, 1);
  await tablet.shoot(1, 2);
  await tablet.shoot(2);
  expect(await final()).toEqual([
    'Победитель не определён',
    'Не засчитано: 1 попадание. Выстрелы были почти одновременно.',
  ]);
});

it('hits at a new location count as soon as somebody is there who may place its targets', async () => {
  tablet = new WholeConsole();
  const { world } = tablet.wire.server;
  for (const cabinet of cabinetsOf(world, 'loc_arena')) {
    // The structure stays, but the server no longer knows which hub and which hardware belong to
    // it. A hit can then be heard and yet has no target to be booked on.
    cabinet.hubSerial = undefined;
    for (const { targets } of cabinet.shelves)
      for (const target of targets) Object.assign(target, { hardwareUid: undefined, busAddress: undefined });
  }
  await tablet.signIn('operator');
  await tablet.atLocation('loc_arena');
  await ready();
  await tablet.playDuel(2);
  await tablet.shoot(1, 1);
  await tablet.shoot(1, 2);
  await tablet.shoot(2, 5);
  await tablet.shoot(2);
  const id = await end();
  await until(() => !tablet.location.hits.isCounting(id), 'the result');
  const reason = 'Ещё не засчитано: 3 попадания. Сервер не знает места мишени.';
  expect(card()).toEqual(['Победитель не определён', reason]);
  // Read anew at each call: the shots of this duel that have a target on the server.
  const hits = () => world.shots.filter(({ gameId, targetId }) => gameId === id && targetId !== undefined);
  expect(hits()).toEqual([]);

  // The operator leaves and the owner signs in on the same tablet. The waiting hits have to
  // outlast that change and then find their places.
  await done(tablet.user.logout());
  await tablet.signIn('owner');
  await tablet.atLocation('loc_arena');
  await until(() => hits().length === 3, 'the hits');
  // The bus addresses 1, 2 and 5 that were hit come out as the first two targets of one shelf and
  // the second of the next.
  expect(hits().map(({ targetId }) => targetId)).toEqual(['tgt_1_1_1', 'tgt_1_1_2', 'tgt_1_2_2']);
  expect(tablet.location.hits.tallyOf(id)?.unplaced).toBe(0);
});

it.each(['createAndStart', 'createAndStartOffline'] as const)(
  'a duel that was ended without a gun names nobody until that brings its last shots: %s',
  async (start) => {
    await atWork();
    // Ten shots each, of which only three are fired, so the duel cannot end by itself and has to
    // be finished by hand.
    await tablet.playDuel(10, start);
    await tablet.shoot(1, 1);
    // Gun 2 is out of reach before it fires. Its two hits are in its own memory, and the console
    // knows only the 1 : 0 of gun 1.
    tablet.board(2).moveInRange(false);
    await tablet.shoot(2, 2);
    await tablet.shoot(2, 3);
    await done(tablet.location.orchestrator.finishWithoutBoards());
    const said = ['Победитель не определён', expect.stringContaining('последние выстрелы допишем')];
    expect(await final()).toEqual(said);
    await done(tablet.user.reconnect());
    expect(await lastOfHistory(tablet)).toEqual(said);
    // Back in reach, the gun hands over its shots and the result turns round: 2 : 1 for gun 2, on
    // the card and in the history.
    tablet.board(2).moveInRange(true);
    await passTime(30_000);
    expect(await final()).toEqual(['Привод 2 победил · 2 очков']);
    expect(await lastOfHistory(tablet)).toEqual(['Привод 2 победил · 2 очков']);
  },
);

it.each(['createAndStart', 'createAndStartOffline'] as const)(
  'who has won is kept until somebody has read it, also when the page is killed at the end: %s',
  async (start) => {
    await atWork();
    await tablet.playDuel(2, start);
    await tablet.shoot(1, 1);
    await tablet.shoot(1, 2);
    await tablet.shoot(2, 3);
    await tablet.shoot(2);
    await end();
    // A killed page with ten seconds to settle afterwards. It returns the orchestrator of the new
    // page, as the earlier one belongs to the page that is gone.
    const startAnew = async () => {
      await tablet.crash();
      await tablet.atLocation('loc_arena');
      await passTime(10_000);
      return tablet.location.orchestrator;
    };
    const duel = await startAnew();
    // After the restart the duel is still there as finished, but its score counts as old until the
    // scoreboard has been read again.
    expect([duel.phase, duel.isScoreOld]).toEqual(['finished', true]);
    await done(duel.refreshActiveGameScoreboard());
    expect([duel.isScoreOld, await final()]).toEqual([false, ['Привод 1 победил · 2 очков']]);
    // Marks the result as read. After the next start there is no active game any more, whereas the
    // start before this had brought it back.
    duel.readResult('Привод 1 победил');
    await passTime(1000);
    expect((await startAnew()).activeGame).toBeUndefined();
  },
);
