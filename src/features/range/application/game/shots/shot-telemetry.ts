import { RangeApiException } from '@/core/api';
import { unawaited } from '@/core/log';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import { GameStatus, type RangeGameDetail, type ShotEvent } from '@/features/range/domain';
import type { GameContext, LaunchConfiguration } from '../game-runtime';
import { type RangeShotTelemetryReading, RangeShotTelemetryRecorder } from './recorder/shot-telemetry-recorder';

/** Without an ownership key nothing can be stored, so there is no recorder and no game. */
export function createRecorder(game: GameContext): RangeShotTelemetryRecorder | undefined {
  const { operations, ownershipKey, retainTargetSourceShot, shotCheckpointStore } = game.collaborators;
  if (ownershipKey === undefined) return undefined;
  return new RangeShotTelemetryRecorder({
    ...operations.scope,
    shotOwnershipKey: ownershipKey,
    now: () => game.now(),
    retainTargetSourceShot,
    checkpointStore: shotCheckpointStore,
    sink: hasShotStorage(game) ? (shot) => storeShot(game, shot) : undefined,
  });
}

/** Shots need a place to go: this console's own store of games, or the queue towards the server. */
export function hasShotStorage(game: GameContext): boolean {
  return game.collaborators.offlineGameGateway !== undefined || game.outbox !== undefined;
}

export async function storeShot(
  game: GameContext,
  shot: {
    readonly organizationId: string;
    readonly locationId: string;
    readonly gameId: string;
    readonly event: ShotEvent;
  },
): Promise<void> {
  if (game.ownsOffline(shot.gameId)) {
    await game.collaborators.offlineGameGateway?.appendShot({ event: shot.event, gameId: shot.gameId });
    return;
  }
  if (!game.outbox) {
    throw new RangeApiException({
      code: 'local_queue_unavailable',
      message: 'Локальная очередь статистики ещё не готова.',
    });
  }
  await game.outbox.enqueueShot(shot);
}

export function isRecording(game: GameContext): boolean {
  return game.recorder?.isRecording === true;
}

/** Hands on what the boards show now. Completes at once: the recorder keeps its own order. */
export function observeShotTelemetry(game: GameContext): void {
  const { activeGame, recorder } = game;
  if (!activeGame || !recorder?.isRecording) return;
  recorder.observe({
    detail: activeGame,
    elapsedMs: game.displayTimer?.elapsedMilliseconds ?? 0,
    readings: telemetryReadings(game, activeGame),
  });
}

/** After its end a game hears nothing more: its boards may serve the next one. */
export function isOver({ phase, activeGame }: GameContext): boolean {
  return phase === 'finished' || !activeGame || GameStatus.isTerminal(activeGame.game.status);
}

/** By server device. With a launch the counters are those that are about to be written. */
export function telemetryReadings(
  game: GameContext,
  detail: RangeGameDetail,
  launch?: LaunchConfiguration,
): ReadonlyMap<string, RangeShotTelemetryReading> {
  const readings = new Map<string, RangeShotTelemetryReading>();
  for (const { deviceId } of detail.lanes) {
    const board = game.boardOf(deviceId);
    if (board) readings.set(deviceId, readingOf(game, board, launch));
  }
  return readings;
}

function readingOf(game: GameContext, board: KeloDeviceSnapshot, launch?: LaunchConfiguration) {
  const limits = launch ? launch.lanes.find(({ bleId }) => bleId === board.id) : board.limits;
  return {
    observedAt: game.now(),
    odometer: board.statistics?.totalShots,
    remainingShots: limits?.shots,
    remainingTimeSeconds: limits?.timeSeconds,
    batteryMv: batteryMv(board),
    statistics: board.statistics,
    sourceRamAvailable: game.sourceShots.captureBoards.has(board.id),
  };
}

export function batteryMv(board: KeloDeviceSnapshot | undefined): number | undefined {
  return board?.statistics?.batteryMv || undefined;
}

/** Somebody else may deliver the game now; nobody waits for it. */
export function notifyLocalGameQueued(game: GameContext): void {
  unawaited(game.collaborators.onLocalGameQueued(), 'start offline game synchronization');
}
