/*
 * Turns the records of games, lanes, adjustments, modes and players into the snake_case objects of
 * the answers. Sums and effective limits are worked out anew on each call from lanes and
 * adjustments, so there is no stored total to keep in step. The same summing of adjustments serves
 * the whole game and, after filtering, a single lane.
 */
import { person, stamp } from '../kernel';
import type { ServerWorld } from '../world';
import type { SimAdjustment, SimGame, SimGameMode, SimLane, SimPlayer } from './game-records';

/**
 * An empty list gives 0, so a game without adjustments shows zeros.
 */
const total = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0);

/** What operators have added, as games and lanes both show it. */
export function addedLimits(adjustments: readonly SimAdjustment[]) {
  return {
    extra_shots_granted: total(adjustments.map((one) => one.shotsAmount)),
    extra_time_granted_ms: total(adjustments.map((one) => one.timeAmountMs)),
    shot_allowance_adjustment_count: adjustments.filter((one) => one.shotsAmount > 0).length,
    time_allowance_adjustment_count: adjustments.filter((one) => one.timeAmountMs > 0).length,
    limit_allowance_adjustment_count: adjustments.length,
  };
}

export function gameTotals(game: SimGame) {
  return {
    shots_count: total(game.lanes.map((lane) => lane.shotsCount)),
    hits_count: total(game.lanes.map((lane) => lane.hitsCount)),
    score_total: total(game.lanes.map((lane) => lane.scoreTotal)),
  };
}

/**
 * The two limits here are the game's own, without additions; those stand apart in the `extra_…`
 * fields and cover all lanes together. `finance` is undefined when the game has no price, which
 * differs from a price of 0.
 */
export function gameJson(world: ServerWorld, game: SimGame) {
  return {
    id: game.id,
    status: game.status,
    finish_rule: game.finishRule,
    title: game.title,
    end_reason: game.endReason,
    client_request_id: game.clientRequestId,
    shot_limit: game.shotLimit,
    time_limit_ms: game.timeLimitMs,
    countdown_ms: game.countdownMs,
    created_at: stamp(game.createdAt),
    started_at: stamp(game.startedAt),
    paused_at: stamp(game.pausedAt),
    ended_at: stamp(game.endedAt),
    pause_accumulated_ms: game.pauseAccumulatedMs,
    ...gameTotals(game),
    lane_count: game.lanes.length,
    created_by: person(world, game.createdBy),
    started_by: person(world, game.startedBy),
    ended_by: person(world, game.endedBy),
    ...addedLimits(game.adjustments),
    is_modified: game.adjustments.length > 0,
    finance: game.price && financeJson(game.price),
  };
}

/**
 * A price above 0 is shown as paid in full and never refunded. Amounts are in minor units: 50,000
 * with RUB means 500 roubles.
 */
function financeJson({ amountMinor, currency }: NonNullable<SimGame['price']>) {
  return {
    price_amount_minor: amountMinor,
    currency,
    payment_status: amountMinor === 0 ? 'not_required' : 'paid',
    paid_amount_minor: amountMinor,
    refunded_amount_minor: 0,
  };
}

/**
 * A lane has no status or times of its own: they follow the game, with `created` shown as `ready`.
 */
export function laneJson(game: SimGame, lane: SimLane) {
  const added = addedLimits(game.adjustments.filter((one) => one.laneId === lane.id));
  // An undefined limit stays undefined in the effective fields, since additions do not turn an
  // unlimited lane into a limited one. A limit of 20 shots with additions of 5 and 10 gives 35.
  const { shotLimit, timeLimitMs } = lane;
  return {
    id: lane.id,
    lane_number: lane.laneNumber,
    status: game.status === 'created' ? 'ready' : game.status,
    device_id: lane.deviceId,
    serial_number: lane.serialNumber,
    display_name: lane.deviceName,
    player_id: lane.playerId,
    player_name: lane.playerName,
    player_label: lane.playerLabel,
    shot_limit: shotLimit,
    time_limit_ms: timeLimitMs,
    started_at: stamp(game.startedAt),
    ended_at: stamp(game.endedAt),
    shots_count: lane.shotsCount,
    hits_count: lane.hitsCount,
    score_total: lane.scoreTotal,
    ...added,
    effective_shot_limit: shotLimit && shotLimit + added.extra_shots_granted,
    effective_time_limit_ms: timeLimitMs && timeLimitMs + added.extra_time_granted_ms,
  };
}

/**
 * The lane id is the server's, even if the request named the lane by a local id. The remaining
 * values are undefined for whichever of shots and time was not added.
 */
export function adjustmentJson(world: ServerWorld, game: SimGame, one: SimAdjustment) {
  return {
    id: one.id,
    game_id: game.id,
    game_lane_id: one.laneId,
    device_id: one.deviceId,
    shots_amount: one.shotsAmount,
    time_amount_ms: one.timeAmountMs,
    remaining_shots_before: one.remainingShotsBefore,
    remaining_shots_after: one.remainingShotsAfter,
    remaining_time_before_ms: one.remainingTimeBeforeMs,
    remaining_time_after_ms: one.remainingTimeAfterMs,
    reason: one.reason,
    occurred_at: stamp(one.occurredAt),
    accepted_at: stamp(one.acceptedAt),
    actor: person(world, one.actorId),
  };
}

/**
 * A mode without limits leaves both undefined. The price keys differ from those in a game's
 * `finance`: `amount_minor` here, `price_amount_minor` there.
 */
export function gameModeJson(mode: SimGameMode) {
  return {
    id: mode.id,
    name: mode.name,
    description: mode.description,
    shot_limit: mode.shotLimit,
    time_limit_ms: mode.timeLimitMs,
    finish_rule: mode.finishRule,
    countdown_ms: mode.countdownMs,
    price: { amount_minor: mode.price.amountMinor, currency: mode.price.currency },
  };
}

/**
 * The player's organisation is left out of the answer.
 */
export function playerJson(player: SimPlayer) {
  return {
    id: player.id,
    display_name: player.displayName,
    external_reference: player.externalReference,
    notes: player.notes,
  };
}
