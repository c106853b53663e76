import { RangeApiException, refusal } from '@/core/api';
import { ExclusiveGuard, pollUntil, type Work } from '@/core/async';
import type { RandomBytes } from '@/core/crypto';
import { FormatError } from '@/core/errors';
import {
  ClientIdGenerator,
  RangeDeviceCacheScope,
  type RangeDeviceRecord,
  type RangeGameModeRecord,
  type RangeLocationScope,
} from '@/features/range/domain';
import type { OpenPreferences } from '@/platform/ports';
import { SharedPreferencesRangeDeviceCacheStore } from '../../data/device-cache-store';
import { RangeOperationsRepository } from '../../data/operations-repository';
import { LocationAccess } from './access';
import { ListedGames } from './listed-games';
import { LocationDevices } from './location-devices';
import type { RangeOperationsSession } from './session';

/** `offlineReady`: the boards are known from an earlier time, the server cannot be asked. */
export type RangeOperationsState = 'idle' | 'loading' | 'refreshing' | 'ready' | 'offlineReady' | 'error';

export const incompleteData = 'Сервер вернул неполные данные тира.';

export interface RangeOperationsInit {
  readonly scope: RangeLocationScope;
  readonly session: RangeOperationsSession;
  readonly openPreferences: OpenPreferences;
  readonly random?: RandomBytes;
}

const operationRunning = 'Дождитесь завершения текущей операции.';
/** The few requests that follow one another when a board is bound or the location is loaded. */
const longestWaitMs = 60_000;

/** What the operations of one location share: its state, its lists, and the rule that only one runs at a time. */
export class OperationsContext {
  readonly scope: RangeLocationScope;
  readonly session: RangeOperationsSession;
  readonly server: RangeOperationsRepository;
  readonly access: LocationAccess;
  readonly ids: ClientIdGenerator;
  readonly notify: () => void;

  /** Somebody plays with the board here; the server may not know of it yet. */
  isInPlay: (device: RangeDeviceRecord) => boolean = () => false;
  state: RangeOperationsState = 'idle';
  hasLoaded = false;
  /** It has answered, or is away. */
  hasLookedForServer = false;
  /** The last reading of the location has failed for something that may pass. */
  isOutdated = false;
  errorMessage: string | undefined;
  activeMutation: string | undefined;
  gameModes: readonly RangeGameModeRecord[] = [];
  readonly games = new ListedGames();
  readonly devices: LocationDevices;
  private asksItself = false;
  private waitingPeople = 0;
  private readonly guard = new ExclusiveGuard(operationRunning);

  constructor({ scope, session, openPreferences, random }: RangeOperationsInit, notify: () => void) {
    const userId = session.user?.id;
    this.scope = scope;
    this.session = session;
    this.server = new RangeOperationsRepository(session);
    this.access = new LocationAccess(session, scope);
    this.ids = new ClientIdGenerator(random);
    this.devices = new LocationDevices({
      cache: new SharedPreferencesRangeDeviceCacheStore(openPreferences),
      cacheScope: userId === undefined ? undefined : new RangeDeviceCacheScope({ userId, ...scope }),
      now: () => session.serverClock.nowUtc(),
    });
    this.notify = notify;
  }

  /** An operation runs, or a person waits for the end of the console's own: that one is not followed by another. */
  get isMutating(): boolean {
    return this.guard.busy || this.waitingPeople > 0;
  }

  get isOnline(): boolean {
    return this.state === 'ready' && this.session.state !== 'signedInOffline';
  }

  /** Also while a refresh is still finding out. */
  get mayBeOnline(): boolean {
    return this.isOnline || (this.isRefreshing && this.session.state !== 'signedInOffline');
  }

  /** Waits for a running refresh: it says whether the server is there. */
  async requireOnline(message: string): Promise<void> {
    if (this.mayBeOnline) await this.until(() => !this.isRefreshing);
    if (!this.isOnline) throw networkRequired(message);
  }

  private get isRefreshing(): boolean {
    return this.state === 'loading' || this.state === 'refreshing';
  }

  /**
   * Runs an operation of the user. `silent`: of the console itself, which asks the server about each board that
   * connects. It shows and clears no message, and a user waits for its end instead of being refused.
   */
  async mutate<T>(label: string, work: Work<T>, { silent = false } = {}): Promise<T> {
    if (silent && this.waitingPeople > 0) throw refusal('operation_in_progress', operationRunning);
    if (!silent && this.asksItself) await this.ownQuestionEnded();
    const changed = () => {
      this.activeMutation = this.guard.busy ? label : undefined;
      this.asksItself = this.guard.busy && silent;
      if (this.guard.busy && !silent) this.errorMessage = undefined;
      this.notify();
    };
    return this.guard.run(async () => {
      try {
        return await work();
      } catch (error) {
        const failure = error instanceof FormatError ? invalidResponse(incompleteData) : error;
        if (failure instanceof RangeApiException && !silent) this.errorMessage = failure.message;
        throw failure;
      }
    }, changed);
  }

  private async ownQuestionEnded(): Promise<void> {
    this.waitingPeople += 1;
    await this.until(() => !this.asksItself);
    this.waitingPeople -= 1;
  }

  private async until(isSo: () => boolean): Promise<void> {
    await pollUntil(() => isSo() || undefined, { everyMs: 50, withinMs: longestWaitMs }).catch(() => undefined);
  }

  reloadDevices(): Promise<void> {
    return this.devices.load(() => this.server.listDevices(this.scope));
  }
}

export function invalidResponse(message: string): RangeApiException {
  return refusal('invalid_response', message);
}

export function networkRequired(message: string): RangeApiException {
  return refusal('network_required', message, 503);
}
