import { RangeApiException } from '@/core/api';
import { ExclusiveGuard, type Work } from '@/core/async';
import { FormatError } from '@/core/errors';
import type { ClientIdGenerator, RangeGameModeRecord, RangeLocationScope } from '@/features/range/domain';
import type { RangeOperationsRepository } from '../../data/operations-repository';
import type { LocationAccess } from './access';
import type { LocationDevices } from './location-devices';
import { LocationGames } from './location-games';
import type { RangeOperationsSession } from './session';

/** `offlineReady`: the boards are known from an earlier time, the server cannot be asked. */
export type RangeOperationsState = 'idle' | 'loading' | 'refreshing' | 'ready' | 'offlineReady' | 'error';

export const incompleteData = 'Сервер вернул неполные данные тира.';

interface ContextInit {
  readonly scope: RangeLocationScope;
  readonly session: RangeOperationsSession;
  readonly server: RangeOperationsRepository;
  readonly access: LocationAccess;
  readonly devices: LocationDevices;
  readonly ids: ClientIdGenerator;
  readonly notify: () => void;
  readonly isDisposed: () => boolean;
}

/** What the operations of one location share: its state, its lists, and the rule that only one runs at a time. */
export class OperationsContext {
  readonly scope: RangeLocationScope;
  readonly session: RangeOperationsSession;
  readonly server: RangeOperationsRepository;
  readonly access: LocationAccess;
  readonly devices: LocationDevices;
  readonly ids: ClientIdGenerator;
  readonly notify: () => void;
  readonly isDisposed: () => boolean;
  readonly games = new LocationGames();
  state: RangeOperationsState = 'idle';
  hasLoaded = false;
  gameModes: readonly RangeGameModeRecord[] = [];
  errorMessage: string | undefined;
  activeMutation: string | undefined;
  private readonly guard = new ExclusiveGuard('Дождитесь завершения текущей операции.');

  constructor(init: ContextInit) {
    this.scope = init.scope;
    this.session = init.session;
    this.server = init.server;
    this.access = init.access;
    this.devices = init.devices;
    this.ids = init.ids;
    this.notify = init.notify;
    this.isDisposed = init.isDisposed;
  }

  get isMutating(): boolean {
    return this.guard.busy;
  }

  get isOnline(): boolean {
    return this.state === 'ready' && this.session.state !== 'signedInOffline';
  }

  requireOnline(message: string): void {
    if (!this.isOnline) throw networkRequired(message);
  }

  /** Runs an operation of the user. `silent`: of the console itself, so that no message is shown or cleared. */
  async mutate<T>(label: string, work: Work<T>, { silent = false } = {}): Promise<T> {
    const changed = () => {
      this.activeMutation = this.guard.busy ? label : undefined;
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

  async reloadDevices(): Promise<void> {
    await this.devices.replace(await this.server.listDevices(this.scope));
  }
}

export function invalidResponse(message: string): RangeApiException {
  return new RangeApiException({ code: 'invalid_response', message });
}

export function networkRequired(message: string): RangeApiException {
  return new RangeApiException({ code: 'network_required', message, statusCode: 503 });
}
