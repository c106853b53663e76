/*
 * Plays random evenings at a simulated location with three boards and checks that money, shots and
 * safety survive them. Each evening opens the console, draws sixty deeds with simulated time
 * between them, then ends all faults and games and compares boards and books. Most deeds go
 * through begin, which does not wait for them, so that sales, stops and faults overlap; it also
 * sorts their errors into expected refusals and failures. What is drawn here comes from one seeded
 * generator, so the order of the draws decides what a seed means.
 */
import { isBlocked } from '@sim/boards/limit-counters';
import { SeedRandom } from '@sim/server/seed/random';
import { expect, it } from 'vitest';
import { RangeApiException } from '@/core/api';
import { KeloLimitAllowanceChange } from '@/features/devices/domain';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime } from '@/features/devices/testing/simulated-fleet';
import { GameProfile } from '@/features/games/domain';
import { AnotherConsole } from '@/features/range/testing/another-console';
import { EveningBooks } from '@/features/range/testing/evening-books';
import { done, GameTablet } from '@/features/range/testing/game-tablet';
import { LiveGuns } from '@/features/range/testing/live-guns';
import {
  automaticMs,
  drawPowerOnSetting,
  drawWeather,
  hearLog,
  oneOf,
  seedsToPlay,
  WatchedWeapon,
} from '@/features/range/testing/random-play';
import { type Deeds, tabletTroubles } from '@/features/range/testing/tablet-troubles';
import type { RangeGameOrchestrator } from '../game-orchestrator';
import { RangeGameOperationGate } from '../operation-gate';
import type { RangeLaneGamesController } from './lane-games-controller';

/**
 * The numbers are also the last digit of the device ids, dev_1 to dev_3. noteStop reads them back
 * from there, so a number with two digits would break it.
 */
const boards = [1, 2, 3];
const steps = 60;

// The evenings wait for minutes, for example 60 seconds at once in close, and the test has a limit
// of 30 seconds. The waits therefore have to pass in fake time.
withFakeTime();

/** A location with three boards and everything that can go wrong there, with the truth about money and shots beside it. */
class Evening {
  readonly history: string[] = [];
  private readonly random: SeedRandom;
  private readonly console_: GameTablet;
  private readonly hasGrant: boolean;
  /**
   * Set by openConsole and replaced after each crash of the page. Until the first opening it is
   * undefined, which is why note reads it with a question mark.
   */
  private lanes!: RangeLaneGamesController;
  /** Nothing goes wrong but the storage is slow and triggers are held. */
  private readonly isCalm: boolean;
  private readonly weapons: ReadonlyMap<number, WatchedWeapon>;
  private readonly books: EveningBooks;
  /**
   * Errors that begin could not excuse. Every evening collects them, but only checkCalm demands
   * that there are none, since faults may well make a deed fail.
   */
  private readonly failures: string[] = [];
  private readonly liveGuns: LiveGuns;
  /** When somebody has last stopped what the board was doing. */
  private readonly stops = new Map<number, number>();
  private other: AnotherConsole | undefined;

  constructor(random: SeedRandom, console_: GameTablet) {
    this.random = random;
    this.console_ = console_;
    // An extra draw, here or anywhere before the end, shifts all later ones: a known seed would
    // then play another evening.
    this.hasGrant = random.next() < 0.5;
    this.isCalm = random.next() < 0.25;
    this.weapons = new Map(boards.map((number) => [number, new WatchedWeapon(this.board(number))]));
    this.books = new EveningBooks(console_, this.weapons);
    this.liveGuns = new LiveGuns(console_, boards);
    // Duels are played on boards 1 and 2 only, so a board fitted this way never takes part in one.
    if (random.next() < 0.3) this.board(3).fit('countersOnly');
    for (const number of boards) drawPowerOnSetting(random, this.board(number));
    hearLog((line) => this.note(`  ! ${line}`));
  }

  async play(): Promise<void> {
    this.note(`${this.isCalm ? 'calm, ' : ''}${this.hasGrant ? 'with a grant' : 'on the server only'}`);
    // The radio notices only after seconds that a board was fitted anew.
    await passTime(7000);
    await this.console_.boards.ready(...boards);
    this.openConsole();
    for (let step = 0; step < steps; step += 1) {
      await this.step();
      // After 20 ms the deed before is often still under way, and the next one runs into it; 5
      // seconds let many of them finish first.
      await passTime(this.one([20, 300, 1500, 5000]));
      if (this.isCalm) this.checkCalm();
      this.liveGuns.check(this.lanes, this.other);
    }
    await this.close();
    await this.check();
  }

