import { StateError } from '@/core/errors';
import { logFailure } from '@/core/log';
import type { Instant } from '@/core/time/instant';
import {
  Ed25519OfflineGrantVerifier,
  type RangeOfflineAuthorization,
  type RangeOfflineLocalGameDetail,
  type RangeOfflineScope,
  type RangeOfflineSyncSummary,
  type RangeVerifiedOfflineBootstrap,
  serverDetail,
  type WaitingGame,
} from '@/features/offline/domain';
import type { RangeDeviceRecord, RangeGameDetail } from '@/features/range/domain';
import type { Platform, SqlDatabase } from '@/platform/ports';
import { BootstrapRepository } from '../data/bootstrap-repository';
import { SecureRangeOfflineGrantTokenStore } from '../data/grant-token-store';
import { ImportClient } from '../data/import-client';
import { ImportStore } from '../data/import-store';
import { LocalGameStore } from '../data/local-game-store';
import { openOfflineDatabase } from '../data/offline-database';
import { forgetRefusals, waitingLocalGames } from '../data/waiting-games';
import { endLeftGames, recoverLocalGames } from './crash-recovery';
import { GameImport } from './game-import';
import { LocalGames, type LocalGamesContext } from './local-games';
import { LocalStatistics, type LocalStatisticsGame, type LocalStatisticsQuery } from './local-statistics';
import { OfflineAccess } from './offline-access';
import type { OfflineSession } from './offline-session';

interface OfflineOpening {
  readonly platform: Pick<Platform, 'sqlite' | 'secure' | 'clock'>;
  readonly session: OfflineSession;
  readonly appVersion: string;
  /** The scope of the current location; fails with a StateError while there is none. */
  readonly scope: () => RangeOfflineScope;
  /** The keys that the build trusts: a JSON object of key ids and base64url Ed25519 public keys. */
  readonly trustedKeysJson: string;
}

interface Parts {
  readonly database: SqlDatabase;
  readonly context: LocalGamesContext;
  readonly imports: GameImport;
}

interface SyncOptions {
  /** Also games that wait for their next try. */
  readonly forcePending?: boolean;
}

/**
 * Runs games without the server under a location's signed grant, and hands them to the server later. Of each signed-in
 * user there is one, over a database of that user's own.
 */
export class RangeOfflineCoordinator extends LocalGames {
  private readonly database: SqlDatabase;
  private readonly imports: GameImport;
  private readonly statistics: LocalStatistics;
  private closing?: Promise<void>;

  private constructor({ database, context, imports }: Parts) {
    super(context);
    this.database = database;
    this.imports = imports;
    this.statistics = new LocalStatistics(context.store, context.scope);
  }

  /** Fails with a StateError without a signed-in user, or with the database's error. */
  static async openFromBuildDefine(opening: OfflineOpening): Promise<RangeOfflineCoordinator> {
    const { platform, session, appVersion, scope, trustedKeysJson } = opening;
    const userId = session.user?.id;
    if (userId === undefined) throw new StateError('A restored signed-in user is required offline.');
    const verifier = Ed25519OfflineGrantVerifier.fromBuildDefine(trustedKeysJson);
    const database = await openOfflineDatabase(platform.sqlite, userId);
    const tokens = new SecureRangeOfflineGrantTokenStore(platform.secure);
    const bootstraps = new BootstrapRepository({ database, tokens, verifier, server: session, userId, appVersion });
    const access = new OfflineAccess(bootstraps, session.serverClock);
    const imports = new GameImport(new ImportStore(database), new ImportClient(session), {
      isOwnerSignedIn: () => session.user?.id === userId,
      now: () => session.serverClock.nowUtc(),
    });
    try {
      await imports.recallNames();
    } catch (error) {
      // Whoever tries again finds it free.
      await database.close();
      throw error;
    }
    const store = new LocalGameStore(database);
    return new RangeOfflineCoordinator({
      database,
      context: { store, access, session, clock: platform.clock, scope },
      imports,
    });
  }

  /** Every call gets the same completion. */
  close(): Promise<void> {
    this.closing ??= this.closeOnce();
    return this.closing;
  }

  // --- Access

  /** The bootstrap that starts are judged by: the one loaded or downloaded last. */
  get verifiedBootstrap(): RangeVerifiedOfflineBootstrap | undefined {
    return this.context.access.current;
  }

