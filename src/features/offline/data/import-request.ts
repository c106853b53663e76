/*
 * Builds the body that hands an ended local game to the server, from the game, its lanes, shots
 * and adjustments. importRequest cuts the list of shots once and gives that same list to the shots
 * field and to laneJson, so the totals of the lanes agree with the shots beside them. ImportStore
 * stores the result as JSON and reads it back for later tries, so a change here reaches only games
 * without a stored request.
 */
import { ifSet } from '@/core/json';
import { formatUtcMilliseconds } from '@/core/time/instant';
import {
  type RangeOfflineLocalGame,
  type RangeOfflineLocalGameDetail,
  type RangeOfflineLocalLane,
  resultsOf,
} from '@/features/offline/domain';
import { FinishRule, type ShotEvent } from '@/features/range/domain';

/** Keeps the request well below two mebibytes; further shots follow the game. */
const maxShots = 1000;

export type ImportRequest = ReturnType<typeof importRequest>;

/** An ended game as the server takes it over. */
export function importRequest({ game, lanes, shotEvents, adjustments }: RangeOfflineLocalGameDetail) {
  // Takes the first 1000 in the order given. Of 1200 shots the last 200 stay out, and
  // ImportStore.complete finds them because their ids are not among the sent ones.
  const shots = shotEvents.slice(0, maxShots);
  return {
    ...game.scope.toParameters(),
    installation_id: game.installationId,
    grant_id: game.grantId,
    game: gameJson(game),
    lanes: lanes.map((lane) => laneJson(lane, shots)),
    shots: shots.map((shot) => shot.toJson()),
    limit_allowance_adjustments: adjustments.map((adjustment) => adjustment.toJson()),
  };
}

function gameJson(game: RangeOfflineLocalGame) {
  return {
    client_game_id: game.clientGameId,
    client_request_id: game.clientRequestId,
    title: game.title,
    game_mode_id: game.gameModeId,
    shot_limit: game.shotLimit,
    time_limit_ms: game.timeLimitMs,
    finish_rule: FinishRule.toWire(game.finishRule),
    countdown_ms: game.countdownMs,
    finance: ifSet(game.priceAmountMinor, (price) => ({ price_amount_minor: price, currency: game.currency })),
    status: game.state,
    created_at: formatUtcMilliseconds(game.createdAt),
    started_at: ifSet(game.startedAt, formatUtcMilliseconds),
    pause_accumulated_ms: game.pauseAccumulatedMs,
    ended_at: ifSet(game.endedAt, formatUtcMilliseconds),
    end_reason: game.endReason,
  };
}

function laneJson(lane: RangeOfflineLocalLane, shots: readonly ShotEvent[]) {
  // Counted anew from the cut list, not taken from the totals that the lane carries: those may
  // cover shots beyond the cut.
  const { shotsCount, hitsCount, scoreTotal } = resultsOf(lane.clientLaneId, shots);
  return {
    client_lane_id: lane.clientLaneId,
    device_id: lane.deviceId,
    lane_number: lane.laneNumber,
    player_id: lane.playerId,
    player_label: lane.playerLabel,
    shot_limit: lane.shotLimit,
    time_limit_ms: lane.timeLimitMs,
    shots_count: shotsCount,
    hits_count: hitsCount,
    score_total: scoreTotal,
  };
}
