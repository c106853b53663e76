/*
 * Shoots at simulated targets and checks which shot the server credits with which target. A board
 * reports its shots and the hub reports falls, and the console has to bring the two together, even
 * when the link, the server or the page fails in between. Most tests run beginDuel, then fireDuel
 * with a disturbance after the second shot, then settled, and compare results with
 * duelAtThreeTargets. shotsBefore separates the shots of the test from those already in the world,
 * so it has to be taken before anybody fires.
 */
import { SeedRandom } from '@sim/server/seed/random';
import { TestClient } from '@sim/server/test-client';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { hexUpper } from '@/core/bytes';
import { fakeTime } from '@/features/devices/testing/fake-time';
import { passTime, timerClock, until } from '@/features/devices/testing/simulated-fleet';
import { duelResult, GameRuleOverrides, RangeGameDraft, RangeGameLaneDraft } from '@/features/range/domain';
import { done, failureOf } from '@/features/range/testing/game-tablet';
import { weathers } from '@/platform/sim/weather';
import { WholeConsole } from './whole-console';

/**
 * Between the shot and the fall of the target; the order and closeness of the two is what links
 * them.
 */
const bulletMs = 30;
let tablet: WholeConsole;
let shotsBefore = 0;

beforeEach(async () => {
  fakeTime();
  tablet = await WholeConsole.signedIn();
  await tablet.withHub();
  shotsBefore = tablet.wire.server.world.shots.length;
});
afterEach(async () => {
  await tablet.end();
  // Real timers come back last, as ending the tablet still runs on simulated time.
  tablet.hub?.switchPower(false);
  vi.useRealTimers();
});

/** At a target, or at nothing. */
async function shoot(board: number, address?: number): Promise<void> {
  // A blocked board would not fire, so a test whose game has not begun fails here and not later at
  // a missing hit.
  expect(tablet.board(board).pullTrigger()).toBe(true);
  // Without an address no target is found, and the timer below does nothing: the shot is a miss.
  const target = tablet.hub?.bus.targets.find((each) => each.address === address);
  setTimeout(() => target?.drive.hit(), bulletMs);
  // Covers the flight of 30 ms and leaves a clear gap before the next shot, so that two shots do
  // not compete for one fall.
  await passTime(1500);
}

async function beginDuel(shotLimit: number): Promise<void> {
  for (const board of [1, 2]) await tablet.seen(board);
  const lanes = ['dev_1', 'dev_2'].map((deviceId) => new RangeGameLaneDraft({ deviceId }));
  const rules = new GameRuleOverrides({ shotLimit });
  const { orchestrator } = tablet.location;
  // Not awaited, because the start needs simulated time, which until lets pass. Phase and both
  // boards are checked, as either can be ready before the other.
  void orchestrator.createAndStart(new RangeGameDraft({ clientRequestId: 'duel', rules, lanes }));
  await until(() => !tablet.isBlocked(1) && !tablet.isBlocked(2) && orchestrator.phase === 'running', 'a duel');
}

/** Of every shot of the day on the server: by which board, and at which target. */
function results(): readonly (readonly [string, string | undefined])[] {
  const { shots } = tablet.wire.server.world;
  // slice copies, so sorting leaves the server's own list alone. Sorting is needed because boards
  // may deliver late, and shots then arrive in another order than they were fired.
  return shots
    .slice(shotsBefore)
    .sort((a, b) => a.shotAt - b.shotAt)
    .map(({ event, targetId }) => [String(event.device_id), targetId] as const);
}

/**
 * Waits for exactly this number of shots with a target. Misses are not counted, so a shot at
 * nothing has to be checked through results.
 */
const settled = (hits: number) =>
  until(() => results().filter(([, target]) => target !== undefined).length === hits, `${hits} hits`);

const duelAtThreeTargets = [
  ['dev_1', 'tgt_1_1_1'],
  ['dev_2', 'tgt_1_1_2'],
  ['dev_1', 'tgt_1_1_3'],
  ['dev_2', undefined],
];

function setTabletForward(ms: number): void {
  // The real function is taken before the spy replaces it, or the mock would call itself.
  // Milliseconds become microseconds: one hour, 3,600,000 ms, adds 3,600,000,000 to the clock, and
  // the same amount is reported as assumed sleep.
  const { monotonicUs } = timerClock;
  vi.spyOn(timerClock, 'monotonicUs').mockImplementation(() => monotonicUs() + ms * 1000);
  vi.spyOn(timerClock, 'assumedSleepUs').mockReturnValue(ms * 1000);
  onTestFinished(() => void vi.restoreAllMocks());
}

