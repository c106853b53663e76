/*
 * Plays a technician's evening on a simulated hub, where each deed is broken off by troubles or a
 * reload while it runs. After every round the console must show the real targets, whatever is
 * still moving must be stoppable, and a deed that failed must succeed when it is repeated. A deed
 * is chosen in two steps: the outer function fixes the board and the values, and the inner one
 * runs them on the controller it is given, which may be a new one after a reload. The evening also
 * keeps a small stand for the server's records, which must agree with the boards at the end of a
 * round.
 */
import { newTarget } from '@sim/hub/seed-hub';
import type { VirtualTarget } from '@sim/hub/target/virtual-target';
import { SeedRandom } from '@sim/server/seed/random';
import { hubImage } from '@sim/server/updates/hub-image';
import { targetPackage } from '@sim/server/updates/target-package';
import { expect, it, vi } from 'vitest';
import { refusal } from '@/core/api';
import { hexUpper } from '@/core/bytes';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { hearLog, oneOf, seedsToPlay } from '@/features/range/testing/random-play';
import { type Weather, weathers } from '@/platform/sim/weather';
import type { BoardPlace } from '../../application/target-management-controller';
import type { UntoldPlaces } from '../../application/untold-places';
import { placesOf } from '../../testing/told-places';
import { defaultTargetDemoSettings, TargetPlacement } from '../domain';
import { outcome } from '../testing/connected-hub';
import { ConsoleHub } from '../testing/console-hub';
import { endTroubles, hubTroubles } from '../testing/hub-troubles';
import type { TargetHubController } from './target-hub-controller';

const targetFirmware = targetPackage('1.18.0', 500);
const hubFirmware = hubImage('2.2.0');
const at = (cabinet: number, position: number) => new TargetPlacement({ cabinet, shelf: 1, position });
const placeOf = ({ location }: VirtualTarget) => location && new TargetPlacement(location).key;
/**
 * Address 0 marks a board that was not yet taken into use, so it is left out wherever targets are
 * compared or chosen.
 */
const hung = ({ hub }: ConsoleHub['range']) => hub.bus.targets.filter(({ address }) => address > 0);

/** It can be done again when it was broken off. */
type Deed = (hub: TargetHubController) => Promise<unknown>;

