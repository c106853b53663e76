import { mayUseStoredGame, RangeApiException } from '@/core/api';
import { messageOf } from '@/core/errors';
import { isHalfExhausted } from '@/features/devices/domain';
import { GameStatus, type RangeGameDetail, type RangeGameDraft } from '@/features/range/domain';
import { resetCorrectionWindow } from '../correction-window';
import { closeGame } from '../end/finish';
import { leaveGame } from '../end/leave-game';
import { loadEndedGame } from '../end/record-end';
import { hasPendingTransition } from '../end/record-transition';
import { matchBleDevices } from '../game-boards';
import { startTicker, stopTicker, synchronizeTimer } from '../game-clock';
import { type GameContext, isLaunchPhase, type RestoredTerminalAction } from '../game-runtime';
import { limitCompletion, storedLimitsCompleteGame } from '../play/lane-completion';
import { hasFrozenSourceShotLane } from '../shots/captures';
import { observeShotTelemetry } from '../shots/shot-telemetry';
import { cancelUnarmedStart, tryCancelAskedStart } from '../start/cut-off-start';
import { draftMatchesDetail } from '../start/launch';
import {
  currentBoardRuntimeStates,
  knownBoardStates,
  loadActiveGameDraft,
  loadActiveGameSnapshot,
  restoreActiveRuntimeState,
  runtimeStateFor,
  trySaveActiveGameSnapshot,
} from '../stored-game';
import { loadRestoredSourceShotState, mayHaveBeenArmed, prepareRestoredSourceShotCaptures } from './restored-captures';
import { settleOrRecord, showSettlingFailure } from './restored-end';
import { boardIsAway, RestoredHardwareUnavailable, requireExactRestoredHardware } from './restored-hardware';

/**
 * Takes the game of an earlier run back. Asked again and again, after each reconnect and binding: a game that is
 * being played is left alone unless it has ended elsewhere.
 */
export function restoreActiveGame(game: GameContext): Promise<void> {
  return game.restores.run(async () => {
    // Whatever ran before is over.
    if (game.operations.busy && isLaunchPhase(game.phase)) return;
    if (isPlayed(game)) return leaveGameEndedElsewhere(game);
    await game.operations.schedule(
      async () => {
        if (!isPlayed(game)) await restore(game);
      },
      { waits: true },
    );
  });
}

function isPlayed({ activeGame, phase, recovery }: GameContext): boolean {
  return activeGame !== undefined && !recovery.pending && ['running', 'paused', 'finishing'].includes(phase);
}

async function leaveGameEndedElsewhere(game: GameContext): Promise<void> {
  const { id } = game.requireActiveGame().game;
  if (game.ownsOffline(id) || !game.collaborators.operations.canPerformServerMutations) return;
  const ended = await loadEndedGame(game, id);
  if (!ended) return;
  await game.operations.schedule(
    async () => {
      if (!isPlayed(game) || game.activeGame?.game.id !== id) return;
      try {
        await game.exclusive(() => closeGame(game, { proven: false, mayLoseShots: false }));
        game.activeDraft = undefined;
        await leaveGame(game, ended);
      } catch (error) {
        game.activeGame = ended;
        showSettlingFailure(game, error, { action: 'cleanup', retryArmed: true });
      }
    },
    { waits: true },
  );
}

async function restore(game: GameContext): Promise<void> {
  const { operations, ownershipKey, activeGameStore } = game.collaborators;
  resetCorrectionWindow(game);
  game.automaticFinish.failed = false;
  game.recovery.retryArmed = true;
  if (!operations.canOperateGames || ownershipKey === undefined) return;
  const gameId = await activeGameStore.load(ownershipKey);
  if (gameId === undefined) {
    if (operations.canPerformServerMutations) await tryCancelAskedStart(game);
    return;
  }
  if (gameId === game.startLeftToFleet) return;
  if (!(await mayHaveBeenArmed(game, gameId))) return cancelUnarmedStart(game, gameId);
  await restoreActiveRuntimeState(game, gameId);
  const draft = await loadActiveGameDraft(game);
  const storeKnowsBetter =
    game.ownsOffline(gameId) || !operations.canPerformServerMutations || (await hasPendingTransition(game, gameId));
  if (storeKnowsBetter && (await restoreSnapshot(game, gameId, draft))) return;
  try {
    await restoreServerGame(game, await loadServerGame(game, gameId), draft);
  } catch (error) {
    if (mayUseStoredGame(error) && (await restoreSnapshot(game, gameId, draft))) return;
    if (!(error instanceof RangeApiException) || error.code !== 'game_not_found') throw error;
    if (await cleanUpUnknownGame(game, gameId, draft)) return;
    game.phase = 'error';
    stopTicker(game);
    game.errorMessage = 'Сервер не нашёл игру, а локального снимка недостаточно для безопасной блокировки платы.';
    game.notify();
    throw error;
  }
}

/** The server is never asked for a game that it cannot know. */
function loadServerGame(game: GameContext, gameId: string): Promise<RangeGameDetail> {
  if (game.ownsOffline(gameId)) {
    throw new RangeApiException({ code: 'game_not_found', message: 'Локальная игра не найдена.', statusCode: 404 });
  }
  return game.server(() => game.collaborators.operations.loadGameDetail(gameId));
}

