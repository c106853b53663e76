import { logFailure, unawaited } from '@/core/log';
import { hasLiveLimits, isConnected, type KeloDeviceSnapshot } from '@/features/devices/domain';
import { matchBleDevices } from './game-boards';
import type { GameContext } from './game-runtime';
import { drainPendingSourceShotEvents, refreshCaptureBoards } from './shots/captures';
import { isOver, observeShotTelemetry } from './shots/shot-telemetry';
import { persistKnownBoardLimits } from './stored-game';

/** Follows the boards of the game and stops it when one of them drops out. Gives the way to stop listening. */
export function watchFleet(game: GameContext): () => void {
  return game.collaborators.fleet.listen(() => fleetChanged(game));
}

function fleetChanged(game: GameContext): void {
  followBoards(game);
  if (game.recovery.pending && game.activeGame) game.background.retryRecovery();
  if (mustStandBlocked(game)) blockReturnedBoards(game);
  if (game.recovery.pending) return;
  if (game.phase !== 'running' || game.emergencyStopRunning) return;
  const reason = emergencyReason(game);
  if (reason) game.background.emergencyStop(reason);
  else game.background.checkLimits();
}

function followBoards(game: GameContext): void {
  const { activeGame, sourceShots } = game;
  if (!activeGame) return;
  game.bleIdsByDevice = matchBleDevices(game, activeGame.lanes);
  if (sourceShots.telemetryModes.size > 0) {
    try {
      refreshCaptureBoards(game, activeGame, { requireConnected: false });
    } catch (error) {
      logFailure('follow the boards whose memory is read', error);
    }
  }
  if (isOver(game)) return;
  drainPendingSourceShotEvents(game);
  observeShotTelemetry(game);
}

/** The game was stopped. One that is being restored decides about its boards itself. */
function mustStandBlocked(game: GameContext): boolean {
  const { pending, reason } = game.recovery;
  const isRestored =
    reason === 'volatile_shot_buffer_recovery_pending' || reason === 'restored_terminal_recovery_pending';
  if (isOver(game) || isRestored || game.restores.busy || game.emergencyStopRunning) return false;
  return game.boardsLocked || pending;
}

/**
 * A board comes back armed when only its link was lost, and unlocked when it was switched off and on. Nobody may shoot
 * with it while the game's other boards or the operator are awaited.
 */
function blockReturnedBoards(game: GameContext): void {
  const isArmed = (board: KeloDeviceSnapshot | undefined) =>
    board?.phase === 'ready' && hasLiveLimits(board) && !board.requiresSafetyStop;
  const armed = [...game.bleIdsByDevice.values()].filter((bleId) => isArmed(game.board(bleId)));
  if (armed.length === 0) return;
  unawaited(persistKnownBoardLimits(game, { blockedByConsole: true }), 'keep what the boards have left');
  for (const bleId of armed) game.collaborators.fleet.blockWhenReached(bleId);
}

function emergencyReason(game: GameContext): string | undefined {
  for (const bleId of game.bleIdsByDevice.values()) {
    const board = game.board(bleId);
    if (!isConnected(board)) return 'device_disconnected';
    if (game.sourceShots.captureBoards.has(bleId) && board?.sourceShotCapability === 'error') return 'shot_rpc_failure';
  }
  return undefined;
}
