import { unlimited } from '@/features/devices/domain';
import type { RangeGameDetail, RangeServerGameLane } from '@/features/range/domain';
import type { GameRuntime } from '../game-runtime';
import type { DeviceStates } from '../state/remainders';

export interface LimitCompletion {
  /** The finish rule is met on every lane of the game. */
  readonly everyLaneComplete: boolean;
  readonly anyOutOfShots: boolean;
  readonly anyOutOfTime: boolean;
}

/**
 * Judges a game by what its boards have left, given by server device, and by its clock while that runs. A board counts
 * the seconds from the first shot on, so it decides where it plays alone; players of a duel share the clock.
 */
export function limitCompletion(
  game: GameRuntime,
  detail: RangeGameDetail,
  left: DeviceStates,
  { isStopped = false } = {},
): LimitCompletion {
  const timeIsOver = !isStopped && game.clock.remainingMs === 0;
  const lanes = detail.lanes.map((lane) =>
    laneCompletion(game, detail, { lane, left: left.get(lane.deviceId), timeIsOver, isStopped }),
  );
  return {
    everyLaneComplete: lanes.length > 0 && lanes.every(({ complete }) => complete),
    anyOutOfShots: lanes.some(({ outOfShots }) => outOfShots),
    anyOutOfTime: lanes.some(({ outOfTime }) => outOfTime),
  };
}

/** By what was stored when the game was last stopped or corrected. */
export function storedLimitsCompleteGame(game: GameRuntime, detail: RangeGameDetail): boolean {
  const { stored } = game.remainders;
  return stored !== undefined && limitCompletion(game, detail, stored, { isStopped: true }).everyLaneComplete;
}

/** A counter without a limit stands at 255, so it never runs out. */
function laneCompletion(
  game: GameRuntime,
  detail: RangeGameDetail,
  {
    lane,
    left,
    timeIsOver,
    isStopped,
  }: {
    readonly lane: RangeServerGameLane;
    readonly left: ReturnType<DeviceStates['get']>;
    readonly timeIsOver: boolean;
    readonly isStopped: boolean;
  },
) {
  const shotLimit = configuredShotLimit(game, detail, lane);
  const timeLimitMs = configuredTimeLimitMs(game, detail, lane);
  const countsAlone = detail.lanes.length === 1 && left !== undefined && left.remainingTimeSeconds !== unlimited;
  const gameTimeIsOver = timeIsOver && !countsAlone && timeLimitMs === totalTimeMs(game, detail);
  const outOfShots = shotLimit !== undefined && left?.remainingShots === 0;
  const outOfTime = timeLimitMs !== undefined && (left?.remainingTimeSeconds === 0 || gameTimeIsOver);
  const isDone = outOfShots || outOfTime;
  const isComplete = {
    firstLimit: isDone,
    // Without seconds nobody can fire the rest. While they run, shots can still be added.
    bothLimits: isStopped || timeLimitMs === undefined ? isDone : outOfTime,
    manual: false,
  };
  return { outOfShots, outOfTime, complete: isComplete[detail.game.finishRule] };
}

function configuredShotLimit(game: GameRuntime, detail: RangeGameDetail, lane: RangeServerGameLane) {
  return (
    lane.effectiveShotLimit ??
    lane.shotLimit ??
    draftLane(game, lane.deviceId)?.limits.shotLimit ??
    raised(detail.game.shotLimit, detail.game.extraShotsGranted) ??
    game.played.draft?.rules.shotLimit
  );
}

function configuredTimeLimitMs(game: GameRuntime, detail: RangeGameDetail, lane: RangeServerGameLane) {
  return (
    lane.effectiveTimeLimitMs ??
    lane.timeLimitMs ??
    draftLane(game, lane.deviceId)?.limits.timeLimitMs ??
    totalTimeMs(game, detail)
  );
}

function totalTimeMs({ played }: GameRuntime, { game }: RangeGameDetail): number | undefined {
  return raised(game.timeLimitMs, game.extraTimeGrantedMs) ?? played.draft?.rules.timeLimitMs;
}

export function draftLane({ played }: GameRuntime, serverDeviceId: string) {
  return played.draft?.lanes.find(({ deviceId }) => deviceId === serverDeviceId);
}

function raised(limit: number | undefined, by: number): number | undefined {
  return limit === undefined ? undefined : limit + by;
}
