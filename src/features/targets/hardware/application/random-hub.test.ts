/*
 * Plays a seeded random evening against a simulated hub: operator deeds and hub troubles overlap
 * on fake time, and nothing waits for a deed to end before the next event. Afterwards the troubles
 * are ended, the demonstration is stopped, and the console's list of targets must become equal to
 * the state of the simulated bus. Deeds may be refused on the way; what counts is the end state
 * and that no deed, transfer or gate is left hanging.
 */
import { SeedRandom } from '@sim/server/seed/random';
import { hubImage } from '@sim/server/updates/hub-image';
import { targetPackage } from '@sim/server/updates/target-package';
import { expect, it, vi } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { hearLog, oneOf, seedsToPlay } from '@/features/range/testing/random-play';
import { weathers } from '@/platform/sim/weather';
import { defaultTargetDemoSettings, TargetPlacement } from '../domain';
import { outcome } from '../testing/connected-hub';
import { ConsoleHub } from '../testing/console-hub';
import { endTroubles, hubTroubles } from '../testing/hub-troubles';
import type { TargetHubController } from './target-hub-controller';

const targetFirmware = targetPackage('1.18.0', 500);
const hubFirmware = hubImage('2.2.0');

/** What operators do meanwhile. */
const deeds: Readonly<
  Record<string, (hub: TargetHubController, address: number, random: SeedRandom) => Promise<unknown>>
> = {
  raise: (hub, address) => hub.targets.commands.runTargetCommand(address, 16),
  lower: (hub, address) => hub.targets.commands.runTargetCommand(address, 17),
  stop: (hub, address) => hub.targets.commands.runTargetCommand(address, 19),
  cycle: (hub, address, random) => hub.targets.commands.runTargetCycles(address, random.between(1, 20)),
  set: (hub, address, random) =>
    hub.targets.settings.updateTargetConfiguration(address, 'motorMaxSpeedSps', random.between(300, 1200)),
  read: (hub, address) => hub.targets.settings.readTargetSettings(address),
  search: (hub) => hub.targets.refreshInventory(),
  findSpeed: (hub, address) => hub.targets.speed.autoCalibrateTargetMotorSpeed(address, () => {}),
  findMagnets: (hub, address) => hub.targets.hall.autoCalibrateTargetHall(address, () => {}),
  showSteps: (hub, address) => hub.targets.steps.jogTargetMotorSetting(address, 'lowerBatchSteps', 1),
  // The new address is drawn without asking whether it is free, so a clash with another target is
  // part of the play.
  readdress: (hub, address, random) => hub.places.addresses.changeTargetAddress(address, random.between(1, 8)),
  place: (hub, address, random) =>
    hub.places.setPlacement(address, new TargetPlacement({ cabinet: 1, shelf: 1, position: random.between(1, 8) })),
  play: (hub) => hub.demonstration.startSequentialTargetDemo([...hub.targets.nodes.keys()], defaultTargetDemoSettings),
  stopPlaying: (hub) => hub.demonstration.stopSequentialTargetDemo(),
  updateTarget: (hub, address) => hub.firmware.updateTargetFirmware(address, targetFirmware),
  updateHub: (hub) => hub.firmware.updateHubFirmware(hubFirmware),
};

withFakeTime();

it.each(seedsToPlay({ usual: 6 }))(
  'evening %i: whatever happens to hub and targets, the console shows them as they are in the end',
  async (seed) => {
    hearLog();
    // Deeds, pauses and troubles all draw from this one generator, so a seed repeats its evening.
    // One more draw anywhere shifts all that follow.
    const random = new SeedRandom(seed);
    const console = await ConsoleHub.open({ weather: weathers.ordinary });
    const { controller, range } = console;
    range.hub.radio.faults.answerDelayMs = random.between(0, 40);
    const log: string[] = [];
    const done: Promise<unknown>[] = [];
    for (let event = 0; event < 40; event += 1) {
      await vi.advanceTimersByTimeAsync(random.between(0, 8000));
      if (random.next() < 0.4) {
        const deed = oneOf(random, Object.keys(deeds));
        const address = random.between(1, 5);
        log.push(`${deed} ${address}`);
        // Not awaited, so that deeds overlap. The catch is attached at once, because a refusal
        // that comes during a later pause would otherwise be an unhandled rejection.
        done.push((deeds[deed]?.(controller, address, random) ?? Promise.resolve()).catch(() => undefined));
      } else {
        const name = oneOf(random, Object.keys(hubTroubles));
        log.push(name);
        hubTroubles[name]?.(range, random);
      }
    }
    endTroubles(range);
    // A link that is still coming back may not carry the stop, so it is repeated every half second
    // until the demonstration has ended and the link is ready.
    while (controller.demonstration.isRunning || controller.link.phase !== 'ready') {
      await outcome(controller.demonstration.stopSequentialTargetDemo());
      await vi.advanceTimersByTimeAsync(500);
    }
    // A line reads like '3 true none 1:1:3'. An offline target gives the word 'offline', which the
    // real side has no counterpart for, so it cannot match.
    const shown = () =>
      controller.targets.ordered
        .map(({ identity, online, status, placement }) =>
          [identity.address, online ? status?.raised : 'offline', status?.operation, placement?.key].join(' '),
        )
        .sort();
    // Built in the same order of fields as the shown lines. Both lists are sorted as text, so the
    // order on the bus does not matter.
    const real = () =>
      range.hub.bus.targets
        .map(({ address, drive, location }) =>
          [address, drive.raised, drive.operation, location && new TargetPlacement(location).key].join(' '),
        )
        .sort();
    const reached = console.until(() => controller.link.phase === 'ready' && `${shown()}` === `${real()}`, 300_000);
    await reached.catch((error) => {
      // The timeout alone would not tell what differs, so both lists and the events of the evening
      // are added.
      throw new Error(`${error.message}; shown ${shown()}, real ${real()}; ${log.join(', ')}`);
    });
    // Refusals were already turned into undefined, so this checks that each deed settles at all.
    expect(await outcome(Promise.all(done))).toHaveLength(done.length);
    await console.until(() => controller.targets.busyAddress === undefined);
    expect([controller.firmware.transfer?.fraction, console.gate.held]).toEqual([undefined, false]);
    await outcome(console.end());
  },
);
