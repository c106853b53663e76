/*
 * Records shots or time that were added to one lane of a game. The addition becomes an entry in
 * the game's adjustments, and the lane's own limits stay as they were; other code adds the two up.
 * All fields are read and checked before the entry is pushed and audited, so a refused request
 * changes nothing in the game.
 */
import { audit, type Call, type Fields, once } from '../kernel';
import { batchAnswer } from '../offline/batch';
import { addedLimits } from './game-answers';
import { findLane, gameToGoOn } from './game-lookup';
import type { SimAdjustment, SimGame, SimLane } from './game-records';

/**
 * Ceiling for one addition of time, for the remaining time sent with it, and for a lane's limit
 * with all its additions.
 */
const day = 86_400_000;

/** Shots or time that an operator gave a lane; taken after the end too, since the row may come hours late. */
export function addAllowance(call: Call): object {
  const { scope, game } = gameToGoOn(call, 'operateGames');
  const { organizationId, locationId } = scope;
  const { fields } = call;
  const id = fields.clientId('client_event_id');
  return once(call, organizationId, id, () => {
    // The search covers this game's lanes only, by server id or local id.
    const lane = findLane(call.world, game, fields.id('game_lane_id')) ?? fields.refuse('game_lane_id');
    // An adjustment already on the game is not added again, whichever lane the repeat names.
    if (game.adjustments.some((known) => known.id === id)) return batchAnswer(0, 1);
    const one = readAdjustment(call, game, lane, { fields, id, occurredAt: fields.instant('event_at') });
    game.adjustments.push(one);
    audit(call, {
      action: one.shotsAmount > 0 ? 'game.shotAllowance.add' : 'game.limitAllowance.add',
      organizationId,
      locationId,
      entity: { type: 'game', id: game.id },
      deviceId: lane.deviceId,
      payload: { amount: one.shotsAmount, reason: one.reason },
    });
    return batchAnswer(1, 0);
  });
}

interface SentAdjustment {
  readonly fields: Fields;
  readonly id: string;
  readonly occurredAt: number;
}

export function readAdjustment(call: Call, game: SimGame, lane: SimLane, sent: SentAdjustment): SimAdjustment {
  const { fields, id, occurredAt } = sent;
  // An absent amount counts as 0, so one request may add shots, time or both, but not neither.
  const shotsAmount = fields.optionalInt('shots_amount', { min: 0, max: 99 }) ?? 0;
  const timeAmountMs = fields.optionalInt('time_amount_ms', { min: 0, max: day }) ?? 0;
  if (shotsAmount + timeAmountMs === 0) fields.refuse('shots_amount', 'nothing added');
  const shots = remaining(fields, ['remaining_shots_before', 'remaining_shots_after'], shotsAmount, 254);
  const time = remaining(fields, ['remaining_time_before_ms', 'remaining_time_after_ms'], timeAmountMs, day);
  const one = {
    id,
    laneId: lane.id,
    deviceId: lane.deviceId,
    shotsAmount,
    timeAmountMs,
    remainingShotsBefore: shots?.before,
    remainingShotsAfter: shots?.after,
    remainingTimeBeforeMs: time?.before,
    remainingTimeAfterMs: time?.after,
    reason: fields.text('reason', { max: 50 }),
    occurredAt,
    acceptedAt: call.now,
    actorId: call.user?.id,
  };
  requireWithinBounds(fields, game, lane, one);
  return one;
}

/**
 * For an amount of 0 the two fields are not even read. Otherwise the sum must be exact: 3 shots
 * before and 5 added need 8 after. Both values keep to `max`, so 250 shots before and 5 added
 * cannot pass, as 255 is above 254.
 */
function remaining(fields: Fields, names: readonly [string, string], amount: number, max: number) {
  if (amount === 0) return undefined;
  const [before, after] = [fields.int(names[0], { min: 0, max }), fields.int(names[1], { min: 0, max })];
  return after === before + amount ? { before, after } : fields.refuse(names[1], 'not the sum');
}

/** What the lane's record cannot show is refused here, or no console could read the game any more. */
function requireWithinBounds(fields: Fields, game: SimGame, lane: SimLane, one: SimAdjustment): void {
  // The new entry is not on the game yet, so it is counted here together with the lane's earlier
  // ones.
  const added = addedLimits([...game.adjustments.filter((known) => known.laneId === lane.id), one]);
  if (added.extra_shots_granted > 1_000_000) fields.refuse('shots_amount', 'too many in all');
  // A lane limited to 60,000 ms can be given 86,340,000 ms in all; a lane without a time limit can
  // be given the whole day.
  if (added.extra_time_granted_ms + (lane.timeLimitMs ?? 0) > day) fields.refuse('time_amount_ms', 'too long in all');
}