/** All that a technician does. */
const deeds: Readonly<Record<string, (console: ConsoleHub, random: SeedRandom) => Deed>> = {
  'take a new board into use': ({ controller, range }) => {
    const { bus } = range.hub;
    // A board left at address 0 by an earlier round is used again before a new one is made.
    const board = bus.targets.find(({ address }) => address === 0) ?? newTarget(bus.targets.length + 1);
    if (!bus.targets.includes(board)) bus.connect(board);
    board.switchPower(true);
    // Address and place are fixed here and not in the returned function, so a repetition asks for
    // the same result as the attempt that was broken off.
    const address = controller.places.addresses.suggestFreeTargetAddress() ?? 0;
    // The place follows from the index on the bus, so two boards do not get the same one. The
    // sixth board has index 5 and goes to 2:1:6. Hanging elsewhere uses cabinet 3 and numbering a
    // shelf uses cabinet 1, which keeps the deeds out of each other's way.
    const place = at(2, bus.targets.indexOf(board) + 1);
    return (hub) => hub.places.provisioning.provisionFactoryTarget(address, place);
  },
  'change an address': ({ controller, range }, random) => {
    const board = oneOf(random, hung(range));
    const address = controller.places.addresses.suggestFreeTargetAddress() ?? 0;
    // The current address is read when the deed runs. If the first attempt got through before it
    // was broken off, the repetition asks for the address the board already has.
    return (hub) => hub.places.addresses.changeTargetAddress(board.address, address);
  },
  'hang a target elsewhere': ({ range }, random) => {
    const board = oneOf(random, hung(range));
    const place = at(3, range.hub.bus.targets.indexOf(board) + 1);
    return (hub) => hub.places.setPlacement(board.address, place);
  },
  'number a shelf': ({ range }) => {
    const boards = hung(range);
    return (hub) => {
      // Built anew on each attempt, because the map is keyed by address. The boards themselves and
      // their order stay as they were at the choice.
      const placements = new Map(boards.map(({ address }, index) => [address, at(1, index + 1)]));
      return hub.places.applyAutoNumberingShelf({ cabinet: 1, shelf: 1, placements });
    };
  },
  'find the speed': ({ range }, random) => {
    const board = oneOf(random, hung(range));
    return (hub) => hub.targets.speed.autoCalibrateTargetMotorSpeed(board.address, () => {});
  },
  'find the magnets': ({ range }, random) => {
    const board = oneOf(random, hung(range));
    return (hub) => hub.targets.hall.autoCalibrateTargetHall(board.address, () => {});
  },
  'show a number of steps': ({ range }, random) => {
    const board = oneOf(random, hung(range));
    return (hub) => hub.targets.steps.positionTargetMotorSetting(board.address, 'lowerBatchSteps', 20);
  },
  'change a setting': ({ range }, random) => {
    const board = oneOf(random, hung(range));
    const speed = random.between(300, 1200);
    return (hub) => hub.targets.settings.updateTargetConfiguration(board.address, 'motorLowerSpeedSps', speed);
  },
  'run cycles': ({ range }, random) => {
    const board = oneOf(random, hung(range));
    // So many cycles that they may still be running when the round is checked; tidying up then has
    // to stop them.
    return (hub) => hub.targets.commands.runTargetCycles(board.address, 500);
  },
  'update a target': ({ range }, random) => {
    const board = oneOf(random, hung(range));
    return (hub) => hub.firmware.updateTargetFirmware(board.address, targetFirmware);
  },
  'update the hub': () => (hub) => hub.firmware.updateHubFirmware(hubFirmware),
  'show the targets': () => async (hub) => {
    // A repetition may find the demonstration already running, and then there is nothing to start.
    if (!hub.demonstration.isRunning)
      await hub.demonstration.startSequentialTargetDemo([...hub.targets.nodes.keys()], defaultTargetDemoSettings);
  },
};

withFakeTime();

/**
 * Holds the console, its list of untold places and the server's records over all rounds of one
 * evening. The console and the places are replaced together on a reload, so callers read them from
 * here each time instead of keeping them.
 */
class Evening {
  console!: ConsoleHub;
  places!: UntoldPlaces;
  readonly log: string[] = [];
  private readonly random: SeedRandom;
  /**
   * From the board's uid in hex to a text such as '№3 1:1:3'.
   */
  private readonly server = new Map<string, string>();

  constructor(random: SeedRandom) {
    this.random = random;
  }

  async begin(weather: Weather): Promise<void> {
    this.console = await ConsoleHub.open({
      weather,
      // The places need the controller and so are made after the console is open. Until then there
      // is nothing to note the board in.
      placing: async (board) => this.places?.note(board),
    });
    // The boards that hang from the start count as known to the server. Later changes reach this
    // map through the binding alone, so a place that was not told shows as a difference.
    for (const board of hung(this.console.range)) this.server.set(hexUpper(board.uid), this.recordOf(board));
    await this.openPlaces();
  }

  /** A reload, or somebody else signs in. */
  private async beginAnew(): Promise<void> {
    this.console = await this.console.again();
    // The old places are tied to the controller that was just replaced.
    await this.openPlaces();
  }

  async breakOff(): Promise<void> {
    const isReload = this.random.next() < 0.4;
    const trouble = isReload ? 'a reload' : oneOf(this.random, Object.keys(hubTroubles));
    this.log.push(`(${trouble})`);
    if (isReload) await this.beginAnew();
    else hubTroubles[trouble]?.(this.console.range, this.random);
  }

