import { hasRestarted, isZero, type LaneState, lowest } from './armed-counters';

/** What it says of a game that a board of it stands at 0/0. Whoever asks knows who has stopped what. */
export type Zero =
  /** It ran out, unless it was switched off and on. */
  | 'ranOut'
  /** This console has blocked it: the player keeps what he had. */
  | 'stopped'
  /** The game is over, whatever has brought the board there. */
  | 'over';

interface LaneFacts {
  /** Kept when the lane was last armed, stopped or corrected. */
  readonly stored: LaneState | undefined;
  /** By the board, now. */
  readonly shown: LaneState;
  /** The last counters that are beyond doubt, if any. */
  readonly believed: LaneState | undefined;
  readonly mayHaveRestarted: boolean;
  readonly isPaused: boolean;
  readonly zero: Zero;
}

/** The shots and seconds that a lane has left. */
export function leftOnLane({ stored, shown, believed, mayHaveRestarted, isPaused, zero }: LaneFacts): LaneState {
  if (!stored) return shown;
  if (isZero(shown)) {
    const isOver = zero === 'over' || (zero === 'ranOut' && !mayHaveRestarted);
    return isOver ? shown : stored;
  }
  // One that counts again, or shows more than it had, has unlocked itself.
  return isPaused || hasRestarted(stored, shown) ? stored : lowest(stored, believed);
}
