import { ChangeNotifier } from '@/core/state';
import type { KeloLimitAllowanceChange } from '@/features/devices/domain';
import type { RangeGameDetail, RangeGameDraft } from '@/features/range/domain';
import { type RangeShotCorrectionWindow, resetCorrectionWindow, shotCorrectionWindow } from './correction-window';
import { emergencyStop, runEmergencyUnawaited } from './end/emergency-stop';
import { cancel, finish } from './end/finish';
import { watchFleet } from './fleet-watch';
import { remainingMilliseconds, stopTicker } from './game-clock';
import {
  type GameCollaborators,
  GameContext,
  type GameOutbox,
  isLaunchPhase,
  type RangePlayPhase,
} from './game-runtime';
import {
  addLimitAllowance,
  beginLimitAllowanceEdit,
  endShotAllowanceEdit,
  limitMaximumsForServerDevice,
  type RangeGameLimitMaximums,
} from './play/allowance';
import {
  limitAllowanceBlockedReason,
  maxLimitShotAllowanceAddition,
  maxLimitTimeAllowanceAdditionSeconds,
} from './play/allowance-rules';
import { maybeFinishByLimits } from './play/automatic-finish';
import { pause, resume, resumeBlockedReason } from './play/pause-resume';
import { refreshActiveGameScoreboard } from './play/scoreboard';
import { maybeRetryTerminalRecovery } from './restore/recovery-retry';
import { restoreActiveGame } from './restore/restore';
import { attachOutbox, openShotTelemetry } from './shots/telemetry-flush';
import { createAndStartOffline } from './start/start-offline';
import { createAndStart } from './start/start-online';

export type { RangePlayPhase } from './game-runtime';

/**
 * One paid game on one to eight lanes, from the operator's start to its end. One operation runs at a time; a second
 * one is refused with "operation_in_progress", only the emergency stop and the restore wait their turn. Failures are
 * RangeApiExceptions and StateErrors in the operator's words; the last one also shows in `errorMessage`.
 */
export class RangeGameOrchestrator extends ChangeNotifier {
  private readonly game: GameContext;
  private readonly end: () => void;

  constructor({ outbox, ...collaborators }: GameCollaborators & { readonly outbox?: GameOutbox | undefined }) {
    super();
    const isDisposed = () => this.disposed;
    this.game = new GameContext({
      collaborators,
      outbox,
      audience: {
        get disposed() {
          return isDisposed();
        },
        notify: () => this.notify(),
      },
      background: {
        emergencyStop: (reason) => runEmergencyUnawaited(this.game, reason),
        checkLimits: () => maybeFinishByLimits(this.game),
        retryRecovery: () => maybeRetryTerminalRecovery(this.game),
      },
    });
    const closeTelemetry = openShotTelemetry(this.game);
    const leaveFleet = watchFleet(this.game);
    this.end = () => {
      this.game.launches.next();
      stopTicker(this.game);
      resetCorrectionWindow(this.game);
      leaveFleet();
      closeTelemetry();
    };
  }

  override dispose(): void {
    if (this.disposed) return;
    super.dispose();
    this.end();
  }

  /** Shots are stored from now on; what waited for it goes on. */
  attachOutbox(outbox: GameOutbox): void {
    attachOutbox(this.game, outbox);
  }

  // --- State

  get phase(): RangePlayPhase {
    return this.game.phase;
  }

  /** A finished game stays until the next one begins. */
  get activeGame(): RangeGameDetail | undefined {
    return this.game.activeGame;
  }

  get activeDraft(): RangeGameDraft | undefined {
    return this.game.activeDraft;
  }

  /** Bluetooth ids of the boards by the ids of the server's device records. */
  get bleIdsByDevice(): ReadonlyMap<string, string> {
    return this.game.bleIdsByDevice;
  }

  get countdownRemainingMilliseconds(): number {
    return this.game.countdownRemainingMs;
  }

  get errorMessage(): string | undefined {
    return this.game.errorMessage;
  }

  /** A further operation would be refused. */
  get isBusy(): boolean {
    return !this.game.operations.idle;
  }

  /** From the operator's start until the boards are armed. */
  get isLaunching(): boolean {
    return isLaunchPhase(this.phase);
  }

