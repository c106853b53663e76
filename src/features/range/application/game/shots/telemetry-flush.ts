import { RangeApiException } from '@/core/api';
import { logFailure, logLine } from '@/core/log';
import type { GameContext, GameOutbox } from '../game-runtime';
import { retryRestoredSourceShotCaptureUnawaited } from '../restore/restored-captures';
import { drainPendingSourceShotEvents, queueSourceShotEvent } from './captures';
import { createRecorder, isOver, observeShotTelemetry, storeShot } from './shot-telemetry';

/** Shots are recorded from now on, until the returned function is called. */
export function openShotTelemetry(game: GameContext): () => void {
  game.recorder = createRecorder(game);
  const leave = game.collaborators.fleet.sourceShotEvents.listen(
    (event) => queueSourceShotEvent(game, event),
    (error) => logLine(`Palvex shot event stream failed: ${error}`, error instanceof Error ? error.stack : ''),
  );
  return () => {
    leave();
    game.recorder?.dispose();
  };
}

/** Shots can be stored from now on; what waited for it goes on. */
export function attachOutbox(game: GameContext, outbox: GameOutbox): void {
  game.outbox = outbox;
  game.recorder?.attachSink((shot) => storeShot(game, shot));
  if (!isOver(game)) {
    drainPendingSourceShotEvents(game);
    observeShotTelemetry(game);
  }
  if (game.recovery.reason === 'volatile_shot_buffer_recovery_pending') retryRestoredSourceShotCaptureUnawaited(game);
}

/** Before a game is paused or ended: every shot fired so far is in durable storage. */
export async function flushShotTelemetry(game: GameContext): Promise<void> {
  const { recorder, sourceShots } = game;
  if (!recorder) return;
  drainPendingSourceShotEvents(game);
  await sourceShots.writes.idle();
  observeShotTelemetry(game);
  try {
    await recorder.drain();
  } catch (error) {
    logFailure('store the shots of a game', error);
    throw new RangeApiException({
      code: 'local_statistics_write_failed',
      message:
        'Не удалось надёжно сохранить статистику. Рубеж остановлен; повторите завершение после проверки памяти устройства.',
    });
  }
}
