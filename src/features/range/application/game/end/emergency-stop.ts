import { tryAll } from '@/core/async';
import { logFailure, unawaited } from '@/core/log';
import { KeloSourceShotSessionLostException } from '@/features/devices/domain';
import { GameStatus, type RangeGameDetail } from '@/features/range/domain';
import { ensureBoardsLocked } from '../game-boards';
import { changeTimerStatus } from '../game-clock';
import type { GameContext } from '../game-runtime';
import { detailWithStatus } from '../play/detail-with-status';
import { storedLimitsCompleteGame } from '../play/lane-completion';
import { boardsAreReadyForRecovery } from '../restore/restored-hardware';
import { closeSourceShots, isForgotten } from '../shots/close-source-shots';
import { sourceShotExhaustionProven } from '../shots/exhausted-tail';
import { flushShotTelemetry } from '../shots/telemetry-flush';
import { startRollback } from '../start/cut-off-start';
import {
  changeRuntimeStateUnawaited,
  knownBoardStates,
  persistKnownBoardLimits,
  resumeLimitsUnavailable,
  runtimeStateFor,
  saveActiveGameSnapshot,
} from '../stored-game';
import { endGame } from './finish';
import { leaveGame } from './leave-game';
import { recordTransition } from './record-transition';

/**
 * Trouble with this game alone. It goes on later with what its boards had left. For every other reason the whole
 * location is being shut down, and a board that stands at 0/0 by then has ended its game.
 */
const ownTrouble: ReadonlySet<string> = new Set([
  'device_disconnected',
  'shot_rpc_failure',
  'local_statistics_failure',
  'start_rollback_pending',
  'offline_start_rollback_pending',
  'resume_rollback_pending',
]);

/** Its boards could not be blocked then. Now they are, and the game is taken back like that of any other such start. */
const failedStart: ReadonlySet<string> = new Set(['start_rollback_pending', 'offline_start_rollback_pending']);

/** Nothing but the link was in the way: the operator goes on with the game as soon as it stands again. */
const linkLost: ReadonlySet<string> = new Set(['device_disconnected', 'resume_rollback_pending']);

/** Blocks the boards before anything else. The game is kept: paused, or ended when its limits had run out. */
export async function emergencyStop(game: GameContext, reason: string): Promise<void> {
  const isJoining = game.emergencyStops.busy;
  try {
    await game.emergencyStops.run(() => stop(game, reason));
  } finally {
    if (!isJoining) game.background.retryRecovery();
  }
}

export function runEmergencyUnawaited(game: GameContext, reason: string): void {
  const stopping = emergencyStop(game, reason).catch((error) => {
    if (!game.recovery.pending) game.recordError(error);
    game.notify();
    throw error;
  });
  unawaited(stopping, `stop a game for ${reason}`);
}

async function stop(game: GameContext, reason: string): Promise<void> {
  if (!game.activeGame || game.phase === 'finished') return;
  game.emergencyStopRunning = true;
  try {
    await game.operations.schedule(() => stopNow(game, reason), { waits: true });
  } finally {
    game.emergencyStopRunning = false;
    game.notify();
  }
}

async function stopNow(game: GameContext, reason: string): Promise<void> {
  const detail = game.activeGame;
  if (!detail || game.phase === 'finished') return;
  const wasPending = game.recovery.pending;
  const leftBefore = runtimeStateFor(game, detail)?.devices;
  let isComplete = storedLimitsCompleteGame(game, detail);
  try {
    await closeBoards(game, detail, reason);
    isComplete ||= storedLimitsCompleteGame(game, detail);
  } catch (error) {
    // A board that was switched off came back with its power-on setting, not with what the player had left.
    if (wasPending && isForgotten(error)) {
      changeRuntimeStateUnawaited(game, (state) => state.copyWith({ devices: leftBefore }));
    }
    const retryArmed = !wasPending || !boardsAreReadyForRecovery(game, detail);
    game.recoveryPending(reason, { retryArmed });
    game.phase = 'error';
    changeTimerStatus(game, 'paused');
    game.errorMessage = closingFailureText(error, reason);
    game.notify();
    throw error;
  }
  game.recoveryDone();
  if (GameStatus.isTerminal(detail.game.status)) await leaveGame(game, detail);
  else if (failedStart.has(reason)) await endGame(game, { status: 'cancelled', reason: startRollback });
  else if (isComplete || GameStatus.isBeforeStart(detail.game.status)) {
    await endGame(game, { status: 'finished', reason: 'recovered_limit' });
  } else await pauseStoppedGame(game, reason);
}

