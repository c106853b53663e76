import { dataOf, RangeApiClient, type RangeApiResponse } from '@/core/api';
import { Epoch, type EpochMark, SerialQueue, SingleFlight, type Work } from '@/core/async';
import { FormatError } from '@/core/errors';
import { logFailure } from '@/core/log';
import { RangeServerClock } from '@/core/time/server-clock';
import type { Platform } from '@/platform/ports';
import { loadClientInfo } from '../data/client-info';
import { SecureSessionStore } from '../data/secure-session-store';
import type { RangeClientInfo } from '../domain/client-info';
import type { RangeRoleGrant } from '../domain/roles';
import { AuthSession, type RangeSessionState } from '../domain/session';
import { invalidResponse, operationInProgress, sessionSuperseded } from './session-errors';

export type SessionPlatform = Pick<Platform, 'http' | 'clock' | 'secure' | 'info'>;

/**
 * What the session's procedures share. A session has a life, from a sign-in to its end; whatever a procedure learns
 * after the life it began in has ended must not touch the next one, so each asks its mark after every wait.
 */
export class SessionContext {
  readonly api: RangeApiClient;
  readonly serverClock: RangeServerClock;
  readonly store: SecureSessionStore;
  /** All writes of the secure storage, one after another. */
  readonly storage = new SerialQueue();
  readonly notify: () => void;

  state: RangeSessionState = 'restoring';
  session?: AuthSession;
  isBusy = false;
  /** While it runs, the session is busy only with asking the server whether it still holds. */
  confirmation = new SingleFlight<boolean>();
  deletedAccountUserId?: string;
  deletedAccountDataEraser?: (userId: string) => Promise<void>;
  /** One renewal serves all calls of a life. */
  renewal = new SingleFlight<string | undefined>();

  /** The server may have accepted it; the grants are those from before. */
  unansweredInvitation?: { readonly token: string; readonly grants: readonly RangeRoleGrant[] };

  private readonly platform: SessionPlatform;
  private readonly lives = new Epoch();
  private readonly operations = new Epoch();
  private loadedClientInfo?: Promise<RangeClientInfo>;
  private savedSession?: AuthSession;

  constructor(platform: SessionPlatform, notify: () => void) {
    this.platform = platform;
    this.notify = notify;
    this.api = new RangeApiClient(platform);
    this.serverClock = new RangeServerClock(platform.clock);
    this.store = new SecureSessionStore(platform.secure);
  }

  get isSignedIn(): boolean {
    return this.session !== undefined && (this.state === 'signedIn' || this.state === 'signedInOffline');
  }

  get clientInfo(): Promise<RangeClientInfo> {
    this.loadedClientInfo ??= loadClientInfo(this.platform.info);
    return this.loadedClientInfo;
  }

  life(): EpochMark {
    return this.lives.mark();
  }

  requireLife(life: EpochMark): void {
    if (!life.live) throw sessionSuperseded();
  }

  /** Begins the life of the session that an answer brings. It counts as signed in only when its user is known. */
  open(answer: RangeApiResponse, action: string): EpochMark {
    this.observe(answer);
    const session = AuthSession.fromLoginData(dataOf(answer, action), { now: this.timeOf(answer) });
    const life = this.nextLife();
    this.session = this.withCurrentClock(session);
    this.state = 'signedOut';
    return life;
  }

  /** Nobody is signed in here. */
  forget(): EpochMark {
    const life = this.nextLife();
    this.session = undefined;
    this.serverClock.reset();
    this.state = 'signedOut';
    this.notify();
    return life;
  }

  /** Ends the session here and in the store. */
  async clear(): Promise<void> {
    const life = this.forget();
    try {
      await this.storage.run(async () => {
        if (life.live) await this.store.clear().catch(() => this.store.clear());
      });
    } finally {
      this.notify();
    }
  }

  /** As `clear`, where another failure is already on its way to the caller. */
  async drop(): Promise<void> {
    await this.clear().catch((error) => logFailure('clear the session', error));
  }

  goOffline(): void {
    if (this.state !== 'signedIn') return;
    this.state = 'signedInOffline';
    this.notify();
  }

  /** An operation of a person. What the console asks the server by itself is no reason to refuse it. */
  async operation<T>(work: Work<T>): Promise<T> {
    while (this.confirmation.busy) await this.confirmation.idle();
    return this.alone(work);
  }

  /** One operation at a time; an answer that cannot be read is told as such. */
  async alone<T>(work: Work<T>): Promise<T> {
    if (this.isBusy) throw operationInProgress();
    try {
      return await this.occupy(work);
    } catch (error) {
      throw error instanceof FormatError ? invalidResponse() : error;
    }
  }

  /** Marks the session busy, also over a running operation, which then leaves the mark alone. */
  async occupy<T>(work: Work<T>): Promise<T> {
    const turn = this.operations.next();
    this.isBusy = true;
    this.notify();
    try {
      return await work();
    } finally {
      if (turn.live) this.isBusy = false;
      this.notify();
    }
  }

  observe({ meta, timing }: RangeApiResponse): void {
    this.serverClock.observe(meta.serverTime, meta.serverTimeResolutionUs, timing);
  }

  /** Feeds the server clock and keeps its new state with the session. */
  async learnFrom(answer: RangeApiResponse): Promise<RangeApiResponse> {
    this.observe(answer);
    if (this.session) {
      this.session = this.withCurrentClock(this.session);
      await this.trySave();
    }
    return answer;
  }

  timeOf({ meta }: RangeApiResponse) {
    return meta.serverTime ?? this.serverClock.nowUtc();
  }

  withCurrentClock(session: AuthSession): AuthSession {
    return session.copyWith({ serverClockSnapshot: this.serverClock.snapshot() });
  }

  /** Stores the session as it is when its turn comes, unless its life has ended by then. */
  save(): Promise<void> {
    const life = this.life();
    return this.storage.run(async () => {
      const { session } = this;
      if (!life.live || !session || session === this.savedSession) return;
      await this.store.save(session);
      if (life.live) this.savedSession = session;
    });
  }

  /** For calls that the server has already carried out: a failed save must not make them look failed. */
  async trySave(): Promise<void> {
    await this.save().catch((error) => logFailure('save the session', error));
  }

  private nextLife(): EpochMark {
    this.renewal = new SingleFlight();
    this.confirmation = new SingleFlight();
    this.savedSession = undefined;
    this.unansweredInvitation = undefined;
    return this.lives.next();
  }
}
