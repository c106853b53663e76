import type { SimGame } from '@sim/server/games/game-records';
import { SeedRandom } from '@sim/server/seed/random';
import { expect, it } from 'vitest';
import { KeloLimitAllowanceChange } from '@/features/devices/domain';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { done, GameTablet } from '@/features/range/testing/game-tablet';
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
import type { RangeGameOrchestrator } from './game-orchestrator';

/** From the press to the blocked gun: the radio carries packets at its own pace. */
const slowestStopMs = 500;
const games = 5;
const steps = 12;

withFakeTime();

/** An evening on the range, with the truth about every shot beside it. */
class Evening {
  readonly history: string[] = [];
  private readonly random: SeedRandom;
  private readonly console_: GameTablet;
  private game: RangeGameOrchestrator;
  private operation: Promise<unknown> | undefined;
  private lanes: readonly number[] = [];
  private weapons: readonly WatchedWeapon[] = [];
  /** Nothing goes wrong in this game but the storage is slow and triggers are held. */
  private isCalm = false;
  /** Guns that were live too long after somebody had stopped their game. */
  private readonly late: string[] = [];
  private commands = 0;
  private losesCommands = false;
  private mayBeGiven = 0;
  private mayBeGivenSeconds = 0;
  private hasStartFailed = false;

  constructor(random: SeedRandom, console_: GameTablet) {
    this.random = random;
    this.console_ = console_;
    this.game = console_.orchestrator();
    for (const lane of [1, 2]) drawPowerOnSetting(random, this.board(lane));
    hearLog((line) => this.history.push(`\n  ${Math.round(performance.now())} ! ${line}\n`));
  }

  async playOne(): Promise<void> {
    await done(this.console_.operations.refresh());
    const known = this.console_.gamesOnServer.length;
    const isDuel = this.random.next() < 0.3;
    const isLocal = !isDuel && this.random.next() < 0.5;
    this.lanes = isDuel ? [1, 2] : [this.random.between(1, 2)];
    this.weapons = this.lanes.map((lane) => new WatchedWeapon(this.board(lane)));
    this.isCalm = this.random.next() < 0.3;
    this.losesCommands = false;
    this.mayBeGiven = 0;
    this.mayBeGivenSeconds = 0;
    const draft = this.console_.draft({
      boards: this.lanes,
      shotLimit: this.random.between(3, 40),
      timeLimitMs: 90_000,
    });
    this.history.push(`\n${this.isCalm ? 'calm ' : ''}${isLocal ? 'local' : 'online'} game on ${this.lanes}`);
    if (this.random.next() < 0.3) this.holdTrigger();
    this.hasStartFailed = false;
    this.begin('start', async () => {
      const start = isLocal ? this.game.createAndStartOffline(draft) : this.game.createAndStart(draft);
      await start.catch((error) => {
        this.hasStartFailed = true;
        throw error;
      });
    });
    if (this.random.next() < 0.8) {
      await until(() => !this.game.isBusy, 'the start');
      expect(this.game.phase, 'a start without any fault').toBe('running');
    }
    for (let step = 0; step < steps; step += 1) {
      await this.step();
      await passTime(this.one([50, 400, 1500, 5000]));
      // A stop in the middle of a start gives it up.
      if (this.isCalm && this.isActive) expect(this.game.phase, 'without any fault').not.toBe('error');
    }
    await this.end();
    await this.check(known);
  }

  /** Whoever goes on later has what he paid for and has not fired. */
  private requireWhatIsLeft(): void {
    const { game } = this;
    if (game.phase !== 'paused' || game.isBusy || game.isHardwareRecoveryPending) return;
    this.lanes.forEach((number, index) => {
      const { fired = 0, readable = 0 } = this.weapons[index] ?? {};
      const lane = game.activeGame?.lanes.find(({ deviceId }) => deviceId === `dev_${number}`);
      const sold = lane?.effectiveShotLimit ?? lane?.shotLimit ?? 0;
      const left = game.leftForServerDevice(`dev_${number}`)?.shots ?? 0;
      const text = `board ${number} has ${left} of ${sold} shots left, ${readable} of ${fired} fired can be read`;
      expect(left + fired, text).toBeGreaterThanOrEqual(sold);
      expect(left + readable, text).toBeLessThanOrEqual(sold + this.mayBeGiven);
      this.requireSecondsLeft(number, this.weapons[index]);
    });
  }

