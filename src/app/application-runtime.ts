import { SingleFlight, sleep } from '@/core/async';
import { logFailure, unawaited } from '@/core/log';
import { ChangeNotifier, type Unsubscribe } from '@/core/state';
import { RangeSessionController } from '@/features/auth/application/session-controller';
// Not through the domain's index: the sign-in needs none of the rest.
import { trustedKeysError } from '@/features/offline/domain/trusted-keys';
import type { StopReason } from '@/features/range/application/game/game-orchestrator';
import { withPatientReads } from '@/platform/patient-reads';
import type { Platform } from '@/platform/ports';
import type { BeginWork, RangeWork } from './range-work';
import { SilentStorage } from './silent-storage';
import type { BoardGuard } from './user/board-guard';
import type { UserRuntime } from './user/user-runtime';

/** The sign-in comes first. While somebody types a password, the rest arrives. */
const signInFirstMs = 500;
const loadAgainAfterMs = 2000;

interface ApplicationOptions {
  /** Brings what is needed behind the sign-in. */
  readonly loadWork: () => Promise<BeginWork>;
  /** The keys that the build trusts to sign offline access. */
  readonly trustedKeysJson?: string;
}

/**
 * Everything that lives for the whole run of the console. It follows the session: each person who signs in gets a
 * runtime of their own, and the next one only when nothing of the last one runs any more.
 */
export class ApplicationRuntime extends ChangeNotifier {
  /** Without trusted keys no location could ever open: nothing is started then. */
  readonly configurationError: string | undefined;
  readonly session: RangeSessionController;
  readonly platform: Platform;
  readonly silentStorage: SilentStorage;
  private readonly options: ApplicationOptions;
  private readonly loading = new SingleFlight<void>();
  private work: RangeWork | undefined;
  private present: UserRuntime | undefined;
  /** The end of the last person's runtime. */
  private ending: Promise<void> | undefined;
  private guard: BoardGuard | undefined;
  private leaveSources: readonly Unsubscribe[] = [];

  constructor(platform: Platform, options: ApplicationOptions) {
    super();
    this.options = options;
    this.platform = withPatientReads(platform);
    this.configurationError = trustedKeysError(options.trustedKeysJson ?? __OFFLINE_TRUSTED_KEYS_JSON__);
    this.session = new RangeSessionController(this.platform);
    this.silentStorage = new SilentStorage(this.platform, async () => {
      await this.loadWork();
      return this.work?.findGunsWithoutStorage();
    });
  }

  /** Nothing while nobody is signed in, and until the last person's work has ended. */
  get user(): UserRuntime | undefined {
    return this.present;
  }

  start(): void {
    if (this.configurationError) return;
    const { session, platform } = this;
    session.deletedAccountDataEraser = (userId) => this.eraseAccountData(userId);
    this.leaveSources = [
      this.silentStorage.listen(() => this.notify()),
      session.listen(() => this.followSession()),
      platform.lifecycle.onResumed((resumed) => {
        if (resumed) session.resume();
        if (resumed && this.present) unawaited(this.present.resume(), 'resume the console');
      }),
    ];
    unawaited(this.silentStorage.watch(), 'wait for the storage');
    unawaited(session.initialize(), 'restore the session');
  }

  /** Completes when nothing runs any more. */
  async end(): Promise<void> {
    for (const leave of this.leaveSources) leave();
    this.endGuard();
    this.silentStorage.dispose();
    if (this.present) this.endUser('session_ended');
    this.dispose();
    await this.ending?.catch(() => undefined);
    this.session.dispose();
    this.work?.dispose();
  }

  private followSession(): void {
    const { state, user, deletedAccountUserId } = this.session;
    const isSignedIn = state === 'signedIn' || state === 'signedInOffline';
    const isAnother = isSignedIn && user !== undefined && user.id !== this.present?.userId;
    if (this.present && (state === 'signedOut' || isAnother)) {
      this.endUser(deletedAccountUserId === this.present.userId ? 'account_deleted' : 'session_ended');
    }
    if (!this.present && !this.ending) {
      if (isSignedIn && user) this.beginUser(user.id);
      else if (state === 'signedOut') this.guardBoards();
    }
    this.notify();
  }

  /** Goes on with the session once everything behind the sign-in is here. */
  private async loadWork(afterMs = 0): Promise<void> {
    if (afterMs > 0) await sleep(afterMs);
    await this.loading.run(async () => {
      while (!this.work && !this.disposed) {
        try {
          const beginWork = await this.options.loadWork();
          this.work = beginWork(this.platform, this.session);
        } catch (error) {
          logFailure('load the console', error);
          await sleep(loadAgainAfterMs);
        }
      }
    });
    if (!this.disposed) this.followSession();
  }

  private guardBoards(): void {
    if (this.guard) return;
    if (!this.work) {
      unawaited(this.loadWork(signInFirstMs), 'load the console ahead');
      return;
    }
    this.guard = this.work.guardBoards();
    unawaited(this.guard.start(), 'guard the boards that were left armed');
  }

  private endGuard(): void {
    this.guard?.end();
    this.guard = undefined;
  }

  private beginUser(userId: string): void {
    if (!this.work) {
      unawaited(this.loadWork(), 'load the console');
      return;
    }
    this.endGuard();
    this.present = this.work.beginUser(userId);
    this.present.listen(() => this.notify());
    this.present.start();
  }

  private endUser(reason: StopReason): void {
    const ending = this.present?.end(reason);
    this.present = undefined;
    this.ending = ending;
    void ending
      ?.catch((error) => logFailure('end the work of a person', error))
      .then(() => {
        this.ending = undefined;
        if (!this.disposed) this.followSession();
      });
  }

  /** The person's databases have to be closed first; their failure leaves the data for the next start. */
  private async eraseAccountData(userId: string): Promise<void> {
    await this.ending;
    await this.loadWork();
    await this.work?.eraseAccountData(userId);
  }
}
