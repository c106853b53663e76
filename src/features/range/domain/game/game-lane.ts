/*
 * Holds one lane of a game with its player, board, limits, allowances and results, and derives
 * changed copies of it. Server JSON and the `with...` methods all end in the one constructor, so
 * every copy is checked again and its count of limit adjustments is worked out anew. Allowances
 * come in two ways: one at a time, added to what is there, or as an overlay of totals that
 * replaces it. The game's status reaches a lane through `laneStatusAfter`.
 */
import { Fields, recordFamily } from '@/core/json';
import {
  type InitOf,
  instantOpt,
  int,
  intOpt,
  kept,
  optional,
  publicId,
  record,
  text,
  textOpt,
  withDefault,
} from '@/core/record';
import { limitAdjustmentCount, readAllowances, type StatisticsOverlay, withAllowanceAdded } from './allowances';
import { type GameStatus, RangeGameLaneStatus } from './game-status';

const dayMs = 86_400_000;
const maxCount = 2_147_483_647;
/**
 * Shared by shots, hits and score. The score is read with `realOpt`, so an integer check here
 * would not suit it.
 */
const count = withDefault(kept<number>(), 0);
const adjustments = withDefault(int(0, maxCount), 0);

const LaneFields = record({
  id: publicId,
  playerId: optional(publicId),
  playerName: textOpt(190),
  playerLabel: textOpt(190),
  startedAt: instantOpt,
  endedAt: instantOpt,
  deviceId: publicId,
  serialNumber: text(128),
  deviceDisplayName: text(190),
  laneNumber: int(1, 10_000),
  shotLimit: intOpt(1, 1_000_000),
  timeLimitMs: intOpt(100, dayMs),
  extraShotsGranted: withDefault(int(0, 1_000_000), 0),
  shotAllowanceAdjustmentCount: adjustments,
  effectiveShotLimit: intOpt(1, 2_000_000),
  extraTimeGrantedMs: withDefault(int(0, dayMs), 0),
  timeAllowanceAdjustmentCount: adjustments,
  limitAllowanceAdjustmentCount: adjustments,
  effectiveTimeLimitMs: intOpt(1, dayMs),
  status: kept<RangeGameLaneStatus>(),
  shotsCount: count,
  hitsCount: count,
  scoreTotal: count,
});

/** One lane of a game: who plays on which board, with which limits and results. */
export class RangeServerGameLane extends LaneFields {
  constructor(init: InitOf<typeof LaneFields>) {
    super({ ...init, limitAllowanceAdjustmentCount: limitAdjustmentCount(init) });
  }

  /**
   * The `satisfies` clause makes the compiler demand a value for each field, also the optional
   * ones. Without it a forgotten key would compile and its value would silently be missing or 0.
   */
  static fromJson(json: unknown): RangeServerGameLane {
    const f = new Fields(json, recordFamily, 'lane');
    return new RangeServerGameLane({
      id: f.text('id'),
      playerId: f.textOpt('player_id'),
      playerName: f.textOpt('player_name'),
      playerLabel: f.textOpt('player_label'),
      laneNumber: f.int('lane_number'),
      status: RangeGameLaneStatus.fromWire(f.text('status')),
      shotLimit: f.intOpt('shot_limit'),
      timeLimitMs: f.intOpt('time_limit_ms'),
      startedAt: f.timeOpt('started_at'),
      endedAt: f.timeOpt('ended_at'),
      shotsCount: f.intOpt('shots_count'),
      hitsCount: f.intOpt('hits_count'),
      scoreTotal: f.realOpt('score_total'),
      ...readAllowances(f),
      effectiveShotLimit: f.intOpt('effective_shot_limit'),
      effectiveTimeLimitMs: f.intOpt('effective_time_limit_ms'),
      deviceId: f.text('device_id'),
      serialNumber: f.text('serial_number'),
      deviceDisplayName: f.text('display_name'),
    } satisfies Record<keyof InitOf<typeof LaneFields>, unknown>);
  }

  /**
   * Builds on the effective limit when there is one, so allowances add up: a limit of 20 becomes
   * 23 with 3 shots and 25 with 2 more. The order of the spreads matters, as the later entries
   * have to override the copied ones.
   */
  withLimitAllowanceAdded(shots: number, timeMs: number): RangeServerGameLane {
    return new RangeServerGameLane({
      ...this,
      ...withAllowanceAdded(this, shots, timeMs),
      effectiveShotLimit: raised(this.effectiveShotLimit ?? this.shotLimit, shots),
      effectiveTimeLimitMs: raised(this.effectiveTimeLimitMs ?? this.timeLimitMs, timeMs),
    });
  }

  withGameStatus(status: GameStatus): RangeServerGameLane {
    return new RangeServerGameLane({ ...this, status: laneStatusAfter(this.status, status) });
  }

  /**
   * The overlay brings totals, so the effective limits are counted from the plain ones: 20 with 5
   * extra shots gives 25, even if 23 stood there before. Applying the same overlay twice changes
   * nothing more. Without a plain limit the present effective one is kept.
   */
  withStatisticsOverlay(overlay: StatisticsOverlay): RangeServerGameLane {
    return new RangeServerGameLane({
      ...this,
      ...overlay,
      effectiveShotLimit: raised(this.shotLimit, overlay.extraShotsGranted) ?? this.effectiveShotLimit,
      effectiveTimeLimitMs: raised(this.timeLimitMs, overlay.extraTimeGrantedMs) ?? this.effectiveTimeLimitMs,
    });
  }
}

/**
 * No limit stays no limit: treating it as 0 would turn an unlimited lane into one that ends after
 * its extra shots.
 */
function raised(limit: number | undefined, by: number): number | undefined {
  return limit === undefined ? undefined : limit + by;
}

function laneStatusAfter(lane: RangeGameLaneStatus, game: GameStatus): RangeGameLaneStatus {
  switch (game) {
    case 'running':
      // Lanes that have finished or were cancelled must not start again when the game resumes.
      return lane === 'ready' || lane === 'paused' ? 'running' : lane;
    case 'paused':
      // A lane that is still ready stays so during a pause; `running` picks it up from there as
      // well.
      return lane === 'running' ? 'paused' : lane;
    case 'finished':
      // Ends every lane except a cancelled one, whatever state it was in.
      return lane === 'cancelled' ? 'cancelled' : 'finished';
    case 'cancelled':
      // This overrides even a lane that had already finished.
      return 'cancelled';
    // Any other status of the game says nothing about its lanes.
    default:
      return lane;
  }
}
