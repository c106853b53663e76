import { tryAll } from '@/core/async';
import { messageOf, StateError } from '@/core/errors';
import { logFailure, unawaited } from '@/core/log';
import { KeloSourceShotSessionLostException } from '@/features/devices/domain';
import type { RangeGameDetail } from '@/features/range/domain';
import { matchBleDevices } from '../game-boards';
import { startTicker } from '../game-clock';
import type { GameContext } from '../game-runtime';
import {
  bindCurrentSourceShotCaptures,
  drainSourceShotCaptures,
  hasFrozenSourceShotLane,
  refreshCaptureBoards,
  requireRecorder,
  requireSourceShotEventsDurable,
  throwCaptureFailures,
} from '../shots/captures';
import { observeShotTelemetry } from '../shots/shot-telemetry';
import { requireExactRestoredHardware } from './restored-hardware';

/*
 * After a restart the boards go on with the sessions that were opened before. The checkpoints tell which ones these
 * are, and up to which shot they are stored.
 */

const recoveryReason = 'volatile_shot_buffer_recovery_pending';

/** `exact`: the game runs, so every session must be known to the shot and its board be there. */
export async function loadRestoredSourceShotState(
  game: GameContext,
  detail: RangeGameDetail,
  { exact }: { readonly exact: boolean },
): Promise<void> {
  const { recorder, sourceShots } = game;
  if (!recorder) throw new StateError('Хранилище checkpoint выстрелов недоступно');
  const gameId = detail.game.id;
  await recorder.recoverPendingBatches(gameId);
  const modes = await recorder.loadTelemetryModes(gameId);
  sourceShots.forget();
  for (const { deviceId: serverDeviceId } of detail.lanes) {
    const mode = modes.get(serverDeviceId);
    if (!mode) throw new StateError(`В checkpoint отсутствует источник телеметрии рубежа ${serverDeviceId}`);
    sourceShots.telemetryModes.set(serverDeviceId, mode);
    if (!exact || mode !== 'sourceRamV2') continue;
    const capture = await recorder.loadSourceCapture({ gameId, serverDeviceId });
    if (!capture) throw new StateError(`В checkpoint отсутствует точная RAM-сессия рубежа ${serverDeviceId}`);
    sourceShots.expectedCaptures.set(serverDeviceId, capture);
  }
  refreshCaptureBoards(game, detail, { requireConnected: exact && hasFrozenSourceShotLane(game) });
}

/** Goes on with exactly the stored sessions and stores what was fired meanwhile. */
export async function prepareRestoredSourceShotCaptures(game: GameContext): Promise<void> {
  const { activeGame: detail, sourceShots, collaborators } = game;
  const recorder = requireRecorder(game);
  if (!detail) throw new StateError('Локальная очередь выстрелов ещё не готова');
  refreshCaptureBoards(game, detail, { requireConnected: true });
  sourceShots.boundCaptures.clear();
  sourceShots.prepared = false;
  const lanes = detail.lanes.filter(({ deviceId }) => sourceShots.telemetryModes.get(deviceId) === 'sourceRamV2');
  for (const { deviceId: serverDeviceId } of lanes) {
    const capture = sourceShots.expectedCaptures.get(serverDeviceId);
    if (!capture) throw new StateError(`Не сохранён RAM capture рубежа ${serverDeviceId}`);
    await recorder.bindSourceCapture({ capture, detail, serverDeviceId });
    sourceShots.boundCaptures.set(serverDeviceId, capture);
  }
  sourceShots.active = sourceShots.captureBoards.size > 0;
  const failures = await tryAll(
    lanes.map(({ deviceId }) => async () => {
      const isResumed = await collaborators.fleet.prepareSourceShotCapture({
        deviceId: game.bleIdsByDevice.get(deviceId) ?? '',
        resumeExistingSession: true,
        expectedCapture: sourceShots.expectedCaptures.get(deviceId),
      });
      if (!isResumed) throw new StateError('RPC активной игры Palvex недоступен');
      sourceShots.prepared = true;
    }),
    'parallel',
  );
  // A lost session is told once: it must not keep the game from ever ending.
  const isLost = (failure: unknown) => failure instanceof KeloSourceShotSessionLostException;
  if (failures.every(isLost)) sourceShots.isLeftUnread = false;
  throwCaptureFailures(failures, lanes.length, 'Не удалось восстановить RAM-сессии Palvex');
  await drainSourceShotCaptures(game);
  await requireSourceShotEventsDurable(game);
  await bindCurrentSourceShotCaptures(game, detail);
}

/** A restored game can be stopped before it was taken back. A game whose boards were never armed has no sessions. */
export async function readLeftSessions(game: GameContext): Promise<void> {
  const detail = game.requireActiveGame();
  if (!game.sourceShots.isLeftUnread || !(await mayHaveBeenArmed(game, detail.game.id))) return;
  await loadRestoredSourceShotState(game, detail, { exact: true });
  await prepareRestoredSourceShotCaptures(game);
}

/** The checkpoints know how the shots of a board are read before it gets any limits. */
export async function mayHaveBeenArmed({ recorder }: GameContext, gameId: string): Promise<boolean> {
  if (!recorder) return true;
  const modes = await recorder.loadTelemetryModes(gameId);
  const remembering = [...modes.keys()].filter((deviceId) => modes.get(deviceId) === 'sourceRamV2');
  const sessions = await Promise.all(
    remembering.map((serverDeviceId) => recorder.loadSourceCapture({ gameId, serverDeviceId })),
  );
  return modes.size > 0 && !sessions.includes(undefined);
}

/** Tries again to take a restored game back, when that failed for the boards' memory. */
export function retryRestoredSourceShotCaptureUnawaited(game: GameContext): void {
  const { retries } = game.sourceShots;
  if (game.disposed || retries.busy || !awaitsRetry(game)) return;
  const retrying = retries.run(() => game.operations.schedule(() => retryRestoredCapture(game), { waits: true }));
  unawaited(retrying, 'read the memory of restored boards again');
}

function awaitsRetry({ recovery, activeGame }: GameContext): boolean {
  const isAlive = activeGame?.game.status === 'running' || activeGame?.game.status === 'paused';
  return isAlive && recovery.pending && recovery.reason === recoveryReason;
}

async function retryRestoredCapture(game: GameContext): Promise<void> {
  const detail = game.activeGame;
  if (!detail || !awaitsRetry(game)) return;
  const isRunning = detail.game.status === 'running';
  try {
    game.bleIdsByDevice = matchBleDevices(game, detail.lanes);
    await loadRestoredSourceShotState(game, detail, { exact: isRunning });
    if (isRunning && hasFrozenSourceShotLane(game)) await prepareRestoredSourceShotCaptures(game);
    if (isRunning) requireExactRestoredHardware(game, detail);
  } catch (error) {
    if (game.disposed) return;
    logFailure('take a restored game back', error);
    game.recoveryPending(recoveryReason);
    game.phase = 'error';
    game.errorMessage = `Не удалось восстановить RAM-буфер Palvex: ${messageOf(error)}`;
    game.notify();
    return;
  }
  if (game.disposed) return;
  game.recoveryDone();
  game.phase = isRunning ? 'running' : 'paused';
  if (isRunning) game.pauseRequested = false;
  game.errorMessage = undefined;
  observeShotTelemetry(game);
  startTicker(game);
  game.notify();
}
