import { SeedRandom } from '@sim/server/seed/random';
import { expect, it } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { done } from '@/features/range/testing/game-tablet';
import { oneOf, seedsToPlay } from '@/features/range/testing/random-play';
import { targetCommands } from '@/platform/hub-wire';
import { requireRest, requireTrueBooks, requireTrueFirmware, requireTrueResults } from './books';
import type { Counter } from './counter';
import { Hall, numbers } from './hall';
import { Onlooker } from './onlooker';
import { Staff } from './staff';

const steps = 60;
/** So long after the other counter was left the one that works has everything. */
const handedOverMs = 120_000;

withFakeTime();

/** Two counters in one hall, and sometimes a phone. Whatever happens to one, the others work on. */
class Evening {
  readonly hall: Hall;
  private readonly random: SeedRandom;
  private readonly staff: Staff;
  private readonly onlooker: Onlooker;

  constructor(random: SeedRandom) {
    this.random = random;
    this.hall = new Hall(random, oneOf(random, [['B'], ['B'], ['B', 'phone']]));
    this.staff = new Staff(this.hall, random);
    this.onlooker = new Onlooker(this.hall);
  }

  async pass(): Promise<void> {
    const { hall, staff, onlooker } = this;
    await hall.open(
      () => staff.anybody,
      () => this.one([0, this.random.between(1, 40)]),
    );
    for (let step = 0; step < steps; step += 1) {
      for (const counter of hall.counters) if (counter.deadUntil === step) await this.switchOn(counter);
      const counter = this.one(hall.counters);
      if (counter.isOpen) await staff.doSomething(counter, step);
      await passTime(this.one([100, 1000, 4000, 15_000]));
      onlooker.look();
    }
  }

  private async switchOn(counter: Counter): Promise<void> {
    counter.deadUntil = undefined;
    counter.tablet.start();
    // Nobody gets in without the server.
    counter.tablet.wire.isCut = false;
    await counter.comeToWork(this.staff.anybody);
    this.hall.note(`${counter.name} is on again`);
  }

  /** Everything works again, and everybody looks at it. */
  async end(): Promise<void> {
    const { hall } = this;
    for (const counter of hall.counters) {
      if (counter.deadUntil !== undefined) await this.switchOn(counter);
      counter.tablet.wire.isCut = false;
      counter.look(true);
    }
    hall.note('EVENING');
    await passTime(60_000);
    this.onlooker.look();
    await this.stopTargets();
    await this.endGames();
    for (const counter of hall.counters) await this.workAlone(counter);
  }

  /** Whoever has the hub finds a Stop for each. */
  private async stopTargets(): Promise<void> {
    const { hub, counters } = this.hall;
    const withHub = () => counters.find(({ hasHub }) => hasHub);
    await until(() => withHub() !== undefined, 'the hub at one of the counters');
    const { targets, demonstration } = withHub()?.hub ?? expect.fail();
    if (demonstration.isRunning) await this.staff.attempt(() => demonstration.stopSequentialTargetDemo());
    await this.staff.attempt(() => targets.commands.runTargetCycles(1, 1000));
    for (const { address, drive } of hub.bus.targets) {
      if (drive.busy) await this.staff.attempt(() => targets.commands.runTargetCommand(address, targetCommands.stop));
    }
    await passTime(2000);
    expect(
      hub.bus.targets.filter(({ drive }) => drive.busy).map(({ address }) => address),
      'moving targets',
    ).toEqual([]);
  }

  /**
   * Everybody comes back once more: what he has played, the server takes only from him. The owner comes last: some hits
   * wait for somebody who may say where a target hangs.
   */
  private async endGames(): Promise<void> {
    for (const counter of this.hall.counters) {
      for (const person of [...counter.people, 'owner']) {
        await this.endLanes(counter);
        await done(counter.tablet.user.logout());
        await counter.comeToWork(person);
        // Guns and games of before turn up by themselves.
        await passTime(30_000);
        await this.endLanes(counter);
        await done(counter.tablet.user.reconnect());
        // Hits at targets that were hung elsewhere have their place only now. He is the one who tells of them.
        await passTime(5000);
      }
    }
    await passTime(60_000);
  }

  /** Where the gun is elsewhere nobody waits for it. */
  private async endLanes(counter: Counter): Promise<void> {
    for (const number of numbers) {
      const gun = counter.gun(number);
      if (!gun || !(counter.hasGame(number) || counter.offersStop(number))) continue;
      this.hall.note(`${counter.name} ends ${number}`);
      if (!counter.hasGame(number)) this.hall.stopAsked.set(number, performance.now());
      const { lanes } = counter;
      await this.staff.attempt(() =>
        gun.phase === 'ready' ? lanes.stop(gun) : this.staff.endWithoutBoard(counter, number),
      );
      await passTime(3000);
    }
  }

  /** Nobody has use for the equipment at the other one. */
  private async workAlone(counter: Counter): Promise<void> {
    for (const one of this.hall.counters) one.look(one === counter);
    const missing = () => [
      ...numbers.filter((number) => !counter.hasGun(number)).map((number) => `gun ${number}`),
      ...(counter.hasHub ? [] : ['the hub']),
    ];
    for (let waitedMs = 0; waitedMs < handedOverMs && missing().length > 0; waitedMs += 1000) await passTime(1000);
    expect(missing(), `what ${counter.name} lacks, where alone somebody works`).toEqual([]);
  }

  async check(): Promise<void> {
    const { hall, onlooker, staff } = this;
    expect(onlooker.problems, 'players who lost their guns').toEqual([]);
    expect(staff.problems, 'what was not so').toEqual([]);
    requireRest(hall);
    requireTrueFirmware(hall);
    requireTrueBooks(hall);
    await requireTrueResults(hall);
  }

  private one<T>(things: readonly T[]): T {
    return oneOf(this.random, things);
  }
}

it.each(seedsToPlay({ usual: 6 }))(
  'two counters share the guns and the targets of evening %s',
  async (seed) => {
    const evening = new Evening(new SeedRandom(seed));
    const { hall } = evening;
    try {
      await evening.pass();
      await evening.end();
      await evening.check();
      await hall.close();
    } catch (error) {
      throw new Error(`${error}\n${hall.cards.join('\n')}\n${hall.history.join('\n')}`, { cause: error });
    }
  },
  60_000,
);
