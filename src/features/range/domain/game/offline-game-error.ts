type RangeOfflineGameErrorCode =
  | 'invalid_transition'
  | 'transition_conflict'
  | 'invalid_pause_interval'
  | 'terminal_conflict'
  | 'event_conflict'
  | 'shot_index_conflict'
  | 'lane_mismatch'
  | 'game_not_recording';

/** The store of local games refused a change. The text is for the log, not for the operator. */
export class RangeOfflineGameError extends Error {
  override readonly name = 'RangeOfflineGameError';
  readonly code: RangeOfflineGameErrorCode;

  constructor(code: RangeOfflineGameErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}