  /** Between two words of a board one second may pass. */
  private requireSecondsLeft(number: number, { playedSeconds = 0, rounds = 0 }: Partial<WatchedWeapon> = {}): void {
    const lane = this.game.activeGame?.lanes.find(({ deviceId }) => deviceId === `dev_${number}`);
    const sold = Number(lane?.effectiveTimeLimitMs ?? lane?.timeLimitMs) / 1000;
    const left = this.game.leftForServerDevice(`dev_${number}`)?.timeSeconds ?? 0;
    const text = `board ${number} has ${left} of ${sold} s left, ${playedSeconds} s played in ${rounds} rounds`;
    expect(left + playedSeconds, text).toBeLessThanOrEqual(sold + 2 * rounds + this.mayBeGivenSeconds);
    // Players of a duel share its clock, and that runs before the first shot.
    if (this.lanes.length === 1) expect(left + playedSeconds, text).toBeGreaterThanOrEqual(sold - 2 * rounds);
  }

  private async step(): Promise<void> {
    this.requireWhatIsLeft();
    const usual: Record<string, () => unknown> = {
      shoot: () => this.board(this.one(this.lanes)).fire(this.random.between(1, 12), 150),
      shootOn: () => this.board(this.one(this.lanes)).fire(this.random.between(1, 12), 150),
      holdTrigger: () => this.holdTrigger(),
      pause: () => this.stop('pause', () => this.game.pause()),
      resume: () => this.begin('resume', () => this.game.resume()),
      finish: () => this.random.next() < 0.3 && this.stop('finish', () => this.game.finish()),
      correct: () => this.correct(),
    };
    const faults: Record<string, () => unknown> = {
      outage: () => this.console_.tablet.play({ outage: this.random.next() < 0.5 }),
      loseAnswer: () =>
        this.console_.tablet.play({ lose: { [this.one(['game.pause', 'game.finish', 'shots.batch'])]: 1 } }),
      outOfReach: () => this.board(this.one(this.lanes)).moveInRange(this.random.next() < 0.5),
      loseWrite: () => this.loseWrite(),
      slowLink: () => this.slowLink(),
      dropLink: () => this.board(this.one(this.lanes)).dropLink(),
      killPage: () => this.random.next() < 0.4 && this.killPage(),
      killPageAtWork: () => this.random.next() < 0.4 && this.killPageAtWork(),
      cutPower: () => this.random.next() < 0.3 && this.cutPower(this.one(this.lanes)),
      cutPowerWhileCorrecting: () => this.random.next() < 0.3 && this.cutPowerDuring(() => this.correct()),
      cutPowerWhileEnding: () =>
        this.random.next() < 0.3 && this.cutPowerDuring(() => this.stop('finish', () => this.game.finish())),
      fillStorage: () => this.fillStorage(),
    };
    const deeds = this.isCalm ? usual : { ...usual, ...faults };
    const name = this.one(Object.keys(deeds));
    this.history.push(`${Math.round(performance.now())} ${name}`);
    await deeds[name]?.();
  }

  private holdTrigger(): void {
    this.board(this.one(this.lanes)).fire(this.random.between(12, 60), automaticMs);
  }

  /** A page that is killed meanwhile does not know how long its guns have been played with. */
  private fillStorage(): void {
    const ms = this.random.between(500, 10_000);
    this.mayBeGivenSeconds += Math.ceil(ms / 1000);
    this.console_.fillStorage(ms);
  }

  private loseWrite(): void {
    this.losesCommands = true;
    this.board(this.one(this.lanes)).faults.loseWrites = 1;
  }