  /**
   * Used for the first opening and after every crash. The new page gets a gate of its own, so an
   * operation that died with the old page cannot hold it up.
   */
  private openConsole(): void {
    const serverGate = new RangeGameOperationGate();
    // Without a grant the offline gateway is left out on purpose, and games can start through the
    // server only.
    const own = this.hasGrant ? { serverGate } : { serverGate, offlineGameGateway: undefined };
    this.lanes = this.console_.laneGames(own);
    this.begin('open', () => this.lanes.initialize());
  }

  // --- What happens

  private async step(): Promise<void> {
    const number = this.one(boards);
    // The first number is a weight. These add up to 36, so a sale has 10 chances in 36 in a calm
    // evening, and fewer once the faults are added.
    const usual: Deeds = [
      [10, 'sell', () => this.sell(number)],
      [2, 'duel', () => this.startDuel()],
      [9, 'shoot', () => this.board(number).fire(this.random.between(1, 12), 150)],
      [3, 'hold trigger', () => this.holdTrigger(number)],
      [2, 'stop', () => this.stop(number)],
      [2, 'pause', () => this.pause(number)],
      [4, 'resume', () => this.begin(`resume ${number}`, () => this.gameOn(number).resume())],
      [2, 'correct', () => this.correct(number)],
      [1, 'stop all', () => this.begin('stop all', () => this.stopAll())],
      [1, 'back online', () => this.begin('refresh', () => this.lanes.refreshAndRestore())],
    ];
    const faults: Deeds = [
      ...tabletTroubles(this.console_, this.random),
      [1, 'slow board', () => Object.assign(this.board(number).faults, { answerDelayMs: this.one([0, 0, 200, 2000]) })],
      [1, 'take off', () => this.takeOff(number, this.random.next() < 0.5)],
      [2, 'another console', () => this.anotherConsole(number)],
      [1, 'take over', () => this.takeOver(number)],
      [3, 'reach', () => this.board(number).moveInRange(this.random.next() < 0.6)],
      [1, 'lose write', () => Object.assign(this.board(number).faults, { loseWrites: 1 })],
      [1, 'lose board answer', () => Object.assign(this.board(number).faults, { loseAnswers: 1 })],
      [1, 'cut power', () => this.cutPower(number)],
      [1, 'kill page', () => this.killPage()],
      [1, 'kill page at work', () => this.killPageDuring(this.one(usual))],
    ];
    // While it is not known which guns are live, nothing new is begun. Time still passes in play,
    // and the check after it runs all the same.
    if (!this.liveGuns.areKnown) return;
    // Each deed is repeated as often as its weight says, so that an even draw from the list
    // becomes a weighted one.
    const all = (this.isCalm ? usual : [...usual, ...faults]).flatMap((deed) =>
      Array.from({ length: deed[0] }, () => deed),
    );
    const [, name, deed] = this.one(all);
    this.note(`${name} ${number}`);
    await deed();
  }

  private sell(number: number): void {
    const profile = new GameProfile({
      id: 'preset',
      name: `Игра ${this.books.soldGames + 1}`,
      shots: this.random.between(3, 30),
      timeSeconds: this.random.next() < 0.5 ? this.random.between(5, 90) : undefined,
      priceAmountMinor: this.random.between(0, 200_000),
    });
    // The trigger is pulled before the start, so that the gun may already be firing when the board
    // is armed.
    if (this.random.next() < 0.3) this.holdTrigger(number);
    // Booked before the start is tried, because a start may take effect and still report a
    // failure. The running number keeps the names of the sales apart.
    this.books.sell(`${profile.name} · Рубеж ${number}`, profile.priceAmountMinor);
    this.beginStart(profile.name, [number], () => this.lanes.start(this.device(number), profile));
  }

  private holdTrigger(number: number): void {
    this.board(number).fire(this.random.between(12, 60), automaticMs);
  }

