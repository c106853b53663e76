/*
 * Checks that a hit still reaches the right target when something goes wrong between the shot and
 * the server's answer. A duel or a single game is played, the hub, board, server, page or
 * signed-in person is disturbed at a chosen moment, and then the hits must settle. `DayAtTargets`
 * provides the day and its console before each test. The order of steps within a test is what
 * makes the trouble: moving a disturbance before or after the shots tests something else.
 */
import { TestClient } from '@sim/server/test-client';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { hexUpper } from '@/core/bytes';
import { passTime, timerClock, until } from '@/features/devices/testing/simulated-fleet';
import { GameRuleOverrides, RangeGameDraft, RangeGameLaneDraft } from '@/features/range/domain';
import { done, failureOf } from '@/features/range/testing/game-tablet';
import { HitStore } from '@/features/targets/hardware/data/evidence/hit-store';
import { weathers } from '@/platform/sim/weather';
import type { WholeConsole } from '../whole-console';
import { DayAtTargets, duelAtThreeTargets } from './day-at-targets';

let day: DayAtTargets;
let tablet: WholeConsole;
DayAtTargets.forEachTest((begun) => {
  day = begun;
  tablet = begun.tablet;
});

/**
 * Moves the tablet's monotonic clock ahead and reports the same span as assumed sleep, so the jump
 * looks like a sleep. Both are in microseconds: 3,600,000 ms becomes 3,600,000,000.
 */
function setTabletForward(ms: number): void {
  // The real function is taken before it is replaced. Calling it through `timerClock` inside the
  // mock would call the mock again without end.
  const { monotonicUs } = timerClock;
  vi.spyOn(timerClock, 'monotonicUs').mockImplementation(() => monotonicUs() + ms * 1000);
  vi.spyOn(timerClock, 'assumedSleepUs').mockReturnValue(ms * 1000);
  // `timerClock` is shared, so the mocks have to be undone for the tests that follow.
  onTestFinished(() => void vi.restoreAllMocks());
}

/** On lanes that are free. */
async function failToStart(): Promise<void> {
  const { orchestrator } = tablet.location;
  const lanes = ['dev_3', 'dev_4'].map((deviceId) => new RangeGameLaneDraft({ deviceId }));
  const rules = new GameRuleOverrides({ shotLimit: 5 });
  const another = new RangeGameDraft({ clientRequestId: 'another', rules, lanes });
  // The failure is asserted here, because a game that did start would not be the trouble the test
  // is about.
  expect(await failureOf(orchestrator.createAndStart(another))).toBeDefined();
}

