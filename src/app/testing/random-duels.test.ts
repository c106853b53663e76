/*
 * Plays seeded random duels on a simulated console and checks that both players got equal shots or
 * equal time, and that the server counted what was fired. A duel is launched, disturbed by random
 * deeds, carried on until nothing is active, then compared with the counts kept along the way.
 * Those counts come from pass, which moves the clock in short ticks, keeps the console usable and
 * lets the players act. The steps play, goOn and check share these counts and must run in that
 * order. Choices draw from one seeded generator, so the order of the draws is part of the duel.
 */
import { SeedRandom } from '@sim/server/seed/random';
import { afterEach, expect, it } from 'vitest';
import { overlays } from '@/core/ui';
import type { GameControl } from '@/features/devices/presentation/card/game-control';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { launchDuel } from '@/features/range/presentation/duel-setup/launch-duel';
import { drawWeather, hearLog, oneOf, seedsToPlay } from '@/features/range/testing/random-play';
import { WholeConsole } from './whole-console';

const players = [1, 2] as const;
type Player = (typeof players)[number];

/**
 * pass moves the clock by this much at a time and watch adds the same amount to the live times, so
 * both must use one value.
 */
const tickMs = 100;
const sold = { shots: 10, seconds: 60 };

withFakeTime();
afterEach(() => overlays.clear());

/** Both shoot whenever their guns let them, or only wait for the end of their time. */
type Habit = 'shoot' | 'wait';

/** Two people have paid for a duel, and whatever can happen to it happens. Both are to get the same, and all of it. */
class Duel {
  readonly tablet = new WholeConsole();
  readonly history: string[] = [];
  private readonly random: SeedRandom;
  private readonly habit: Habit;
  /**
   * Counts only the pulls that a board accepted; check compares it with the shots on the server.
   */
  private readonly fired: Record<Player, number> = { 1: 0, 2: 0 };
  /** For how long each could shoot in sight of the console: nobody can take a gun that is out of reach. */
  private readonly liveMs: Record<Player, number> = { 1: 0, 2: 0 };
  /** Nobody has to wait longer than that for the other one. */
  private readonly aloneMs: Record<Player, number> = { 1: 0, 2: 0 };
  /**
   * While set, pass also calls watch, which counts live time and shoots. It is off before the
   * launch, around a battery change and once goOn has finished.
   */
  private isPlayed = false;
  /**
   * Set before an ending is carried out, so that check no longer demands that everything sold was
   * used.
   */
  private isEnded = false;
  private losses = 0;
  private kills = 0;
  private lookedAt = 0;
  /**
   * True while the page is being killed: the duel then reads as undefined and pass leaves the
   * console alone.
   */
  private isDark = false;

  constructor(random: SeedRandom) {
    this.random = random;
    this.habit = random.next() < 0.7 ? 'shoot' : 'wait';
    // check expects an exact list of games, so what the server already holds must go first.
    const { games, shots } = this.tablet.wire.server.world;
    games.clear();
    shots.length = 0;
    // How long a lost link stays unnoticed decides how fair a duel can be, and is not for the console to decide.
    this.tablet.weather = { ...drawWeather(random), silentMs: [0, 0] };
    hearLog((line) => this.note(`  ! ${line}`));
  }

  async play(): Promise<void> {
    await this.tablet.signIn('operator');
    await this.tablet.atLocation('loc_arena');
    for (const number of players) await this.tablet.seen(number);
    await this.pass(5000);
    if (this.random.next() < 0.3) await this.begin('no internet', () => this.tablet.play({ outage: true }));
    await this.launch();
    this.isPlayed = true;
    // A board counts its seconds from the first shot on, the duel its own from the start on.
    if (this.random.next() < 0.5) for (const number of players) this.shoot(number);
    const deeds = Object.entries(this.deeds);
    const endings = Object.entries(this.endings);
    for (let left = this.random.between(2, 6); left > 0; left -= 1) {
      await this.pass(this.one([100, 400, 1500, 4000, 9000]));
      await this.begin(...this.one(deeds));
    }
    if (this.random.next() < 0.3) {
      await this.pass(this.one([100, 1500, 6000]));
      this.isEnded = true;
      await this.begin(...this.one(endings));
    }
  }

  /** They go on until it is over, and the operator presses what the cards offer. */
  async goOn(): Promise<void> {
    // At most 48 rounds of 5 seconds. A duel that is still open after these 240 seconds fails the
    // test below.
    for (let waitedMs = 0; waitedMs < 240_000 && this.isOpen; waitedMs += 5000) {
      await this.pass(5000);
      const isResting = !players.some((number) => this.isLive(number));
      if (isResting && this.isOpen) players.some((number) => this.press(number, 'resume-game-button'));
    }
    this.isPlayed = false;
    expect(this.isOpen, 'a duel that goes on for ever').toBe(false);
  }

