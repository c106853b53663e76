import type { SimGame } from '@sim/server/games/game-records';
import { platformRangeNetworkAvailabilityChanges } from '@/core/network/availability';
import { SimulatedFleet, timerClock, until } from '@/features/devices/testing/simulated-fleet';
import { RangeOfflineCoordinator } from '@/features/offline/application/offline-coordinator';
import { restoreOfflineActivePointers } from '@/features/offline/application/offline-pointers';
import { RangeOutboxService } from '@/features/offline/application/outbox-service';
import { RangeOfflineScope } from '@/features/offline/domain';
import { KillableSqlite } from '@/features/offline/testing/killable-sqlite';
import { ManualClock, MemorySqlite } from '@/platform/sim/memory';
import { type Weather, weathers } from '@/platform/sim/weather';
import { withWeatheredStorage } from '@/platform/sim/weathered-storage';
import type { GameCollaborators } from '../application/game/collaborators';
import { RangeGameOrchestrator } from '../application/game/game-orchestrator';
import { type LaneGamesCollaborators, RangeLaneGamesController } from '../application/game/lanes/lane-games-controller';
import { RangeGameOperationGate } from '../application/game/operation-gate';
import { RangeOperationsController } from '../application/operations-controller';
import { SharedPreferencesRangeActiveGameStore } from '../data/active-game-store';
import { SharedPreferencesRangeShotCheckpointStore } from '../data/shot-checkpoint-store';
import { GameRuleOverrides, RangeGameDraft, RangeGameFinanceDraft, RangeGameLaneDraft } from '../domain';
import { KillablePage } from './killable-page';
import { arena, SignedInTablet } from './signed-in-location';

// The databases' engine takes real time to start: a test with a clock of its own would have given up on it by then.
await new MemorySqlite().open('first.sqlite');

/** Goes with the timers of the test. */
class TimerClock extends ManualClock {
  override wallUs = timerClock.wallUs;
  override monotonicUs = timerClock.monotonicUs;
}

const offlineArena = new RangeOfflineScope({ ...arena });

/** Lets the range's time pass until the work has ended. */
async function settled<T>(work: Promise<T>): Promise<PromiseSettledResult<T>> {
  let result: PromiseSettledResult<T> | undefined;
  const ending = Promise.allSettled([work]).then(([ended]) => {
    result = ended;
  });
  await until(() => result !== undefined, 'the end of an operation');
  await ending;
  return result as PromiseSettledResult<T>;
}

export async function done<P extends Promise<unknown>>(work: P): Promise<Awaited<P>> {
  const result = await settled(work as Promise<Awaited<P>>);
  if (result.status === 'rejected') throw result.reason;
  return result.value;
}

/** Nothing when the work succeeds. */
export async function failureOf(work: Promise<unknown>): Promise<unknown> {
  const result = await settled(work);
  return result.status === 'rejected' ? result.reason : undefined;
}

/** A console in the arena with its boards in reach, its queue and its offline store, as one start of it makes them. */
export class GameTablet {
  readonly tablet: SignedInTablet;
  private readonly platform;
  readonly ownershipKey = 'game-tablet';
  boards: SimulatedFleet;
  operations!: RangeOperationsController;
  outbox!: RangeOutboxService;
  coordinator!: RangeOfflineCoordinator;
  private page!: KillablePage;
  private databases!: KillableSqlite;
  private readonly controllers: { dispose(): void }[] = [];
  private orders = 0;
  /** The lanes of local games that an earlier page has left, by server device. */
  private playedBefore: readonly string[] = [];
  private makeRoom: () => void = () => undefined;
  /** Their stop holds for every other game, too. */
  private lanes: RangeLaneGamesController | undefined;

  private constructor(tablet: SignedInTablet) {
    this.tablet = tablet;
    const weather = () => tablet.world.weather;
    this.platform = withWeatheredStorage(tablet.platform, weather);
    this.boards = new SimulatedFleet({ weather });
  }

  /** Ready to play with these boards, with and without the server. */
  static async open({
    boards = [1, 2] as readonly number[],
    user = 'operator',
    weather = weathers.fair as Weather,
  } = {}): Promise<GameTablet> {
    const opened = new GameTablet(await SignedInTablet.of(user, undefined, new TimerClock()));
    opened.tablet.world.usualWeather = weather;
    await done(opened.start(boards));
    await done(opened.coordinator.refreshBootstrap(offlineArena));
    return opened;
  }

  private async start(boards: readonly number[]): Promise<void> {
    const { platform } = this;
    this.page = new KillablePage();
    const session = this.page.reach(this.tablet.session);
    this.databases = new KillableSqlite(platform.sqlite);
    const availability = platformRangeNetworkAvailabilityChanges(platform.network);
    this.outbox = await RangeOutboxService.open({ platform: { sqlite: this.databases }, session, availability });
    this.coordinator = await RangeOfflineCoordinator.openFromBuildDefine({
      platform: { ...platform, sqlite: this.databases },
      session,
      appVersion: '1.0.0',
      scope: () => offlineArena,
      trustedKeysJson: __OFFLINE_TRUSTED_KEYS_JSON__,
    });
    this.operations = new RangeOperationsController({ ...platform, scope: arena, session });
    await Promise.all([this.operations.refresh(), this.boards.fleet.start()]);
    await this.boards.ready(...boards);
  }

