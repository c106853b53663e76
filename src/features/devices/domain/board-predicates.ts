import type { KeloDeviceSnapshot } from './device-snapshot';
import { isBlocked, type KeloLimitsSnapshot } from './limits';

type Board = KeloDeviceSnapshot | undefined;

/*
 * They look alike and differ on purpose: each decides about another safety step, so none may be
 * replaced by its neighbour.
 */

export function isConnected(board: Board): boolean {
  return board?.phase === 'readingInfo' || board?.phase === 'ready';
}

/** Its firmware is being loaded, sent or installed. */
export function isUpdating(board: Board): boolean {
  const phase = board?.firmwareUpdate.phase;
  return phase === 'downloading' || phase === 'transferring' || phase === 'installing';
}

export function hasCanonicalIdleLimits(board: Board): boolean {
  return board?.hasCanonicalIdleLimits === true;
}

/** Connected and blocked, with no doubt left about a write. */
export function isConfirmedStopped(board: Board): boolean {
  return isConnected(board) && isConfirmedZero(board);
}

/** Blocked when it was last read, in whatever phase it is now. */
export function isConfirmedZero(board: Board): boolean {
  return board?.requiresSafetyStop === false && showsZero(board);
}

export function showsZero(board: Board): boolean {
  return board?.limits !== undefined && isBlocked(board.limits);
}

/** It had no shots when it was last read, and has been written to since without an answer. */
export function isZeroInDoubt(board: Board): boolean {
  return board?.limits?.shots === 0 && isInDoubt(board) && !isConnected(board);
}

/** Nothing while nobody knows what the gun allows. */
export function knownLimits(board: KeloDeviceSnapshot): KeloLimitsSnapshot | undefined {
  return board.isSilent || isZeroInDoubt(board) ? undefined : board.limits;
}

/** Known to allow shots now; seconds are not looked at. */
export function mayStillShoot(board: Board): boolean {
  return isConnected(board) && board?.limits !== undefined && board.limits.shots !== 0;
}

/** Known to allow shots, or written to without a confirmation so far. */
export function mayBeArmed(board: Board): boolean {
  return mayStillShoot(board) || (isConnected(board) && isInDoubt(board));
}

function isInDoubt(board: Board): boolean {
  return board?.requiresSafetyStop === true || board?.isArming === true;
}

/** As `mayStillShoot`, but a board that is being armed, or whose limits were never read, is stopped too. */
export function needsStop(board: Board): boolean {
  return isConnected(board) && (board?.limits?.shots !== 0 || board.isArming);
}

export function hasLiveLimits(board: Board): boolean {
  return mayStillShoot(board) && board?.limits?.timeSeconds !== 0;
}

export function hasRecoverableLimits(board: Board): boolean {
  return isConnected(board) && board?.limits !== undefined && !isBlocked(board.limits);
}

/** Exactly one counter ran out. */
export function isHalfExhausted(board: Board): boolean {
  const limits = board?.limits;
  return limits !== undefined && (limits.shots === 0) !== (limits.timeSeconds === 0);
}