  /** A gun that has to be blocked over it is not asked first how long it was played with. */
  private slowLink(): void {
    this.losesCommands = true;
    this.mayBeGivenSeconds += 10;
    this.board(this.one(this.lanes)).faults.answerDelayMs = this.one([0, 300, 1500, 2500]);
  }

  private correct(): void {
    const change = new KeloLimitAllowanceChange({
      shots: this.random.between(0, 5),
      timeSeconds: this.random.between(1, 5),
    });
    this.begin('correct', () => this.add(change));
  }

  private async add(change: KeloLimitAllowanceChange): Promise<void> {
    const fired = this.firedShots;
    // A shot that falls between reading the counter and raising it is given back with the rest.
    this.mayBeGiven += 2;
    this.mayBeGivenSeconds += change.timeSeconds;
    const askedAtMs = performance.now();
    await this.game.addLimitAllowance(change).finally(() => {
      this.mayBeGiven += this.firedShots - fired;
      // Whoever has nothing left to fire does not pay for the console's waiting.
      this.mayBeGivenSeconds += (performance.now() - askedAtMs) / 1000;
    });
    this.mayBeGivenSeconds -= change.timeSeconds;
  }

  private get firedShots(): number {
    return this.weapons.reduce((sum, { fired }) => sum + fired, 0);
  }

  private async cutPowerDuring(command: () => void): Promise<void> {
    const lane = this.one(this.lanes);
    const board = this.board(lane);
    this.bringBack(lane);
    await passTime(30_000);
    command();
    await passTime(this.random.between(0, 1000));
    if (this.isActive) board.powerCycle();
  }

  private stop(name: string, work: () => Promise<unknown>): void {
    const isPlayed = this.game.phase === 'running';
    this.begin(name, work);
    const { commands } = this;
    for (const lane of isPlayed ? this.lanes : []) {
      const board = this.board(lane);
      let isReached = this.console_.boards.isReady(lane) && board.connected;
      const leave = board.radio.linkChanged.listen(() => {
        isReached = false;
      });
      setTimeout(() => {
        leave();
        const isHeard = isReached && !this.losesCommands && commands === this.commands;
        const isLive = isHeard && board.limits.shots > 0;
        if (isLive) this.late.push(`board ${lane} at ${Math.round(performance.now())}`);
      }, slowestStopMs);
    }
  }

  /** Refusals are what the operator would see; what must hold is checked all the same. */
  private begin(name: string, work: () => Promise<unknown>): void {
    this.commands += 1;
    this.operation = work().then(
      () => this.history.push(`${name}: done`),
      (error) => this.history.push(`${name}: ${error.message}`),
    );
  }

  /** At one of the steps of a command. */
  private async killPageAtWork(): Promise<void> {
    this.console_.killAfter(this.random.between(1, 40));
    const { game } = this;
    const correct = () => this.add(new KeloLimitAllowanceChange({ shots: 3 }));
    this.begin('killed command', () =>
      this.one<() => Promise<unknown>>([game.pause, game.resume, game.finish, correct]).call(game),
    );
    for (let ms = 0; ms < 2000 && !this.console_.isKilled; ms += 20) await passTime(20);
    await this.killPage();
  }

  private async killPage(): Promise<void> {
    await done(this.console_.crash());
    this.game = this.console_.orchestrator();
    this.begin('restore', () => this.game.restoreActiveGame());
  }

  /** Shots that nobody has read are gone with the power, so the console gets the time to read them. */
  private async cutPower(lane: number): Promise<void> {
    this.bringBack(lane);
    await passTime(30_000);
    // A weapon that nobody plays with may be unlocked by its power-on setting.
    if (this.isActive) this.board(lane).powerCycle();
  }

  private bringBack(lane: number): void {
    this.board(lane).faults.answerDelayMs = 0;
    this.board(lane).moveInRange(true);
  }

