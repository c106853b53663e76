import { UnsupportedError } from '@/core/errors';
import type { Instant } from '@/core/time/instant';
import type { RangeSessionController } from '@/features/auth/application/session-controller';
import type {
  RangeOfflineAuthorization,
  RangeOfflineLocalGameDetail,
  RangeOfflineScope,
  RangeOfflineSyncSummary,
  RangeVerifiedOfflineBootstrap,
} from '@/features/offline/domain';
import type { RangeOfflineGameGateway } from '@/features/range/application/game/offline-game-gateway';
import type { RangeDeviceRecord, RangeGameDetail } from '@/features/range/domain';
import type { Platform } from '@/platform/ports';

/** What the coordinator needs of the signed-in session. */
export type OfflineSession = Pick<RangeSessionController, 'user' | 'serverClock' | 'authorizedPost'>;

export interface OfflineOpening {
  readonly platform: Pick<Platform, 'sqlite' | 'secure' | 'clock'>;
  readonly session: OfflineSession;
  readonly appVersion: string;
  /** The scope of the current location; fails with a StateError while there is none. */
  readonly scope: () => RangeOfflineScope;
  /** The keys that the build trusts: a JSON object of key ids and base64url Ed25519 public keys. */
  readonly trustedKeysJson: string;
}

export interface LocalStatisticsQuery {
  readonly organizationId: string;
  readonly locationIds: ReadonlySet<string>;
  readonly fromUtc: Instant;
  readonly toUtc: Instant;
}

const inWork = (): never => {
  throw new UnsupportedError('Not built yet.');
};

/** Runs games without the server under a location's signed grant, and hands them to the server later. */
export class RangeOfflineCoordinator implements RangeOfflineGameGateway {
  /** Fails with a StateError without a signed-in user, or with the database's error. */
  static async openFromBuildDefine(_opening: OfflineOpening): Promise<RangeOfflineCoordinator> {
    return inWork();
  }

  /** Every call gets the same completion. */
  close(): Promise<void> {
    return inWork();
  }

  // --- Access

  /** The bootstrap that starts are judged by: the one loaded or downloaded last. */
  get verifiedBootstrap(): RangeVerifiedOfflineBootstrap | undefined {
    return inWork();
  }

  /** The boards of the verified snapshot; empty without one. */
  get signedDevices(): readonly RangeDeviceRecord[] {
    return inWork();
  }

  /** A stored bootstrap that does not verify counts as none. */
  loadBootstrap(_scope: RangeOfflineScope): Promise<RangeOfflineAuthorization> {
    return inWork();
  }

  /** Fails with the server's RangeApiException, or with an error of the verification; the old one then stays. */
  refreshBootstrap(_scope: RangeOfflineScope): Promise<void> {
    return inWork();
  }

  deactivateBootstrapOnLogout(_scope: RangeOfflineScope): Promise<void> {
    return inWork();
  }

  // --- Games

  declare ownsGame: RangeOfflineGameGateway['ownsGame'];
  declare startBlockedReason: RangeOfflineGameGateway['startBlockedReason'];
  declare prepareGame: RangeOfflineGameGateway['prepareGame'];
  declare armGame: RangeOfflineGameGateway['armGame'];
  declare markRunning: RangeOfflineGameGateway['markRunning'];
  declare cancelPreparedGame: RangeOfflineGameGateway['cancelPreparedGame'];
  declare pauseGame: RangeOfflineGameGateway['pauseGame'];
  declare resumeGame: RangeOfflineGameGateway['resumeGame'];
  declare markStopping: RangeOfflineGameGateway['markStopping'];
  declare finishGame: RangeOfflineGameGateway['finishGame'];
  declare appendShot: RangeOfflineGameGateway['appendShot'];
  declare appendLimitAllowance: RangeOfflineGameGateway['appendLimitAllowance'];
  declare requiresTerminalRecovery: RangeOfflineGameGateway['requiresTerminalRecovery'];

  /** To be called before any game of the location is restored. Gives the games that have not ended. */
  recoverAfterCrash(): Promise<readonly RangeGameDetail[]> {
    return inWork();
  }

  /** Also an ended game; nothing when the current user and location have no such game. */
  loadLocalGame(_gameId: string): Promise<RangeGameDetail | undefined> {
    return inWork();
  }

  // --- Import

  /** Hands ended games of the current location to the server; nothing when none was due. */
  synchronize(_options?: { readonly forcePending?: boolean }): Promise<RangeOfflineSyncSummary | undefined> {
    return inWork();
  }

  /** The same for every location of the user. `forcePending` also takes games that wait for their next try. */
  synchronizeAll(_options?: { readonly forcePending?: boolean }): Promise<RangeOfflineSyncSummary | undefined> {
    return inWork();
  }

  // --- Statistics

  /** Ended games that were created or started in the interval, newest first. */
  listLocalStatsDetails(_query: LocalStatisticsQuery): Promise<readonly RangeOfflineLocalGameDetail[]> {
    return inWork();
  }

  loadLocalStatsDetailScoped(_game: {
    readonly clientGameId: string;
    readonly organizationId: string;
    readonly locationId: string;
  }): Promise<RangeOfflineLocalGameDetail | undefined> {
    return inWork();
  }

  /** A local game in the form in which the server sends its games. */
  serverDetail(_detail: RangeOfflineLocalGameDetail): RangeGameDetail {
    return inWork();
  }
}