describe('a hit counts also when', () => {
  it('the hub was away while the target fell', async () => {
    await tablet.playDuel(2);
    await day.fireDuel(async () => {
      // The hub goes out of reach during the duel and returns after its end, so the later falls
      // have to be learned from the hub afterwards.
      tablet.hub?.radio.moveInRange(false);
      await passTime(3000);
    });
    await until(() => tablet.location.orchestrator.phase === 'finished', 'the end of the duel');
    tablet.hub?.radio.moveInRange(true);
    // In short steps: the clocks are compared by how long the radio takes.
    while (tablet.location.targets.hub.link.phase !== 'ready') await passTime(1);
    await day.settled(3);
    expect(day.results).toEqual(duelAtThreeTargets);
  });

  it('the link broke again while the hub told of it', async () => {
    const hub = tablet.hub ?? expect.fail();
    await tablet.playOn(1);
    // What the hub tells waits for a tick of the radio.
    tablet.weather = { ...weathers.fair, intervalMs: [50, 50] };
    // The link is broken before the shot, so the fall can be told only after the hub has connected
    // again.
    hub.radio.dropLink();
    await tablet.shoot(1, 4);
    // Steps of one millisecond catch the hub while it is telling, and the second break then cuts
    // that off. Longer steps could miss the moment.
    while (!hub.reporting) await passTime(1);
    hub.radio.dropLink();
    await passTime(10_000);
    // A game on a single board does not end like the duels, so it is stopped by hand, after the
    // board has been seen again.
    await done(tablet.location.laneGames.stop(await tablet.seen(1)));
    await day.settled(1);
    expect(day.results).toEqual([['dev_1', 'tgt_1_2_1']]);
  });

  it('the server was away until after the game', async () => {
    await tablet.playDuel(2);
    // The outage lasts from the middle of the duel until 20 seconds after the firing, so nothing
    // can be settled in between.
    await day.fireDuel(async () => tablet.play({ outage: true }));
    await passTime(20_000);
    tablet.play({ outage: false });
    await day.settled(3);
    expect(day.results).toEqual(duelAtThreeTargets);
  });

  it('the page was killed before it was settled', async () => {
    await tablet.playDuel(2);
    // The hub is gone before the first shot and comes back only to the new page. The page that ran
    // the duel never hears of the falls from it.
    tablet.hub?.radio.moveInRange(false);
    await passTime(1000);
    await day.fireDuel();
    await until(() => tablet.location.orchestrator.phase === 'finished', 'the end of the duel');
    await tablet.crash();
    await tablet.atLocation('loc_arena');
    tablet.hub?.radio.moveInRange(true);
    await day.settled(3);
    expect(day.results).toEqual(duelAtThreeTargets);
  });

  it('the page was killed while the server kept the result of another game back', async () => {
    // Board 3 starts its own game before the duel, and this is the game whose hit must not be
    // lost.
    await tablet.playOn(3);
    await tablet.playDuel(2);
    await day.fireDuel();
    await until(() => tablet.location.orchestrator.phase === 'finished', 'the end of the duel');
    // The delay starts after the duel has finished and is lifted after the crash, so the page is
    // killed with slow answers still in force.
    tablet.play({ delay: { 'game.detail': 19_000 } });
    await day.settled(3);
    await passTime(2000);
    await tablet.shoot(3, 4);
    await passTime(3000);
    await tablet.crash();
    tablet.play({ delay: {} });
    await tablet.atLocation('loc_arena');
    await done(tablet.location.laneGames.stop(await tablet.seen(3)));
    // Three hits of the duel and one of board 3.
    await day.settled(4);
    expect(day.results).toEqual([...duelAtThreeTargets, ['dev_3', 'tgt_1_2_1']]);
  });

  it('the page was killed while the board had still to tell its shots', async () => {
    await tablet.playOn(1);
    // The board cannot tell its shot while the hub tells the fall, so the console knows of a hit
    // that has no shot yet.
    tablet.board(1).moveInRange(false);
    await tablet.shoot(1, 4);
    // The console has heard of the fall, and nobody tells it again.
    tablet.hub?.radio.moveInRange(false);
    await tablet.crash();
    tablet.board(1).moveInRange(true);
    await tablet.atLocation('loc_arena');
    const board = await tablet.seen(1);
    // Leaves the board time to tell the shot it kept before the game is stopped.
    await passTime(3000);
    await done(tablet.location.laneGames.stop(board));
    await day.settled(1);
    expect(day.results).toEqual([['dev_1', 'tgt_1_2_1']]);
  });

  // The first entry of a row is the test name, the second is what happens during the duel.
  it.each([
    ['the page was killed in the middle of the game', () => tablet.crash()],
    ['the hub started anew in the middle of the game', async () => tablet.hub?.restart()],
  ])('%s', async (_, happens) => {
    await tablet.playDuel(2);
    await day.fireDuel(async () => {
      await passTime(3000);
      await happens();
      await tablet.atLocation('loc_arena');
      // The rest of the duel waits for the link. Steps of one millisecond let it go on as soon as
      // the link is ready.
      while (tablet.location.targets.hub.link.phase !== 'ready') await passTime(1);
    });
    await day.settled(3);
    expect(day.results).toEqual(duelAtThreeTargets);
  });

  it('somebody hangs its target elsewhere from another console in the middle of the duel', async () => {
    // The owner's console would tell the server itself.
    await done(tablet.user.logout());
    await tablet.signIn('operator');
    await tablet.atLocation('loc_arena');
    await tablet.withHub();
    await tablet.playDuel(2);
    await day.fireDuel(async () => {
      const target = tablet.hub?.bus.targets[2] ?? expect.fail();
      // The simulated board is given its new place directly, and the change is announced by hand,
      // as if another console had written it.
      target.location = { cabinet: 1, shelf: 2, position: 3 };
      target.changed.emit();
      // Another client tells the server the same place, 1-2-3, so the board and the server agree
      // before the duel goes on.
      const other = await TestClient.signedIn('owner@range.test', tablet.wire.server);
      await other.call('target.hardware.bind', {
        ...{ organization_id: 'org_demo', location_id: 'loc_arena', hub_serial_number: 'KTH-0001' },
        ...{ hardware_uid: hexUpper(target.uid), rs485_address: target.address },
        ...{ cabinet_number: 1, shelf_number: 2, target_number: 3 },
      });
      await passTime(2000);
    });
    await day.settled(3);
    // The third hit now belongs to the new place. `with` returns a copy, so the list that the
    // other tests share stays as it is.
    expect(day.results).toEqual(duelAtThreeTargets.with(2, ['dev_1', 'tgt_1_2_3']));
  });

  it.each([
    ['the server corrects the clock of the console by a quarter of a second', () => tablet.play({ clock: 250 })],
    ['a duel that somebody wanted beside it could not start', () => failToStart()],
  ])('%s', async (_, happens) => {
    await tablet.playDuel(2);
    await day.fireDuel(async () => {
      await happens();
      // The console connects to the server anew after the trouble, still in the middle of the
      // duel.
      await done(tablet.user.reconnect());
    });
    await day.settled(3);
    expect(day.results).toEqual(duelAtThreeTargets);
  });

  it.each([
    ['a target is dead', () => tablet.hub?.bus.targets[3]?.switchPower(false)],
    ['the hub was out of reach by then', () => tablet.hub?.radio.moveInRange(false)],
  ])('the next person signs in right after it, and %s', async (_, happens) => {
    await tablet.playDuel(2);
    await day.fireDuel(async () => happens());
    await until(() => tablet.location.orchestrator.phase === 'finished', 'the end of the duel');
    // The person leaves as soon as the duel is finished, before the test has waited for any hit to
    // settle.
    await done(tablet.user.logout());
    // Brings the hub back for the second case. In the first it was never away, and the dead target
    // stays dead.
    tablet.hub?.radio.moveInRange(true);
    await tablet.signIn('tech');
    await day.settled(3);
    expect(day.results).toEqual(duelAtThreeTargets);
  });

  it('the person signs out while the disk is at work on it', async () => {
    // The real method is taken before it is replaced, so the mock can still write to the disk.
    const { keep } = HitStore.prototype;
    // An ordinary function is needed here, since an arrow function would not receive the store as
    // `this`.
    vi.spyOn(HitStore.prototype, 'keep').mockImplementation(async function (this: HitStore, change) {
      await keep.call(this, change);
      // The sign-out comes after the write that clears hits, but before whoever called `keep` can
      // go on.
      if (change.clearHits) await tablet.user.logout();
    });
    onTestFinished(() => void vi.restoreAllMocks());
    await tablet.playOn(1);
    await tablet.shoot(1, 4);
    await done(tablet.location.laneGames.stop(await tablet.seen(1)));
    await tablet.signIn('tech');
    await day.settled(1);
    expect(day.results).toEqual([['dev_1', 'tgt_1_2_1']]);
  });

  it('the game was ended from another console while this one started anew', async () => {
    await tablet.playDuel(3);
    await day.fireDuel();
    const { id: game_id } = tablet.location.orchestrator.activeGame?.game ?? expect.fail();
    const other = await TestClient.signedIn('admin@range.test', tablet.wire.server);
    const place = { organization_id: 'org_demo', location_id: 'loc_arena' };
    // The end of the game goes straight to the server, and the console is killed right after, so
    // the new page has to find out that the game is over.
    await other.call('game.finish', { ...place, game_id, client_event_id: 'other', reason: 'manual' });
    await tablet.crash();
    await tablet.atLocation('loc_arena');
    await day.settled(3);
    expect(day.results).toEqual(duelAtThreeTargets);
  });

  it('the tablet sets its own clock forward, which looks like a sleep', async () => {
    await tablet.playOn(1);
    // Twelve shots go round targets 1 to 4. The clock jumps before the fifth, so four hits are
    // from before the jump and eight from after it.
    for (let shot = 0; shot < 12; shot += 1) {
      if (shot === 4) setTabletForward(3_600_000);
      await tablet.shoot(1, 1 + (shot % 4));
      // Fallen targets are raised after every shot, so that each of the twelve finds its target
      // standing and counts.
      for (const { drive } of tablet.hub?.bus.targets ?? []) if (!drive.raised) drive.raise();
      await passTime(1000);
    }
    const { laneGames } = tablet.location;
    // Nor does it take time from the game.
    expect(laneGames.games.find((game) => game.hasActiveGame)?.elapsedMilliseconds).toBeLessThan(60_000);
    await done(laneGames.stop(await tablet.seen(1)));
    await day.settled(12);
  });

  it('the game was played on the tablet alone', async () => {
    await tablet.playOn(1);
    await tablet.shoot(1, 4);
    // This shot has no target and must be listed without one, so one hit is awaited though two
    // results are expected.
    await tablet.shoot(1);
    const board = await tablet.seen(1);
    // The stop is not awaited; waiting for the hit to settle takes its place.
    void tablet.location.laneGames.stop(board);
    await day.settled(1);
    expect(day.results).toEqual([
      ['dev_1', 'tgt_1_2_1'],
      ['dev_1', undefined],
    ]);
  });
});