/** On lanes that are free. */
async function failToStart(): Promise<void> {
  const { orchestrator } = tablet.location;
  const lanes = ['dev_3', 'dev_4'].map((deviceId) => new RangeGameLaneDraft({ deviceId }));
  const rules = new GameRuleOverrides({ shotLimit: 5 });
  const another = new RangeGameDraft({ clientRequestId: 'another', rules, lanes });
  // Passes only if the start is rejected; a second duel that did begin would fail the test.
  expect(await failureOf(orchestrator.createAndStart(another))).toBeDefined();
}

/**
 * Yields duelAtThreeTargets: board 1 hits targets 1 and 3, board 2 hits 2 and misses once. At two
 * shots each, the last one also ends the duel. What between does falls after two hits that may
 * already be known and before the two shots still to come.
 */
async function fireDuel(between = async () => {}): Promise<void> {
  await shoot(1, 1);
  await shoot(2, 2);
  await between();
  await shoot(1, 3);
  await shoot(2);
}

it('a duel is decided by the targets that fell', async () => {
  await beginDuel(2);
  await fireDuel();
  await settled(3);
  expect(results()).toEqual(duelAtThreeTargets);
  const { orchestrator } = tablet.location;
  await until(() => orchestrator.phase === 'finished', 'the end of the duel');
  // The hits are on the server by now, but the lanes show them only after the scoreboard has been
  // read again.
  await orchestrator.refreshActiveGameScoreboard();
  expect(orchestrator.activeGame?.lanes.map(({ hitsCount }) => hitsCount)).toEqual([2, 1]);
});

/** As people do: sometimes at the same moment as somebody else. */
function fireOn(board: number, random: SeedRandom): void {
  const fire = () => {
    if (tablet.board(board).pullTrigger()) fireOn(board, random);
  };
  setTimeout(fire, random.between(300, 1200));
}

it.each([3, 4, 12])(
  'a duel is decided within ten seconds beside others, with a slow server, a slow radio and a dead target: %i',
  async (seed) => {
    // Set before the restart, so that the new run already starts with answers that take 300 ms and
    // a radio that ticks every 50 ms.
    tablet.weather = { ...weathers.ordinary, answerMs: [300, 300], intervalMs: [50, 50] };
    await tablet.restart();
    await tablet.atLocation('loc_arena');
    await tablet.withHub();
    // None of the three targets that the duel hits, so its silence must not hold their result
    // back.
    tablet.hub?.bus.targets[3]?.switchPower(false);
    const others = [3, 4];
    for (const board of others) await tablet.playOn(board);
    await passTime(10_000);
    await beginDuel(2);
    // A stream of its own for each board and run, and the same one each time: seed 3 gives 33 and
    // 34, seed 12 gives 123 and 124.
    for (const board of others) fireOn(board, new SeedRandom(10 * seed + board));
    await fireDuel();
    const { orchestrator, hits } = tablet.location;
    await until(() => orchestrator.phase === 'finished', 'the end of the duel');
    const { game, lanes } = orchestrator.activeGame ?? expect.fail();
    // Checked before each second: after ten of them seconds is 10, and the test fails if the hits
    // are still being counted.
    for (let seconds = 0; hits.isCounting(game.id); seconds += 1) {
      expect(seconds).toBeLessThan(10);
      await passTime(1000);
    }
    // Read anew, because the counts of the lanes may have changed while the hits were being
    // counted.
    const played = orchestrator.activeGame?.lanes ?? expect.fail();
    const tally = hits.tallyOf(game.id);
    const counted = played.map(({ hitsCount }) => hitsCount);
    const result = duelResult(played, { isCounting: false, tally });
    // Others shoot at nearly the same moments, so a hit may stay in doubt. Without doubt the score
    // has to be exactly 2 to 1; with it the result may remain open, but may not name the wrong
    // winner.
    if (tally.inDoubt === 0) expect(counted).toEqual([2, 1]);
    if (result.kind !== 'open') expect(result).toMatchObject({ kind: 'won', winner: { id: lanes[0]?.id } });
  },
);

