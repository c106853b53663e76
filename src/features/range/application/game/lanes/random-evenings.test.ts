import { SeedRandom } from '@sim/server/seed/random';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { KeloLimitAllowanceChange } from '@/features/devices/domain';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { GameProfile } from '@/features/games/domain';
import { done, GameTablet } from '@/features/range/testing/game-tablet';
import type { RangeGameOrchestrator } from '../game-orchestrator';
import { RangeGameOperationGate } from '../operation-gate';
import type { RangeLaneGamesController } from './lane-games-controller';

const boards = [1, 2, 3];
const steps = 60;
/** FIRST=7 SEEDS=1 plays one evening again. */
const { FIRST = 1, SEEDS = 30 } = process.env;
const seeds = Array.from({ length: Number(SEEDS) }, (_, index) => Number(FIRST) + index);

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'] });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** A location with three boards and everything that can go wrong there, with the truth about money and shots beside it. */
class Evening {
  readonly history: string[] = [];
  private readonly random: SeedRandom;
  private readonly console_: GameTablet;
  private readonly hasGrant: boolean;
  private lanes!: RangeLaneGamesController;
  private duel!: RangeGameOrchestrator;
  /** By title. */
  private readonly prices = new Map<string, number>();
  private readonly knownGames: ReadonlySet<string>;
  private readonly shotsBefore: readonly number[];
  /** At most: shots that a board has forgotten with its power before anybody read them. */
  private readonly mayBeLost = new Map<number, number>();

  constructor(random: SeedRandom, console_: GameTablet) {
    this.random = random;
    this.console_ = console_;
    this.hasGrant = random.next() < 0.5;
    this.knownGames = new Set(console_.gamesOnServer.map(({ id }) => id));
    this.shotsBefore = boards.map((number) => this.board(number).statistics.totalShots);
    vi.spyOn(console, 'debug').mockImplementation((line) => this.note(`  ! ${String(line).split('\n')[0]}`));
  }

  async play(): Promise<void> {
    this.note(this.hasGrant ? 'with a grant' : 'on the server only');
    if (this.random.next() < 0.3) this.board(3).fit('countersOnly');
    this.openConsole();
    for (let step = 0; step < steps; step += 1) {
      await this.step();
      await passTime(this.one([20, 300, 1500, 5000]));
    }
    await this.close();
    await this.check();
  }

  private openConsole(): void {
    const serverGate = new RangeGameOperationGate();
    const own = this.hasGrant ? { serverGate } : { serverGate, offlineGameGateway: undefined };
    this.lanes = this.console_.laneGames(own);
    this.duel = this.console_.orchestrator(own);
    this.begin('open', () => Promise.all([this.lanes.initialize(), this.duel.restoreActiveGame()]));
  }

  // --- What happens

  private async step(): Promise<void> {
    const number = this.one(boards);
    const deeds: readonly (readonly [weight: number, name: string, deed: () => unknown])[] = [
      [10, 'sell', () => this.sell(number)],
      [2, 'duel', () => this.startDuel()],
      [12, 'shoot', () => this.board(number).fire(this.random.between(1, 12), this.one([60, 150]))],
      [2, 'stop', () => this.stop(number)],
      [2, 'pause', () => this.begin(`pause ${number}`, () => this.gameOn(number).pause())],
      [4, 'resume', () => this.begin(`resume ${number}`, () => this.gameOn(number).resume())],
      [2, 'correct', () => this.correct(number)],
      [1, 'stop all', () => this.begin('stop all', () => this.stopAll())],
      [2, 'server', () => this.console_.tablet.play({ outage: this.random.next() < 0.5 })],
      [2, 'lose answer', () => this.console_.tablet.play({ lose: { [this.one(serverActions)]: 1 } })],
      [1, 'slow server', () => this.console_.tablet.play({ delay: { '*': this.one([0, 0, 2000, 20_000]) } })],
      [1, 'slow board', () => Object.assign(this.board(number).faults, { answerDelayMs: this.one([0, 0, 200, 2000]) })],
      [2, 'fail', () => this.failOnce(this.one(serverActions))],
      [1, 'back online', () => this.begin('refresh', () => this.refresh())],
      [3, 'reach', () => this.board(number).moveInRange(this.random.next() < 0.6)],
      [1, 'lose write', () => Object.assign(this.board(number).faults, { loseWrites: 1 })],
      [1, 'lose board answer', () => Object.assign(this.board(number).faults, { loseAnswers: 1 })],
      [1, 'cut power', () => this.cutPower(number)],
      [1, 'kill page', () => this.killPage()],
    ];
    // After a restart the boards come back one by one.
    const seen = new Set(this.console_.boards.fleet.devices.map(({ id }) => id));
    if (!boards.every((one) => seen.has(this.console_.boards.id(one)))) return;
    const all = deeds.flatMap((deed) => Array.from({ length: deed[0] }, () => deed));
    const [, name, deed] = this.one(all);
    this.note(`${name} ${number}`);
    await deed();
  }

