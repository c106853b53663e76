/*
 * Checks which of two consoles in one hall has the link to the only hub, while games are sold,
 * stopped or left alone at either of them. Each test brings the hub to the first console, opens
 * the second over the same equipment, lets fake time pass and compares the phase of both links.
 * What decides is who plays, who works with the targets and who looks at the equipment.
 */
import type { VirtualHub } from '@sim/hub/virtual-hub';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { done } from '@/features/range/testing/game-tablet';
import { targetCommands } from '@/platform/hub-wire';
import { weathers } from '@/platform/sim/weather';
import { WholeConsole } from '../whole-console';

/** Both stand in one hall, and nobody has ever played there. */
let first: WholeConsole;
let second: WholeConsole;

withFakeTime();
beforeEach(async () => {
  first = await WholeConsole.signedIn('operator');
  first.weather = weathers.ordinary;
});
afterEach(async () => {
  // Counts on each test having opened the second console. Without that there would be nothing to
  // end here, and the hub would keep its power.
  await Promise.allSettled([first.end(), second.end()]);
  first.hub?.switchPower(false);
});

async function openSecond(): Promise<void> {
  second = await WholeConsole.signedIn('owner', first);
}

const isReady = (tablet: WholeConsole) => tablet.location.targets.hub.link.phase === 'ready';

async function withoutBluetooth(tablet: WholeConsole, ms: number): Promise<void> {
  tablet.radio.switchAdapter('off');
  await passTime(ms);
  tablet.radio.switchAdapter('on');
}

async function withoutPower(hub: VirtualHub, ms: number): Promise<void> {
  hub.switchPower(false);
  await passTime(ms);
  hub.switchPower(true);
}

/**
 * By the name that appears in the title of the test. Those that strike a counter take the first
 * one, whoever sells the next game.
 */
const troubles: Readonly<Record<string, (hub: VirtualHub) => unknown>> = {
  nothing: () => undefined,
  'the hub restarts': (hub) => hub.restart(),
  'the hub has no power for a while': (hub) => withoutPower(hub, 15_000),
  'the counter has no Bluetooth for a while': () => withoutBluetooth(first, 10_000),
  'the counter is started anew': async () => {
    await first.crash();
    await first.atLocation('loc_arena');
  },
};

it.each(Object.keys(troubles))(
  'each game has the hub, at whichever counter it is sold, while nobody plays at the other one: %s',
  async (trouble) => {
    const hub = await first.withHub();
    await openSecond();
    await passTime(15_000);
    // The hub has to change sides before games 1, 3, 4 and 5, and to stay for game 2.
    for (const [game, seller] of [first, second, second, first, second, first].entries()) {
      await troubles[trouble]?.(hub);
      // From 20 seconds before the first game to 26.5 before the last, so that the sales do not
      // all fall at the same distance from the trouble.
      await passTime(20_000 + 1300 * game);
      // The guns take turns: 1, 2, 3 and again 1, 2, 3.
      await seller.playOn(1 + (game % 3));
      await passTime(12_000);
      expect(isReady(seller), `the hub in game ${game}`).toBe(true);
      // The next round needs a hall where nobody plays, or the hub could rightly stay here.
      await done(seller.location.laneGames.stop(await seller.seen(1 + (game % 3))));
    }
  },
);

it('each hit of a duel counts, though the hub was at the other counter when it began', async () => {
  const hub = await first.withHub();
  await openSecond();
  await passTime(20_000);
  await second.playDuel(10);
  // Makes sure of the case in question: the duel has begun and the hub is still elsewhere.
  expect(isReady(second)).toBe(false);
  for (const { address } of hub.bus.targets) await second.shoot(1, address);
  const { orchestrator, hits } = second.location;
  // Read before the game is finished, to ask afterwards whether its hits are still being counted.
  const id = orchestrator.activeGame?.game.id ?? expect.fail();
  await done(orchestrator.finish());
  await until(() => !hits.isCounting(id), 'the result');
  // One shot of gun 1 at each of the five targets, and none of its rival.
  expect(orchestrator.activeGame?.lanes.map(({ hitsCount }) => hitsCount)).toEqual([5, 0]);
});

it('a game that began beside another one has the hub when that is over', async () => {
  await first.withHub();
  await openSecond();
  await passTime(15_000);
  await first.playOn(1);
  await passTime(5000);
  await second.playOn(2);
  await passTime(20_000);
  // The second game has waited 20 seconds and still may not take the hub from the one that runs.
  expect([first, second].map(isReady)).toEqual([true, false]);
  await done(first.location.laneGames.stop(await first.seen(1)));
  await until(() => isReady(second), 'the hub at the other game');
});

it('the hub goes to the counter that works as soon as nobody works at the other one', async () => {
  const hub = await first.withHub();
  await openSecond();
  await passTime(60_000);
  expect([first, second].map(isReady)).toEqual([true, false]);
  first.user.equipmentUse.set('look', false);
  await until(() => isReady(second), 'the hub at the second counter');
  // The hub itself has a link as well, so the second counter does not merely believe it.
  expect([isReady(first), hub.radio.connected]).toEqual([false, true]);
});

it('whoever works with the targets keeps the hub until he is done, though a game begins elsewhere', async () => {
  await first.withHub();
  await openSecond();
  await passTime(15_000);
  const { commands } = first.location.targets.hub.targets;
  await done(commands.runTargetCommand(1, targetCommands.raise));
  await second.playOn(1);
  await passTime(60_000);
  // One command to a target still holds the hub a minute after the other game began. After 90 more
  // seconds without another command it has gone to the game.
  expect([first, second].map(isReady)).toEqual([true, false]);
  await passTime(90_000);
  expect([first, second].map(isReady)).toEqual([false, true]);
});