  private async openPlaces(): Promise<void> {
    const bind = async ({ cabinetNumber, shelfNumber, targetNumber, rs485Address, hardwareUid }: BoardPlace) => {
      // One call in five fails, and it does so before the record is written, so the place has to
      // be told again.
      if (this.random.next() < 0.2) throw refusal('transport_error', 'Нет связи с сервером.');
      // Must have the same form as recordOf, since the two texts are compared directly.
      this.server.set(hardwareUid, `№${rs485Address} ${cabinetNumber}:${shelfNumber}:${targetNumber}`);
    };
    this.places = await placesOf(this.console.controller, bind, this.console.preferences);
  }

  private recordOf(board: VirtualTarget): string {
    return `№${board.address} ${placeOf(board)}`;
  }

  /** The next opening of the screen shows what is true. */
  async requireTruth(): Promise<void> {
    const { controller, range } = this.console;
    const shown = () =>
      [...controller.targets.nodes]
        .map(([address, { online, placement, status }]) => {
          const { operation, raised } = status ?? {};
          // While a target moves, its operation is compared instead of whether it is raised. A
          // resting one gives a line like '3 true 1:1:3 true'.
          return [address, online, placement?.key, operation === 'none' ? raised : operation].join(' ');
        })
        .sort();
    const real = () =>
      hung(range)
        .map((board) => {
          const { operation, raised } = board.drive;
          // The literal true requires the console to show each of these targets online.
          return [board.address, true, placeOf(board), operation === 'none' ? raised : operation].join(' ');
        })
        .sort();
    // A board that is still off or starting cannot be shown truly, so the simulated bus has to be
    // complete first.
    await this.console.until(() => range.hub.bus.targets.every((board) => board.online));
    const isTrue = () => controller.link.phase === 'ready' && `${shown()}` === `${real()}`;
    // Replaces the bare timeout with the phase of the link and both lists.
    await this.console.until(isTrue, 180_000).catch(() => {
      throw new Error(`${controller.link.phase}: shown ${shown()}, real ${real()}`);
    });
  }

  /** Whatever still moves, and whatever was left half done, can be ended from the screen. */
  async tidyUp(): Promise<void> {
    const { controller, range } = this.console;
    // The console may find out only now that a link is dead: then somebody presses the button again.
    for (let presses = 0; presses < 2; presses += 1) {
      if (controller.demonstration.isRunning) await outcome(controller.demonstration.stopSequentialTargetDemo());
      // Looked up after the demonstration was stopped, so that it does not set further targets
      // moving in the meantime.
      const moving = hung(range).filter(({ drive }) => drive.busy);
      for (const { address } of moving) await outcome(controller.targets.commands.runTargetCommand(address, 19));
      await this.requireTruth();
    }
    expect([controller.demonstration.isRunning, ...hung(range).map(({ drive }) => drive.busy)]).not.toContain(true);
    // Values that were only tried out on a target must be gone within 30 seconds of fake time.
    await this.console.until(() => controller.targets.withTrialSettings.length === 0, 30_000);
    await this.finishShelf();
  }

  /** Only a link that was dead before, without the console knowing, asks for a second press. */
  private async finishShelf(): Promise<void> {
    const { link, places } = this.console.controller;
    for (let presses = 0; presses < 2 && places.unfinishedShelf; presses += 1) {
      const end = await this.press((hub) => hub.places.finishShelf());
      // If the link is still ready after the press, nothing excuses a remainder. If it was lost,
      // the loop allows one more press.
      if (link.phase === 'ready') expect(end).toEqual([]);
      await this.requireTruth();
    }
    expect(places.unfinishedShelf).toBeUndefined();
  }

  /** While the console itself finishes something that was broken off, which takes a moment, the button is refused. */
  private async press(deed: Deed): Promise<unknown> {
    const { controller } = this.console;
    await this.console.until(() => controller.targets.busyAddress === undefined);
    // A failure comes back as its message, which is why callers test for a string. The longer
    // limit leaves room for firmware updates and calibrations.
    return outcome(deed(controller), 600_000);
  }

  /** A link that was made in the storm may break once more. */
  async finish(deed: Deed): Promise<void> {
    for (let tries = 1; ; tries += 1) {
      const end = await this.press(deed);
      this.log.push(`again: ${typeof end === 'string' ? end : 'done'}`);
      await this.requireTruth();
      await this.tidyUp();
      if (typeof end !== 'string') return;
      // The first and second failure are tolerated; the third fails the test with the deed's own
      // message.
      expect(tries, end).toBeLessThan(3);
    }
  }

