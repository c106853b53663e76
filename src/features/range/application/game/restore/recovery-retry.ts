import type { Work } from '@/core/async';
import { unawaited } from '@/core/log';
import type { GameRuntime } from '../game-runtime';
import { stopRule } from '../recovery';
import { retryRestoredCapture } from './restored-captures';
import { settle, showSettlingFailure } from './restored-end';
import { boardsAreReadyForRecovery } from './restored-hardware';

/** Tries a pending recovery once each time all boards of the game have become ready. */
export function maybeRetryTerminalRecovery(game: GameRuntime): void {
  const { recovery } = game;
  const { detail } = game.played;
  const { reason } = recovery;
  if (game.disposed || !reason || !detail) return;
  // Also during an attempt: it may fail because of that.
  if (!boardsAreReadyForRecovery(game, detail)) {
    recovery.armRetry();
    return;
  }
  if (recovery.isStopping || recovery.retries.busy || !recovery.takeRetry()) return;
  const retries = {
    stop: () => game.background.emergencyStop(reason),
    settleRestored: () => retryUnawaited(game, () => retryRestoredEnd(game, detail.game.id)),
    readRestored: () => retryReadingRestored(game),
  };
  retries[stopRule(reason).retry]();
}

/** Also when something else than a board was missing. */
export function retryReadingRestored(game: GameRuntime): void {
  if (!game.disposed && !game.recovery.retries.busy) retryUnawaited(game, () => retryRestoredCapture(game));
}

function retryUnawaited(game: GameRuntime, retry: Work<void>): void {
  const retrying = game.recovery.retries.run(() => game.operations.schedule(retry, { waits: true }));
  unawaited(retrying, 'take a restored game back');
}

async function retryRestoredEnd(game: GameRuntime, gameId: string): Promise<void> {
  const { restoredEnd } = game.recovery;
  const { detail } = game.played;
  if (!restoredEnd || detail?.game.id !== gameId) return;
  try {
    await settle(game, detail, restoredEnd);
  } catch (error) {
    if (game.disposed || game.played.detail?.game.id !== gameId) return;
    showSettlingFailure(game, error, restoredEnd);
  }
}