  private sell(number: number): void {
    if (this.isInDuel(number)) return;
    const profile = new GameProfile({
      id: 'preset',
      name: `Игра ${this.prices.size + 1}`,
      shots: this.random.between(3, 30),
      timeSeconds: this.random.next() < 0.5 ? this.random.between(5, 90) : undefined,
      priceAmountMinor: this.random.between(0, 200_000),
    });
    this.prices.set(`${profile.name} · Рубеж ${number}`, profile.priceAmountMinor);
    this.beginStart(profile.name, [number], () => this.lanes.start(this.device(number), profile));
  }

  private startDuel(): void {
    const isFree = (number: number) => {
      const device = this.device(number);
      if (this.lanes.isBusy(device) || this.lanes.hasActiveGameForDevice(device)) return false;
      return !this.lanes.gameStartBlockedReason(device);
    };
    if (this.isActive(this.duel) || this.duel.isBusy || ![1, 2].every(isFree)) return;
    const draft = this.console_.draft({ boards: [1, 2], shotLimit: this.random.between(3, 20), timeLimitMs: 60_000 });
    const isLocal = this.hasGrant && !this.console_.operations.canPerformServerMutations;
    this.beginStart('duel', [1, 2], () =>
      isLocal ? this.duel.createAndStartOffline(draft) : this.duel.createAndStart(draft),
    );
  }

  private stop(number: number): void {
    this.begin(`stop ${number}`, () =>
      this.isInDuel(number) ? this.stopDuel() : this.lanes.stop(this.device(number)),
    );
  }

  private stopDuel(): Promise<void> {
    return this.duel.activeGame?.game.status === 'created' ? this.duel.cancel() : this.duel.finish();
  }

  /** As the console does whenever the server can be reached again. */
  private async refresh(): Promise<void> {
    await this.lanes.refreshAndRestore();
    await this.duel.restoreActiveGame();
  }

  private async correct(number: number): Promise<void> {
    const edit = this.lanes.beginLimitAllowanceEdit(this.device(number));
    if (!edit) return;
    const change = new KeloLimitAllowanceChange({ shots: this.random.between(1, 5) });
    this.begin(`correct ${number}`, () => edit.addLimits(change).finally(() => edit.release()));
  }

  private async stopAll(): Promise<void> {
    const stops = [await settled(this.lanes.emergencyStopAll('operator_stop_all'))];
    if (this.isActive(this.duel)) stops.push(await settled(this.duel.emergencyStop('operator_stop_all')));
    const failed = stops.find((stop) => stop !== undefined);
    if (failed) throw failed;
    this.lanes.resumeCommands();
  }

  private failOnce(action: string): void {
    this.console_.tablet.play({ fail: { [action]: { status: 503, code: 'temporary_failure', times: 1 } } });
  }

  /** What the board has in memory is gone. Sometimes the console had the time to read it. */
  private async cutPower(number: number): Promise<void> {
    const board = this.board(number);
    if (this.random.next() < 0.5) {
      board.moveInRange(true);
      await passTime(40_000);
    } else {
      this.mayLose(number, board.statistics.totalShots - Number(this.shotsBefore[boards.indexOf(number)]));
    }
    board.powerCycle();
  }