  /** It lasts over a loss of power, and the server knows it too. */
  async requireOrder(): Promise<void> {
    const { range } = this.console;
    // Address and firmware version of each board, read afresh on each call.
    const versions = () => range.hub.bus.targets.map(({ address, flash }) => [address, flash.version]);
    const shown = versions();
    // All boards lose power before the first one gets it back, so none of them can keep the bus
    // alive for the others.
    for (const on of [false, true]) for (const board of range.hub.bus.targets) board.switchPower(on);
    expect(versions()).toEqual(shown);
    await this.requireTruth();
    // Each round may fail by the random refusal of the binding, hence the repetition. Fifty rounds
    // bound it, and the next line demands that nothing is left open.
    for (let tries = 0; this.places.open.length > 0 && tries < 50; tries += 1) await outcome(this.places.tell());
    expect(this.places.open).toEqual([]);
    for (const board of hung(range)) {
      // Each hung board must have a place. The address stands in the pair so that a failure names
      // the board.
      expect([board.address, placeOf(board)]).not.toContain(undefined);
      expect(this.server.get(hexUpper(board.uid))).toBe(this.recordOf(board));
      // The deeds do not name this setting, so it must have kept its value through updates,
      // calibrations and the loss of power.
      expect([board.address, board.settings.value('cycleAfterRaiseWaitMs')]).toEqual([board.address, 500]);
    }
  }
}

it.each(seedsToPlay({ usual: 4 }))(
  'evening %i: whatever a technician does and whatever breaks it off, the console shows it truly and lets him finish',
  async (seed) => {
    hearLog();
    const random = new SeedRandom(seed);
    const evening = new Evening(random);
    // The weather gets a generator of its own. If it drew from the shared one, the number of
    // frames on the air would change which deeds and troubles follow.
    await evening.begin({ ...weathers.ordinary, random: new SeedRandom(seed) });
    try {
      for (let round = 0; round < 6; round += 1) {
        const { range } = evening.console;
        range.weather = { ...oneOf(random, [weathers.ordinary, weathers.storm]), random: new SeedRandom(seed) };
        const name = oneOf(random, Object.keys(deeds));
        // The deed is prepared while the console is at rest, so its board and values come from a
        // state that was already checked.
        const deed = deeds[name]?.(evening.console, random) ?? expect.fail();
        // Started but not awaited, so that the troubles below strike while it runs.
        const work = outcome(deed(evening.console.controller), 600_000);
        evening.log.push(name);
        for (let troubles = random.between(1, 3); troubles > 0; troubles -= 1) {
          // The limit is drawn first and then the pause below it, so that some troubles come
          // within 300 ms and others up to 15 seconds later.
          await vi.advanceTimersByTimeAsync(random.between(0, oneOf(random, [300, 3000, 15_000])));
          await evening.breakOff();
        }
        // The deed has to settle while the troubles still last; they are ended afterwards.
        const end = await work;
        evening.log.push(typeof end === 'string' ? end : 'done');
        await vi.advanceTimersByTimeAsync(random.between(0, 3000));
        endTroubles(range);
        // Checks and repetitions run in ordinary weather, otherwise a failure could be blamed on
        // the storm.
        evening.console.range.weather = { ...weathers.ordinary, random: new SeedRandom(seed) };
        await evening.requireTruth();
        await evening.tidyUp();
        // A deed that went through in spite of the troubles is not repeated.
        if (typeof end === 'string') {
          await evening.finish(deed);
        }
        await evening.requireOrder();
      }
    } catch (error) {
      // The log lists deeds, troubles in brackets and outcomes in order, which is what one needs
      // to follow a failing seed.
      throw new Error(`${evening.log.join(', ')}: ${(error as Error).message}`);
    }
    await outcome(evening.console.end());
  },
  60_000,
);
