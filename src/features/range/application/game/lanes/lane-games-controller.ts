import { type Broadcast, ChangeNotifier } from '@/core/state';
import type { NamedLane } from '@/core/text';
import type { Instant } from '@/core/time/instant';
import { type KeloDeviceSnapshot, serialKey } from '@/features/devices/domain';
import type { GameProfile } from '@/features/games/domain';
import type { RangeDeviceRecord, RangeServerGame, RangeServerGameLane } from '@/features/range/domain';
import type { BleId } from '@/platform/ports';
import type { GameOutbox } from '../collaborators';
import { followTakenOver, takeOver } from '../elsewhere/games-of-others';
import type { GameOutcome } from '../end/end-or-hold';
import type { GameAction, RangeGameOrchestrator } from '../game-orchestrator';
import type { RangeGameLimitMaximums } from '../play/allowance';
import type { StopReason } from '../recovery';
import type { RangeShotCorrectionWindow } from '../state/correction-window';
import { requireArming } from './board-command';
import {
  beginLimitAllowanceEdit,
  limitAllowanceBlockedReason,
  maxShotAllowance,
  maxTimeAllowanceSeconds,
  type RangeShotAllowanceEditReservation,
} from './lane-allowance';
import * as state from './lane-state';
import { type LaneGamesCollaborators, LanesContext } from './lanes-context';
import { resumeLane } from './resume-lane';
import { gameStartBlockedReason } from './start-blocked-reason';
import { startLane } from './start-one-lane';
import { startsEndSoonAt } from './start-permission';
import { emergencyStopAll, gunsBeyondReach, lanesBeyondReach, resumeCommands, resumeWhenBlocked } from './stop-all';
import { endWithoutBoard, stopLane } from './stop-lane';

export type { RangeShotAllowanceEditReservation } from './lane-allowance';
export type { LaneGamesCollaborators } from './lanes-context';

/**
 * The one door to a location's games: each is started, stopped and corrected from its board's card, and a duel from
 * both of its boards. One command per board runs at a time; its failure shows as the board's error and reaches the
 * caller.
 */
export class RangeLaneGamesController extends ChangeNotifier {
  private readonly lanes: LanesContext;
  private readonly leaveSources: readonly (() => void)[];

  constructor(collaborators: LaneGamesCollaborators) {
    super();
    const isDisposed = () => this.disposed;
    this.lanes = new LanesContext(collaborators, {
      get disposed() {
        return isDisposed();
      },
      notify: () => this.notify(),
      notifySoon: () => this.notifySoon(),
    });
    const followSources = () => {
      this.lanes.before.followDevices();
      resumeWhenBlocked(this.lanes);
      followTakenOver(this.lanes);
      this.lanes.games.unreadGuns.follow();
      this.notifySoon();
    };
    this.leaveSources = [collaborators.operations.listen(followSources), collaborators.fleet.listen(followSources)];
    this.lanes.before.followDevices();
    this.listen(() => {
      if (!this.areGamesLookedFor) collaborators.fleet.keepForGames(state.boardsInPlay(this.lanes));
    });
  }

  /** Takes back the games of before. Only the first call does anything. */
  initialize(): Promise<void> {
    return this.lanes.before.initialize();
  }

  /** For the return of the connection. Callers during a run share it. */
  refreshAndRestore(): Promise<void> {
    return this.lanes.before.refresh();
  }

  /** Somebody may have ended games that stand still here, at another console, while their guns were there. */
  async lookForEnds(): Promise<void> {
    const waiting = this.games.filter(({ phase }) => phase === 'paused' || phase === 'error');
    await Promise.all(waiting.map((game) => game.leaveWhenEndedElsewhere()));
  }

  attachOutbox(outbox: GameOutbox): void {
    this.lanes.games.attachOutbox(outbox);
  }

  override dispose(): void {
    if (this.disposed) return;
    super.dispose();
    this.lanes.halted = true;
    for (const leave of this.leaveSources) leave();
    this.lanes.games.dispose();
    this.lanes.collaborators.fleet.keepForGames(undefined);
  }

  // --- Boards and their games

  /** The game over two lanes. */
  get duel(): RangeGameOrchestrator {
    return this.lanes.games.duel;
  }

  isInDuel(board: KeloDeviceSnapshot): boolean {
    return this.duel.hasActiveGame && this.gameForDevice(board) === this.duel;
  }

  /** The board's game in play; otherwise the one that would be played on its lane. */
  gameForDevice(board: KeloDeviceSnapshot): RangeGameOrchestrator | undefined {
    return this.lanes.gameOf(board);
  }

