import { SeedRandom } from '@sim/server/seed/random';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { instantFromMs } from '@/core/time/instant';
import { hasLiveLimits } from '@/features/devices/domain';
import { fakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { GameRuleOverrides, RangeGameDraft, RangeGameLaneDraft } from '@/features/range/domain';
import { done } from '@/features/range/testing/game-tablet';
import {
  automaticMs,
  drawPowerOnSetting,
  drawWeather,
  hearLog,
  oneOf,
  requireWhatWasSold,
  seedsToPlay,
  WatchedWeapon,
} from '@/features/range/testing/random-play';
import { LocationRuntime } from '../location/location-runtime';
import { requireTrueBooks } from './owners-books';
import { WholeConsole } from './whole-console';

const numbers = [1, 2];
const places = ['loc_arena', 'loc_north'];
const people = ['owner', 'tech', 'operator'];
const roles = ['operator', 'technician', 'viewer'];
const lists = ['device.list', 'game.list', 'player.list', 'location.list', 'me'];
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
  /**
   * At most: a killed page had not read them, and their player came back without any access. His game has ended with
   * what was on disk, and nobody may read its board for him.
   */
  leftUnread = 0;
  private wasKilled = false;
  private readonly random: SeedRandom;

  constructor(random: SeedRandom) {
    this.random = random;
    this.hasDuels = random.next() < 0.4;
    this.tablet.weather = drawWeather(random);
    for (const number of numbers) drawPowerOnSetting(random, this.tablet.board(number));
    hearLog((line) => this.note(`  ! ${line}`));
  }

  async pass(): Promise<void> {
    const { tablet, random } = this;
    for (let scene = 0; scene < 6; scene += 1) {
      if (tablet.screen === 'signIn') await this.attempt(tablet.signIn(this.one(people)));
      await passTime(3000);
      this.followAccess();
      if (tablet.screen === 'shell') await this.attempt(tablet.playOn(this.one(numbers)));
      for (let deed = 0; deed < 6; deed += 1) {
        this.doSomething();
        await passTime(this.one([0, 5, 50, 300]));
        this.checkStops();
        this.followAccess();
      }
      if (random.next() < 0.3) {
        await this.restart();
      }
    }
    this.note('EVENING');
    tablet.play({ outage: false, delay: {}, fail: {}, clock: 0 });
    this.giveRole('operator');
    for (const number of numbers) this.takeOff(number, false);
    await passTime(30_000);
  }

  /** Whoever stands there may stop, whatever list, role and server say. */
  private checkStops(): void {
    const { tablet } = this;
    if (tablet.screen !== 'shell' || tablet.user.isLoggingOut || tablet.location.laneGames.isStoppingAll) return;
    for (const number of numbers) {
      const { make, initialShots } = tablet.board(number);
      const board = tablet.user.fleet.devices.find(({ id }) => id === make.radioId);
      const isOurs = hasLiveLimits(board) && !board?.playedElsewhere && initialShots === 0;
      if (!isOurs) continue;
      const { testId, isEnabled, busyAction } = tablet.buttonOf(number) ?? {};
      const isStop = testId === 'stop-game-button' && isEnabled;
      expect(isStop || busyAction !== undefined, `a Stop for the live gun ${number}`).toBe(true);
    }
  }

  private followAccess(): void {
    const { tablet } = this;
    const { user } = tablet.application.session;
    if (!this.wasKilled || !user) return;
    const isShutOut = user.grants.length === 0;
    const { laneGames } = (tablet.screen === 'shell' && tablet.location) || {};
    const isAllRead = laneGames && !laneGames.areGamesLookedFor && !laneGames.hasActiveGames;
    if (isShutOut || isAllRead) this.wasKilled = false;
    if (!isShutOut) return;
    for (const { board } of this.weapons) this.leftUnread += board.ring.state.newestSequence;
  }

  private giveRole(role: string): void {
    Object.assign(tabletMember(this.tablet), { role });
  }

  /** As another console does it. */
  private takeOff(number: number, isOff = true): void {
    const device = this.tablet.wire.server.world.devices.get(`dev_${number}`);
    Object.assign(device ?? {}, { locationId: isOff ? undefined : 'loc_arena' });
  }

  private async restart(): Promise<void> {
    const isKilled = this.random.next() < 0.5;
    this.note(isKilled ? 'kill page' : 'restart');
    if (!isKilled) return this.tablet.restart();
    await this.tablet.crash();
    this.wasKilled = true;
    open.clear();
  }

  private doSomething(): void {
    const { tablet, random } = this;
    const { user } = tablet.application;
    const deeds: Record<string, () => Promise<unknown> | undefined> = {
      'change location': () => user?.workspace.selectLocation(this.one(places)),
      'sign out': () => user?.logout(),
      'session ends': () => tablet.application.session.logout(),
      'sign in': async () => tablet.screen === 'signIn' && tablet.signIn(this.one(people)),
      'server clock': async () => tablet.play({ clock: this.one([0, 0, -60_000, 60_000]) }),
      'lose location': () => user?.location.goTo(undefined, 'scope_access_lost'),
      'retry workspace': () => user?.workspace.retry(),
      'retry location': () => user?.location.retry(),
      foreground: () => user?.resume(),
      shoot: async () => tablet.board(this.one(numbers)).fire(random.between(1, 12), 150),
      'hold trigger': async () => tablet.board(this.one(numbers)).fire(random.between(12, 60), automaticMs),
      stop: () => {
        const { radioId } = tablet.board(this.one(numbers)).make;
        const board = user?.fleet.devices.find(({ id }) => id === radioId);
        return board && user?.location.runtime?.laneGames.stop(board);
      },
      duel: () => {
        if (!this.hasDuels) return undefined;
        const rules = new GameRuleOverrides({ shotLimit: 30, countdownMs: 0 });
        const lanes = numbers.map((number) => new RangeGameLaneDraft({ deviceId: `dev_${number}` }));
        const draft = new RangeGameDraft({ clientRequestId: `duel-${this.history.length}`, rules, lanes });
        return user?.location.runtime?.laneGames.duel.createAndStart(draft);
      },
      'stop all': () => user?.location.runtime?.laneGames.emergencyStopAll('operator_stop_all'),
      outage: async () => tablet.play({ outage: random.next() < 0.4 }),
      'a page of HTML': async () =>
        tablet.play({ fail: { [this.one(lists)]: { status: this.one([200, 403, 500]), times: 1 } } }),
      'another role': async () => this.giveRole(this.one(roles)),
      'take off': async () => this.takeOff(this.one(numbers), random.next() < 0.5),
      'slow server': async () => tablet.play({ delay: { '*': random.between(0, 800) } }),
    };
    const name = this.one(Object.keys(deeds));
    this.note(name);
    void this.attempt(deeds[name]?.());
  }

  /** Whoever does something at the wrong moment is refused. */
  private async attempt(work: Promise<unknown> | undefined): Promise<void> {
    await work?.catch((error) => this.note(`  ${error.message}`));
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

function tabletMember({ wire }: WholeConsole): object {
  return wire.server.world.members.get('mem_operator') ?? expect.fail();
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
  requireWhatWasSold(played, shots, { lost: () => Infinity, given: () => 0 });
  const readable = day.weapons.reduce((sum, weapon) => sum + weapon.readable, 0);
  expect(shots.length, 'shots on the server').toBeLessThanOrEqual(readable);
  expect(shots.length, 'shots on the server').toBeGreaterThanOrEqual(readable - day.leftUnread);
  if (!day.hasDuels && day.leftUnread === 0) await requireTrueBooks(tablet, day.weapons, day.begunAt);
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
