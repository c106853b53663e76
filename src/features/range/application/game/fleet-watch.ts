import { logFailure } from '@/core/log';
import { hasLiveLimits, isConnected, type KeloDeviceSnapshot, serialKey } from '@/features/devices/domain';
import type { GameRuntime } from './game-runtime';
import { type StopReason, stopRule } from './recovery';
import { observeShotTelemetry } from './shots/shot-telemetry';

/** Follows the boards of the game and stops it when one of them drops out. Gives the way to stop listening. */
export function watchFleet(game: GameRuntime): () => void {
  const { fleet } = game.collaborators;
  let seen: ReadonlySet<KeloDeviceSnapshot> = new Set();
  let wasPlayedOn = false;
  return fleet.listen(() => {
    const changed = fleet.devices.filter((board) => !seen.has(board));
    seen = new Set(fleet.devices);
    // Eight lanes that fire tell all eight games of each other some hundred times a second.
    if (wasPlayedOn && isPlayedOn(game) && changed.length > 0 && !changed.some((board) => isOfGame(game, board)))
      return;
    fleetChanged(game);
    wasPlayedOn = isPlayedOn(game);
  });
}

/** Nothing is awaited: only its own boards can change anything. */
function isPlayedOn({ played, recovery }: GameRuntime): boolean {
  return played.phase === 'running' && !recovery.isPending && !recovery.isStopping;
}

function isOfGame({ played }: GameRuntime, { serialNumber }: KeloDeviceSnapshot): boolean {
  const serial = serialKey(serialNumber);
  return played.detail?.lanes.some((lane) => serialKey(lane.serialNumber) === serial) ?? false;
}

function fleetChanged(game: GameRuntime): void {
  followBoards(game);
  if (game.recovery.isPending) {
    game.remainders.keepPlayed();
    game.background.retryRecovery();
  }
  if (mustStandBlocked(game)) blockReturnedBoards(game);
  if (game.recovery.isPending) return;
  if (game.played.phase !== 'running' || game.recovery.isStopping) return;
  const reason = boardTrouble(game);
  if (reason) game.background.emergencyStop(reason);
  else game.background.checkLimits();
}

function followBoards(game: GameRuntime): void {
  const { played, captures } = game;
  if (!played.detail) return;
  game.boards.follow();
  game.counters.follow();
  if (captures.areDecided) {
    try {
      captures.follow(played.detail);
    } catch (error) {
      logFailure('follow the boards whose memory is read', error);
    }
  }
  if (played.isOver) return;
  game.intake.takePending();
  observeShotTelemetry(game);
}

/** The game was stopped. One that is being restored decides about its boards itself. */
function mustStandBlocked({ played, recovery, boards }: GameRuntime): boolean {
  const isRestored = recovery.reason !== undefined && stopRule(recovery.reason).retry !== 'stop';
  const isAtWork = recovery.restores.busy || recovery.isStopping || boards.areBeingLocked;
  if (played.isOver || isRestored || isAtWork) return false;
  return boards.areLocked || recovery.isPending;
}

/**
 * A board comes back armed when only its link was lost, and unlocked when it was switched off and on. Nobody may shoot
 * with it while the game's other boards or the operator are awaited.
 */
function blockReturnedBoards({ boards, collaborators }: GameRuntime): void {
  const isArmed = (board: KeloDeviceSnapshot | undefined) => hasLiveLimits(board) && !board?.requiresSafetyStop;
  const armed = [...boards.byDevice.values()].filter((bleId) => isArmed(boards.board(bleId)));
  if (armed.length === 0) return;
  for (const bleId of armed) collaborators.fleet.blockWhenReached(bleId);
}

/** Why the game cannot be played on. Asked for each change of a board, and while the game runs: it may have waited for an end that failed. */
export function boardTrouble({ boards, captures }: GameRuntime): StopReason | undefined {
  for (const bleId of boards.byDevice.values()) {
    const board = boards.board(bleId);
    if (!isConnected(board)) return 'device_disconnected';
    if (captures.boards.has(bleId) && board?.sourceShotCapability === 'error') return 'shot_rpc_failure';
  }
  return undefined;
}