  /** All faults are over, and the operator ends what still runs. */
  private async end(): Promise<void> {
    this.console_.tablet.play({ outage: false, lose: {} });
    for (const lane of this.lanes) {
      Object.assign(this.board(lane).faults, { loseWrites: 0 });
      this.bringBack(lane);
    }
    await this.console_.boards.ready(...this.lanes);
    await passTime(20_000);
    await this.operation;
    for (let attempt = 0; attempt < 4 && this.isActive; attempt += 1) {
      if (this.game.phase === 'error') this.begin('restore', () => this.game.restoreActiveGame());
      await passTime(15_000);
      if (this.isActive) this.begin('stop', () => (this.neverStarted ? this.game.cancel() : this.game.finish()));
      await passTime(15_000);
    }
    await until(() => !this.game.isBusy, 'the end of the last operation');
  }

  /** The page was killed in the middle of the start: such a game can only be cancelled. */
  private get neverStarted(): boolean {
    return this.game.phase === 'error' && this.game.activeGame?.game.status === 'created';
  }

  private get isActive(): boolean {
    return this.game.activeGame !== undefined && !['idle', 'finished'].includes(this.game.phase);
  }

  private async check(known: number): Promise<void> {
    await done(this.console_.coordinator.synchronize({ forcePending: true }));
    await done(this.console_.outbox.synchronize());
    // Whoever reconnects later finds nothing that still waits for him.
    await done(this.console_.tablet.session.revalidate());
    await done(this.console_.operations.refresh());
    await done(this.game.restoreActiveGame());
    expect(this.isActive, 'a game that nobody can end').toBe(false);
    expect(this.late, 'live after a stop').toEqual([]);
    for (const lane of this.lanes)
      expect(this.board(lane).limits, `board ${lane}`).toEqual({ shots: 0, timeSeconds: 0 });
    const played = this.console_.gamesOnServer.slice(known);
    expect(played.filter(({ status }) => status !== 'finished' && status !== 'cancelled')).toEqual([]);
    // A start that failed may have armed a board for a moment; nobody pays for that game.
    // On a full tablet it is cancelled later than that.
    const isUnpaid = ({ endReason, status }: SimGame) =>
      endReason === 'client_start_rollback' || (this.hasStartFailed && status === 'cancelled');
    if (played.every(isUnpaid)) return;
    requireWhatWasSold(played, this.console_.tablet.world.shots, { lost: () => 0, given: () => this.mayBeGiven });
    this.lanes.forEach((lane, index) => {
      const { fired = 0, readable = 0 } = this.weapons[index] ?? {};
      const stored = this.storedShots(
        played.map(({ id }) => id),
        lane,
      );
      const shots = `shots of board ${lane} on the server: ${stored} of ${readable} (${fired} fired)`;
      expect(stored, shots).toBeGreaterThanOrEqual(readable);
      expect(stored, shots).toBeLessThanOrEqual(fired);
    });
  }

  private storedShots(gameIds: readonly string[], lane: number): number {
    const { games, shots } = this.console_.tablet.world;
    const laneIds = gameIds
      .flatMap((id) => games.get(id)?.lanes ?? [])
      .filter(({ deviceId }) => deviceId === `dev_${lane}`);
    return shots.filter(({ laneId }) => laneIds.some(({ id }) => id === laneId)).length;
  }

  private board(lane: number) {
    return this.console_.boards.board(lane);
  }

  private one<T>(items: readonly T[]): T {
    return oneOf(this.random, items);
  }
}

/** It counts its shots but does not remember them one by one. */
async function fitOlderBoard({ boards }: GameTablet): Promise<void> {
  boards.board(2).fit('countersOnly');
  await until(() => boards.device(2).sourceShotCapability === 'absent' && boards.isReady(2), 'the older board');
}

it.each(seedsToPlay({ usual: 40 }))(
  'loses no shot and leaves no board armed, whatever happens: seed %i',
  async (seed) => {
    const random = new SeedRandom(seed);
    const console_ = await GameTablet.open({ weather: drawWeather(random) });
    if (seed % 4 === 0) await fitOlderBoard(console_);
    const evening = new Evening(random, console_);
    try {
      for (let game = 0; game < games; game += 1) await evening.playOne();
    } catch (error) {
      throw new Error(`${error}\n${evening.history.join(', ')}`, { cause: error });
    } finally {
      console_.dispose();
    }
  },
  60_000,
);
