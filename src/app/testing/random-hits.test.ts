/*
 * Plays one duel of twelve shots at targets on a hub while random troubles hit the link, the hub,
 * the page or the server. For each shot the test writes down which target it must count for, or
 * nothing. In the end the server's list has to agree with that one in the same order, however late
 * its entries arrived.
 */
import { SeedRandom } from '@sim/server/seed/random';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { fakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { GameRuleOverrides, RangeGameDraft, RangeGameLaneDraft } from '@/features/range/domain';
import { hearLog, oneOf, seedsToPlay } from '@/features/range/testing/random-play';
import { WholeConsole } from './whole-console';

/**
 * Shared with afterEach, which has to shut the console down even if the test fails.
 */
let tablet: WholeConsole;
beforeEach(() => {
  fakeTime();
});
afterEach(async () => {
  await tablet.end();
  tablet.hub?.switchPower(false);
  vi.useRealTimers();
});

/** In short steps: the clocks are compared by how long the radio takes. */
async function calmly(ms: number): Promise<void> {
  for (let passedMs = 0; passedMs < ms; passedMs += 5) await passTime(5);
}

/**
 * Some of these undo themselves by a timer, so a trouble can last into the next shots and overlap
 * with another. Refused hub commands are swallowed, as the hub may be away.
 */
const troubles: Readonly<Record<string, (range: WholeConsole, random: SeedRandom) => unknown>> = {
  'the link breaks': ({ hub }) => hub?.radio.dropLink(),
  'the hub goes out of reach': ({ hub }, random) => {
    hub?.radio.moveInRange(false);
    setTimeout(() => hub?.radio.moveInRange(true), random.between(100, 8000));
  },
  // What it has not told by then is lost with its power.
  'the hub restarts': ({ hub, location }) => location.targets.hub.phase === 'ready' && hub?.restart(),
  'the page is killed': async (range) => {
    await range.crash();
    await range.atLocation('loc_arena');
  },
  'the fourth target dies': ({ hub }) => hub?.bus.targets[3]?.switchPower(false),
  'the server is away': (range, random) => {
    range.play({ outage: true });
    setTimeout(() => range.play({ outage: false }), random.between(100, 8000));
  },
  'a target is lowered': ({ location }, random) => {
    location.targets.hub.runTargetCommand(random.between(1, 5), 17).catch(() => undefined);
  },
  'somebody looks for the targets': ({ location }) => {
    location.targets.hub.refreshInventory().catch(() => undefined);
  },
};

it.each(seedsToPlay({ usual: 3 }))(
  'duel %i: each shot has the target that it hit, whatever happens between',
  async (seed) => {
    hearLog();
    const random = new SeedRandom(seed);
    tablet = await WholeConsole.signedIn();
    const hub = await tablet.withHub();
    const { world } = tablet.wire.server;
    const before = world.shots.length;
    for (const board of [1, 2]) await tablet.seen(board);
    const lanes = ['dev_1', 'dev_2'].map((deviceId) => new RangeGameLaneDraft({ deviceId }));
    const draft = new RangeGameDraft({
      clientRequestId: 'duel',
      rules: new GameRuleOverrides({ shotLimit: 6 }),
      lanes,
    });
    const { orchestrator } = tablet.location;
    void orchestrator.createAndStart(draft);
    await until(() => !tablet.isBlocked(1) && !tablet.isBlocked(2) && orchestrator.phase === 'running', 'a duel');

    const log: string[] = [];
    const fired: string[] = [];
    // Twelve shots in turns are six for each board, just the shotLimit, so the last one also ends
    // the duel.
    for (let shot = 0; shot < 12; shot += 1) {
      if (random.next() < 0.4) {
        const name = oneOf(random, Object.keys(troubles));
        log.push(name);
        await troubles[name]?.(tablet, random);
      }
      await calmly(random.between(600, 2500));
      const board = 1 + (shot % 2);
      const target = oneOf(random, hub.bus.targets);
      expect(tablet.board(board).pullTrigger()).toBe(true);
      // Decided when the trigger is pulled, as the hit itself comes 30 ms later: a lowered or busy
      // target gives nothing.
      const hits = target.drive.raised && !target.drive.busy;
      setTimeout(() => hits && target.drive.hit(), 30);
      // Nobody hears of a dead target, and the server does not know the board of the fifth one.
      const isKnown = hits && target.online && target.address < 5;
      const { shelf, position } = target.location ?? {};
      // Shelf 2 and position 3 give tgt_1_2_3 as the expected id.
      fired.push(`dev_${board} ${isKnown ? `tgt_1_${shelf}_${position}` : 'nothing'}`);
      log.push(`${fired.at(-1)}`);
      await calmly(600);
      if (random.next() < 0.6) target.drive.raise();
    }
    await until(() => tablet.location.orchestrator.phase === 'finished', 'the end of the duel');
    // slice makes a copy, so sorting leaves the server's own list as it is. Shots told late are
    // put back by the time they were fired.
    const shots = () => world.shots.slice(before).sort((a, b) => a.shotAt - b.shotAt);
    const told = () => shots().map(({ event, targetId }) => `${event.device_id} ${targetId ?? 'nothing'}`);
    // The final comparison runs only after the wait has failed, to show both lists and the
    // troubles.
    await until(() => `${told()}` === `${fired}`).catch(() => expect(told(), log.join(', ')).toEqual(fired));
    // Another minute, in which a hit told twice would still raise the count.
    await passTime(60_000);
    expect(world.targetHits).toHaveLength(fired.filter((one) => !one.endsWith('nothing')).length);
  },
);