  private async killPage(): Promise<void> {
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
          this.mayLose(number, statistics.totalShots - Number(before[index]) + limits.shots);
        });
        throw error;
      }),
    );
  }

  private mayLose(number: number, shots: number): void {
    this.mayBeLost.set(number, (this.mayBeLost.get(number) ?? 0) + shots);
  }

  /** Refusals are what the operator would see; what must hold is checked all the same. */
  private begin(name: string, work: () => Promise<unknown>): void {
    const started = (async () => work())();
    started.then(
      () => this.note(`${name}: done`),
      (error) => this.note(`${name}: ${error.message}`),
    );
  }

  // --- The end

  /** All faults are over, and the operator ends what still runs. */
  private async close(): Promise<void> {
    this.note('CLOSE');
    this.console_.tablet.play({ outage: false, lose: {}, fail: {}, delay: {} });
    for (const number of boards) {
      Object.assign(this.board(number).faults, { loseWrites: 0, loseAnswers: 0, answerDelayMs: 0 });
      this.board(number).moveInRange(true);
    }
    await this.console_.boards.ready(...boards);
    await passTime(60_000);
    for (let attempt = 0; attempt < 5 && (attempt === 0 || this.isAnythingActive); attempt += 1) {
      this.begin('refresh', () => this.refresh());
      await passTime(20_000);
      for (const number of boards) {
        const device = this.device(number);
        if (this.lanes.isRunning(device) || this.lanes.hasActiveGameForDevice(device))
          this.begin(`stop ${number}`, () => this.lanes.stop(device));
      }
      if (this.isActive(this.duel)) this.begin('stop duel', () => this.stopDuel());
      await passTime(20_000);
    }
  }

  private get isAnythingActive(): boolean {
    return this.lanes.hasActiveGames || this.isActive(this.duel);
  }

  /** The cards of these boards offer no game of their own. */
  private isInDuel(number: number): boolean {
    return number < 3 && (this.isActive(this.duel) || this.duel.isBusy);
  }

  private isActive(game: RangeGameOrchestrator): boolean {
    return game.activeGame !== undefined && !['idle', 'finished'].includes(game.phase);
  }

  private async check(): Promise<void> {
    this.note('CHECK');
    expect(this.isAnythingActive, 'a game that nobody can end').toBe(false);
    for (const number of boards) expect(this.board(number).limits, `board ${number}`).toEqual(blocked);
    const { coordinator, outbox } = this.console_;
    let isDelivered = false;
    Promise.all([coordinator.synchronize({ forcePending: true }), outbox.synchronize()]).then(() => {
      isDelivered = true;
    });
    await until(() => isDelivered, 'the delivery');

    const games = this.console_.gamesOnServer.filter(({ id }) => !this.knownGames.has(id));
    expect(games.filter(({ status }) => status !== 'finished' && status !== 'cancelled')).toEqual([]);
    const sold = games.filter(({ title }) => title !== undefined);
    expect(new Set(sold.map(({ title }) => title)).size, 'games sold twice').toBe(sold.length);
    for (const { title, price } of sold) expect(price?.amountMinor, title).toBe(this.prices.get(String(title)));

    const laneIds = new Set(games.flatMap(({ lanes }) => lanes.map(({ id }) => id)));
    const stored = this.console_.tablet.world.shots.filter(({ laneId }) => laneIds.has(laneId));
    const deviceOf = new Map(games.flatMap(({ lanes }) => lanes.map(({ id, deviceId }) => [id, deviceId])));
    boards.forEach((number, index) => {
      const counted = this.board(number).statistics.totalShots - Number(this.shotsBefore[index]);
      const onServer = stored.filter(({ laneId }) => deviceOf.get(laneId) === `dev_${number}`).length;
      const lost = counted - onServer;
      expect(lost, `shots of board ${number}, ${counted} fired, ${onServer} on the server`).toBeGreaterThanOrEqual(0);
      expect(lost, `shots of board ${number}, ${counted} fired, ${onServer} on the server`).toBeLessThanOrEqual(
        this.mayBeLost.get(number) ?? 0,
      );
    });
  }

  // --- Helpers

  private gameOn(number: number): RangeGameOrchestrator {
    const game = this.lanes.gameForDevice(this.device(number));
    return game && !this.isInDuel(number) ? game : this.duel;
  }

  private device(number: number) {
    return this.console_.boards.device(number);
  }

  private board(number: number) {
    return this.console_.boards.board(number);
  }

  private one<T>(items: readonly T[]): T {
    return items[this.random.between(0, items.length - 1)] as T;
  }

  private note(text: string): void {
    const states = boards.map((number) => {
      const { limits, statistics, inRange } = this.board(number);
      const device = this.console_.boards.fleet.devices.find(({ id }) => id === this.console_.boards.id(number));
      const game = device && this.lanes?.gameForDevice(device);
      const reach = inRange ? '' : ' away';
      return `${limits.shots}/${limits.timeSeconds} ${statistics.totalShots}${reach} ${game?.phase} ${game?.activeGame?.game.id}`;
    });
    this.history.push(
      `${`${Math.round(performance.now())} ${text}`.padEnd(60)} ${states.join(' | ')} | ${this.duel?.phase}`,
    );
  }
}

const blocked = { shots: 0, timeSeconds: 0 };
const settled = (work: Promise<unknown>) => work.then(() => undefined).catch((error: Error) => error);
const serverActions = [
  'game.create',
  'game.start',
  'game.detail',
  'game.pause',
  'game.resume',
  'game.finish',
  'game.cancel',
  'shots.batch',
];

it.each(seeds)(
  'keeps money, shots and safety through an evening with every fault: seed %i',
  async (seed) => {
    const console_ = await GameTablet.open({ boards });
    const evening = new Evening(new SeedRandom(seed), console_);
    try {
      await evening.play();
    } catch (error) {
      throw new Error(`Seed ${seed}: ${error}\n${evening.history.join('\n')}`, { cause: error });
    } finally {
      console_.dispose();
    }
  },
  30_000,
);