  /** Of every lane, and the duel. */
  get games(): readonly RangeGameOrchestrator[] {
    return this.lanes.games.all;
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

  /** Each has a card with a Stop until its game is over, whatever the list says of its board by now. */
  get lanesInPlay(): readonly RangeServerGameLane[] {
    return this.lanes.games.lanesInPlay;
  }

  /** Of a game that is over, by lane: so many shots it may get yet. */
  unreadShotsOf(gameId: string): Readonly<Record<string, number>> {
    return this.lanes.games.unreadGuns.mostShotsOf(gameId);
  }

  /** Of a game that ended a short while ago without its gun. */
  get areLastShotsAwaited(): boolean {
    return this.lanes.games.unreadGuns.areAwaited;
  }

  isInPlay({ serialNumber }: RangeDeviceRecord): boolean {
    return this.lanesInPlay.some((lane) => serialKey(lane.serialNumber) === serialKey(serialNumber));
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

  /** A game in whatever state, or limits on the board without a known game. */
  hasSomeGame(board: KeloDeviceSnapshot): boolean {
    return this.hasActiveGameForDevice(board) || this.isRunning(board);
  }

  actionOf(board: KeloDeviceSnapshot): GameAction | undefined {
    return state.actionOf(this.lanes, board);
  }

  isArming(board: KeloDeviceSnapshot): boolean {
    return state.isArming(this.lanes, board);
  }

  isCountingDown(board: KeloDeviceSnapshot): boolean {
    return state.isCountingDown(this.lanes, board);
  }

  awaitsStop(board: KeloDeviceSnapshot): boolean {
    return state.awaitsStop(this.lanes, board);
  }

  errorForDevice(board: KeloDeviceSnapshot): string | undefined {
    const error = this.lanes.boardErrors.get(board.id);
    if (error && !error.isOver?.()) return error.text;
    const game = this.lanes.gameOf(board);
    // Why a game did not begin was said; beside a Play that works again it would only confuse.
    const isFailedStart = game?.phase === 'error' && !game.activeGame;
    return isFailedStart && !this.gameStartBlockedReason(board) ? undefined : game?.errorMessage;
  }

  hasLaunchedOrRecoverableGameForDevice(board: KeloDeviceSnapshot): boolean {
    return state.hasLaunchedOrRecoverableGameForDevice(this.lanes, board);
  }

  isActivelyRunningGameDevice(boardId: BleId): boolean {
    return state.isActivelyRunningGameDevice(this.lanes, boardId);
  }

  // --- The whole location

  /** Games that were ended here without the server, and that it wants to go on. */
  get refusedEnds(): Broadcast<RangeServerGame> {
    return this.lanes.refusedEnds.news;
  }

  get hasActiveGames(): boolean {
    return state.hasActiveGames(this.lanes);
  }

  /** After the opening and after each reconnect: one of before may still turn up. */
  get areGamesLookedFor(): boolean {
    return state.areGamesLookedFor(this.lanes);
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

  /** Also while the commands are halted. Gives what has become of the game; nothing where none was known. */
  stop(board: KeloDeviceSnapshot): Promise<GameOutcome | undefined> {
    return stopLane(this.lanes, board.id);
  }

  /** For a board that has no link, and may never have one again. */
  endWithoutBoard(board: KeloDeviceSnapshot): Promise<void> {
    return endWithoutBoard(this.lanes, board);
  }

  /** Of a game that another console plays, or has left at the server. */
  takeOver(board: KeloDeviceSnapshot): Promise<void> {
    return takeOver(this.lanes, board);
  }

  /** Its last start was refused because of such a game. */
  isHeldElsewhere(board: KeloDeviceSnapshot): boolean {
    return this.lanes.boardErrors.get(board.id)?.isHeldElsewhere === true;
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
    const game = this.lanes.gameOf(board);
    const serial = serialKey(board.serialNumber);
    const lane = game?.activeGame?.lanes.find(({ serialNumber }) => serialKey(serialNumber) === serial);
    return lane && game?.limitMaximumsForServerDevice(lane.deviceId);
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

  /** All lanes whose guns may fire and cannot be stopped now. */
  get gunsOutOfReach(): readonly NamedLane[] {
    return gunsBeyondReach(this.lanes);
  }

  /**
   * Succeeds when every board in reach is confirmed blocked, and gives the lanes for which nobody here can speak;
   * otherwise the failure names the lanes that did not answer. Lane commands stay halted in any case.
   */
  emergencyStopAll(reason: StopReason): Promise<readonly NamedLane[]> {
    return emergencyStopAll(this.lanes, reason);
  }

  /** Lifts the halt. Fails while a board in reach may still fire; the halt is then lifted when it is blocked. */
  resumeCommands(): void {
    resumeCommands(this.lanes);
  }
}
