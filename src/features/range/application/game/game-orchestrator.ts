import { logLine, unawaited } from '@/core/log';
import { ChangeNotifier } from '@/core/state';
import type { KeloLimitAllowanceChange, KeloLimitsSnapshot } from '@/features/devices/domain';
import type { RangeGameDetail, RangeGameDraft } from '@/features/range/domain';
import type { BleId } from '@/platform/ports';
import type { GameCollaborators, GameOutbox } from './collaborators';
import { blockAtOnce } from './end/block-boards';
import { emergencyStop, runEmergencyUnawaited } from './end/emergency-stop';
import { endOrHold, type GameOutcome } from './end/end-or-hold';
import { cancel, finish, finishWithoutBoards } from './end/finish';
import { watchFleet } from './fleet-watch';
import { GameRuntime } from './game-runtime';
import {
  addLimitAllowance,
  beginLimitAllowanceEdit,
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
import { readFinalScore, recallResult, refreshActiveGameScoreboard } from './play/scoreboard';
import { isStopOfAll, type StopReason, stopRule } from './recovery';
import { goOnAgain, maybeRetryRecovery } from './restore/recovery-retry';
import { leaveGameEndedElsewhere, restoreActiveGame } from './restore/restore';
import { observeShotTelemetry } from './shots/shot-telemetry';
import { createAndStartOffline } from './start/start-offline';
import { createAndStart, type OnlineStart } from './start/start-online';
import type { RangeShotCorrectionWindow } from './state/correction-window';
import type { GameAction, RangePlayPhase } from './state/played-game';

export type { StopReason } from './recovery';
export type { GameAction, RangePlayPhase } from './state/played-game';

/**
 * One paid game on one to eight lanes, from the operator's start to its end. One operation runs at a time; a second
 * one is refused with "operation_in_progress", only the emergency stop and the restore wait their turn, and a start that
 * of the restore. Failures are RangeApiExceptions and StateErrors in the operator's words; the last one also shows in
 * `errorMessage`.
 */
export class RangeGameOrchestrator extends ChangeNotifier {
  private readonly game: GameRuntime;
  private readonly leaveSources: readonly (() => void)[];

  constructor({ outbox, ...collaborators }: GameCollaborators & { readonly outbox?: GameOutbox | undefined }) {
    super();
    const isDisposed = () => this.disposed;
    this.game = new GameRuntime({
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
        retryRecovery: () => maybeRetryRecovery(this.game),
      },
    });
    const leaveShots = collaborators.fleet.sourceShotEvents.listen(
      (event) => this.game.intake.take(event),
      (error) => logLine(`Palvex shot event stream failed: ${error}`, error instanceof Error ? error.stack : ''),
    );
    this.leaveSources = [leaveShots, watchFleet(this.game)];
  }

  override dispose(): void {
    if (this.disposed) return;
    super.dispose();
    for (const leave of this.leaveSources) leave();
    this.game.dispose();
  }

  /** Shots are stored from now on; what waited for it goes on. */
  attachOutbox(outbox: GameOutbox): void {
    const { records, played, intake, recovery } = this.game;
    records.attach(outbox);
    if (!played.isOver) {
      intake.takePending();
      observeShotTelemetry(this.game);
    }
    if (recovery.reason === 'volatile_shot_buffer_recovery_pending') goOnAgain(this.game);
  }

  // --- State

  get phase(): RangePlayPhase {
    return this.game.played.phase;
  }

  /** A finished game stays until the next one begins. */
  get activeGame(): RangeGameDetail | undefined {
    return this.game.played.detail;
  }

  get activeDraft(): RangeGameDraft | undefined {
    return this.game.played.draft;
  }

  /** Bluetooth ids of the boards by the ids of the server's device records. */
  get bleIdsByDevice(): ReadonlyMap<string, string> {
    return this.game.boards.byDevice;
  }

  get countdownRemainingMilliseconds(): number {
    return this.game.played.countdownRemainingMs;
  }

  get errorMessage(): string | undefined {
    return this.game.played.errorMessage;
  }

  forgetFailure(): void {
    this.game.played.forgetFailure();
  }

  /** A further operation would be refused. */
  get isBusy(): boolean {
    return !this.game.commands.idle;
  }

  /** From the operator's start until the boards are armed. */
  get isLaunching(): boolean {
    return this.game.played.isLaunching;
  }

  /** Its guns go live just now, and can already be stopped. */
  get isArming(): boolean {
    return this.game.played.isArming;
  }

  /** The start was called off, or has failed, and what it has done is being taken back. */
  get isLaunchGivenUp(): boolean {
    return this.game.played.isLaunchGivenUp;
  }

  get action(): GameAction | undefined {
    return this.game.played.action;
  }

  /** It is played, or still needs the operator. */
  get hasActiveGame(): boolean {
    return this.game.played.isOpen;
  }

  get isPauseRequested(): boolean {
    return this.game.played.isPauseRequested;
  }

  get isEmergencyStopRunning(): boolean {
    return this.game.recovery.isStopping;
  }

  /** Boards, or the end of the game, still wait for a safe moment. */
  get isHardwareRecoveryPending(): boolean {
    return this.game.recovery.isPending;
  }

  /** Somebody has stopped it, and nobody knows yet that its boards are. */
  get isStopOutstanding(): boolean {
    const { stopsFor } = this.game.recovery;
    return stopsFor !== undefined && (stopRule(stopsFor).isStop === true || this.game.isEnding);
  }

  /** It does not go on when its boards are back. */
  get isOnlyToEnd(): boolean {
    const { reason } = this.game.recovery;
    return this.game.isEnding || (reason !== undefined && isStopOfAll(reason));
  }

  /** Which of the game's boards have no link now, by the server's ids. */
  get absentBoards(): readonly string[] {
    return this.game.boards.absent;
  }

  /** One of them remembers its shots until it is read. Others only count them. */
  get mayFindShots(): boolean {
    const { boards, captures } = this.game;
    return boards.absent.some((deviceId) => captures.modeOf(deviceId) !== 'legacyOdo');
  }

  /** Somebody may fire now, or is about to. */
  get isLive(): boolean {
    const isStarting = this.action === 'starting' || this.action === 'resuming';
    return isStarting || (this.acceptsLiveAcousticInput && this.absentBoards.length === 0);
  }

  /** Those that have not confirmed a stop. */
  get unblockedBoards(): readonly string[] {
    return this.game.boards.unblocked;
  }

  /** Somebody has fired, and pays for it, whatever becomes of the game. */
  get hasShots(): boolean {
    const { played, captures } = this.game;
    return played.detail?.lanes.some(({ deviceId }) => captures.recordedShots(deviceId) > 0) === true;
  }

  /** Every shot that was fired by then is stored. By the console's running clock. */
  get shotsStoredUntilUs(): number {
    return this.game.captures.storedUntilUs;
  }

  get elapsedMilliseconds(): number {
    return this.game.clock.elapsedMs;
  }

  get remainingMilliseconds(): number | undefined {
    return this.game.clock.remainingMs;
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

  isActivelyRunningGameDevice(bleId: BleId): boolean {
    return (
      this.phase === 'running' && this.activeGame !== undefined && [...this.bleIdsByDevice.values()].includes(bleId)
    );
  }

  // --- Start

  /** `allowAuthoritativeDeviceBusyCheck`: a board that is only busy is left to the server's decision. */
  createAndStart(
    draft: RangeGameDraft,
    { allowAuthoritativeDeviceBusyCheck = false, patienceMs }: Partial<Omit<OnlineStart, 'draft'>> = {},
  ): Promise<RangeGameDetail> {
    const start = { draft, allowAuthoritativeDeviceBusyCheck, patienceMs };
    return this.game.commands.schedule(() => createAndStart(this.game, start), this.startTurn);
  }

  /** The game lives on this console and reaches the server later. */
  createAndStartOffline(draft: RangeGameDraft): Promise<RangeGameDetail> {
    return this.game.commands.schedule(() => createAndStartOffline(this.game, draft), this.startTurn);
  }

  /** Every return of the connection looks for a game of before; a customer does not wait for another tap because of it. */
  private get startTurn() {
    return { waits: this.game.recovery.restores.busy };
  }

  restoreActiveGame(): Promise<void> {
    return restoreActiveGame(this.game);
  }

  /** The same of a game whose boards rest, or are awaited: nothing else tells this console. */
  leaveWhenEndedElsewhere(): Promise<void> {
    return leaveGameEndedElsewhere(this.game);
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

  /** For the press that ends the game, before anything is drawn. */
  blockGuns(): void {
    blockAtOnce(this.game);
  }

  /**
   * A start that is still under way is only called off: nobody has played, and nobody pays. Also for somebody who may not
   * play: then the guns are blocked, and the game waits for somebody who may.
   */
  finish(reason = 'manual'): Promise<GameOutcome> {
    return endOrHold(this.game, () => finish(this.game, reason));
  }

  /** Without the last word of boards that have no link. They are blocked when they come back. */
  finishWithoutBoards(reason = 'manual'): Promise<GameOutcome> {
    return endOrHold(this.game, () => finishWithoutBoards(this.game, reason));
  }

  /** The game did not take place. */
  cancel(reason = 'cancelled'): Promise<GameOutcome> {
    return endOrHold(this.game, () => cancel(this.game, reason));
  }

  /** Blocks the boards before anything else; the game is kept. */
  emergencyStop(reason: StopReason): Promise<void> {
    return emergencyStop(this.game, reason);
  }

  /** Its score may have changed since: nobody is named before it was read again. */
  get isScoreOld(): boolean {
    return this.game.played.isScoreOld;
  }

  /** In these words somebody has read who has won. */
  get resultReadAs(): string | undefined {
    return this.game.played.resultReadAs;
  }

  recallResult(): Promise<void> {
    return recallResult(this.game);
  }

  readResult(words: string): void {
    if (this.phase !== 'finished' || words === this.resultReadAs) return;
    this.game.played.readResult(words);
    unawaited(this.game.stored.forgetResult(), 'forget a result that was read');
  }

  refreshActiveGameScoreboard(): Promise<void> {
    return refreshActiveGameScoreboard(this.game);
  }

  /** False: it could not be read now. */
  readFinalScore(): Promise<boolean> {
    return readFinalScore(this.game);
  }

  // --- Corrections

  /** The time in which a game that ran out may still be corrected. */
  get shotCorrectionWindow(): RangeShotCorrectionWindow | undefined {
    return this.game.correction.shown;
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

  /** What the lane's customer may still fire; nothing while that is unknown. */
  leftForServerDevice(serverDeviceId: string): Pick<KeloLimitsSnapshot, 'shots' | 'timeSeconds'> | undefined {
    const left = this.game.remainders.on(serverDeviceId);
    return left && { shots: left.remainingShots, timeSeconds: left.remainingTimeSeconds };
  }

  limitMaximumsForServerDevice(serverDeviceId: string): RangeGameLimitMaximums | undefined {
    return limitMaximumsForServerDevice(this.game, serverDeviceId);
  }

  /** False when no correction is possible now; an opened edit must be ended. */
  beginLimitAllowanceEdit(): boolean {
    return beginLimitAllowanceEdit(this.game);
  }

  endShotAllowanceEdit(): void {
    this.game.correction.endEdit();
  }
}
