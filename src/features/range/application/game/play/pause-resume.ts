import { RangeApiException } from '@/core/api';
import { StateError } from '@/core/errors';
import { logFailure } from '@/core/log';
import type { Instant } from '@/core/time/instant';
import { unlimited } from '@/features/devices/domain';
import type { RangeActiveGameDeviceRuntimeState, RangeGameDetail, RangeGameDraft } from '@/features/range/domain';
import { recordTransition } from '../end/record-transition';
import { lockBoards } from '../game-boards';
import { changeTimerStatus, runLeaving, startTicker } from '../game-clock';
import type { GameContext, HardwareLane, LaunchConfiguration } from '../game-runtime';
import { finishSourceShotCaptures, prepareSourceShotCaptures, refreshCaptureBoards } from '../shots/captures';
import { observeShotTelemetry } from '../shots/shot-telemetry';
import { flushShotTelemetry } from '../shots/telemetry-flush';
import { armLaunch, requireHardwareArming } from '../start/launch';
import { preflight } from '../start/preflight';
import {
  persistCurrentBoardLimitsForResume,
  persistKnownBoardLimits,
  runtimeStateFor,
  saveActiveGameSnapshot,
  trySaveActiveGameSnapshot,
} from '../stored-game';
import { detailWithStatus } from './detail-with-status';
import { withPauseRequested } from './pause-request';

const notPaused = 'Игра сейчас не находится на паузе.';

/** Blocks the boards, stores every shot, and only then records the pause. */
export function pause(game: GameContext): Promise<void> {
  return withPauseRequested(game, () => game.operations.schedule(() => pauseNow(game)));
}

async function pauseNow(game: GameContext): Promise<void> {
  game.requireCanOperateGames();
  game.requireActiveGame();
  await game.exclusive(async () => {
    // After a pause that failed half-way the boards are blocked, and what they had left is stored.
    if (game.boardsLocked) await persistKnownBoardLimits(game);
    else await persistCurrentBoardLimitsForResume(game);
    await lockBoards(game);
    await finishSourceShotCaptures(game);
    await flushShotTelemetry(game);
    const pausedAt = game.now();
    const elapsedMs = game.displayTimer?.elapsedMilliseconds;
    await recordPause(game, pausedAt);
    game.phase = 'paused';
    game.activeGame = detailWithStatus(game.requireActiveGame(), 'paused', pausedAt);
    changeTimerStatus(game, 'paused', elapsedMs);
    await saveActiveGameSnapshot(game, game.activeGame);
  });
}

function recordPause(game: GameContext, at: Instant): Promise<void> {
  const gameId = game.requireActiveGame().game.id;
  return recordTransition(game, { action: 'game.pause', gameId, clientEventId: game.ids.nextEventId(), at });
}

/** Arms the boards with what they had left, never with the limits of the start. */
export function resume(game: GameContext): Promise<void> {
  return game.operations.schedule(() => resumeNow(game));
}

async function resumeNow(game: GameContext): Promise<void> {
  game.requireCanOperateGames();
  if (game.recovery.pending) {
    throw new RangeApiException({
      code: 'shot_buffer_recovery_pending',
      message: 'Дождитесь переподключения Palvex и чтения RAM-буфера предыдущего запуска.',
      statusCode: 409,
    });
  }
  const paused = game.requireActiveGame();
  // A running game would get the shots of its last pause a second time.
  if (game.phase !== 'paused') throw new StateError(notPaused);
  const draft = game.activeDraft;
  if (!draft) {
    throw new RangeApiException({
      code: 'resume_requires_reconfiguration',
      message: 'После перезапуска выберите параметры дорожек заново.',
    });
  }
  await game.exclusive(async () => {
    const launch = resumeLaunchConfiguration(game, paused, draft);
    const at = game.now();
    const { id: gameId } = paused.game;
    await recordTransition(game, { action: 'game.resume', gameId, clientEventId: game.ids.nextEventId(), at });
    game.bleIdsByDevice = launch.bleIdsByDevice;
    game.activeGame = detailWithStatus(paused, 'running', at);
    try {
      await saveActiveGameSnapshot(game, game.activeGame);
      await armAgain(game, game.activeGame, launch);
    } catch (error) {
      await pauseAgain(game);
      throw error;
    }
    observeShotTelemetry(game);
    startTicker(game);
  });
}