describe('a hit counts also when', () => {
  it('the hub was away while the target fell', async () => {
    await beginDuel(2);
    await fireDuel(async () => {
      // The first two falls happen with the hub in reach. The third happens while it is away, so
      // the hub has to keep it and tell it later.
      tablet.hub?.radio.moveInRange(false);
      await passTime(3000);
    });
    await until(() => tablet.location.orchestrator.phase === 'finished', 'the end of the duel');
    tablet.hub?.radio.moveInRange(true);
    // In short steps: the clocks are compared by how long the radio takes.
    while (tablet.location.targets.hub.link.phase !== 'ready') await passTime(1);
    await settled(3);
    expect(results()).toEqual(duelAtThreeTargets);
  });

  it('the link broke again while the hub told of it', async () => {
    const hub = tablet.hub ?? expect.fail();
    await tablet.playOn(1);
    // What the hub tells waits for a tick of the radio.
    tablet.weather = { ...weathers.fair, intervalMs: [50, 50] };
    // The target falls while the link is down. The hub then has to tell of it after the reconnect.
    hub.radio.dropLink();
    await shoot(1, 4);
    // Steps of 1 ms catch the moment at which the hub has begun to tell but not finished. A longer
    // step could jump over it, and the second break would come too late to matter.
    while (!hub.reporting) await passTime(1);
    hub.radio.dropLink();
    await passTime(10_000);
    await done(tablet.location.laneGames.stop(await tablet.seen(1)));
    await settled(1);
    expect(results()).toEqual([['dev_1', 'tgt_1_2_1']]);
  });

  it('the server was away until after the game', async () => {
    await beginDuel(2);
    // The server is lost in the middle of the duel, so the last two shots and the end of the game
    // must wait on the tablet.
    await fireDuel(async () => tablet.play({ outage: true }));
    await passTime(20_000);
    tablet.play({ outage: false });
    await settled(3);
    expect(results()).toEqual(duelAtThreeTargets);
  });

  it('the page was killed before it was settled', async () => {
    await beginDuel(2);
    // Away before the first shot: none of the falls is known to the page that is killed. The new
    // run has to remember the finished duel and fit all three falls to it when the hub returns.
    tablet.hub?.radio.moveInRange(false);
    await passTime(1000);
    await fireDuel();
    await until(() => tablet.location.orchestrator.phase === 'finished', 'the end of the duel');
    await tablet.crash();
    await tablet.atLocation('loc_arena');
    tablet.hub?.radio.moveInRange(true);
    await settled(3);
    expect(results()).toEqual(duelAtThreeTargets);
  });

  it('the page was killed while the server kept the result of another game back', async () => {
    await tablet.playOn(3);
    await beginDuel(2);
    await fireDuel();
    await until(() => tablet.location.orchestrator.phase === 'finished', 'the end of the duel');
    // Asking for a game now takes 19 seconds. The crash comes long before that, so the hit on lane
    // 3 falls and is lost from memory while the answer about the duel is still pending.
    tablet.play({ delay: { 'game.detail': 19_000 } });
    await settled(3);
    await passTime(2000);
    await shoot(3, 4);
    await passTime(3000);
    await tablet.crash();
    tablet.play({ delay: {} });
    await tablet.atLocation('loc_arena');
    await done(tablet.location.laneGames.stop(await tablet.seen(3)));
    await settled(4);
    // The fourth hit belongs to lane 3, whose game outlived the crash and is stopped only now.
    expect(results()).toEqual([...duelAtThreeTargets, ['dev_3', 'tgt_1_2_1']]);
  });

  it('the page was killed while the board had still to tell its shots', async () => {
    await tablet.playOn(1);
    // The board still fires without a link, but the console has no shot yet to which the fall
    // could belong. It has to store the fall by itself.
    tablet.board(1).moveInRange(false);
    await shoot(1, 4);
    // The console has heard of the fall, and nobody tells it again.
    tablet.hub?.radio.moveInRange(false);
    await tablet.crash();
    tablet.board(1).moveInRange(true);
    await tablet.atLocation('loc_arena');
    const board = await tablet.seen(1);
    // Time for the board to tell its shot before the stop ends the game.
    await passTime(3000);
    await done(tablet.location.laneGames.stop(board));
    await settled(1);
    expect(results()).toEqual([['dev_1', 'tgt_1_2_1']]);
  });

  it.each([
    ['the page was killed in the middle of the game', () => tablet.crash()],
    ['the hub started anew in the middle of the game', async () => tablet.hub?.restart()],
  ])('%s', async (_, happens) => {
    await beginDuel(2);
    await fireDuel(async () => {
      await passTime(3000);
      await happens();
      await tablet.atLocation('loc_arena');
      // The last two shots are fired only with the hub ready again. Short steps, as the comparison
      // of clocks depends on the time that the radio takes.
      while (tablet.location.targets.hub.link.phase !== 'ready') await passTime(1);
    });
    await settled(3);
    expect(results()).toEqual(duelAtThreeTargets);
  });

  it('somebody hangs its target elsewhere from another console in the middle of the duel', async () => {
    // The owner's console would tell the server itself.
    await done(tablet.user.logout());
    await tablet.signIn('operator');
    await tablet.atLocation('loc_arena');
    await tablet.withHub();
    await beginDuel(2);
    await fireDuel(async () => {
      const target = tablet.hub?.bus.targets[2] ?? expect.fail();
      // First the target itself gets its new place, then another console tells the server. The
      // duel's own console has to learn of it from outside.
      target.location = { cabinet: 1, shelf: 2, position: 3 };
      target.changed.emit();
      const other = await TestClient.signedIn('owner@range.test', tablet.wire.server);
      await other.call('target.hardware.bind', {
        ...{ organization_id: 'org_demo', location_id: 'loc_arena', hub_serial_number: 'KTH-0001' },
        ...{ hardware_uid: hexUpper(target.uid), rs485_address: target.address },
        ...{ cabinet_number: 1, shelf_number: 2, target_number: 3 },
      });
      await passTime(2000);
    });
    await settled(3);
    // with returns a copy, so the shared list stays as it is. Only the third shot, fired after the
    // move, counts at the new place; the two before keep theirs.
    expect(results()).toEqual(duelAtThreeTargets.with(2, ['dev_1', 'tgt_1_2_3']));
  });

  // A quarter of a second is far more than the 30 ms between shot and fall. If the correction
  // moved the time of one and not of the other, they would no longer fit together.
  it.each([
    ['the server corrects the clock of the console by a quarter of a second', () => tablet.play({ clock: 250 })],
    ['a duel that somebody wanted beside it could not start', () => failToStart()],
  ])('%s', async (_, happens) => {
    await beginDuel(2);
    await fireDuel(async () => {
      await happens();
      await done(tablet.user.reconnect());
    });
    await settled(3);
    expect(results()).toEqual(duelAtThreeTargets);
  });

  it.each([
    ['a target is dead', () => tablet.hub?.bus.targets[3]?.switchPower(false)],
    ['the hub was out of reach by then', () => tablet.hub?.radio.moveInRange(false)],
  ])('the next person signs in right after it, and %s', async (_, happens) => {
    await beginDuel(2);
    // Happens before the third target falls. In the second case this console therefore signs out
    // without having heard of that fall.
    await fireDuel(async () => happens());
    await until(() => tablet.location.orchestrator.phase === 'finished', 'the end of the duel');
    await done(tablet.user.logout());
    tablet.hub?.radio.moveInRange(true);
    // Another person than the one who played. The hits must still be settled, from what the tablet
    // kept and what the hub tells now.
    await tablet.signIn('tech');
    await settled(3);
    expect(results()).toEqual(duelAtThreeTargets);
  });

  it('the game was ended from another console while this one started anew', async () => {
    // With three shots each, one is left on both boards after fireDuel. The duel is still running,
    // so that the other console can be the one to end it.
    await beginDuel(3);
    await fireDuel();
    const { id: game_id } = tablet.location.orchestrator.activeGame?.game ?? expect.fail();
    const other = await TestClient.signedIn('admin@range.test', tablet.wire.server);
    const place = { organization_id: 'org_demo', location_id: 'loc_arena' };
    await other.call('game.finish', { ...place, game_id, client_event_id: 'other', reason: 'manual' });
    await tablet.crash();
    await tablet.atLocation('loc_arena');
    await settled(3);
    expect(results()).toEqual(duelAtThreeTargets);
  });

  it('the tablet sets its own clock forward, which looks like a sleep', async () => {
    await tablet.playOn(1);
    for (let shot = 0; shot < 12; shot += 1) {
      if (shot === 4) setTabletForward(3_600_000);
      // The addresses go round from 1 to 4: shot 4, the one after the jump, is at target 1 again.
      await shoot(1, 1 + (shot % 4));
      // A target that lies cannot fall again, and from the fifth shot on each is needed a second
      // time.
      for (const { drive } of tablet.hub?.bus.targets ?? []) if (!drive.raised) drive.raise();
      await passTime(1000);
    }
    const { laneGames } = tablet.location;
    // Nor does it take time from the game.
    expect(laneGames.games.find((game) => game.hasActiveGame)?.elapsedMilliseconds).toBeLessThan(60_000);
    await done(laneGames.stop(await tablet.seen(1)));
    await settled(12);
  });

  it('the game was played on the tablet alone', async () => {
    await tablet.playOn(1);
    await shoot(1, 4);
    await shoot(1);
    const board = await tablet.seen(1);
    // Not awaited: settled lets the time pass in which the stop and the delivery are done.
    void tablet.location.laneGames.stop(board);
    await settled(1);
    expect(results()).toEqual([
      ['dev_1', 'tgt_1_2_1'],
      ['dev_1', undefined],
    ]);
  });
});

