import { RangeApiException } from '@/core/api';
import { type EpochMark, sleep } from '@/core/async';
import { StateError } from '@/core/errors';
import type { Instant } from '@/core/time/instant';
import { type RangeGameDetail, type RangeGameDraft, StopwatchMonotonicClock } from '@/features/range/domain';
import { clearCorrectionWindow } from '../correction-window';
import { startBoards } from '../game-boards';
import { startTicker, stopTicker, synchronizeTimer } from '../game-clock';
import type { GameContext, LaunchConfiguration } from '../game-runtime';
import {
  activateNewSourceShotCaptures,
  bindCurrentSourceShotCaptures,
  prepareSourceShotCaptures,
} from '../shots/captures';
import { isRecording, observeShotTelemetry, telemetryReadings } from '../shots/shot-telemetry';
import { changeRuntimeState, deviceStateOf, saveActiveGameSnapshot } from '../stored-game';

/*
 * The steps that every start shares, whether the game lives on the server or on this console.
 */

const countdownStepMs = 50;

/** The mark is live until the start fails or the game's controls are gone. */
export function beginLaunch(game: GameContext): EpochMark {
  requireNoActiveGame(game);
  dropGame(game);
  clearCorrectionWindow(game);
  game.automaticFinish.failed = false;
  game.recovery.retryArmed = true;
  const launched = game.launches.next();
  enter(game, 'preflight');
  return launched;
}

/** A paid game in play must never give way to the next one. */
function requireNoActiveGame({ activeGame, phase }: GameContext): void {
  if (!activeGame || phase === 'idle' || phase === 'finished') return;
  throw new RangeApiException({
    code: 'active_game_exists',
    message: 'Сначала завершите или отмените активную игру.',
    statusCode: 409,
  });
}

/** Nothing of the game stays on the screen. */
export function dropGame(game: GameContext): void {
  game.activeGame = undefined;
  game.activeDraft = undefined;
  game.bleIdsByDevice = new Map();
  game.displayTimer = undefined;
  game.boardsLocked = false;
  stopTicker(game);
}

export function enter(game: GameContext, phase: GameContext['phase']): void {
  game.phase = phase;
  game.notify();
}

export async function countDown(game: GameContext, durationMs: number, launched: EpochMark): Promise<void> {
  game.countdownRemainingMs = durationMs;
  enter(game, 'countdown');
  const watch = new StopwatchMonotonicClock(game.collaborators.clock);
  for (let left = durationMs; left > 0 && launched.live; left = durationMs - watch.nowMilliseconds()) {
    game.countdownRemainingMs = left;
    game.notify();
    await sleep(countdownStepMs);
  }
  game.countdownRemainingMs = 0;
  requireLive(launched);
}

export function requireLive(launched: EpochMark): void {
  if (!launched.live) throw new StateError('Запуск игры отменён.');
}

/** Everything that arming needs, while the boards are still blocked. */
export async function prepareArming(
  game: GameContext,
  launch: LaunchConfiguration,
  launched: EpochMark,
): Promise<void> {
  requireHardwareArming(game);
  await prepareSourceShotCaptures(game, launch);
  await prepareShotTelemetry(game, launch);
  requireLive(launched);
}

export function requireHardwareArming(game: GameContext): void {
  game.collaborators.hardwareArmGuard?.();
}

/** Every shot that the boards count from here on is recorded. */
export async function armLaunch(game: GameContext, launch: LaunchConfiguration): Promise<void> {
  const { sourceShots } = game;
  const detail = game.requireActiveGame();
  // A board that is armed without a confirmation may already shoot.
  await bindCurrentSourceShotCaptures(game, detail);
  sourceShots.active = sourceShots.captureBoards.size > 0;
  await startBoards(game, launch);
  await persistLaunchLimitsForResume(game, launch);
  sourceShots.prepared = sourceShots.captureBoards.size > 0;
  await activateNewSourceShotCaptures(game, detail);
}

/** A pause before the boards' first word goes on with the limits that were just written. */
export async function persistLaunchLimitsForResume(game: GameContext, launch: LaunchConfiguration): Promise<void> {
  const states = [...launch.bleIdsByDevice].map(([serverDeviceId, bleId]) => {
    const lane = launch.lanes.find((candidate) => candidate.bleId === bleId);
    if (!lane) throw new StateError('Не найдена конфигурация платы игры.');
    return [serverDeviceId, deviceStateOf(lane)] as const;
  });
  await changeRuntimeState(game, (state) => state.copyWith({ devices: new Map(states), boardsLocked: false }));
}

async function prepareShotTelemetry(game: GameContext, launch: LaunchConfiguration): Promise<void> {
  const { recorder, sourceShots } = game;
  const detail = game.requireActiveGame();
  if (!recorder || !isRecording(game)) {
    if (![...sourceShots.telemetryModes.values()].includes('sourceRamV2')) return;
    throw new RangeApiException({
      code: 'local_queue_unavailable',
      message: 'Локальная очередь точных выстрелов ещё не готова. Повторите запуск.',
    });
  }
  await recorder.prepareGame({ detail, readings: telemetryReadings(game, detail, launch) });
  for (const { deviceId } of detail.lanes) {
    const mode = sourceShots.telemetryModes.get(deviceId);
    if (!mode) throw new StateError('Источник телеметрии рубежа не зафиксирован');
    await recorder.bindTelemetryMode({ detail, mode, serverDeviceId: deviceId });
  }
}

/** The boards are armed: the game's time runs and its limits are watched. */
export async function runLaunchedGame(
  game: GameContext,
  { running, startedAt, launched }: { running: RangeGameDetail; startedAt: Instant | undefined; launched: EpochMark },
): Promise<RangeGameDetail> {
  game.activeGame = running;
  synchronizeTimer(game, running.game, startedAt);
  await saveActiveGameSnapshot(game, running);
  requireLive(launched);
  game.phase = 'running';
  game.pauseRequested = false;
  observeShotTelemetry(game);
  startTicker(game);
  game.notify();
  return running;
}

/** The stored draft belongs to this game, so it can be resumed with it. */
export function draftMatchesDetail(draft: RangeGameDraft | undefined, { game, lanes }: RangeGameDetail): boolean {
  if (!draft) return false;
  if (game.clientRequestId !== undefined && game.clientRequestId !== draft.clientRequestId) return false;
  const wanted = new Set(draft.lanes.map(({ deviceId }) => deviceId));
  const played = new Set(lanes.map(({ deviceId }) => deviceId));
  return wanted.size === draft.lanes.length && played.size === wanted.size && [...played].every((id) => wanted.has(id));
}