  private startDuel(): void {
    const isFree = (number: number) => {
      const device = this.device(number);
      if (this.lanes.isBusy(device) || this.lanes.hasActiveGameForDevice(device)) return false;
      return !this.lanes.gameStartBlockedReason(device);
    };
    // Both boards must be free of commands, games and reasons against a start; otherwise the step
    // does nothing.
    if (this.duel.isBusy || ![1, 2].every(isFree)) return;
    const draft = this.console_.draft({ boards: [1, 2], shotLimit: this.random.between(3, 20), timeLimitMs: 60_000 });
    // Only a console with a grant starts a duel by itself, and only while it cannot change
    // anything on the server.
    const isLocal = this.hasGrant && !this.console_.operations.canPerformServerMutations;
    this.beginStart('duel', [1, 2], () =>
      isLocal ? this.duel.createAndStartOffline(draft) : this.duel.createAndStart(draft),
    );
  }

  private stop(number: number): void {
    // Noted before the work begins, so that a correction which this stop cuts off finds the time
    // when it fails.
    this.noteStop(this.gameOn(number));
    this.begin(`stop ${number}`, () => this.lanes.stop(this.device(number)));
  }

  private pause(number: number): void {
    this.noteStop(this.gameOn(number));
    this.begin(`pause ${number}`, () => this.gameOn(number).pause());
  }

  private noteStop({ activeGame }: RangeGameOrchestrator): void {
    // A duel marks both of its boards, whichever of them was stopped: lanes dev_1 and dev_2 give 1
    // and 2.
    for (const { deviceId } of activeGame?.lanes ?? []) this.stops.set(Number(deviceId.slice(-1)), Date.now());
  }

  private async correct(number: number): Promise<void> {
    const edit = this.lanes.beginLimitAllowanceEdit(this.device(number));
    if (!edit) return;
    const change = new KeloLimitAllowanceChange({ shots: this.random.between(1, 5) });
    const add = async () => {
      // A board whose answer is lost may have been given them all the same, until it is blocked.
      this.books.mayGive(number, change.shots);
      const { fired } = this.weapon(number);
      await edit.addLimits(change).finally(() => {
        edit.release();
        // A shot that falls between reading the counter and raising it is given back with the rest, also when the board's
        // answer is lost after that.
        this.books.mayGive(number, this.weapon(number).fired - fired);
      });
      // Reached only when the board has confirmed the change. With 3 shots added and 2 fired
      // meanwhile, the books hear 3, 2 and -3, which leaves 2; after a failure the 3 stays as
      // well, 5 in all.
      this.books.mayGive(number, -change.shots);
    };
    this.begin(`correct ${number}`, add, [number]);
  }

  private async stopAll(): Promise<void> {
    this.books.stopAll();
    // All boards are marked, so whatever fails within the next second counts as cut off.
    for (const number of boards) this.stops.set(number, Date.now());
    await this.lanes.emergencyStopAll('operator_stop_all');
    this.lanes.resumeCommands();
  }

  /** Somebody does it elsewhere, or takes it back. */
  private takeOff(number: number, isOff: boolean): void {
    const device = this.console_.tablet.world.devices.get(`dev_${number}`);
    // The change is made in the simulated server's world, past the console, which can learn of it
    // only by the refresh that follows.
    Object.assign(device ?? {}, { locationId: isOff ? undefined : 'loc_arena' });
    this.begin('refresh', () => this.lanes.refreshAndRestore());
  }

  /** It takes boards that nobody plays on, plays with them, and goes. */
  private async anotherConsole(number: number): Promise<void> {
    // The first draw only brings the other console in. Later draws let it play on a board it
    // holds, or send it away.
    if (!this.other) {
      const other = new AnotherConsole(this.console_.boards.yard, () => this.console_.tablet.world.weather);
      this.other = other;
      return this.begin('another console', () => other.start());
    }
    const { other } = this;
    // Nobody can tell whose shots a board has counted that does not remember them.
    const isTaken = !this.board(number).abilities.shotRing && this.gameOn(number).phase === 'error';
    if (!other.holds(number) || isTaken || this.random.next() < 0.3) return this.otherConsoleGoes();
    // Another game on the board may overwrite the shots it still keeps for this console, so they
    // are allowed to be missing before play begins.
    this.books.mayLose(number, this.weapon(number).kept);
    this.begin('play elsewhere', () => other.play(number, this.weapon(number)));
  }

  private async otherConsoleGoes(): Promise<void> {
    await this.other?.leave(boards);
    this.other = undefined;
  }

