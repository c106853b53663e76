import { unawaited } from '@/core/log';
import type { RangeGameDetail } from '@/features/range/domain';
import type { GameContext } from '../game-runtime';
import { retryRestoredSourceShotCaptureUnawaited } from './restored-captures';
import { settle, showSettlingFailure } from './restored-end';
import { boardsAreReadyForRecovery } from './restored-hardware';

/** Tries a pending recovery once each time all boards of the game have become ready. */
export function maybeRetryTerminalRecovery(game: GameContext): void {
  const { activeGame, recovery } = game;
  if (game.disposed || game.emergencyStopRunning || game.recoveryRetries.busy || !recovery.pending || !activeGame)
    return;
  if (!boardsAreReadyForRecovery(game, activeGame)) {
    recovery.retryArmed = true;
    return;
  }
  if (!recovery.retryArmed) return;
  recovery.retryArmed = false;
  switch (recovery.reason) {
    case 'restored_terminal_recovery_pending':
      unawaited(retryRestoredEnd(game, activeGame), 'retry the end of a restored game');
      return;
    case 'volatile_shot_buffer_recovery_pending':
      retryRestoredSourceShotCaptureUnawaited(game);
      return;
    default:
      game.background.emergencyStop(recovery.reason ?? 'device_disconnected');
  }
}

function retryRestoredEnd(game: GameContext, { game: { id } }: RangeGameDetail): Promise<void> {
  return game.recoveryRetries.run(() =>
    game.operations.schedule(
      async () => {
        const { pending, restoredAction: action, forgetToIdle } = game.recovery;
        const detail = game.activeGame;
        if (!pending || !action || detail?.game.id !== id) return;
        try {
          await settle(game, detail, { action, forgetToIdle });
        } catch (error) {
          if (game.disposed || game.activeGame?.game.id !== id) return;
          showSettlingFailure(game, error, { action, forgetToIdle, retryArmed: false });
        }
      },
      { waits: true },
    ),
  );
}
