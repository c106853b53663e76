/*
 * Drives a RangeOfflineCoordinator on a signed-in test tablet beside a simulated server, so that
 * tests can play games, break the console off and look at what arrived. ready() signs in, starts
 * the coordinator and refreshes the bootstrap; the helpers then prepare, arm, shoot and finish
 * games through it, timed by the session's server clock. Each start puts a new KillableSqlite over
 * the same platform storage, which is how written data outlives a crash while the old coordinator
 * hears nothing more.
 */
import type { SimGame } from '@sim/server/games/game-records';
import type { Instant } from '@/core/time/instant';
import {
  GameRuleOverrides,
  type RangeGameDetail,
  RangeGameDraft,
  RangeGameFinanceDraft,
  RangeGameLaneDraft,
  RangeLimitAllowanceAdjustment,
  ShotEvent,
} from '@/features/range/domain';
import { SignedInTablet } from '@/features/range/testing/signed-in-location';
import { RangeOfflineCoordinator } from '../application/offline-coordinator';
import { openOfflineDatabase } from '../data/offline-database';
import { RangeOfflineScope } from '../domain';
import { KillableSqlite } from './killable-sqlite';

export const offlineArena = new RangeOfflineScope({ organizationId: 'org_demo', locationId: 'loc_arena' });
export const offlineNorth = new RangeOfflineScope({ organizationId: 'org_demo', locationId: 'loc_north' });

/** A tablet that plays games by itself, and the server that gets them. */
export class OfflineTablet {
  readonly tablet: SignedInTablet;
  scope = offlineArena;
  /**
   * Replaced by each start(), so after crash() or alterStorage() it must be read from the tablet
   * again; a reference kept from before belongs to the earlier run.
   */
  coordinator!: RangeOfflineCoordinator;
  private page!: KillableSqlite;
  private orders = 0;

  private constructor(tablet: SignedInTablet) {
    this.tablet = tablet;
  }

  /** Signed in at the arena, which is ready to play without the server. */
  static async ready(name = 'operator'): Promise<OfflineTablet> {
    const opened = new OfflineTablet(await SignedInTablet.of(name));
    await opened.start();
    await opened.coordinator.refreshBootstrap(offlineArena);
    return opened;
  }

  async start(trustedKeysJson = __OFFLINE_TRUSTED_KEYS_JSON__): Promise<void> {
    const { platform, session } = this.tablet;
    // The databases of a killed page never answer again, so each start needs its own wrapper; the
    // storage beneath it stays the same.
    this.page = new KillableSqlite(platform.sqlite);
    this.coordinator = await RangeOfflineCoordinator.openFromBuildDefine({
      platform: { ...platform, sqlite: this.page },
      session,
      appVersion: '1.0.0',
      // Passed as a function, so a test that assigns another scope does not have to hand it to the
      // coordinator again.
      scope: () => this.scope,
      trustedKeysJson,
    });
  }

  /** The page is killed in the middle of whatever it does, and the console starts again. */
  async crash(): Promise<readonly RangeGameDetail[]> {
    // The kill comes first: it silences and closes the old databases before a second coordinator
    // opens the same storage. Recovery comes last, once the bootstrap of the current scope is
    // loaded.
    await this.page.kill();
    await this.start();
    await this.coordinator.loadBootstrap(this.scope);
    return this.coordinator.recoverAfterCrash();
  }

  /** Between two runs of the console. */
  async alterStorage(...statements: readonly string[]): Promise<void> {
    const { platform, session } = this.tablet;
    // The coordinator is closed before the statements run, and they go to the platform's storage
    // directly, not through the page. Unlike crash(), no recovery follows.
    await this.coordinator.close();
    const database = await openOfflineDatabase(platform.sqlite, session.user?.id ?? '');
    for (const statement of statements) await database.run(statement);
    await database.close();
    await this.start();
    await this.coordinator.loadBootstrap(this.scope);
  }

  get now(): Instant {
    return this.tablet.session.serverClock.nowUtc();
  }

  pass(seconds: number): void {
    // The clock takes microseconds: pass(2) advances it by 2,000,000.
    this.tablet.platform.clock.advance(seconds * 1_000_000);
  }

  /** One lane on one board, unless told otherwise; the limit stands in the rules of the game. */
  draft(init: Partial<ConstructorParameters<typeof RangeGameDraft>[0]> = {}): RangeGameDraft {
    // Counted on the tablet, not in the coordinator, so the default request ids stay distinct
    // across crashes: order-1, order-2 and so on. gamesOnServer finds games by this prefix, so a
    // draft given an id without it is left out there.
    this.orders += 1;
    return new RangeGameDraft({
      clientRequestId: `order-${this.orders}`,
      title: '20 выстрелов',
      rules: new GameRuleOverrides({ shotLimit: 20 }),
      finance: new RangeGameFinanceDraft({ priceAmountMinor: 50_000, currency: 'RUB' }),
      lanes: [new RangeGameLaneDraft({ deviceId: 'dev_1' })],
      ...init,
    });
  }

  prepare(draft = this.draft()): Promise<RangeGameDetail> {
    return this.coordinator.prepareGame({ at: this.now, draft });
  }

  async running(draft?: RangeGameDraft): Promise<RangeGameDetail> {
    const game = await this.coordinator.armGame({ game: await this.prepare(draft), at: this.now });
    await this.coordinator.markRunning(game.game.id);
    return game;
  }

  async finish(game: RangeGameDetail, reason = 'manual'): Promise<RangeGameDetail> {
    return this.coordinator.finishGame({ game, at: this.now, reason, status: 'finished' });
  }

  /**
   * The id follows from game and index, so the same shot built twice carries the same
   * clientEventId. Fields in more override the defaults.
   */
  shot({ game, lanes }: RangeGameDetail, shotIndex: number, more: object = {}): ShotEvent {
    return new ShotEvent({
      clientEventId: `shot-${game.id}-${shotIndex}`,
      gameLaneId: lanes[0]?.id ?? '',
      shotIndex,
      shotAt: this.now,
      ...more,
    });
  }

  shoot(game: RangeGameDetail, shotIndex: number, more?: object): Promise<void> {
    return this.coordinator.appendShot({ gameId: game.game.id, event: this.shot(game, shotIndex, more) });
  }

  fiveShots({ game, lanes }: RangeGameDetail): RangeLimitAllowanceAdjustment {
    return new RangeLimitAllowanceAdjustment({
      id: `added-${game.id}`,
      gameLaneId: lanes[0]?.id ?? '',
      shotsAmount: 5,
      remainingShotsBefore: 2,
      remainingShotsAfter: 7,
      reason: 'operator_correction',
      occurredAt: this.now,
    });
  }

  get gamesOnServer(): readonly SimGame[] {
    return [...this.tablet.world.games.values()].filter(({ clientRequestId }) => clientRequestId?.startsWith('order-'));
  }

  shotsOnServer(game: SimGame | undefined): readonly unknown[] {
    const shots = this.tablet.world.shots.filter(({ gameId }) => gameId === game?.id);
    // Sorted as numbers, since the default order would put 10 before 2.
    return shots.map(({ event }) => event.shot_index).sort((a, b) => Number(a) - Number(b));
  }
}
