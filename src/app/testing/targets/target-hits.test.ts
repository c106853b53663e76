/*
 * Checks which target each shot of a duel is credited with, and that nobody is named the winner
 * too early. Before each test `DayAtTargets` hands over a day and its console, kept in two module
 * variables that the helpers here read too. The duel tests start a duel, fire a fixed series of
 * shots, wait for the hits to settle and compare them with what is expected. The last two tests
 * command the targets through the hub without any game.
 */
import { SeedRandom } from '@sim/server/seed/random';
import { describe, expect, it, vi } from 'vitest';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { duelResult } from '@/features/range/domain';
import { weathers } from '@/platform/sim/weather';
import type { WholeConsole } from '../whole-console';
import { DayAtTargets, duelAtThreeTargets } from './day-at-targets';

let day: DayAtTargets;
let tablet: WholeConsole;
DayAtTargets.forEachTest((begun) => {
  day = begun;
  tablet = begun.tablet;
});

it('a duel is decided by the targets that fell', async () => {
  await tablet.playDuel(2);
  await day.fireDuel();
  await day.settled(3);
  expect(day.results).toEqual(duelAtThreeTargets);
  const { orchestrator } = tablet.location;
  await until(() => orchestrator.phase === 'finished', 'the end of the duel');
  // The counts on the lanes are compared after a fresh scoreboard has been fetched, 2 : 1 for the
  // three hits.
  await orchestrator.refreshActiveGameScoreboard();
  expect(orchestrator.activeGame?.lanes.map(({ hitsCount }) => hitsCount)).toEqual([2, 1]);
});

/** As people do: sometimes at the same moment as somebody else. */
function fireOn(board: number, random: SeedRandom): void {
  const fire = () => {
    // The next shot is planned only if this one was fired, so the chain ends by itself when the
    // board refuses the trigger.
    if (tablet.board(board).pullTrigger()) fireOn(board, random);
  };
  setTimeout(fire, random.between(300, 1200));
}

// The seeds move the start of the duel and its place between two radio ticks: seed 3 waits 10,021
// ms and later 39 ms, seed 18 waits 10,126 ms and later 34 ms.
it.each([3, 18, 33, 56])(
  'a duel is decided within ten seconds beside others, with a slow server, a slow radio and a dead target: %i',
  async (seed) => {
    // Equal bounds leave no spread in answer times and radio intervals, so the seed alone decides
    // how the moments fall together.
    tablet.weather = { ...weathers.ordinary, answerMs: [300, 300], intervalMs: [50, 50] };
    await tablet.restart();
    await tablet.atLocation('loc_arena');
    await tablet.withHub();
    tablet.hub?.bus.targets[3]?.switchPower(false);
    const others = [3, 4];
    for (const board of others) await tablet.playOn(board);
    await passTime(10_000 + 7 * seed);
    await tablet.playDuel(2);
    // The others fire at another moment between two ticks of the radio.
    await passTime((13 * seed) % 50);
    // Each of the other boards has its own series of shots: seed 3 gives them the generators 33
    // and 34.
    for (const board of others) fireOn(board, new SeedRandom(10 * seed + board));
    await day.fireDuel();
    const { orchestrator, hits } = tablet.location;
    await until(() => orchestrator.phase === 'finished', 'the end of the duel');
    const { game, lanes } = orchestrator.activeGame ?? expect.fail();
    // Ten steps of one second are allowed. If hits are still being counted after the tenth, the
    // test fails here instead of looping on.
    for (let seconds = 0; hits.isCounting(game.id); seconds += 1) {
      expect(seconds).toBeLessThan(10);
      await passTime(1000);
    }
    // The lanes are read anew, because their counts may have changed while the hits were being
    // counted.
    const played = orchestrator.activeGame?.lanes ?? expect.fail();
    const tally = hits.tallyOf(game.id) ?? expect.fail('nobody has counted here');
    const counted = played.map(({ hitsCount }) => hitsCount);
    const result = duelResult(played, { isCounting: false, tally });
    // The exact score is demanded only when no hit is in doubt. Otherwise the result may stay
    // open, but if it is decided, the first lane must have won.
    if (tally.inDoubt === 0) expect(counted).toEqual([2, 1]);
    if (result.kind !== 'open') expect(result).toMatchObject({ kind: 'won', winner: { id: lanes[0]?.id } });
  },
);