  async check(): Promise<void> {
    const { tablet, fired, liveMs } = this;
    for (const number of players) expect(fired[number]).toBeLessThanOrEqual(sold.shots);
    if (!this.isEnded && this.habit === 'shoot') expect(fired).toEqual({ 1: sold.shots, 2: sold.shots });
    if (!this.isEnded && this.habit === 'wait') {
      // With one loss and one kill this is 2500 + 3000 * 2 = 8500 ms: nobody may be live for 68.5
      // s or more, and the two times must differ by less than 8500 + 7000 = 15,500 ms.
      const tolerance = 2500 + 3000 * (this.losses + this.kills);
      expect(Math.max(liveMs[1], liveMs[2])).toBeLessThan(sold.seconds * 1000 + tolerance);
      // A page that comes back waits for both guns before it takes one from its player.
      const difference = Math.abs(liveMs[1] - liveMs[2]);
      expect(difference, 'one has played longer').toBeLessThan(tolerance + 7000 * this.kills);
    }
    await this.begin('the internet is there', () => tablet.play({ outage: false, fail: {} }));
    await this.pass(120_000);
    const played = [...tablet.wire.server.world.games.values()].filter(({ status }) => status !== 'cancelled');
    const shotsOf = played.map(({ status, lanes }) => [status, ...lanes.map(({ shotsCount }) => shotsCount)]);
    // Ten shots each must give exactly [['finished', 10, 10]]; a second game that was not
    // cancelled would fail. When nobody fired, no uncancelled game may remain.
    expect(shotsOf).toEqual(fired[1] + fired[2] === 0 ? [] : [['finished', fired[1], fired[2]]]);
    // Both lanes sell again.
    await this.launch();
    expect(players.map((number) => this.isLive(number))).toEqual([true, true]);
  }

  // --- What happens

  private readonly deeds: Record<string, () => unknown> = {
    pause: () => this.duel?.phase === 'running' && this.duel.pause(),
    resume: () => players.some((number) => this.press(number, 'resume-game-button')),
    'lose a link': () => this.lose((number) => this.tablet.board(number).dropLink()),
    'out of reach': () => this.lose((number) => this.takeAway(number, this.one([3000, 8000, 25_000]))),
    'change battery': () => this.changeBattery(this.one(players)),
    'kill page': () => this.killPage(),
    'lose the internet': () => this.tablet.play({ outage: true }),
    'the internet is back': () => this.tablet.play({ outage: false, fail: {} }),
    'a sick server': () => this.tablet.play({ fail: { '*': { status: 500, code: 'internal_error' } } }),
    'no list of boards': () => this.tablet.play({ fail: { 'device.list': { status: 400, code: 'bad_request' } } }),
    'one shoots everything': () => this.shootOut(this.one(players)),
  };

  private readonly endings: Record<string, () => unknown> = {
    stop: () => this.press(this.one(players), 'stop-game-button'),
    finish: () => this.duel?.finish(),
    'stop all': () => this.stopAll(),
    'sign out': () => this.tablet.application.user?.logout(),
  };

  private lose(trouble: (number: Player) => void): void {
    this.losses += 1;
    trouble(this.one(players));
  }

  private takeAway(number: Player, ms: number): void {
    this.tablet.board(number).moveInRange(false);
    // The timer brings the gun back while the duel goes on, so other deeds can fall into its
    // absence.
    setTimeout(() => this.tablet.board(number).moveInRange(true), ms);
  }

  /** Whoever does that does not shoot, and the console has read the last shots. */
  private async changeBattery(number: Player): Promise<void> {
    const isRead = () => this.duel?.phase === 'running' || this.duel?.phase === 'paused';
    if (!this.tablet.board(number).inRange || !isRead()) return;
    this.losses += 1;
    this.isPlayed = false;
    await this.pass(3000);
    this.isPlayed = true;
    this.tablet.board(number).switchPower(false);
    setTimeout(() => this.tablet.board(number).switchPower(true), 5000);
  }

  private async killPage(): Promise<void> {
    // Set before the crash, because the old console must not be asked for its duel while it goes
    // down.
    this.isDark = true;
    this.kills += 1;
    overlays.clear();
    await this.tablet.crash();
    this.isDark = false;
  }

  private async shootOut(number: Player): Promise<void> {
    if (this.habit === 'wait') return;
    // The tries are bounded since a gun may be dead or out of reach: 100 tries of 200 ms give up
    // after 20 seconds.
    for (let tries = 0; tries < 100 && this.fired[number] < sold.shots; tries += 1) {
      this.shoot(number);
      await this.pass(200);
    }
  }

  private async stopAll(): Promise<void> {
    const { laneGames } = this.tablet.location;
    await laneGames.emergencyStopAll('operator_stop_all').finally(() => laneGames.resumeCommands());
  }

  // --- The people

  private async launch(): Promise<void> {
    const { fleet } = this.tablet.user;
    const { operations, laneGames, gameProfiles, orchestrator } = this.tablet.location;
    const profile = gameProfiles.profiles.find(({ isDuel }) => isDuel) ?? expect.fail('no duel for sale');
    expect(profile).toMatchObject({ shots: sold.shots, timeSeconds: sold.seconds });
    let failure: unknown;
    const setup = { fleet, operations, laneGames, orchestrator };
    // Not awaited: the error is kept in failure so that the wait below ends at once instead of
    // running until it gives up.
    launchDuel(setup, profile, ['dev_1', 'dev_2']).catch((error) => {
      failure = error;
    });
    await until(() => orchestrator.phase === 'running' || failure !== undefined, 'the start of a duel');
    if (failure !== undefined) throw failure;
  }