async function armAgain(game: GameContext, detail: RangeGameDetail, launch: LaunchConfiguration): Promise<void> {
  refreshCaptureBoards(game, detail, { requireConnected: true });
  requireHardwareArming(game);
  await prepareSourceShotCaptures(game, launch);
  await armLaunch(game, launch);
  game.phase = 'running';
  game.pauseRequested = false;
  runLeaving(game, Math.max(...launch.lanes.map(({ timeSeconds }) => timeSeconds)));
}

/** The boards could not be armed, but the resume is recorded already. */
async function pauseAgain(game: GameContext): Promise<void> {
  // Otherwise they still stand as the pause has left them.
  if (!game.boardsLocked) await takeLimitsBack(game);
  const at = game.now();
  try {
    await recordPause(game, at);
  } catch (error) {
    logFailure('record the pause after a failed resume', error);
  }
  game.activeGame = detailWithStatus(game.requireActiveGame(), 'paused', at);
  await trySaveActiveGameSnapshot(game, game.activeGame);
}

async function takeLimitsBack(game: GameContext): Promise<void> {
  try {
    await persistKnownBoardLimits(game, { blockedByConsole: true });
    await lockBoards(game);
    await finishSourceShotCaptures(game);
  } catch (error) {
    game.recoveryPending('resume_rollback_pending');
    throw error;
  }
}

/** Why the game cannot go on now, for the operator. */
export function resumeBlockedReason(game: GameContext): string | undefined {
  const { activeGame, activeDraft } = game;
  if (game.phase !== 'paused' || activeGame?.game.status !== 'paused') return notPaused;
  if (game.recovery.pending) return 'Дождитесь безопасной блокировки платы и чтения RAM-буфера.';
  if (!activeDraft) return 'Не сохранились параметры этой игры. Её можно только завершить.';
  try {
    resumeLaunchConfiguration(game, activeGame, activeDraft);
    return undefined;
  } catch (error) {
    if (error instanceof RangeApiException) return error.message;
    return 'Продолжение пока недоступно. Проверьте подключение платы.';
  }
}

function resumeLaunchConfiguration(
  game: GameContext,
  detail: RangeGameDetail,
  draft: RangeGameDraft,
): LaunchConfiguration {
  if (game.isEnding) throw refusal('game_is_ending', 'Завершение этой игры уже начато. Её можно только завершить.');
  const { lanes, bleIdsByDevice } = preflight(game, draft, {
    allowSoleDeviceBusy: true,
    allowOfflineAuthorized: game.ownsOffline(detail.game.id),
  });
  const left = runtimeStateFor(game, detail)?.devices;
  return {
    bleIdsByDevice,
    lanes: [...bleIdsByDevice].map(([serverDeviceId, bleId]) => {
      const lane = lanes.find((candidate) => candidate.bleId === bleId);
      if (!lane) throw new StateError('Не найдена конфигурация платы для продолжения.');
      return withRemainders(lane, left?.get(serverDeviceId));
    }),
  };
}

function withRemainders(lane: HardwareLane, left: RangeActiveGameDeviceRuntimeState | undefined): HardwareLane {
  if (!left) {
    throw refusal('resume_limits_unavailable', 'Не удалось восстановить остаток лимитов. Игру можно только завершить.');
  }
  const { remainingShots: shots, remainingTimeSeconds: timeSeconds } = left;
  if (shots === unlimited && timeSeconds === unlimited) {
    throw refusal('invalid_unlimited_limits', 'Нельзя продолжить игру с двумя бесконечными лимитами. Завершите её.');
  }
  if (shots === 0 || timeSeconds === 0) {
    throw refusal('resume_limit_exhausted', 'Один из лимитов уже закончился. Игру можно только завершить.');
  }
  return { ...lane, shots, timeSeconds };
}

function refusal(code: string, message: string): RangeApiException {
  return new RangeApiException({ code, message, statusCode: 409 });
}
