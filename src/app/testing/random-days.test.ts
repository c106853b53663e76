import { SeedRandom } from '@sim/server/seed/random';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { instantFromMs } from '@/core/time/instant';
import { hasLiveLimits, KeloLimitAllowanceChange } from '@/features/devices/domain';
import { fakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { launchDuel } from '@/features/range/presentation/duel-setup/launch-duel';
import { done } from '@/features/range/testing/game-tablet';
import {
  automaticMs,
  drawPowerOnSetting,
  hearLog,
  oneOf,
  requireWhatWasSold,
  seedsToPlay,
  WatchedWeapon,
} from '@/features/range/testing/random-play';
import { LocationRuntime } from '../location/location-runtime';
import { DayTroubles } from './day-troubles';
import { requireTrueBooks } from './owners-books';
import { WholeConsole } from './whole-console';

const numbers = [1, 2];
const places = ['loc_arena', 'loc_north'];
const people = ['owner', 'tech', 'operator', 'operator'];
/** What happens more often than anything else. */
const usualDeeds = ['shoot', 'hold trigger', 'resume', 'correct', 'stop'];
const open = new Set<LocationRuntime>();
let mostOpen = 0;

beforeEach(() => {
  open.clear();
  mostOpen = 0;
  fakeTime();
  const { start, dispose } = LocationRuntime.prototype;
  vi.spyOn(LocationRuntime.prototype, 'start').mockImplementation(function (this: LocationRuntime) {
    open.add(this);
    mostOpen = Math.max(mostOpen, open.size);
    return start.call(this);
  });
  vi.spyOn(LocationRuntime.prototype, 'dispose').mockImplementation(function (this: LocationRuntime) {
    open.delete(this);
    return dispose.call(this);
  });
});
afterEach(() => {
  // What a spy was called on stays in memory until it is told to forget it: every location of hundreds of days.
  vi.clearAllMocks();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/** The books of the day are then those of the location. */
function withoutEarlierGames(tablet: WholeConsole): WholeConsole {
  const { games, shots } = tablet.wire.server.world;
  games.clear();
  shots.length = 0;
  return tablet;
}

/** People come, play and go, change their minds and lose the server, each at any moment of what the console is doing. */
class Day {
  readonly tablet = withoutEarlierGames(new WholeConsole());
  readonly history: string[] = [];
  readonly weapons = numbers.map((number) => new WatchedWeapon(this.tablet.board(number)));
  readonly begunAt = instantFromMs(Date.now());
  /** The books of other days can be checked: a duel costs nothing here. */
  readonly hasDuels: boolean;
  /** Shots that fall between reading a counter and raising it are given back with the rest. */
  mayBeGiven = 0;
  private readonly troubles: DayTroubles;
  private readonly random: SeedRandom;

  constructor(random: SeedRandom) {
    this.random = random;
    this.hasDuels = random.next() < 0.4;
    this.troubles = new DayTroubles(this.tablet, random, this.weapons);
    for (const number of numbers) drawPowerOnSetting(random, this.tablet.board(number));
    hearLog((line) => this.note(`  ! ${line}`));
  }

  async pass(): Promise<void> {
    const { tablet, random } = this;
    for (let scene = 0; scene < 6; scene += 1) {
      await this.comeToWork();
      if (tablet.screen === 'shell') await this.attempt(() => this.play());
      for (let deed = 0; deed < 6; deed += 1) {
        this.doSomething();
        await passTime(this.one([0, 5, 50, 300, 4000]));
        this.checkStops();
      }
      if (random.next() < 0.3) {
        await this.restart();
      }
    }
    this.note('EVENING');
    this.troubles.end();
    await passTime(30_000);
  }

  private async comeToWork(): Promise<void> {
    const { tablet, random } = this;
    // The console may have just been started.
    await passTime(1000);
    if (tablet.screen === 'signIn') {
      // Nobody gets in without the server.
      tablet.play({ outage: false });
      await this.attempt(() => tablet.signIn(this.one(people)));
    }
    await passTime(3000);
    // Now and then they do something before the console is ready.
    if (random.next() < 0.7) await this.attempt(() => until(() => tablet.screen === 'shell', 'the shell'));
  }

  /** Whoever has paid shoots. */
  private async play(): Promise<void> {
    const isDuel = this.hasDuels && this.random.next() < 0.3;
    const lanes = isDuel ? numbers : [this.one(numbers)];
    await this.start(lanes, async () => {
      if (isDuel) await done(this.startDuel());
      else for (const number of lanes) await this.tablet.playOn(number);
    });
    const shots = this.random.between(1, 25);
    for (const number of lanes) this.tablet.board(number).fire(shots, this.one([automaticMs, 400]));
  }

  /** A start that failed may have armed its guns for a moment, or until they are in reach again. Nobody pays for that. */
  private async start(lanes: readonly number[], start: () => Promise<unknown>): Promise<void> {
    const started = this.weapons.filter((_, index) => lanes.includes(index + 1));
    const before = started.map(({ session }) => session);
    try {
      await start();
    } catch (error) {
      started.forEach((weapon, index) => {
        if (weapon.session !== before[index]) weapon.excuse();
      });
      throw error;
    }
  }

  /** Whoever stands there may stop, whatever list, role and server say. */
  private checkStops(): void {
    const { tablet } = this;
    if (tablet.screen !== 'shell' || tablet.user.isLoggingOut || tablet.location.laneGames.isStoppingAll) return;
    for (const number of numbers) {
      const { initialShots } = tablet.board(number);
      const board = tablet.user.fleet.devices.find(({ id }) => id === tablet.idOf(number));
      const isOurs = hasLiveLimits(board) && !board?.playedElsewhere && initialShots === 0;
      // One that just comes back takes no command yet.
      if (!isOurs || board?.phase !== 'ready') continue;
      const { testId, isEnabled, busyAction } = tablet.buttonOf(number) ?? {};
      const isStop = testId === 'stop-game-button' && isEnabled;
      // A duel that has lost its other gun blocks this one just now, and so does the fleet after a lost link.
      const isBeingBlocked = board.requiresSafetyStop || this.gameOn(number)?.isEmergencyStopRunning === true;
      expect(isStop || busyAction === 'stopping' || isBeingBlocked, `a Stop for the live gun ${number}`).toBe(true);
    }
  }

  private async restart(): Promise<void> {
    const isKilled = this.random.next() < 0.5;
    this.note(isKilled ? 'kill page' : 'restart');
    // A console whose databases cannot be written does not start.
    this.troubles.emptyStorage();
    if (!isKilled) return this.tablet.restart();
    await this.tablet.crash();
    open.clear();
  }

  private doSomething(): void {
    const { tablet, random } = this;
    const { user } = tablet.application;
    const deeds: Record<string, () => unknown> = {
      ...this.troubles.deeds,
      'change location': () => user?.workspace.selectLocation(this.one(places)),
      'sign out': () => user?.logout(),
      'session ends': () => tablet.application.session.logout(),
      'sign in': async () => tablet.screen === 'signIn' && tablet.signIn(this.one(people)),
      'lose location': () => user?.location.goTo(undefined, 'scope_access_lost'),
      'retry workspace': () => user?.workspace.retry(),
      'retry location': () => user?.location.retry(),
      foreground: () => user?.resume(),
      shoot: () => tablet.board(this.one(numbers)).fire(random.between(1, 12), 150),
      'hold trigger': () => tablet.board(this.one(numbers)).fire(random.between(12, 60), automaticMs),
      stop: () => {
        const bleId = tablet.idOf(this.one(numbers));
        const board = user?.fleet.devices.find(({ id }) => id === bleId);
        return board && user?.location.runtime?.laneGames.stop(board);
      },
      duel: () => (this.hasDuels ? this.start(numbers, () => this.startDuel()) : undefined),
      'stop all': () => user?.location.runtime?.laneGames.emergencyStopAll('operator_stop_all'),
      pause: () => this.gameOn(this.one(numbers))?.pause(),
      // It opens another session of the board's memory, by which the games are counted.
      resume: () => (this.hasDuels ? this.gameOn(this.one(numbers))?.resume() : undefined),
      correct: () => this.correct(this.one(numbers)),
    };
    const name = this.one([...Object.keys(deeds), ...usualDeeds, ...usualDeeds]);
    this.note(name);
    void this.attempt(async () => deeds[name]?.());
  }

  private async startDuel(): Promise<void> {
    const { fleet, location } = this.tablet.application.user ?? {};
    const { operations, laneGames, gameProfiles } = location?.runtime ?? {};
    const profile = gameProfiles?.defaultProfile;
    if (!fleet || !operations || !laneGames || !profile) return;
    const setup = { fleet, operations, laneGames, orchestrator: laneGames.duel };
    const boards = numbers.map((number) => `dev_${number}`);
    await launchDuel(setup, profile, boards);
  }

  private gameOn(number: number) {
    const { user } = this.tablet.application;
    const board = user?.fleet.devices.find(({ id }) => id === this.tablet.idOf(number));
    return board && user?.location.runtime?.laneGames.gameForDevice(board);
  }

  private async correct(number: number): Promise<void> {
    const fired = () => this.weapons.reduce((sum, weapon) => sum + weapon.fired, 0);
    const firedBefore = fired();
    const change = new KeloLimitAllowanceChange({ shots: this.random.between(1, 5) });
    this.mayBeGiven += 2;
    await this.gameOn(number)
      ?.addLimitAllowance(change)
      .finally(() => {
        this.mayBeGiven += fired() - firedBefore;
      });
  }

  /** Whoever does something at the wrong moment is refused. */
  private async attempt(work: () => Promise<unknown>): Promise<void> {
    await work().catch((error) => this.note(`  ${error.message}`));
  }

  /** Everybody who worked here comes back once more and ends what still runs. */
  async endGames(): Promise<void> {
    for (const person of ['operator', 'tech', 'owner']) {
      // Nobody is let go before the boards of his games are found.
      await passTime(20_000);
      if (this.tablet.screen !== 'signIn') await done(this.tablet.user.logout());
      await this.signIn(person);
      await this.atWork();
      for (const place of this.tablet.user.workspace.locations.map(({ id }) => id)) {
        await this.atWork();
        await done(this.tablet.user.workspace.selectLocation(place));
        await this.tablet.atLocation(place);
        await this.stopLanes();
      }
    }
  }

  async atWork(): Promise<void> {
    const { tablet } = this;
    if (tablet.screen === 'signIn') await this.signIn('owner');
    if (tablet.screen === 'workspace') await done(tablet.user.workspace.retry());
    await until(() => ['shell', 'closedLocation'].includes(tablet.screen), 'a location');
    await done(tablet.user.location.retry());
    await until(() => tablet.screen === 'shell', 'the shell');
  }

  private async signIn(person: string): Promise<void> {
    await until(() => !this.tablet.application.session.isBusy, 'the end of the last sign-in');
    await this.tablet.signIn(person);
  }

  private async stopLanes(): Promise<void> {
    const { laneGames } = this.tablet.location;
    await done(this.tablet.user.reconnect());
    for (const number of numbers) {
      const board = await this.tablet.seen(number);
      await until(() => !laneGames.isBusy(board), 'the lane');
      if (laneGames.hasActiveGameForDevice(board)) await done(laneGames.stop(board));
    }
    await done(this.tablet.user.reconnect());
  }

  note(text: string): void {
    const boards = numbers.map((number) => Object.values(this.tablet.board(number).limits).join('/'));
    this.history.push(`${`${Math.round(performance.now())} ${text}`.padEnd(70)} ${boards} ${this.tablet.screen}`);
  }

  private one<T>(things: readonly T[]): T {
    return oneOf(this.random, things);
  }
}

function sumOf(weapons: readonly WatchedWeapon[], shots: 'readable' | 'owed'): number {
  return weapons.reduce((sum, weapon) => sum + weapon[shots], 0);
}

async function check(day: Day): Promise<void> {
  const { tablet } = day;
  await day.pass();
  await day.atWork();
  expect(tablet.location.operations.scope.locationId).toBe(tablet.user.workspace.location?.id);
  expect([open.size, mostOpen]).toEqual([1, 1]);
  await day.endGames();
  const { games, shots } = tablet.wire.server.world;
  const played = [...games.values()];
  expect(played.filter(({ status }) => status !== 'finished' && status !== 'cancelled')).toEqual([]);
  // Whoever leaves stops what is played there.
  requireWhatWasSold(played, shots, { lost: () => Infinity, given: () => day.mayBeGiven });
  const readable = sumOf(day.weapons, 'readable');
  const owed = sumOf(day.weapons, 'owed');
  expect(shots.length, 'shots on the server').toBeLessThanOrEqual(readable);
  expect(shots.length, 'shots on the server').toBeGreaterThanOrEqual(owed);
  if (!day.hasDuels && owed === readable) await requireTrueBooks(tablet, day.weapons, day.begunAt);
  await tablet.end();
  expect(open.size).toBe(0);
  expect(numbers.filter((number) => !tablet.isBlocked(number))).toEqual([]);
}

it.each(seedsToPlay({ usual: 8 }))(
  'ends day %s at one location, ready to work',
  async (seed) => {
    const day = new Day(new SeedRandom(seed));
    try {
      await check(day);
    } catch (error) {
      throw new Error(`${error}\n${day.history.join('\n')}`, { cause: error });
    }
  },
  60_000,
);