/** Every board that can be reached is written at once, whatever else fails; the failures are told afterwards. */
async function closeBoards(game: GameContext, detail: RangeGameDetail, reason: string): Promise<void> {
  const proven = sourceShotExhaustionProven(game, detail);
  const allKnown = remaindersAreKnown(game, detail);
  const blockedByConsole = ownTrouble.has(reason) && (game.boardsLocked || game.recovery.pending);
  const [failure] = await tryAll(
    [() => persistKnownBoardLimits(game, { blockedByConsole }), () => ensureBoardsLocked(game)],
    'parallel',
  );
  if (failure) throw failure;
  if (!allKnown) throw resumeLimitsUnavailable();
  await closeSourceShots(game, { proven });
}

/** What was stored when the trouble began is good enough for its later attempts. */
function remaindersAreKnown(game: GameContext, detail: RangeGameDetail): boolean {
  const shown = knownBoardStates(game);
  const stored = game.recovery.pending ? runtimeStateFor(game, detail)?.devices : undefined;
  return detail.lanes.every(({ deviceId }) => shown.has(deviceId) || stored?.has(deviceId));
}

async function pauseStoppedGame(game: GameContext, reason: string): Promise<void> {
  const isStored = await tryFlush(game);
  const detail = game.requireActiveGame();
  if (detail.game.status !== 'paused') await recordPause(game, detail, reason);
  const canGoOn = isStored && linkLost.has(reason);
  game.phase = canGoOn ? 'paused' : 'error';
  game.errorMessage = canGoOn ? undefined : stoppedText(isStored ? reason : 'local_statistics_failure');
  game.notify();
}

async function tryFlush(game: GameContext): Promise<boolean> {
  try {
    await flushShotTelemetry(game);
    return true;
  } catch (error) {
    logFailure('store the last shots of a stopped game', error);
    return false;
  }
}

async function recordPause(game: GameContext, detail: RangeGameDetail, reason: string): Promise<void> {
  const pausedAt = game.now();
  const elapsedMs = game.displayTimer?.elapsedMilliseconds;
  await recordTransition(game, {
    action: 'game.pause',
    gameId: detail.game.id,
    clientEventId: game.ids.nextEventId(),
    payload: { emergency_reason: reason },
    at: pausedAt,
  });
  game.activeGame = detailWithStatus(detail, 'paused', pausedAt);
  changeTimerStatus(game, 'paused', elapsedMs);
  await saveActiveGameSnapshot(game, game.activeGame);
}

function closingFailureText(error: unknown, reason: string): string {
  if (error instanceof KeloSourceShotSessionLostException) {
    return error.kind === 'captureReplaced'
      ? 'Плата сменила журнал выстрелов во время игры. Игра сохранена; продолжение заблокировано до проверки данных платы.'
      : 'Журнал выстрелов платы недоступен. Игра сохранена; продолжение заблокировано до проверки данных платы.';
  }
  return reason === 'shot_rpc_failure'
    ? 'Не удалось прочитать журнал выстрелов. Игра сохранена; проверяем данные платы.'
    : 'Не удалось подтвердить остановку и получить все выстрелы. Игра сохранена; ожидаем готовность платы.';
}

function stoppedText(reason: string): string {
  switch (reason) {
    case 'local_statistics_failure':
      return 'Рубеж остановлен: не удалось надёжно сохранить статистику.';
    case 'shot_rpc_failure':
      return 'Не удалось прочитать журнал выстрелов платы. Рубеж остановлен.';
    default:
      return 'Связь с платой потеряна. Рубеж остановлен.';
  }
}