it('nobody has won a duel before the server knows its hits, also for a console that has started anew', async () => {
  await tablet.playDuel(2);
  // The server goes away during the duel, so the hits cannot be settled when the game ends.
  await day.fireDuel(async () => tablet.play({ outage: true }));
  const { orchestrator } = tablet.location;
  await until(() => orchestrator.phase === 'finished', 'the end of the duel');
  const { id } = orchestrator.activeGame?.game ?? expect.fail();
  await passTime(10_000);
  await tablet.crash();
  await until(() => tablet.screen === 'shell', 'the console');
  // The new page has to know by itself that hits are waiting, because the server is still away at
  // this point.
  await until(() => tablet.location.hits.isCounting(id), 'the hits that wait');
  tablet.play({ outage: false });
  await until(() => !tablet.location.hits.isCounting(id), 'the result');
  expect(day.results).toEqual(duelAtThreeTargets);
});

describe('hits are settled', () => {
  it('although a target is out for repair', async () => {
    tablet.wire.change('target.layout', ({ data }) => {
      data.cabinets[0].shelves[1].targets[1].status = 'maintenance';
    });
    // The changed answer reaches the console only when the layout is loaded again, so this comes
    // before the duel.
    await tablet.location.targets.management.load();
    tablet.hub?.bus.targets[4]?.switchPower(false);
    await tablet.playDuel(2);
    await day.fireDuel();
    await day.settled(3);
    expect(day.results).toEqual(duelAtThreeTargets);
  });

  it('although a target is dead', async () => {
    await tablet.playDuel(2);
    // The target dies after the start of the duel, unlike in the test above, where one is switched
    // off before it.
    tablet.hub?.bus.targets[3]?.switchPower(false);
    await day.fireDuel();
    await day.settled(3);
    expect(day.results).toEqual(duelAtThreeTargets);
  });

  it('although another one was at a target that the server does not know, and the hub is searched once for that', async () => {
    tablet.wire.change('target.layout', ({ data }) => {
      // Without both identifiers the server cannot tell which board hangs here, so a hit on it is
      // credited to no target.
      const [target] = data.cabinets[0].shelves[0].targets;
      Object.assign(target, { hardware_uid: null, controller_channel: null });
    });
    await tablet.location.targets.management.load();
    await tablet.playDuel(2);
    await day.fireDuel();
    // Two are awaited, not three: the first shot stays without a target, as the next line expects.
    await day.settled(2);
    expect(day.results).toEqual([['dev_1', undefined], ...duelAtThreeTargets.slice(1)]);
    // The spy is set after the duel has settled, so earlier searches do not count. A further hit
    // and two minutes must not start another.
    const rescan = vi.spyOn(tablet.hub?.watch ?? expect.fail(), 'rescan');
    tablet.hub?.bus.targets[4]?.drive.hit();
    await passTime(120_000);
    expect(rescan).not.toHaveBeenCalled();
  });
});

it('test cycles leave nothing behind but what the server was told', async () => {
  const { hub } = tablet.location.targets;
  // The series is not awaited, since the test watches it while it runs. Target 2 is `targets[1]`
  // on the bus, because the list counts from zero.
  void hub.targets.commands.runTargetCycles(2, 3000);
  await until(() => hub.targets.nodes.get(2)?.status?.operation === 'cycle', 'the test series');
  await passTime(60_000);
  expect(tablet.hub?.bus.targets[1]?.drive.cycles.completed).toBeGreaterThan(50);
  // More than 50 cycles have run by now, and fewer than 10 falls may be kept, so the journal does
  // not grow with the number of cycles.
  expect(hub.journal.evidence.fallCount).toBeLessThan(10);
  expect(hub.lastError).toBeUndefined();
});

it('the targets of the last day can be moved after a start without the server', async () => {
  // The outage comes before the restart, so the console has to start with what it kept itself.
  tablet.play({ outage: true });
  await tablet.restart();
  await until(() => tablet.screen === 'shell', 'the console');
  await tablet.withHub();
  const { hub } = tablet.location.targets;
  void hub.targets.commands.runTargetCommand(2, 17);
  await until(() => tablet.hub?.bus.targets[1]?.drive.raised === false, 'the target to fall');
});
