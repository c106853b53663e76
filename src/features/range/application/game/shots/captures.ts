import { RangeApiException } from '@/core/api';
import { tryAll } from '@/core/async';
import { messageOf, StateError } from '@/core/errors';
import { logFailure, unawaited } from '@/core/log';
import { type KeloSourceShotEvent, KeloSourceShotSessionLostException } from '@/features/devices/domain';
import type { RangeGameDetail } from '@/features/range/domain';
import type { GameContext, LaunchConfiguration } from '../game-runtime';
import type { RangeShotTelemetryRecorder } from './recorder/shot-telemetry-recorder';
import { batteryMv } from './shot-telemetry';

/*
 * Boards that keep their shots in memory are read from there: a session is opened before the limits are written, each
 * shot is stored before the board may forget it, and the session is closed after the board was blocked.
 */

// --- Start

/** Decides for the whole game how each lane's shots are read. */
export function freezeSourceShotModes(game: GameContext, { bleIdsByDevice }: LaunchConfiguration): void {
  const { sourceShots } = game;
  sourceShots.forget();
  for (const [serverDeviceId, bleId] of bleIdsByDevice) {
    const keepsShots = game.board(bleId)?.sourceShotCapability === 'available';
    if (keepsShots) sourceShots.captureBoards.add(bleId);
    sourceShots.telemetryModes.set(serverDeviceId, keepsShots ? 'sourceRamV2' : 'legacyOdo');
  }
}

export function hasFrozenSourceShotLane({ sourceShots }: GameContext): boolean {
  return [...sourceShots.telemetryModes.values()].includes('sourceRamV2');
}

/** The boards of the lanes that are read from memory, as they are connected now. */
export function refreshCaptureBoards(
  game: GameContext,
  { lanes }: RangeGameDetail,
  { requireConnected }: { readonly requireConnected: boolean },
): void {
  const { telemetryModes, captureBoards } = game.sourceShots;
  const boards: string[] = [];
  for (const { deviceId } of lanes) {
    const mode = telemetryModes.get(deviceId);
    if (!mode) throw new StateError(`Источник телеметрии рубежа ${deviceId} не зафиксирован`);
    if (mode !== 'sourceRamV2') continue;
    const bleId = game.bleIdsByDevice.get(deviceId);
    if (bleId !== undefined) boards.push(bleId);
    if (!requireConnected) continue;
    if (bleId === undefined) throw new StateError(`Плата source-рубежа ${deviceId} не подключена`);
    if (game.board(bleId)?.sourceShotCapability !== 'available') {
      throw new StateError(`RPC source-рубежа ${deviceId} ещё не подтверждён`);
    }
  }
  captureBoards.clear();
  for (const bleId of boards) captureBoards.add(bleId);
}

/** Opens new sessions on the blocked boards. */
export async function prepareSourceShotCaptures(game: GameContext, { lanes }: LaunchConfiguration): Promise<void> {
  const { sourceShots, collaborators } = game;
  sourceShots.expectedCaptures.clear();
  sourceShots.boundCaptures.clear();
  sourceShots.prepared = false;
  sourceShots.active = false;
  sourceShots.isLeftUnread = false;
  const boards = new Set(lanes.map(({ bleId }) => bleId).filter((bleId) => sourceShots.captureBoards.has(bleId)));
  await Promise.all(
    [...boards].map(async (deviceId) => {
      if (await collaborators.fleet.prepareSourceShotCapture({ deviceId })) return;
      throw new RangeApiException({
        code: 'shot_rpc_unavailable',
        message: 'Источник точных выстрелов Palvex пропал до установки лимитов.',
        statusCode: 409,
      });
    }),
  );
}

/** The boards are armed: what they have fired already is stored. Should that fail, it is still taken up at the end. */
export async function activateNewSourceShotCaptures(game: GameContext, detail: RangeGameDetail): Promise<void> {
  const { sourceShots } = game;
  if (sourceShots.captureBoards.size === 0) return;
  await drainSourceShotCaptures(game);
  await sourceShots.writes.idle();
  await bindCurrentSourceShotCaptures(game, detail);
  await requireSourceShotEventsDurable(game);
}

/** Ties each lane to the session that its board records now. It must not change for the rest of the session. */
export async function bindCurrentSourceShotCaptures(game: GameContext, detail: RangeGameDetail): Promise<void> {
  const recorder = requireRecorder(game);
  const { telemetryModes, boundCaptures } = game.sourceShots;
  for (const { deviceId: serverDeviceId } of detail.lanes) {
    if (telemetryModes.get(serverDeviceId) !== 'sourceRamV2') continue;
    const bleId = game.bleIdsByDevice.get(serverDeviceId);
    const capture = bleId && game.collaborators.fleet.currentSourceShotCapture(bleId);
    if (!capture) throw new StateError(`Плата ${serverDeviceId} не вернула точную RAM-сессию`);
    const bound = boundCaptures.get(serverDeviceId);
    if (bound && bound.sessionKey !== capture.sessionKey) {
      throw new StateError(`Плата ${serverDeviceId} сменила RAM-сессию`);
    }
    await recorder.bindSourceCapture({ capture, detail, serverDeviceId });
    boundCaptures.set(serverDeviceId, capture);
  }
}

export function requireRecorder({ recorder }: GameContext): RangeShotTelemetryRecorder {
  if (!recorder?.isRecording) throw new StateError('Локальная очередь выстрелов ещё не готова');
  return recorder;
}

// --- Shots

