import { RangeApiException } from '@/core/api';
import { StateError } from '@/core/errors';

export function lanesEnded(): StateError {
  return new StateError('Управление рубежами уже остановлено.');
}

/** A failure as the lane's card shows it. */
export interface LaneError {
  readonly text: string;
  /** What was in the way may be gone by itself; nobody reads of it then. Absent: until the next command. */
  readonly isOver?: () => boolean;
  /** The server has a game on the lane, though the board is here. */
  readonly isHeldElsewhere?: boolean;
}

/** What the operator reads on the board. */
export function laneErrorText(error: unknown): string {
  if (error instanceof RangeApiException || error instanceof StateError) return error.message;
  return 'Не удалось выполнить игровую команду на рубеже.';
}