  /** The boards of the verified snapshot; empty without one. */
  get signedDevices(): readonly RangeDeviceRecord[] {
    return this.verifiedBootstrap?.snapshot.devices ?? [];
  }

  /** A stored bootstrap that does not verify counts as none. */
  async loadBootstrap(scope: RangeOfflineScope): Promise<RangeOfflineAuthorization> {
    return { verifiedBootstrap: await this.context.access.load(scope) };
  }

  /** Fails with the server's RangeApiException, or with an error of the verification; the old one then stays. */
  refreshBootstrap(scope: RangeOfflineScope): Promise<void> {
    return this.context.access.refresh(scope);
  }

  /** Another location of the user can be opened afterwards. Fails like `refreshBootstrap`. */
  prepareBootstrap(scope: RangeOfflineScope): Promise<void> {
    return this.context.access.prepare(scope);
  }

  /** The location of the same organisation that could be opened instead. */
  lastPrepared(except: RangeOfflineScope): Promise<RangeOfflineScope | undefined> {
    return this.context.access.lastPrepared(except);
  }

  /** Games stay owned: when the sign-out fails after all, the operator still has to end them. */
  deactivateBootstrapOnLogout(scope: RangeOfflineScope): Promise<void> {
    return this.context.access.deactivate(scope);
  }

  // --- Games after a restart

  /** To be called before any game of the location is restored. Gives the games that have not ended. */
  async recoverAfterCrash(): Promise<readonly RangeGameDetail[]> {
    const { store, scope, session } = this.context;
    const games = await recoverLocalGames(store, scope(), session.serverClock.nowUtc());
    return games.map((detail) => this.ownedDetail(detail)).filter((detail) => detail !== undefined);
  }

  /** Also an ended game; nothing when the current user and location have no such game. */
  async loadLocalGame(gameId: string): Promise<RangeGameDetail | undefined> {
    const detail = await this.context.store.load(gameId);
    return detail?.game.scope.equals(this.context.scope()) ? this.ownedDetail(detail) : undefined;
  }

  // --- Import

  /** Hands ended games of the current location to the server; nothing when none was due. */
  async synchronize({ forcePending }: SyncOptions = {}): Promise<RangeOfflineSyncSummary | undefined> {
    return this.imports.run({ scope: this.context.scope(), forcePending });
  }

  /** The same for every location of the user. */
  synchronizeAll({ forcePending }: SyncOptions = {}): Promise<RangeOfflineSyncSummary | undefined> {
    return this.imports.run({ forcePending });
  }

  /** The id under which this console has played a game that it handed over. */
  playedAs(serverGameId: string): string | undefined {
    return this.imports.playedAs.get(serverGameId);
  }

  /** Ended games that the server still has not got. */
  waitingGames(since: Instant): Promise<readonly WaitingGame[]> {
    return waitingLocalGames(this.database, since);
  }

  /** The next run hands a game over once more that the server has refused. */
  forgetRefusal(gameId: string): Promise<void> {
    return forgetRefusals(this.database, gameId);
  }

  /** Nobody can go on with games at a place that is closed to the person: they end with what is known of them. */
  endLeftGames(isClosed: (scope: RangeOfflineScope) => boolean): Promise<void> {
    return endLeftGames(this.context.store, isClosed);
  }

  // --- Statistics

  /** Ended games that were created or started in the interval, newest first; without shots that the server has. */
  listLocalStatsDetails(query: LocalStatisticsQuery): Promise<readonly RangeOfflineLocalGameDetail[]> {
    return this.statistics.list(query);
  }

  loadLocalStatsDetailScoped(game: LocalStatisticsGame): Promise<RangeOfflineLocalGameDetail | undefined> {
    return this.statistics.load(game);
  }

  /** A local game in the form in which the server sends its games. */
  serverDetail(detail: RangeOfflineLocalGameDetail): RangeGameDetail {
    return serverDetail(detail);
  }

  /** Nothing for a game whose stored values cannot be right: it must not keep the location from opening. */
  private ownedDetail(detail: RangeOfflineLocalGameDetail): RangeGameDetail | undefined {
    this.owned.add(detail.game.clientGameId);
    try {
      return serverDetail(detail);
    } catch (error) {
      logFailure('read a local game', error);
      return undefined;
    }
  }

  private async closeOnce(): Promise<void> {
    this.context.access.close();
    await this.context.store.idle();
    await this.database.close();
  }
}
