import { logFailure } from '@/core/log';
import { isConnected } from '@/features/devices/domain';
import { matchBleDevices } from './boards';
import { drainPendingSourceShotEvents, refreshCaptureBoards } from './captures';
import type { GameContext } from './game-context';
import { isOver, observeShotTelemetry } from './shot-telemetry';

/** Follows the boards of the game and stops it when one of them drops out. Gives the way to stop listening. */
export function watchFleet(game: GameContext): () => void {
  return game.collaborators.fleet.listen(() => fleetChanged(game));
}

function fleetChanged(game: GameContext): void {
  followBoards(game);
  if (game.recovery.pending && game.activeGame) {
    game.background.retryRecovery();
    return;
  }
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

function emergencyReason(game: GameContext): string | undefined {
  for (const bleId of game.bleIdsByDevice.values()) {
    const board = game.board(bleId);
    if (!isConnected(board)) return 'device_disconnected';
    if (game.sourceShots.captureBoards.has(bleId) && board?.sourceShotCapability === 'error') return 'shot_rpc_failure';
  }
  return undefined;
}
