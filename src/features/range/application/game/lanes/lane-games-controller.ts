import { ChangeNotifier } from '@/core/state';
import type { NamedLane } from '@/core/text';
import type { Instant } from '@/core/time/instant';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import type { GameProfile } from '@/features/games/domain';
import type { RangeDeviceRecord } from '@/features/range/domain';
import type { GameOutbox } from '../collaborators';
import type { RangeShotCorrectionWindow } from '../correction-window';
import type { RangeGameOrchestrator } from '../game-orchestrator';
import type { RangeGameLimitMaximums } from '../play/allowance';
import type { StopReason } from '../recovery';
import { requireArming } from './board-command';
import {
  beginLimitAllowanceEdit,
  limitAllowanceBlockedReason,
  maxShotAllowance,
  maxTimeAllowanceSeconds,
  type RangeShotAllowanceEditReservation,
} from './lane-allowance';
import { normalizeOwnershipPrefix, synchronizeMappings } from './lane-map';
import { initialize, refreshAndRestore } from './lane-refresh';
import * as state from './lane-state';
import { type LaneGamesCollaborators, LanesContext } from './lanes-context';
import { resumeLane } from './resume-lane';
import { gameStartBlockedReason } from './start-blocked-reason';
import { startLane } from './start-one-lane';
import { startsEndSoonAt } from './start-permission';
import { emergencyStopAll, lanesBeyondReach, resumeCommands, resumeWhenBlocked } from './stop-all';
import { endWithoutBoard, stopLane } from './stop-lane';

export type { RangeShotAllowanceEditReservation } from './lane-allowance';
export type { LaneGamesCollaborators } from './lanes-context';

/**
 * The one-lane games of a location: each board's own game, started, stopped and corrected from the board's card.
 * One command per board runs at a time; its failure shows as the board's error and reaches the caller. Duels have an
 * orchestrator of their own, which this controller does not know.
 */
export class RangeLaneGamesController extends ChangeNotifier {
  private readonly lanes: LanesContext;
  private readonly leaveSources: readonly (() => void)[];

  constructor({ outbox, ...collaborators }: LaneGamesCollaborators & { readonly outbox?: GameOutbox | undefined }) {
    super();
    normalizeOwnershipPrefix(collaborators.ownershipKeyPrefix);
    const isDisposed = () => this.disposed;
    this.lanes = new LanesContext(collaborators, outbox, {
      get disposed() {
        return isDisposed();
      },
      notify: () => this.notify(),
      notifySoon: () => this.notifySoon(),
    });
    const followSources = () => {
      synchronizeMappings(this.lanes);
      resumeWhenBlocked(this.lanes);
      this.notifySoon();
    };
    this.leaveSources = [collaborators.operations.listen(followSources), collaborators.fleet.listen(followSources)];
    synchronizeMappings(this.lanes);
  }

  /** Takes back the games of all lanes. Only the first call does anything. */
  initialize(): Promise<void> {
    return initialize(this.lanes);
  }

  /** For the return of the connection. Callers during a run share it. */
  refreshAndRestore(): Promise<void> {
    return refreshAndRestore(this.lanes);
  }

  attachOutbox(outbox: GameOutbox): void {
    this.lanes.outbox = outbox;
    for (const game of this.lanes.games.values()) game.attachOutbox(outbox);
  }

  override dispose(): void {
    if (this.disposed) return;
    super.dispose();
    this.lanes.halted = true;
    for (const leave of this.leaveSources) leave();
    for (const game of this.lanes.games.values()) game.dispose();
    this.lanes.games.clear();
  }

  // --- Boards and their games

  gameForDevice(board: KeloDeviceSnapshot): RangeGameOrchestrator | undefined {
    return this.lanes.gameOf(board);
  }

  /** Of every lane that had a game since the console was started. */
  get games(): readonly RangeGameOrchestrator[] {
    return [...this.lanes.games.values()];
  }

  /** The server's record with the board's serial number. */
  serverDeviceFor(board: KeloDeviceSnapshot): RangeDeviceRecord | undefined {
    return this.lanes.deviceOf(board);
  }

  isBusy(board: KeloDeviceSnapshot): boolean {
    return state.isBusy(this.lanes, board);
  }

  hasActiveGameForDevice(board: KeloDeviceSnapshot): boolean {
    return state.hasActiveGame(this.lanes.gameOf(board));
  }

  isAwaitingHardwareRecovery(board: KeloDeviceSnapshot): boolean {
    return state.isAwaitingHardwareRecovery(this.lanes, board);
  }

  isRunning(board: KeloDeviceSnapshot): boolean {
    return state.isRunning(this.lanes, board);
  }

  isPaused(board: KeloDeviceSnapshot): boolean {
    return state.isPaused(this.lanes, board);
  }

