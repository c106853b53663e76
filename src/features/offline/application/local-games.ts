/*
 * Carries out the steps of an offline game by handing a transition from the domain to the store,
 * which applies it to the saved game. Starting needs the verified access and passes a check for
 * each board; later steps need only the id of the game. Game state lives in the store, while this
 * class remembers in memory which games belong to this device. Details go back to the caller in
 * the form that the range feature uses for server games.
 */
import { StateError } from '@/core/errors';
import type { Instant } from '@/core/time/instant';
import {
  armed,
  detailOf,
  deviceMayNotStart,
  ended,
  knownFromServer,
  lastStart,
  newLocalGame,
  noOfflineAccess,
  offlineStartBlockedReason,
  paused,
  type RangeOfflineLocalGame,
  type RangeOfflineScope,
  resumed,
  running,
  serverDetail,
  stopping,
} from '@/features/offline/domain';
import type { RangeOfflineGameGateway } from '@/features/range/application/game/offline-game-gateway';
import type { RangeGameDetail } from '@/features/range/domain';
import type { Clock } from '@/platform/ports';
import type { GameChange, LocalGameStore } from '../data/local-game-store';
import type { OfflineAccess } from './offline-access';
import type { OfflineSession } from './offline-session';

export interface LocalGamesContext {
  readonly store: LocalGameStore;
  readonly access: OfflineAccess;
  readonly session: OfflineSession;
  readonly clock: Clock;
  /** Fails with a StateError while there is no current location. */
  readonly scope: () => RangeOfflineScope;
}

/**
 * The argument of a gateway method, taken from the interface so that the signatures here follow
 * it.
 */
type Call<K extends keyof RangeOfflineGameGateway> = Parameters<RangeOfflineGameGateway[K]>[0];

/** Takes the games that are played on this device through their states. A game is found wherever it was started. */
export class LocalGames implements RangeOfflineGameGateway {
  protected readonly context: LocalGamesContext;
  /**
   * Filled by prepareGame and requiresTerminalRecovery. No method here removes an id, so a game
   * stays owned after its end.
   */
  protected readonly owned = new Set<string>();

  constructor(context: LocalGamesContext) {
    this.context = context;
  }

  ownsGame(gameId: string): boolean {
    return this.owned.has(gameId);
  }

  startBlockedReason({ device, at }: Call<'startBlockedReason'>): string | undefined {
    // It may have been taken out of use since the grant was given.
    return this.blockedReason(device.id, at) ?? (device.status === 'active' ? undefined : deviceMayNotStart);
  }

  /**
   * Every board is checked before anything is written: one blocked lane refuses the whole game.
   */
  async prepareGame({ at, draft }: Call<'prepareGame'>): Promise<RangeGameDetail> {
    const bootstrap = this.context.access.current;
    if (!bootstrap) throw new StateError(noOfflineAccess);
    const { game, lanes } = newLocalGame(draft, bootstrap, at);
    for (const { deviceId } of lanes) {
      const reason = this.blockedReason(deviceId, at);
      if (reason) throw new StateError(reason);
    }
    await this.context.store.create(game, lanes);
    // Comes after the write, so a game that could not be stored is not owned.
    this.owned.add(game.clientGameId);
    return serverDetail({ game, lanes, shotEvents: [], adjustments: [] });
  }

  startsEndAt(): Instant | undefined {
    const { current } = this.context.access;
    return current && lastStart(current.grant);
  }

  async armGame({ game, at }: Call<'armGame'>): Promise<RangeGameDetail> {
    // Read before the store is awaited, so the time spent on storage does not shift the reading.
    const monotonicUs = this.context.clock.monotonicUs();
    return detailOf(game, await this.change(game.game.id, { change: (local) => armed(local, at, monotonicUs) }));
  }

  async markRunning(gameId: string): Promise<void> {
    await this.change(gameId, { change: running });
  }

  async pauseGame({ gameId, at }: Call<'pauseGame'>): Promise<void> {
    await this.change(gameId, { change: (game) => paused(game, at) });
  }

  async resumeGame({ gameId, at }: Call<'resumeGame'>): Promise<void> {
    await this.change(gameId, { change: (game) => resumed(game, at) });
  }

  async markStopping(gameId: string): Promise<void> {
    await this.change(gameId, { change: stopping });
  }

  /**
   * Has the shots counted along with the transition, then loads the game again, so that the answer
   * shows what was stored.
   */
  async finishGame({ game, at, reason, status }: Call<'finishGame'>): Promise<RangeGameDetail> {
    const end = { at, reason, status };
    await this.change(game.game.id, { change: (local) => ended(local, end), countShots: true });
    return serverDetail(required(await this.context.store.load(game.game.id)));
  }

  /**
   * Saves a game that ended on the server. Does nothing without access or when the id is already
   * stored, so a local record is not overwritten. The parameter hides the imported function of the
   * same name.
   */
  async keepEnded(ended: RangeGameDetail): Promise<void> {
    const { access, scope, store } = this.context;
    if (!access.current || (await store.find(ended.game.id))) return;
    const { game, lanes } = knownFromServer(ended, { scope: scope(), grant: access.current.grant });
    await store.create(game, lanes);
  }

  async cancelPreparedGame({ gameId, at, reason }: Call<'cancelPreparedGame'>): Promise<void> {
    const end = { at, reason, status: 'cancelled' } as const;
    // Goes to the store directly, not through the private change, so an unknown id is no error: a
    // start may be rolled back before there is a game.
    await this.context.store.change(gameId, { change: (game) => ended(game, end) });
  }

  appendShot({ event, gameId }: Call<'appendShot'>): Promise<void> {
    return this.context.store.appendShot(gameId, event);
  }

  appendLimitAllowance({ adjustment, gameId }: Call<'appendLimitAllowance'>): Promise<void> {
    return this.context.store.appendAdjustment(gameId, adjustment);
  }

  async serverGameId(gameId: string): Promise<string | undefined> {
    return (await this.context.store.find(gameId))?.serverGameId;
  }

  /**
   * Also makes the game owned, even when the answer is false. Games of another location stay
   * unowned. For an unknown id the current location is not even asked for, so that call cannot
   * fail for want of one.
   */
  async requiresTerminalRecovery(gameId: string): Promise<boolean> {
    const game = await this.context.store.find(gameId);
    if (!game?.scope.equals(this.context.scope())) return false;
    this.owned.add(gameId);
    return game.state === 'stopping';
  }

  /**
   * For steps that make no sense without a game: an unknown id becomes a StateError.
   */
  private async change(gameId: string, change: GameChange): Promise<RangeOfflineLocalGame> {
    return required(await this.context.store.change(gameId, change));
  }

  /**
   * Gives the reason why a board may not start a game now, or undefined when it may. Access, user
   * and clock quality are read anew at each call.
   */
  private blockedReason(deviceId: string, at: Instant): string | undefined {
    const { access, session, scope } = this.context;
    return offlineStartBlockedReason({
      bootstrap: access.current,
      user: session.user,
      scope: currentScope(scope),
      clockQuality: session.serverClock.quality,
      deviceId,
      at,
    });
  }
}

function required<T>(game: T | undefined): T {
  if (!game) throw new StateError('Локальная игра не найдена.');
  return game;
}

/** Cards may be drawn while their location is being closed. */
function currentScope(scope: () => RangeOfflineScope): RangeOfflineScope | undefined {
  // Any failure counts as having no location here. Other methods call scope directly and let the
  // error through.
  try {
    return scope();
  } catch {
    return undefined;
  }
}