  /** The operator stops what another console has left armed, as the lane's card offers. */
  private takeOver(number: number): void {
    const { fleet } = this.console_.boards;
    const { id, playedElsewhere } = this.device(number);
    // Does nothing unless the board is known to be played elsewhere, so close can call it for
    // every board.
    if (playedElsewhere) this.begin(`take over ${number}`, () => fleet.stopElsewhere(id));
  }

  /** What the board has in memory is gone. Sometimes the console had the time to read it. */
  private async cutPower(number: number): Promise<void> {
    const board = this.board(number);
    if (this.random.next() < 0.5) {
      board.moveInRange(true);
      // One that needs seconds for each answer is not even linked by then.
      board.faults.answerDelayMs = 0;
      await passTime(40_000);
    } else {
      // Nobody had time to read the board, so the shots it still keeps may be lost. In the other
      // branch 40 seconds in reach have to be enough, and nothing is excused.
      this.books.mayLose(number, this.weapon(number).kept);
    }
    board.switchPower(false);
    // Nobody changes a battery faster. A gun that has a rest is looked at again when it was silent.
    await passTime(2000);
    board.switchPower(true);
  }

  /** At one of its steps. */
  private async killPageDuring([, name, deed]: Deeds[number]): Promise<void> {
    this.note(`  ${name}`);
    this.console_.killAfter(this.random.between(1, 40));
    void deed();
    // The deed is not awaited, as it may never settle once its page is dead. After at most 100
    // rounds of 20 ms the page is crashed anyway, even if the deed took fewer steps than were
    // drawn.
    for (let ms = 0; ms < 2000 && !this.console_.isKilled; ms += 20) await passTime(20);
    await this.killPage();
  }

  private async killPage(): Promise<void> {
    // A game that only the server knows is found again by the location's list.
    if (!this.hasGrant) for (const number of boards) this.takeOff(number, false);
    await done(this.console_.crash());
    this.openConsole();
  }

  /** A board that was armed without a word may shoot and break off before its start has failed: nobody pays for these. */
  private beginStart(name: string, numbers: readonly number[], start: () => Promise<unknown>): void {
    const before = numbers.map((number) => this.board(number).statistics.totalShots);
    this.begin(`${name} on ${numbers}`, () =>
      start().catch((error) => {
        numbers.forEach((number, index) => {
          const { limits, statistics } = this.board(number);
          // Fired since the start began, plus what the board could still fire. With 100 shots
          // before, 104 now and 6 left, up to 10 may go unpaid.
          this.books.mayLose(number, statistics.totalShots - Number(before[index]) + limits.shots);
        });
        // Thrown on, so that begin judges a failed start like any other deed.
        throw error;
      }),
    );
  }

  /**
   * Refusals are what the operator would see; what must hold is checked all the same. Whoever stops all these boards cuts
   * it off.
   */
  private begin(name: string, work: () => Promise<unknown>, numbers = boards): void {
    // The async wrapper turns an error thrown at once into a rejection, so both kinds end in the
    // handler below.
    const started = (async () => work())();
    started.then(
      () => this.note(`${name}: done`),
      (error) => {
        this.note(`${name}: ${error.message}`);
        const isRefused = error instanceof RangeApiException || wrongMoment.includes(error.message);
        // A stop excuses errors for one second. A board that was never stopped counts as stopped
        // at time 0.
        const isCutOff = numbers.every((number) => (this.stops.get(number) ?? 0) > Date.now() - 1000);
        if (!isRefused && !isCutOff) this.failures.push(`${name}: ${error.message}`);
      },
    );
  }

  // --- The end

