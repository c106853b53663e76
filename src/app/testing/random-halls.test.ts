/*
 * Runs evenings in which two consoles work over the same simulated boards and server while random
 * deeds hit either of them. Each step lets one open counter do something, moves the clock and
 * checks that live guns have a Stop somewhere; a listener on the boards meanwhile records guns cut
 * off by the wrong console. Afterwards each person signs in again to end the games left over, and
 * the server's shots are held against the bounds kept for each gun. open, pass, endGames and check
 * have to run in this order, for check expects that no game is left.
 */
import { isBlocked } from '@sim/boards/limit-counters';
import { SeedRandom } from '@sim/server/seed/random';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import { fakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { done } from '@/features/range/testing/game-tablet';
import {
  drawWeather,
  hearLog,
  oneOf,
  requireWhatWasSold,
  seedsToPlay,
  WatchedWeapon,
} from '@/features/range/testing/random-play';
import { WholeConsole } from './whole-console';

const numbers = [1, 2, 3];
/**
 * An operator stands here twice, so half of the draws give one.
 */
const staff = ['operator', 'operator', 'admin', 'owner'];
/** What happens more often than anything else. */
const usualDeeds = ['sell', 'sell', 'shoot', 'shoot', 'shoot', 'stop', 'resume', 'break link'];
const steps = 60;
/** A gun may be live for so long without a Stop on any tablet: the consoles have to find it first. */
const longestLiveMs = 40_000;
/** So long a command of somebody's is taken for the cause of what happens to a gun. */
const commandMs = 30_000;

beforeEach(() => fakeTime());
afterEach(() => {
  vi.useRealTimers();
});

class Counter {
  readonly name: string;
  readonly tablet: WholeConsole;
  /** Who has worked here. */
  readonly people = new Set<string>();
  /** The step in which somebody switches it on again. */
  deadUntil: number | undefined;

  constructor(name: string, tablet: WholeConsole) {
    this.name = name;
    this.tablet = tablet;
  }

  get isOpen(): boolean {
    // A console that is switched on counts as closed too until somebody is signed in and the
    // location has its runtime.
    return this.deadUntil === undefined && this.tablet.application.user?.location.runtime !== undefined;
  }

  get lanes() {
    return this.tablet.location.laneGames;
  }

  /** As its card shows it. */
  gun(number: number): KeloDeviceSnapshot | undefined {
    return this.isOpen ? this.tablet.cardOf(number)?.device : undefined;
  }

  /** In the card's button or in the line under it. */
  offersStop(number: number): boolean {
    const { testId, isEnabled } = this.tablet.buttonOf(number) ?? {};
    const status = this.tablet.statusOf(number);
    const action = typeof status === 'object' ? status.action?.label : undefined;
    return (testId === 'stop-game-button' && isEnabled === true) || action === 'ОСТАНОВИТЬ';
  }

  /**
   * False also when the counter is closed or shows no card for the gun, not only when no game is
   * active.
   */
  hasGame(number: number): boolean {
    const gun = this.gun(number);
    return gun !== undefined && this.lanes.hasActiveGameForDevice(gun);
  }
}

/** Two counters in one hall, over the same boards and the same server. Whatever happens to one, the other works on. */
class Evening {
  readonly history: string[] = [];
  readonly first: Counter;
  readonly second: Counter;
  readonly weapons: ReadonlyMap<number, WatchedWeapon>;
  sold = 0;
  private readonly random: SeedRandom;
  /**
   * When checkStops first saw the gun live with no Stop on offer. The entry goes as soon as the
   * gun is off or attended.
   */
  private readonly liveSince = new Map<number, number>();
  /** Who has armed the gun last, and when somebody has asked for its stop. */
  private readonly players = new Map<number, Counter>();
  private readonly stopAsked = new Map<number, number>();
  private readonly problems: string[] = [];

  constructor(random: SeedRandom) {
    this.random = random;
    this.first = new Counter('A', new WholeConsole());
    // Built on the first console, so that both see the same boards and server; weapons and limits
    // are therefore read through the first alone.
    this.second = new Counter('B', new WholeConsole(this.first.tablet));
    const { tablet } = this.first;
    tablet.weather = drawWeather(random);
    tablet.wire.server.world.games.clear();
    tablet.wire.server.world.shots.length = 0;
    this.weapons = new Map(numbers.map((number) => [number, new WatchedWeapon(tablet.board(number))]));
    for (const number of numbers) this.watchCuts(number);
    hearLog((line) => this.note(`  ! ${line}`));
  }

  get counters(): readonly Counter[] {
    return [this.first, this.second];
  }

  async open(): Promise<void> {
    for (const counter of this.counters) await this.comeToWork(counter);
  }

  /**
   * Brings a console back to the arena from either screen it can come up with: the sign-in or the
   * shell. Only a real sign-in adds to people, the set by which endGames goes back over everybody.
   * The default person is drawn at the call, even when nobody has to sign in.
   */
  private async comeToWork({ tablet, people }: Counter, person = this.one(staff)): Promise<void> {
    await until(() => ['signIn', 'shell'].includes(tablet.screen), 'a console that is up');
    if (tablet.screen === 'signIn') {
      await tablet.signIn(person);
      people.add(person);
    }
    await tablet.atLocation('loc_arena');
  }

  async pass(): Promise<void> {
    for (let step = 0; step < steps; step += 1) {
      for (const counter of this.counters) if (counter.deadUntil === step) await this.switchOn(counter);
      const counter = this.one(this.counters);
      if (counter.isOpen) await this.doSomething(counter, step);
      await passTime(this.one([100, 1000, 4000, 15_000]));
      this.checkStops();
    }
    // A death near the end can point past the last step: one in step 55 with 9 steps to wait would
    // be due in step 64, which never comes.
    for (const counter of this.counters) if (counter.deadUntil !== undefined) await this.switchOn(counter);
    for (const { tablet } of this.counters) {
      // Cut wires and hidden equipment are undone here, and a minute is given to catch up before
      // the games are ended.
      tablet.wire.isCut = false;
      tablet.showsEquipment = true;
      tablet.user.equipmentUse.set('look', true);
    }
    this.note('EVENING');
    await passTime(60_000);
  }

  private async switchOn(counter: Counter): Promise<void> {
    counter.deadUntil = undefined;
    counter.tablet.start();
    // Nobody gets in without the server.
    counter.tablet.wire.isCut = false;
    await this.comeToWork(counter);
    this.note(`${counter.name} is on again`);
  }

  private async doSomething(counter: Counter, step: number): Promise<void> {
    // Most people try what is offered to them.
    const deeds = [...Object.keys(this.deeds(counter, 1, step)), ...usualDeeds, ...usualDeeds];
    // Pairs each deed with the guns it fits. Repeated names weigh the draw: sell stands in deeds 1
    // + 2 * 2 = 5 times, shoot 7 times, die once. The list is never empty, because break link fits
    // every gun at any time.
    const likely = deeds.flatMap((deed) =>
      numbers.filter((number) => this.makesSense(counter, number, deed)).map((number) => [deed, number] as const),
    );
    const [name, number] = this.one(likely);
    this.note(`${counter.name} ${name} ${number}`);
    await this.attempt(async () => this.deeds(counter, number, step)[name]?.());
  }

  private makesSense(counter: Counter, number: number, deed: string): boolean {
    const gun = counter.gun(number);
    // Asked of the board and not of the counter, since a player shoots no matter what a console
    // knows.
    if (deed === 'shoot') return !this.first.tablet.isBlocked(number);
    if (deed === 'sell') return gun?.phase === 'ready' && !counter.hasGame(number);
    if (deed === 'take over') return gun?.playedElsewhere === true;
    if (deed === 'resume') return gun !== undefined && counter.lanes.canResume(gun);
    if (deed === 'stop' || deed === 'end without board') return counter.hasGame(number);
    // What concerns a whole tablet, once.
    return deed === 'break link' || number === 1;
  }

  private deeds(counter: Counter, number: number, step: number): Record<string, () => unknown> {
    const { tablet } = counter;
    const gun = counter.gun(number);
    const others = this.counters.filter((other) => other !== counter);
    return {
      sell: () => this.sell(counter, number),
      shoot: () => tablet.board(number).fire(this.random.between(1, 6), 300),
      stop: () => gun && this.stop([number], () => counter.lanes.stop(gun)),
      resume: async () => {
        if (!gun || !counter.lanes.canResume(gun)) return;
        await counter.lanes.resume(gun);
        this.players.set(number, counter);
      },
      'end without board': () => {
        if (!gun || tablet.buttonOf(number)?.testId !== 'end-without-board-button') return;
        this.weapons.get(number)?.excuse();
        return counter.lanes.endWithoutBoard(gun);
      },
      'take over': () => gun?.playedElsewhere && this.stop([number], () => counter.lanes.takeOver(gun)),
      'stop all': () => this.stop(numbers, () => this.stopAll(counter)),
      'break link': () => tablet.board(number).dropLink(),
      bluetooth: () => this.switchBluetoothOff(counter),
      'look away': () => {
        tablet.showsEquipment = !tablet.showsEquipment;
        tablet.user.equipmentUse.set('look', tablet.showsEquipment);
      },
      internet: () => {
        tablet.wire.isCut = !tablet.wire.isCut;
      },
      reload: async () => {
        await tablet.crash();
        await this.comeToWork(counter);
      },
      die: async () => {
        // At most one counter is dead at a time, which leaves the other one switched on.
        if (others.some(({ deadUntil }) => deadUntil !== undefined)) return;
        await tablet.die();
        counter.deadUntil = step + this.random.between(3, 12);
      },
      shift: async () => {
        tablet.wire.isCut = false;
        // Signing out counts as a stop asked for on all guns, so watchCuts does not blame the
        // console for guns that go dead with it.
        await this.stop(numbers, () => tablet.user.logout());
        await this.comeToWork(counter);
      },
    };
  }

  /** Whoever does something at the wrong moment is refused. What takes long goes on behind everything else. */
  private async attempt(work: () => Promise<unknown>): Promise<void> {
    // The catch sits on the work itself, so a refusal that comes after the wait below has given up
    // is still only noted.
    const outcome = work().catch((error) => this.note(`  ${error.message}`));
    let isOver = false;
    void outcome.then(() => {
      isOver = true;
    });
    // Time moves here, otherwise the work could not get on. After 20 seconds the evening continues
    // without it.
    for (let waitedMs = 0; waitedMs < 20_000 && !isOver; waitedMs += 100) await passTime(100);
  }

  private async sell(counter: Counter, number: number): Promise<void> {
    const { gameProfiles, laneGames } = counter.tablet.location;
    const gun = counter.gun(number);
    const profile = gameProfiles.defaultProfile;
    if (!gun || !profile || laneGames.gameStartBlockedReason(gun) !== undefined || counter.hasGame(number)) return;
    // What nobody has read yet is forgotten with the next game. Its console had its time to come back for it.
    const isWaiting = this.counters.some((other) => other !== counter && (!other.isOpen || other.hasGame(number)));
    if (isWaiting) this.weapons.get(number)?.excuse();
    await laneGames.start(gun, profile);
    // Counted only after the start went through, so the server may hold more games than this but
    // not fewer.
    this.sold += 1;
    this.players.set(number, counter);
  }

  private async stop(asked: readonly number[], stop: () => Promise<unknown>): Promise<void> {
    const note = () => {
      for (const number of asked) this.stopAsked.set(number, performance.now());
    };
    note();
    // Noted before and after, also on failure. With the first note alone, a stop that takes 25
    // seconds would leave only 5 of the 30 seconds in which a dying gun is put down to it.
    await stop().finally(note);
  }

  private async stopAll({ lanes }: Counter): Promise<void> {
    await lanes.emergencyStopAll('operator_stop_all').finally(() => lanes.resumeCommands());
  }

  private switchBluetoothOff({ tablet }: Counter): void {
    const { radio } = tablet;
    radio.switchAdapter('off');
    // The adapter comes back only if the console still has the same radio; if it has another by
    // then, the old one is left alone.
    setTimeout(() => radio === tablet.radio && radio.switchAdapter('on'), this.random.between(500, 60_000));
  }

  /** Nobody loses his gun to another console. */
  private watchCuts(number: number): void {
    const board = this.first.tablet.board(number);
    let wasLive = false;
    const watch = board.limitsChanged.listen((limits) => {
      const isLive = !isBlocked(limits);
      const linked = this.counters.find((counter) => counter.isOpen && counter.gun(number)?.phase === 'ready');
      const player = this.players.get(number);
      const sinceStop = performance.now() - (this.stopAsked.get(number) ?? Number.NEGATIVE_INFINITY);
      // All must hold: the gun went from live to blocked, an open counter shows it as ready,
      // somebody else armed it last, and no stop was asked for in the last 30 seconds.
      if (wasLive && !isLive && linked && player && linked !== player && sinceStop > commandMs) {
        this.problems.push(`${linked.name} has cut off the player of ${player.name} on ${number}`);
        this.note(this.problems.at(-1) ?? '');
      }
      wasLive = isLive;
    });
    onTestFinished(watch);
  }

  /** Whoever stands there finds a Stop for each live gun, on one tablet at least. */
  private checkStops(): void {
    const open = this.counters.filter(({ isOpen }) => isOpen);
    // With equipment hidden or Bluetooth off on every open tablet nobody can offer a Stop, so the
    // guns count as attended and their time starts again.
    const isAnybodyInReach = open.some(({ tablet }) => tablet.showsEquipment && tablet.radio.adapter === 'on');
    for (const number of numbers) {
      const { shots, timeSeconds } = this.first.tablet.board(number).limits;
      const isLive = shots !== 0 && timeSeconds !== 0;
      const isAttended = !isAnybodyInReach || open.some((counter) => counter.offersStop(number));
      if (!isLive || isAttended) {
        this.liveSince.delete(number);
        continue;
      }
      // Keeps the first time seen. A gun found without a Stop at 100 s still passes at 139 s and
      // fails at 140 s, if a check falls there.
      const since = this.liveSince.get(number) ?? performance.now();
      this.liveSince.set(number, since);
      if (performance.now() - since < longestLiveMs) continue;
      const cards = open.map(({ name, tablet }) => `${name}: ${JSON.stringify(tablet.statusOf(number))}`);
      throw new Error(`Gun ${number} is live without a Stop. ${cards.join(' ')}`);
    }
  }

  /** Everybody comes back once more: what he has played, the server takes only from him. */
  async endGames(): Promise<void> {
    for (const counter of this.counters) {
      // comeToWork adds the same person to the set again, which changes nothing, so the loop ends.
      for (const person of counter.people) {
        await this.endLanes(counter);
        await done(counter.tablet.user.logout());
        await this.comeToWork(counter, person);
        // Guns and games of before turn up by themselves.
        await passTime(30_000);
        // Done a second time because games of before may show up only after the sign-in; the first
        // round clears what the last user has left.
        await this.endLanes(counter);
        await done(counter.tablet.user.reconnect());
      }
    }
    await passTime(60_000);
  }

  /** Where the gun is elsewhere nobody waits for it. */
  private async endLanes(counter: Counter): Promise<void> {
    for (const number of numbers) {
      const gun = counter.gun(number);
      if (!gun || !counter.hasGame(number)) continue;
      this.note(`${counter.name} ends ${number}`);
      // A gun that is ready is stopped; for one that is not, the game is ended without its board.
      await this.attempt(() => (gun.phase === 'ready' ? counter.lanes.stop(gun) : counter.lanes.endWithoutBoard(gun)));
      await passTime(3000);
    }
  }

  check(): void {
    const { world } = this.first.tablet.wire.server;
    const games = [...world.games.values()];
    expect(this.problems).toEqual([]);
    expect(numbers.filter((number) => !this.first.tablet.isBlocked(number))).toEqual([]);
    const left = this.counters.flatMap((counter) =>
      numbers.filter((number) => counter.hasGame(number)).map((number) => `${counter.name} ${number}`),
    );
    expect(left, 'games that nobody can end').toEqual([]);
    expect(games.filter(({ status }) => status !== 'finished' && status !== 'cancelled')).toEqual([]);
    // A request sent again must not create a second game: equal ids would make the set smaller
    // than the list.
    expect(new Set(games.map(({ clientRequestId }) => clientRequestId)).size).toBe(games.length);
    expect(games.length, 'games on the server').toBeGreaterThanOrEqual(this.sold);
    requireWhatWasSold(games, world.shots, { lost: () => Infinity, given: () => 0 });
    // Shots know only their lane, so this map leads from the lane to the gun.
    const deviceOf = new Map(games.flatMap(({ lanes }) => lanes.map(({ id, deviceId }) => [id, deviceId])));
    for (const [number, { readable, owed }] of this.weapons) {
      const counted = world.shots.filter(({ laneId }) => deviceOf.get(laneId) === `dev_${number}`).length;
      // owed is the least and readable the most that may be counted: with 8 owed and 10 readable,
      // 8 to 10 pass and 11 fails.
      expect(counted, `shots of gun ${number} on the server`).toBeLessThanOrEqual(readable);
      expect(counted, `shots of gun ${number} on the server`).toBeGreaterThanOrEqual(owed);
    }
  }

  async close(): Promise<void> {
    for (const { tablet } of this.counters) await done(tablet.end());
  }

  /** What each counter says of each lane. */
  get cards(): readonly string[] {
    return this.counters.flatMap((counter) =>
      numbers.map((number) => {
        // A closed counter gives undefined for the gun and false for the status, so the report can
        // be made at any point of a failure.
        const { phase, limits } = counter.gun(number) ?? {};
        const status = counter.isOpen && counter.tablet.statusOf(number);
        return `${counter.name} ${number}: ${phase} ${JSON.stringify(limits)} ${JSON.stringify(status)}`;
      }),
    );
  }

  note(text: string): void {
    const guns = numbers.map((number) => Object.values(this.first.tablet.board(number).limits).join('/'));
    this.history.push(`${`${Math.round(performance.now())} ${text}`.padEnd(80)} ${guns}`);
  }

  private one<T>(things: readonly T[]): T {
    return oneOf(this.random, things);
  }
}

it.each(seedsToPlay({ usual: 6 }))(
  'two counters share the guns of evening %s',
  async (seed) => {
    const evening = new Evening(new SeedRandom(seed));
    try {
      await evening.open();
      await evening.pass();
      await evening.endGames();
      evening.check();
      await evening.close();
    } catch (error) {
      throw new Error(`${error}\n${evening.cards.join('\n')}\n${evening.history.join('\n')}`, { cause: error });
    }
  },
  60_000,
);
