import { SerialQueue } from '@/core/async';
import { logFailure, unawaited } from '@/core/log';
import { ChangeNotifier, type Unsubscribe } from '@/core/state';
import { RangeSessionController } from '@/features/auth/application/session-controller';
import { EquipmentMaintenanceGate } from '@/features/devices/application/equipment-maintenance-gate';
import { ArmedBoards } from '@/features/devices/data/armed-boards';
import { RangeAccountDataEraser } from '@/features/offline/data/deleted-account-eraser';
import type { StopReason } from '@/features/range/application/game/game-orchestrator';
import { SharedPreferencesRangeActiveGameStore } from '@/features/range/data/active-game-store';
import { SharedPreferencesRangeShotCheckpointStore } from '@/features/range/data/shot-checkpoint-store';
import type { Platform } from '@/platform/ports';
import { BoardGuard } from './board-guard';
import { offlineConfigurationError } from './offline-configuration';
import { PairingNotices, type ShowPairingNotice } from './pairing-notices';
import type { RunScope } from './run-scope';
import { UserRuntime } from './user-runtime';

interface ApplicationOptions {
  readonly showPairingNotice: ShowPairingNotice;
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
  private readonly run: RunScope;
  private present: UserRuntime | undefined;
  /** The end of the last person's runtime. */
  private ending: Promise<void> | undefined;
  private guard: BoardGuard | undefined;
  private leaveSources: readonly Unsubscribe[] = [];

  constructor(platform: Platform, options: ApplicationOptions) {
    super();
    const { openPreferences } = platform;
    this.platform = platform;
    this.configurationError = offlineConfigurationError(options.trustedKeysJson ?? __OFFLINE_TRUSTED_KEYS_JSON__);
    this.session = new RangeSessionController(platform);
    this.run = {
      platform,
      session: this.session,
      activeGameStore: new SharedPreferencesRangeActiveGameStore(openPreferences),
      shotCheckpointStore: new SharedPreferencesRangeShotCheckpointStore(openPreferences),
      armedBoards: new ArmedBoards(openPreferences),
      maintenanceGate: new EquipmentMaintenanceGate(),
      pairingNotices: new PairingNotices(options.showPairingNotice),
      pairingQuestions: new SerialQueue(),
    };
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
      session.listen(() => this.followSession()),
      platform.lifecycle.onResumed((resumed) => {
        if (resumed && this.present) unawaited(this.present.resume(), 'resume the console');
      }),
    ];
    unawaited(session.initialize(), 'restore the session');
  }

  /** Completes when nothing runs any more. */
  async end(): Promise<void> {
    for (const leave of this.leaveSources) leave();
    this.endGuard();
    if (this.present) this.endUser('session_ended');
    this.dispose();
    await this.ending?.catch(() => undefined);
    this.session.dispose();
    this.run.maintenanceGate.dispose();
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

  private guardBoards(): void {
    if (this.guard) return;
    this.guard = new BoardGuard(this.run);
    unawaited(this.guard.start(), 'guard the boards that were left armed');
  }

  private endGuard(): void {
    this.guard?.end();
    this.guard = undefined;
  }

  private beginUser(userId: string): void {
    this.endGuard();
    this.present = new UserRuntime(this.run, userId);
    this.present.listen(() => this.notify());
    this.present.start();
  }

  private endUser(reason: StopReason): void {
    const ending = this.present?.end(reason);
    this.present = undefined;
    this.ending = ending;
    ending
      ?.catch((error) => logFailure('end the work of a person', error))
      .then(() => {
        this.ending = undefined;
        if (!this.disposed) this.followSession();
      });
  }

  /** The person's databases have to be closed first; their failure leaves the data for the next start. */
  private async eraseAccountData(userId: string): Promise<void> {
    await this.ending;
    await new RangeAccountDataEraser(this.platform).erase(userId);
  }
}