  /** All faults are over, and the operator ends what still runs. */
  private async close(): Promise<void> {
    this.note('CLOSE');
    this.console_.tablet.play({ outage: false, lose: {}, fail: {}, delay: {} });
    for (const number of boards) this.takeOff(number, false);
    for (const number of boards) {
      Object.assign(this.board(number).faults, { loseWrites: 0, loseAnswers: 0, answerDelayMs: 0 });
      this.board(number).moveInRange(true);
    }
    // It has to be gone before the boards are taken over, or it could arm them again.
    await this.otherConsoleGoes();
    await passTime(40_000);
    for (const number of boards) this.takeOver(number);
    await this.console_.boards.ready(...boards);
    await passTime(60_000);
    const isDone = () => !this.lanes.hasActiveGames && boards.every((number) => isBlocked(this.board(number).limits));
    // At least one round runs, even if all seems done, and at most five. Each lasts 40 seconds: a
    // refresh may bring back a game, which is then stopped.
    for (let attempt = 0; attempt < 5 && (attempt === 0 || !isDone()); attempt += 1) {
      this.begin('refresh', () => this.lanes.refreshAndRestore());
      await passTime(20_000);
      for (const number of boards) {
        const device = this.device(number);
        if (this.lanes.isRunning(device) || this.lanes.hasActiveGameForDevice(device))
          this.begin(`stop ${number}`, () => this.lanes.stop(device));
      }
      await passTime(20_000);
    }
  }

  private async check(): Promise<void> {
    this.note('CHECK');
    const { coordinator, outbox } = this.console_;
    // Everything still stored on the tablet is sent first; the books could not agree with the
    // server before that.
    await done(Promise.all([coordinator.synchronize({ forcePending: true }), outbox.synchronize()]));
    // Whoever reconnects later finds nothing that still waits for him.
    await done(this.lanes.refreshAndRestore());
    expect(this.lanes.hasActiveGames, 'a game that nobody can end').toBe(false);
    for (const number of boards) expect(this.board(number).limits, `board ${number}`).toEqual(blocked);
    this.books.requireTrue();
  }

  private checkCalm(): void {
    const games = [this.duel, ...boards.map((number) => this.lanes.gameForDevice(this.device(number)))];
    // Without an active game the value is undefined and passes, so an error phase matters only
    // while a game is there.
    for (const game of games) expect(game?.activeGame && game.phase, 'a game without any fault').not.toBe('error');
    expect(this.failures.join(), 'without any fault').toBe('');
  }

  // --- Helpers

  private gameOn(number: number): RangeGameOrchestrator {
    // A board without a game of its own falls back to the duel, so a pause drawn for board 3 can
    // reach the duel of boards 1 and 2.
    return this.lanes.gameForDevice(this.device(number)) ?? this.duel;
  }

  private get duel(): RangeGameOrchestrator {
    return this.lanes.duel;
  }

  private weapon(number: number): WatchedWeapon {
    return this.weapons.get(number) as WatchedWeapon;
  }

  private device(number: number) {
    return this.console_.boards.device(number);
  }

  private board(number: number) {
    return this.console_.boards.board(number);
  }

  private one<T>(items: readonly T[]): T {
    return oneOf(this.random, items);
  }

  private note(text: string): void {
    const states = boards.map((number) => {
      // For each board: shots and seconds left, shots fired in total, whether it is away, then
      // phase and id of its game. "12/45 230 away" has 12 shots and 45 seconds left.
      const { limits, statistics, inRange } = this.board(number);
      const device = this.console_.boards.fleet.devices.find(({ id }) => id === this.console_.boards.id(number));
      const game = device && this.lanes?.gameForDevice(device);
      const reach = inRange ? '' : ' away';
      return `${limits.shots}/${limits.timeSeconds} ${statistics.totalShots}${reach} ${game?.phase} ${game?.activeGame?.game.id}`;
    });
    this.history.push(
      `${`${Math.round(performance.now())} ${text}`.padEnd(60)} ${states.join(' | ')} | ${this.lanes?.duel.phase}`,
    );
  }
}

const blocked = { shots: 0, timeSeconds: 0 };
/**
 * Deeds are drawn without asking whether they fit, so these refusals are normal. They are compared
 * as whole texts: a reworded message would count as a failure.
 */
const wrongMoment = ['Активная игра не найдена.', 'Игра сейчас не находится на паузе.', 'Запуск игры отменён.'];

it.each(seedsToPlay({ usual: 30 }))(
  'keeps money, shots and safety through an evening with every fault: seed %i',
  async (seed) => {
    const random = new SeedRandom(seed);
    const console_ = await GameTablet.open({ boards, weather: drawWeather(random) });
    const evening = new Evening(random, console_);
    try {
      await evening.play();
    } catch (error) {
      // The seed and the whole history go into the message, so that a failed evening can be
      // followed and played again.
      throw new Error(`Seed ${seed}: ${error}\n${evening.history.join('\n')}`, { cause: error });
    } finally {
      console_.dispose();
    }
  },
  30_000,
);