  /** It is played, or still needs the operator. */
  get hasActiveGame(): boolean {
    return this.activeGame !== undefined && this.phase !== 'idle' && this.phase !== 'finished';
  }

  get isPauseRequested(): boolean {
    return this.game.pauseRequested;
  }

  get isEmergencyStopRunning(): boolean {
    return this.game.emergencyStopRunning;
  }

  /** Boards, or the end of the game, still wait for a safe moment. */
  get isHardwareRecoveryPending(): boolean {
    return this.game.recovery.pending;
  }

  get elapsedMilliseconds(): number {
    return this.game.displayTimer?.elapsedMilliseconds ?? 0;
  }

  get remainingMilliseconds(): number | undefined {
    return remainingMilliseconds(this.game);
  }

  /** The microphone may hear shots for this game. */
  get acceptsLiveAcousticInput(): boolean {
    return (
      this.phase === 'running' &&
      !this.isPauseRequested &&
      !this.isEmergencyStopRunning &&
      !this.isHardwareRecoveryPending
    );
  }

  isActivelyRunningGameDevice(bleId: string): boolean {
    return (
      this.phase === 'running' && this.activeGame !== undefined && [...this.bleIdsByDevice.values()].includes(bleId)
    );
  }

  // --- Start

  /** `allowAuthoritativeDeviceBusyCheck`: a board that is only busy is left to the server's decision. */
  createAndStart(draft: RangeGameDraft, { allowAuthoritativeDeviceBusyCheck = false } = {}): Promise<RangeGameDetail> {
    return this.game.operations.schedule(() => createAndStart(this.game, { draft, allowAuthoritativeDeviceBusyCheck }));
  }

  /** The game lives on this console and reaches the server later. */
  createAndStartOffline(draft: RangeGameDraft): Promise<RangeGameDetail> {
    return this.game.operations.schedule(() => createAndStartOffline(this.game, draft));
  }

  restoreActiveGame(): Promise<void> {
    return restoreActiveGame(this.game);
  }

  // --- Pause

  pause(): Promise<void> {
    return pause(this.game);
  }

  resume(): Promise<void> {
    return resume(this.game);
  }

  get canResume(): boolean {
    return this.resumeBlockedReason === undefined;
  }

  get resumeBlockedReason(): string | undefined {
    return resumeBlockedReason(this.game);
  }

  // --- End

  finish(reason = 'manual'): Promise<void> {
    return finish(this.game, reason);
  }

  /** The game did not take place. */
  cancel(reason = 'cancelled'): Promise<void> {
    return cancel(this.game, reason);
  }

  /** Blocks the boards before anything else; the game is kept. */
  emergencyStop(reason: string): Promise<void> {
    return emergencyStop(this.game, reason);
  }

  refreshActiveGameScoreboard(): Promise<void> {
    return refreshActiveGameScoreboard(this.game);
  }

  // --- Corrections

  /** The time in which a game that ran out may still be corrected. */
  get shotCorrectionWindow(): RangeShotCorrectionWindow | undefined {
    return shotCorrectionWindow(this.game);
  }

  addLimitAllowance(change: KeloLimitAllowanceChange): Promise<void> {
    return addLimitAllowance(this.game, change);
  }

  get limitAllowanceBlockedReason(): string | undefined {
    return limitAllowanceBlockedReason(this.game);
  }

  get maxLimitShotAllowanceAddition(): number | undefined {
    return maxLimitShotAllowanceAddition(this.game);
  }

  get maxLimitTimeAllowanceAdditionSeconds(): number | undefined {
    return maxLimitTimeAllowanceAdditionSeconds(this.game);
  }

  limitMaximumsForServerDevice(serverDeviceId: string): RangeGameLimitMaximums | undefined {
    return limitMaximumsForServerDevice(this.game, serverDeviceId);
  }

  /** False when no correction is possible now; an opened edit must be ended. */
  beginLimitAllowanceEdit(): boolean {
    return beginLimitAllowanceEdit(this.game);
  }

  endShotAllowanceEdit(): void {
    endShotAllowanceEdit(this.game);
  }
}
