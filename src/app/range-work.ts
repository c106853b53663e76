/*
 * Holds what outlives a single user: stores, clocks, queues and controllers gathered in one run
 * scope, which is handed to user runtimes, the board guard and the fleet without storage. The
 * constructor builds the scope, lets the shot sound follow the app's foreground and starts loading
 * its setting. Users come and go on the same scope, and `dispose` ends the parts of it that need
 * ending.
 */
import { SerialQueue } from '@/core/async';
import { PairingNotices, type ShowPairingNotice } from '@/core/bluetooth/pairing-notices';
import { unawaited } from '@/core/log';
import type { Unsubscribe } from '@/core/state';
import { RunningClock } from '@/core/time/running-clock';
import { UpdateOffers, type UpdateQuestion } from '@/core/update/update-offers';
import type { RangeSessionController } from '@/features/auth/application/session-controller';
import { EquipmentMaintenanceGate } from '@/features/devices/application/equipment-maintenance-gate';
import { BoardClocks } from '@/features/devices/application/fleet/shots/board-clock';
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import { ArmedBoards } from '@/features/devices/data/armed-boards';
import { RangeAccountDataEraser } from '@/features/offline/data/deleted-account-eraser';
import { SharedPreferencesRangeActiveGameStore } from '@/features/range/data/active-game-store';
import { SharedPreferencesRangeShotCheckpointStore } from '@/features/range/data/shot-checkpoint-store';
import { RangeShotSoundController } from '@/features/settings/application/shot-sound-controller';
import type { LeavingNotice } from '@/features/targets/application/left-targets';
import type { Platform } from '@/platform/ports';
import type { RunScope } from './run-scope';
import { BoardGuard } from './user/board-guard';
import { createFleetWithoutStorage } from './user/user-parts';
import { UserRuntime } from './user/user-runtime';

/** What reaches the operator whatever they are doing. */
interface WorkNotices {
  readonly showPairingNotice: ShowPairingNotice;
  readonly leavingNotice: LeavingNotice;
  readonly update: UpdateQuestion;
}

/**
 * Takes no notices, so whoever supplies this function has to bring them along for the constructor.
 */
export type BeginWork = (platform: Platform, session: RangeSessionController) => RangeWork;

/** Everything behind the sign-in. It is most of the console, so it is loaded beside the sign-in, not before it. */
export class RangeWork {
  private readonly run: RunScope;
  private readonly leaveWindow: Unsubscribe;

  constructor(
    platform: Platform,
    session: RangeSessionController,
    { showPairingNotice, leavingNotice, update }: WorkNotices,
  ) {
    const { openPreferences } = platform;
    // One instance of each part serves successive users. Two `pairingQuestions` queues, for
    // example, would let two questions appear at the same time.
    this.run = {
      platform,
      session,
      runningClock: new RunningClock(platform.clock),
      boardClocks: new BoardClocks(),
      activeGameStore: new SharedPreferencesRangeActiveGameStore(openPreferences),
      shotCheckpointStore: new SharedPreferencesRangeShotCheckpointStore(openPreferences),
      armedBoards: new ArmedBoards(openPreferences),
      maintenanceGate: new EquipmentMaintenanceGate(),
      pairingNotices: new PairingNotices(showPairingNotice),
      leavingNotice,
      pairingQuestions: new SerialQueue(),
      shotSound: new RangeShotSoundController(platform),
      updateOffers: new UpdateOffers(platform, update),
    };
    const { shotSound } = this.run;
    // The subscription is kept, because `dispose` has to end it.
    this.leaveWindow = platform.lifecycle.onResumed((resumed) => shotSound.setAppForeground(resumed));
    // A constructor cannot wait, so the setting arrives later and the work is usable before it is
    // loaded.
    unawaited(shotSound.initialize(), 'load shot sound setting');
  }

  beginUser(userId: string): UserRuntime {
    // Makes a new runtime at each call and keeps no reference; ending it is up to the caller.
    return new UserRuntime(this.run, userId);
  }

  guardBoards(): BoardGuard {
    // While the boards are guarded nothing here holds an update question back: the condition is
    // true at any time. It is set before the guard is made.
    this.run.updateOffers.askWhen(() => true);
    return new BoardGuard(this.run);
  }

  findGunsWithoutStorage(): MultiKeloFleetController {
    return createFleetWithoutStorage(this.run);
  }

  async eraseAccountData(userId: string): Promise<void> {
    // Works on the platform's storage alone and needs no user runtime.
    await new RangeAccountDataEraser(this.run.platform).erase(userId);
  }

  dispose(): void {
    // The subscription goes first, so that a late resume does not reach a sound controller that
    // has been disposed. User runtimes and guards made here are not ended by this.
    this.leaveWindow();
    this.run.shotSound.dispose();
    this.run.updateOffers.dispose();
    this.run.maintenanceGate.dispose();
  }
}
