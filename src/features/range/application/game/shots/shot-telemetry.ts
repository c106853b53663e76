/*
 * Turns what the boards of a recorded game show into counter readings and hands them to the game's
 * recorder. The readings are keyed by server device, built lane by lane from the board's snapshot
 * or, with a launch, from its planned limits. Observing does not wait for anything, while a flush
 * waits first for the shot intake and then for the recorder.
 */
import { refusal } from '@/core/api';
import { StorageError } from '@/core/errors';
import { logFailure } from '@/core/log';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import type { RangeGameDetail } from '@/features/range/domain';
import type { GameRuntime } from '../game-runtime';
import type { LaunchConfiguration } from '../state/game-boards';
import { batteryMv, type RangeShotTelemetryReading } from './recorder/counter-reading';

/** Hands on what the boards show now. Completes at once: the recorder keeps its own order. */
export function observeShotTelemetry(game: GameRuntime): void {
  const { detail } = game.played;
  const { recorder } = game.records;
  if (!detail || !recorder?.isRecording) return;
  recorder.observe({ detail, elapsedMs: game.clock.elapsedMs, readings: telemetryReadings(game, detail) });
}

/** By server device. With a launch the counters are those that are about to be written. */
export function telemetryReadings(
  game: GameRuntime,
  { lanes }: RangeGameDetail,
  launch?: LaunchConfiguration,
): ReadonlyMap<string, RangeShotTelemetryReading> {
  const readings = new Map<string, RangeShotTelemetryReading>();
  for (const { deviceId } of lanes) {
    const board = game.boards.of(deviceId);
    // With a launch no reading is marked as others', whatever the counters say. A lane without a
    // board gets no entry at all.
    const isOthers = !launch && game.counters.isLeftToOthers(deviceId);
    if (board) readings.set(deviceId, { ...readingOf(game, board, launch), isOthers });
  }
  return readings;
}

function readingOf(
  game: GameRuntime,
  board: KeloDeviceSnapshot,
  launch: LaunchConfiguration | undefined,
): RangeShotTelemetryReading {
  // A launch without a lane for this board leaves both remaining values undefined; the board's
  // present limits are not used instead.
  const limits = launch ? launch.lanes.find(({ bleId }) => bleId === board.id) : board.limits;
  return {
    observedAt: game.now(),
    odometer: board.statistics?.totalShots,
    remainingShots: limits?.shots,
    remainingTimeSeconds: limits?.timeSeconds,
    batteryMv: batteryMv(board),
    statistics: board.statistics,
    sourceRamAvailable: game.captures.boards.has(board.id),
  };
}

/** Before a game is paused or ended: every shot fired so far is in durable storage. */
export async function flushShotTelemetry(game: GameRuntime): Promise<void> {
  const { recorder } = game.records;
  if (!recorder) return;
  // Waiting shots come first, then a last reading, so that the drain covers both.
  await game.intake.idle();
  observeShotTelemetry(game);
  try {
    await recorder.drain();
  } catch (error) {
    logFailure('store the shots of a game', error);
    // A StorageError keeps its own message. Other failures get a text that depends on whether the
    // boards are confirmed stopped.
    if (error instanceof StorageError) throw error;
    throw refusal(
      'local_statistics_write_failed',
      game.boards.areConfirmedStopped
        ? 'Не удалось надёжно сохранить статистику. Рубеж остановлен; повторите завершение после проверки памяти устройства.'
        : 'Не удалось надёжно сохранить статистику. Останавливаем рубеж; проверьте память устройства.',
    );
  }
}