async function restoreServerGame(
  game: GameContext,
  detail: RangeGameDetail,
  draft: RangeGameDraft | undefined,
): Promise<void> {
  takeOver(game, detail, draft);
  const action = actionFor(game, detail);
  if (action) return settleOrRecord(game, detail, { action });
  if (detail.game.status === 'running') {
    await goOn(game, detail);
  } else {
    game.activeDraft = undefined;
    game.boardsLocked = true;
    game.phase = 'error';
    stopTicker(game);
    game.errorMessage = 'Найден незавершённый запуск. Отмените игру перед созданием новой.';
    game.notify();
  }
  await trySaveActiveGameSnapshot(game, detail);
}

/** False: there is none, or it was not played yet. One that has ended here may still hold its boards. */
async function restoreSnapshot(game: GameContext, gameId: string, draft: RangeGameDraft | undefined): Promise<boolean> {
  const detail = await loadActiveGameSnapshot(game, gameId);
  const isLeftEnding =
    detail !== undefined &&
    game.ownsOffline(gameId) &&
    (await game.collaborators.offlineGameGateway?.requiresTerminalRecovery(gameId)) === true;
  if (!detail || (GameStatus.isBeforeStart(detail.game.status) && !isLeftEnding)) return false;
  takeOver(game, detail, draft);
  const action = isLeftEnding ? 'finish' : actionFor(game, detail);
  if (action) await settleOrRecord(game, detail, { action });
  else await goOn(game, detail);
  return true;
}

/** The boards may still hold the limits of a game that the server has dropped. */
async function cleanUpUnknownGame(
  game: GameContext,
  gameId: string,
  draft: RangeGameDraft | undefined,
): Promise<boolean> {
  const detail = await loadActiveGameSnapshot(game, gameId);
  if (!detail) return false;
  takeOver(game, detail, draft);
  await settleOrRecord(game, detail, { action: 'cleanup', forgetToIdle: true });
  return true;
}

function takeOver(game: GameContext, detail: RangeGameDetail, draft: RangeGameDraft | undefined): void {
  const isAnother = game.activeGame?.game.id !== detail.game.id;
  if (game.phase === 'finished') game.phase = 'idle';
  game.activeGame = detail;
  game.activeDraft = draftMatchesDetail(draft, detail) ? draft : undefined;
  game.bleIdsByDevice = matchBleDevices(game, detail.lanes);
  if (isAnother) {
    game.boardsLocked = runtimeStateFor(game, detail)?.boardsLocked === true;
    game.sourceShots.isLeftUnread = true;
  }
  synchronizeTimer(game, detail.game);
}

/** What has to be done at once. Nothing for a game that goes on. */
function actionFor(game: GameContext, detail: RangeGameDetail): RestoredTerminalAction | undefined {
  const { status } = detail.game;
  if (GameStatus.isTerminal(status)) return 'cleanup';
  if (status === 'paused') return 'pause';
  return status === 'running' && ranOutMeanwhile(game, detail) ? 'finish' : undefined;
}

/** An open time for corrections goes on after a restart, and so does a duel in which one player is done. */
function ranOutMeanwhile(game: GameContext, detail: RangeGameDetail): boolean {
  const { deadline } = game.correction;
  if (game.boardsLocked || (deadline !== undefined && deadline > game.now())) return false;
  const ranOutByItself = detail.lanes.some(({ deviceId }) => isHalfExhausted(game.boardOf(deviceId)));
  return (
    (ranOutByItself || storedLimitsCompleteGame(game, detail)) &&
    limitCompletion(game, detail, knownBoardStates(game)).everyLaneComplete
  );
}

/** The running game counts on, unless its boards or their shots are in doubt. */
async function goOn(game: GameContext, detail: RangeGameDetail): Promise<void> {
  if (game.boardsLocked) return stopAgain(game);
  try {
    await loadRestoredSourceShotState(game, detail, { exact: true });
    if (hasFrozenSourceShotLane(game)) await prepareRestoredSourceShotCaptures(game);
    requireExactRestoredHardware(game, detail);
    if (game.recovery.reason === 'volatile_shot_buffer_recovery_pending') game.recoveryDone();
  } catch (error) {
    waitForBoards(game, error);
  }
  decideOnCorrectionWindow(game, detail);
  if (game.recovery.pending) {
    game.phase = 'error';
  } else {
    game.phase = 'running';
    game.pauseRequested = false;
    game.errorMessage = undefined;
  }
  startTicker(game);
  observeShotTelemetry(game);
  game.notify();
}

/** The console was ended in the middle of a stop. Some boards may be blocked and others not, so nobody can play on. */
function stopAgain(game: GameContext): void {
  game.recoveryPending('device_disconnected', { retryArmed: true });
  game.phase = 'error';
  game.errorMessage = boardIsAway;
  startTicker(game);
  game.notify();
  game.background.retryRecovery();
}

function waitForBoards(game: GameContext, error: unknown): void {
  const isAway = error instanceof RestoredHardwareUnavailable;
  game.recoveryPending(isAway ? 'device_disconnected' : 'volatile_shot_buffer_recovery_pending', { retryArmed: true });
  game.errorMessage = isAway ? boardIsAway : `Не удалось восстановить RAM-буфер Palvex: ${messageOf(error)}`;
}

/** A lane that ran out of shots while nobody could correct it gets no time for that now. */
function decideOnCorrectionWindow(game: GameContext, detail: RangeGameDetail): void {
  game.correction.closed = false;
  const left = currentBoardRuntimeStates(game);
  if (!left || game.correction.deadline !== undefined) return;
  const { everyLaneComplete, anyOutOfShots, anyOutOfTime } = limitCompletion(game, detail, left);
  game.correction.closed = everyLaneComplete && anyOutOfShots && !anyOutOfTime;
}