  /** For so long nothing can be written. */
  fillStorage(ms: number): void {
    const { world } = this.tablet;
    const { usualWeather } = world;
    if (usualWeather.refusedWrites > 0) return;
    world.usualWeather = { ...usualWeather, refusedWrites: 100 };
    this.makeRoom = () => Object.assign(world, { usualWeather });
    setTimeout(this.makeRoom, ms);
  }

  /** The page is killed when it has heard so many more answers of the server, the boards and the disk. */
  killAfter(answers: number): void {
    this.page.answersLeft = answers;
  }

  get isKilled(): boolean {
    return !this.page.isAlive;
  }

  /** The page is killed in the middle of whatever it does, and the console starts again. */
  async crash(...boards: readonly number[]): Promise<void> {
    // A console whose databases cannot be written does not start.
    this.makeRoom();
    this.page.kill();
    await this.databases.kill();
    this.dispose();
    this.lanes = undefined;
    const { yard, preferences, openPreferences } = this.boards;
    // What the page has written before its end is there when the next one reads.
    await (await openPreferences()).get('');
    this.boards.kill();
    this.boards = new SimulatedFleet({ yard, preferences, weather: () => this.tablet.world.weather });
    await this.start(boards);
    await this.coordinator.loadBootstrap(offlineArena);
    const games = await this.coordinator.recoverAfterCrash();
    this.playedBefore = games.flatMap(({ lanes }) => lanes.map(({ deviceId }) => deviceId));
    await restoreOfflineActivePointers({
      games,
      deviceIds: this.coordinator.signedDevices.map(({ id }) => id),
      offline: this.coordinator,
      store: this.collaborators.activeGameStore,
      locationKey: this.ownershipKey,
    });
  }

  dispose(): void {
    for (const controller of this.controllers.splice(0)) controller.dispose();
    this.operations.dispose();
    this.boards.fleet.dispose();
  }

  /** What every game of this console works with. */
  private get collaborators() {
    const { platform } = this;
    const { page } = this;
    const openPreferences = async () => page.reach(await platform.openPreferences());
    return {
      activeGameStore: new SharedPreferencesRangeActiveGameStore(openPreferences),
      shotCheckpointStore: new SharedPreferencesRangeShotCheckpointStore(openPreferences),
      fleet: page.reach(this.boards.fleet),
      offlineGameGateway: page.reach(this.coordinator),
      onLocalGameQueued: () => this.outbox.resume(),
      serverGate: new RangeGameOperationGate(),
      operations: this.operations,
      outbox: this.outbox,
      serverClock: this.tablet.session.serverClock,
      clock: platform.clock,
      retainTargetSourceShot: async () => undefined,
    };
  }

  orchestrator(
    own: Partial<GameCollaborators> & { readonly outbox?: RangeOutboxService | undefined } = {},
  ): RangeGameOrchestrator {
    const hardwareArmGuard = () => this.lanes?.requireArming();
    const game = { ...this.collaborators, ownershipKey: this.ownershipKey, hardwareArmGuard };
    return this.kept(new RangeGameOrchestrator({ ...game, ...own }));
  }

  laneGames(own: Partial<LaneGamesCollaborators> = {}): RangeLaneGamesController {
    const { ownershipKey } = this;
    const keys = { ownershipKey, ownershipKeyPrefix: `${ownershipKey}:lane` };
    const { playedBefore } = this;
    this.lanes = new RangeLaneGamesController({ ...this.collaborators, ...keys, playedBefore, ...own });
    return this.kept(this.lanes);
  }

  private kept<T extends { dispose(): void }>(controller: T): T {
    this.controllers.push(controller);
    return controller;
  }

  /** One lane on board 1 with ten shots, unless told otherwise. */
  draft({ boards = [1], ...rules }: { boards?: readonly number[] } & Partial<GameRuleOverrides> = {}): RangeGameDraft {
    this.orders += 1;
    return new RangeGameDraft({
      clientRequestId: `order-${this.orders}`,
      rules: new GameRuleOverrides(Object.keys(rules).length > 0 ? rules : { shotLimit: 10 }),
      finance: new RangeGameFinanceDraft({ priceAmountMinor: 50_000, currency: 'RUB' }),
      lanes: boards.map((number) => new RangeGameLaneDraft({ deviceId: `dev_${number}` })),
    });
  }

  get gamesOnServer(): readonly SimGame[] {
    return [...this.tablet.world.games.values()];
  }

  /** By lane and number, as the server holds them. */
  shotsOnServer(gameId: string | undefined): readonly unknown[] {
    const shots = this.tablet.world.shots.filter((shot) => shot.gameId === gameId);
    return shots.map(({ event }) => event.shot_index).sort((a, b) => Number(a) - Number(b));
  }
}