/** Stores the shot as soon as those before it are stored. What arrives meanwhile is stored together. */
export function queueSourceShotEvent(game: GameContext, event: KeloSourceShotEvent): void {
  const { queuedKeys, waiting, writes } = game.sourceShots;
  if (game.disposed || queuedKeys.has(event.captureKey)) return;
  queuedKeys.add(event.captureKey);
  waiting.push(event);
  if (waiting.length > 1) return;
  const writing = writes.run(async () => {
    await Promise.all(waiting.splice(0).map((shot) => storeOrStop(game, shot)));
  });
  unawaited(writing, 'store the shots of a game');
}

/** A lane whose shots cannot be stored must not fire any more. */
async function storeOrStop(game: GameContext, event: KeloSourceShotEvent): Promise<void> {
  try {
    await storeSourceShotEvent(game, event);
  } catch (error) {
    if (game.disposed) return;
    logFailure(`persist Palvex shot ${event.captureKey}`, error);
    game.errorMessage = 'Не удалось надёжно сохранить выстрел Palvex. Рубеж будет заблокирован.';
    game.notify();
    if (game.phase === 'running' && !game.emergencyStopRunning) {
      game.background.emergencyStop('local_statistics_failure');
    }
  } finally {
    game.sourceShots.queuedKeys.delete(event.captureKey);
  }
}

/** The fleet offers a shot again until it is confirmed, so one that does not belong here now is simply left. */
async function storeSourceShotEvent(game: GameContext, event: KeloSourceShotEvent): Promise<void> {
  const { activeGame: detail, recorder, sourceShots, collaborators } = game;
  const bleId = event.transportDeviceId;
  if (!detail || !sourceShots.active || !sourceShots.captureBoards.has(bleId) || !recorder?.isRecording) return;
  const lane = detail.lanes.find(({ deviceId }) => game.bleIdsByDevice.get(deviceId) === bleId);
  if (!lane) return;
  const bound = sourceShots.boundCaptures.get(lane.deviceId);
  if (!bound?.ownsEvent(event)) return;
  if (!event.serverClockAnchored) throw new StateError('Выстрел Palvex не привязан к серверным часам');

  const serverDeviceId = lane.deviceId;
  await recorder.recordSourceShot({ batteryMv: batteryMv(game.board(bleId)), detail, event, serverDeviceId });
  collaborators.fleet.confirmSourceShotProcessed(bleId, event.captureKey);
  const current = collaborators.fleet.currentSourceShotCapture(bleId);
  if (current?.sessionKey === bound.sessionKey) sourceShots.boundCaptures.set(serverDeviceId, current);
}

/** Takes up the shots that were read and not yet stored. */
export function drainPendingSourceShotEvents(game: GameContext): void {
  if (game.disposed || !game.activeGame || !game.recorder?.isRecording) return;
  for (const bleId of game.sourceShots.captureBoards) {
    for (const event of game.collaborators.fleet.pendingSourceShotEvents(bleId)) queueSourceShotEvent(game, event);
  }
}

/** Fails unless every shot that was read is stored. */
export async function requireSourceShotEventsDurable(game: GameContext): Promise<void> {
  const { sourceShots, collaborators } = game;
  drainPendingSourceShotEvents(game);
  await sourceShots.writes.idle();
  try {
    await game.recorder?.drain();
  } catch (error) {
    logFailure('store the shots of a game', error);
  }
  const isPending = (bleId: string) => collaborators.fleet.pendingSourceShotEvents(bleId).length > 0;
  if (game.recorder?.hasFailed || [...sourceShots.captureBoards].some(isPending)) {
    throw new StateError('Не все события Palvex поставлены в локальную очередь');
  }
}

/** Reads now what the boards hold, instead of waiting for the fleet's next turn. */
export async function drainSourceShotCaptures(game: GameContext): Promise<void> {
  const boards = [...game.sourceShots.captureBoards];
  const failures = await tryAll(
    boards.map((bleId) => () => game.collaborators.fleet.drainSourceShotBuffer(bleId)),
    'parallel',
  );
  drainPendingSourceShotEvents(game);
  throwCaptureFailures(failures, boards.length, 'Не удалось прочитать RAM-буфер Palvex');
}

// --- End

/** After the boards were blocked: reads and stores their last shots and ends the sessions. */
export async function finishSourceShotCaptures(game: GameContext): Promise<void> {
  const { sourceShots, collaborators } = game;
  const boards = [...sourceShots.captureBoards];
  const failures = await tryAll(
    boards.map((bleId) => () => collaborators.fleet.finishSourceShotCapture(bleId)),
    'parallel',
  );
  failures.push(...(await tryAll([() => requireSourceShotEventsDurable(game)], 'series')));
  throwCaptureFailures(failures, boards.length, 'Не удалось завершить чтение RAM-буфера Palvex');
  sourceShots.active = false;
  sourceShots.prepared = false;
  sourceShots.boundCaptures.clear();
}

/**
 * A lost session reaches the caller as such when it cannot be mistaken: shots are gone for good, or every board has
 * forgotten its session and nothing else went wrong, so that the missing shots may be counted. When only some boards
 * have, the loss is the cause of the error.
 */
export function throwCaptureFailures(failures: readonly unknown[], boards: number, prefix: string): void {
  if (failures.length === 0) return;
  const lost = failures.filter((failure) => failure instanceof KeloSourceShotSessionLostException);
  const beyondRecovery = lost.find(({ kind }) => kind !== 'noSession');
  if (beyondRecovery) throw beyondRecovery;
  if (lost.length === boards && failures.length === boards) throw lost[0];
  const cause = lost.length === failures.length ? lost[0] : undefined;
  throw new StateError(`${prefix}: ${messageOf(failures[0])}`, { cause });
}