  private isLive(number: Player): boolean {
    const { shots, timeSeconds } = this.tablet.board(number).limits;
    return shots > 0 && timeSeconds > 0;
  }

  private shoot(number: Player): void {
    if (this.tablet.board(number).pullTrigger()) this.fired[number] += 1;
  }

  /**
   * Acts as a finger on the card: only a visible, enabled and idle button with the wanted id is
   * tapped. The result lets goOn and the resume deed try the other player after a false.
   */
  private press(number: Player, button: GameControl['testId']): boolean {
    const control = this.tablet.screen === 'shell' ? this.tablet.buttonOf(number) : undefined;
    if (!control?.isEnabled || control.busyAction || control.testId !== button) return false;
    this.note(`press ${button} ${number}`);
    control.onTap?.();
    return true;
  }

  private get duel() {
    return !this.isDark && this.tablet.screen === 'shell' ? this.tablet.location.orchestrator : undefined;
  }

  /** Also while nobody can tell. */
  private get isOpen(): boolean {
    // Without a duel to ask, the answer is yes, so goOn keeps waiting for a console that is down
    // or signed out.
    return !this.duel || this.duel.hasActiveGame || this.duel.isBusy;
  }

  // --- The time

  private async pass(ms: number): Promise<void> {
    for (let passed = 0; passed < ms; passed += tickMs) {
      await passTime(tickMs);
      if (!this.isDark) await this.lookAfterConsole();
      if (this.isPlayed) for (const number of players) this.watch(number);
    }
  }

  /** A question is answered with yes, and whoever was signed out comes back. */
  private async lookAfterConsole(): Promise<void> {
    overlays.list.findLast(({ closing }) => !closing)?.close(true);
    // The rest runs at most every 2 seconds, so that sign-in and retries are not started anew on
    // each tick.
    if (performance.now() - this.lookedAt < 2000) return;
    this.lookedAt = performance.now();
    const { tablet } = this;
    const { user, session } = tablet.application;
    if (tablet.screen === 'signIn' && !session.isBusy) {
      // Signing in needs the server, so this ends any outage or failure a deed has set.
      tablet.play({ outage: false, fail: {} });
      session.login({ email: 'operator@range.test', password: 'range-dev-2025' }).catch(() => undefined);
    }
    if (tablet.screen === 'workspace') user?.workspace.retry().catch(() => undefined);
    if (tablet.screen === 'closedLocation') user?.location.retry().catch(() => undefined);
    this.duel?.refreshActiveGameScoreboard().catch(() => undefined);
  }

  private watch(number: Player): void {
    const other = number === 1 ? 2 : 1;
    const isInSight = this.isLive(number) && this.tablet.board(number).inRange;
    if (isInSight) this.liveMs[number] += tickMs;
    // Alone means live and in sight while the other gun is not live although its player has shots
    // left. A player who fired all ten does not count as kept waiting.
    const isAlone = isInSight && !this.isLive(other) && this.fired[other] < sold.shots;
    // One tick that is not alone sets this to zero, so 121 ticks in a row are needed to pass the
    // 12,000 ms.
    this.aloneMs[number] = isAlone ? this.aloneMs[number] + tickMs : 0;
    if (this.aloneMs[number] > 12_000) throw new Error(`Player ${number} shoots alone.`);
    if (this.habit === 'shoot' && this.fired[number] < sold.shots && this.random.next() < 0.2) this.shoot(number);
  }

  private async begin(name: string, deed: () => unknown): Promise<void> {
    this.note(name);
    const refused = (error: Error) => this.note(`  ${error.message}`);
    // Unawaited, a battery change or a shoot-out would run its own pass beside that of play, with
    // two loops moving the clock and counting live time.
    const isWaitedFor = ['change battery', 'kill page', 'one shoots everything'].includes(name);
    // The async wrapper turns an error thrown at once into a rejection too, so either kind of
    // refusal is noted and does not fail the duel.
    const doing = (async () => deed())().catch(refused);
    if (isWaitedFor) await doing;
  }

  note(text: string): void {
    const guns = players.map((number) => Object.values(this.tablet.board(number).limits).join('/'));
    this.history.push(`${`${Math.round(performance.now())} ${text}`.padEnd(70)} ${guns} ${this.duel?.phase}`);
  }

  private one<T>(things: readonly T[]): T {
    return oneOf(this.random, things);
  }
}

it.each(seedsToPlay({ usual: 12 }))(
  'gives both players of duel %s the same, and all that they have paid for',
  async (seed) => {
    const duel = new Duel(new SeedRandom(seed));
    try {
      await duel.play();
      await duel.goOn();
      await duel.check();
    } catch (error) {
      throw new Error(`${error}\n${duel.history.join('\n')}`, { cause: error });
    } finally {
      await duel.tablet.end();
    }
  },
  60_000,
);