  isStopping(board: KeloDeviceSnapshot): boolean {
    return state.isStopping(this.lanes, board);
  }

  errorForDevice(board: KeloDeviceSnapshot): string | undefined {
    return this.lanes.boardErrors.get(board.id) ?? this.lanes.gameOf(board)?.errorMessage;
  }

  hasLaunchedOrRecoverableGameForDevice(board: KeloDeviceSnapshot): boolean {
    return state.hasLaunchedOrRecoverableGameForDevice(this.lanes, board);
  }

  isActivelyRunningGameDevice(boardId: string): boolean {
    return state.isActivelyRunningGameDevice(this.lanes, boardId);
  }

  // --- The whole location

  get hasActiveGames(): boolean {
    return state.hasActiveGames(this.lanes);
  }

  get hasLaunchedOrRecoverableGames(): boolean {
    return state.hasLaunchedOrRecoverableGames(this.lanes);
  }

  get acceptsLiveAcousticInput(): boolean {
    return state.acceptsLiveAcousticInput(this.lanes);
  }

  // --- Start, stop, resume

  gameStartBlockedReason(board: KeloDeviceSnapshot): string | undefined {
    return gameStartBlockedReason(this.lanes, board);
  }

  /** Until then games start without the server, as long as it is away; nothing while that is more than a day ahead. */
  get startsEndSoonAt(): Instant | undefined {
    return startsEndSoonAt(this.lanes);
  }

  start(board: KeloDeviceSnapshot, profile: GameProfile): Promise<void> {
    return startLane(this.lanes, board.id, profile);
  }

  /** Also while the commands are halted. */
  stop(board: KeloDeviceSnapshot): Promise<void> {
    return stopLane(this.lanes, board.id);
  }

  /** For a board that has no link, and may never have one again. */
  endWithoutBoard(board: KeloDeviceSnapshot): Promise<void> {
    return endWithoutBoard(this.lanes, board);
  }

  resume(board: KeloDeviceSnapshot): Promise<void> {
    return resumeLane(this.lanes, board.id);
  }

  canResume(board: KeloDeviceSnapshot): boolean {
    return state.canResume(this.lanes, board);
  }

  resumeBlockedReason(board: KeloDeviceSnapshot): string | undefined {
    const game = this.lanes.gameOf(board);
    return state.hasActiveGame(game) ? game.resumeBlockedReason : undefined;
  }

  // --- Corrections

  limitAllowanceBlockedReason(board: KeloDeviceSnapshot): string | undefined {
    return limitAllowanceBlockedReason(this.lanes, board);
  }

  canEditLimitAllowance(board: KeloDeviceSnapshot): boolean {
    return this.limitAllowanceBlockedReason(board) === undefined;
  }

  maxLimitShotAllowanceAddition(board: KeloDeviceSnapshot): number {
    return maxShotAllowance(this.lanes.gameOf(board));
  }

  maxLimitTimeAllowanceAdditionSeconds(board: KeloDeviceSnapshot): number {
    return maxTimeAllowanceSeconds(this.lanes.gameOf(board));
  }

  limitMaximumsFor(board: KeloDeviceSnapshot): RangeGameLimitMaximums | undefined {
    const device = this.lanes.deviceOf(board);
    return device && this.lanes.games.get(device.id)?.limitMaximumsForServerDevice(device.id);
  }

  shotCorrectionWindowFor(board: KeloDeviceSnapshot): RangeShotCorrectionWindow | undefined {
    return this.lanes.gameOf(board)?.shotCorrectionWindow;
  }

  /** Nothing when no correction is possible now. */
  beginLimitAllowanceEdit(board: KeloDeviceSnapshot): RangeShotAllowanceEditReservation | undefined {
    return beginLimitAllowanceEdit(this.lanes, board);
  }

  // --- Stop of all lanes

  /** Nothing starts or resumes until `resumeCommands`; a lane can still be stopped. */
  get commandsHalted(): boolean {
    return this.lanes.halted;
  }

  get isStoppingAll(): boolean {
    return this.lanes.stopAll.busy;
  }

  /** Fails while no board may be armed, whoever asks. */
  requireArming(): void {
    requireArming(this.lanes);
  }

  /** Lanes with a game whose boards cannot be stopped now. */
  get lanesOutOfReach(): readonly NamedLane[] {
    return lanesBeyondReach(this.lanes);
  }

  /**
   * Succeeds when every board is confirmed blocked; otherwise the failure names the lanes that did not answer. Lane
   * commands stay halted in any case.
   */
  emergencyStopAll(reason: StopReason): Promise<void> {
    return emergencyStopAll(this.lanes, reason);
  }

  /** Lifts the halt. Fails while a board in reach may still fire; the halt is then lifted when it is blocked. */
  resumeCommands(): void {
    resumeCommands(this.lanes);
  }
}