it('nobody has won a duel before the server knows its hits, also for a console that has started anew', async () => {
  await beginDuel(2);
  await fireDuel(async () => tablet.play({ outage: true }));
  const { orchestrator } = tablet.location;
  await until(() => orchestrator.phase === 'finished', 'the end of the duel');
  // Kept before the crash, since the new run is asked about the hits of this very game.
  const { id } = orchestrator.activeGame?.game ?? expect.fail();
  await passTime(10_000);
  await tablet.crash();
  await until(() => tablet.screen === 'shell', 'the console');
  // The new run has to know again that hits are outstanding. Were it to forget them, it would show
  // a winner from an unfinished count.
  await until(() => tablet.location.hits.isCounting(id), 'the hits that wait');
  tablet.play({ outage: false });
  await until(() => !tablet.location.hits.isCounting(id), 'the result');
  expect(results()).toEqual(duelAtThreeTargets);
});

describe('hits are settled', () => {
  it('although a target is out for repair', async () => {
    // Changes the server's answer only; the console learns of it through the load that follows.
    tablet.wire.change('target.layout', ({ data }) => {
      data.cabinets[0].shelves[1].targets[1].status = 'maintenance';
    });
    await tablet.location.targets.management.load();
    tablet.hub?.bus.targets[4]?.switchPower(false);
    await beginDuel(2);
    await fireDuel();
    await settled(3);
    expect(results()).toEqual(duelAtThreeTargets);
  });

  it('although a target is dead', async () => {
    await beginDuel(2);
    tablet.hub?.bus.targets[3]?.switchPower(false);
    await fireDuel();
    await settled(3);
    expect(results()).toEqual(duelAtThreeTargets);
  });

  it('although another one was at a target that the server does not know, and the hub is searched once for that', async () => {
    tablet.wire.change('target.layout', ({ data }) => {
      const [target] = data.cabinets[0].shelves[0].targets;
      // Without these two the fall of this target has no place on the server.
      Object.assign(target, { hardware_uid: null, controller_channel: null });
    });
    await tablet.location.targets.management.load();
    await beginDuel(2);
    await fireDuel();
    // Two and not three: the first shot is settled as well, but without a target, as its result
    // below shows.
    await settled(2);
    expect(results()).toEqual([['dev_1', undefined], ...duelAtThreeTargets.slice(1)]);
    // Watched only from here on, when any search for the unknown target has been made. A further
    // fall must not start another one within two minutes.
    const rescan = vi.spyOn(tablet.hub?.watch ?? expect.fail(), 'rescan');
    tablet.hub?.bus.targets[4]?.drive.hit();
    await passTime(120_000);
    expect(rescan).not.toHaveBeenCalled();
  });
});

