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

const troubles: Readonly<Record<string, (hub: VirtualHub) => unknown>> = {
  'the hub restarts': (hub) => hub.restart(),
  'the hub has no power for a moment': (hub) => withoutPower(hub, 3000),
  'the hub has no power for a while': (hub) => withoutPower(hub, 15_000),
  'the counter has no Bluetooth for a while': () => withoutBluetooth(first, 10_000),
  'the counter is started anew': async () => {
    await first.crash();
    await first.atLocation('loc_arena');
  },
};

const others = ['looks at the lanes', 'is merely signed in'];

it.each(Object.keys(troubles).flatMap((trouble) => others.map((other) => [trouble, other] as const)))(
  'the counter that had the hub first has it again when %s, beside a phone that %s',
  async (trouble, other) => {
    const hub = await first.withHub();
    await openSecond();
    second.user.equipmentUse.set('look', other === 'looks at the lanes');
    for (let time = 0; time < 5; time += 1) {
      await passTime(45_000 + 1300 * time);
      expect([first, second].map(isReady)).toEqual([true, false]);
      await troubles[trouble]?.(hub);
    }
  },
);

it('the hub goes to the counter that works as soon as nobody works at the other one', async () => {
  const hub = await first.withHub();
  await openSecond();
  await passTime(60_000);
  expect([first, second].map(isReady)).toEqual([true, false]);
  first.user.equipmentUse.set('look', false);
  await until(() => isReady(second), 'the hub at the second counter');
  expect([isReady(first), hub.radio.connected]).toEqual([false, true]);
});

it('a phone stops offering the hub that nobody misses', async () => {
  await first.withHub();
  await openSecond();
  await passTime(15_000);
  await first.die();
  await until(() => isReady(second), 'the hub');
  await passTime(150_000);
  for (let minute = 0; minute < 40; minute += 0.1) {
    await passTime(6000);
    expect(isReady(second), `after ${minute} minutes`).toBe(true);
  }
});

it('whoever works with the targets keeps the hub until he is done, though it is rather for the counter', async () => {
  await first.withHub();
  await openSecond();
  await passTime(15_000);
  await withoutBluetooth(first, 10_000);
  const { commands } = second.location.targets.hub.targets;
  for (let time = 0; time < 5; time += 1) {
    await until(() => isReady(second), 'the hub');
    await done(commands.runTargetCommand(1, targetCommands.raise));
    await passTime(60_000);
    expect([first, second].map(isReady)).toEqual([false, true]);
  }
  await passTime(120_000);
  expect([first, second].map(isReady)).toEqual([true, false]);
});

it('whoever only looks leaves the hub to a duel elsewhere, and has it back at once to play', async () => {
  first.radio.switchAdapter('off');
  await openSecond();
  await second.withHub();
  second.user.fleet.serve(false);
  first.radio.switchAdapter('on');
  await passTime(60_000);
  expect([first, second].map(isReady)).toEqual([false, true]);

  await first.playDuel(20);
  await until(() => isReady(first), 'the hub at the duel');
  await done(first.location.orchestrator.finish());
  await passTime(120_000);
  expect([first, second].map(isReady)).toEqual([true, false]);
});