it('test cycles leave nothing behind but what the server was told', async () => {
  const { hub } = tablet.location.targets;
  void hub.targets.commands.runTargetCycles(2, 3000);
  await until(() => hub.targets.nodes.get(2)?.status?.operation === 'cycle', 'the test series');
  await passTime(60_000);
  expect(tablet.hub?.bus.targets[1]?.drive.cycles.completed).toBeGreaterThan(50);
  // More than fifty falls in a minute, yet fewer than ten kept: evidence has to be dropped as it
  // is dealt with, or a long test series would fill the journal.
  expect(hub.journal.evidence.fallCount).toBeLessThan(10);
  expect(hub.lastError).toBeUndefined();
});

it('the targets of the last day can be moved after a start without the server', async () => {
  tablet.play({ outage: true });
  await tablet.restart();
  await until(() => tablet.screen === 'shell', 'the console');
  // The hub is reached by radio and needs no server, but the console must know its targets from
  // what the last run has stored.
  await tablet.withHub();
  const { hub } = tablet.location.targets;
  void hub.targets.commands.runTargetCommand(2, 17);
  // Looks at the drive of the simulated target itself, so a command that was only accepted by the
  // console does not suffice.
  await until(() => tablet.hub?.bus.targets[1]?.drive.raised === false, 'the target to fall');
});
