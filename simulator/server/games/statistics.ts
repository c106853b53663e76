/*
 * Answers two read-only queries: the totals of a period, and single shots page by page. The totals
 * begin with the games that started in the period and take lanes, added limits and prices from
 * those same games; only target hits are chosen by their own time. Shots are walked in the order
 * they were stored, from a row id that serves as cursor, and a test chosen beforehand keeps those
 * of one game or of one location and period.
 */
import {
  type Actions,
  type Call,
  forbid,
  hasRight,
  locationScope,
  organisationOf,
  requireRight,
  type Scope,
  stamp,
} from '../kernel';
import type { ServerWorld } from '../world';
import { addedLimits, gameTotals } from './game-answers';
import { findGame } from './game-lookup';
import type { SimGame, SimShot } from './game-records';

export const statisticsActions: Actions = {
  'stats.summary': summary,
  'stats.shots': shots,
};

interface Interval {
  readonly from: number;
  readonly to: number;
}

const interval = ({ fields }: Call): Interval => ({ from: fields.instant('from'), to: fields.instant('to') });
/**
 * The start is included and the end is not, so a game on the border of two adjoining periods
 * counts once. A game that never started has no instant and is left out.
 */
const within = ({ from, to }: Interval, instant: number | undefined) =>
  instant !== undefined && instant >= from && instant < to;
/**
 * Missing and empty values do not count: a, undefined, a and b give 2.
 */
const distinct = (values: readonly (string | undefined)[]) => new Set(values.filter(Boolean)).size;
const total = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0);

/** The games that began in the interval and all that belongs to them, so that the figures agree with the game rows. */
function summary(call: Call): object {
  const place = summaryPlace(call);
  const period = interval(call);
  // Without a location asked for, the row's location is compared with itself, so the organisation
  // alone decides.
  const isHere = (row: { organizationId: string; locationId: string }) =>
    row.organizationId === place.organizationId && (place.locationId ?? row.locationId) === row.locationId;
  const games = [...call.world.games.values()].filter((game) => isHere(game) && within(period, game.startedAt));
  const lanes = games.flatMap((game) => game.lanes);
  // Hits go by their own time. One from a game that began before the period can count here
  // although its game and shots do not.
  const targetHits = call.world.targetHits.filter((hit) => isHere(hit) && within(period, hit.eventAt));

  const sums = games.map(gameTotals);
  // The divisor of the accuracy: 8 hits in 10 shots give 80, and a period without shots gives 0
  // instead of a division by zero.
  const fired = total(sums.map((sum) => sum.shots_count));
  const hits = total(sums.map((sum) => sum.hits_count));
  const added = addedLimits(games.flatMap((game) => game.adjustments));
  return {
    period: { from: stamp(period.from), to: stamp(period.to) },
    summary: {
      games: games.length,
      shots: fired,
      hits,
      score: total(sums.map((sum) => sum.score_total)),
      accuracy_percent: fired === 0 ? 0 : (hits * 100) / fired,
      locations: distinct(games.map((game) => game.locationId)),
      devices: distinct(lanes.map((lane) => lane.deviceId)),
      players: distinct(lanes.map((lane) => lane.playerId ?? lane.playerLabel)),
      target_hits: targetHits.length,
      targets_hit: distinct(targetHits.map((hit) => hit.targetId)),
      correlated_hits: targetHits.filter((hit) => hit.shotClientEventId).length,
      adjusted_games: games.filter((game) => game.adjustments.length > 0).length,
      extra_shots_granted: added.extra_shots_granted,
      extra_time_granted_ms: added.extra_time_granted_ms,
    },
    finance: { currencies: revenue(games) },
  };
}

/**
 * A summary may span a whole organisation, so the location is optional and the right is checked
 * for just the place asked for. The lookups come first, and their results are not used here.
 */
function summaryPlace(call: Call): { organizationId: string; locationId?: string } {
  const organizationId = call.fields.id('organization_id');
  const locationId = call.fields.optionalId('location_id');
  const place = { organizationId, locationId };
  if (locationId === undefined) organisationOf(call, organizationId);
  else locationScope(call, organizationId, locationId);
  return hasRight(call, 'view', place) ? place : forbid();
}

/** Nobody pays for a game without a shot. */
function revenue(games: readonly SimGame[]): object[] {
  const played = games.filter((game) => gameTotals(game).shots_count > 0);
  // A game without a price adds nothing to the list, so the games counted per currency can be
  // fewer than those played.
  const prices = played.flatMap((game) => game.price ?? []);
  // Amounts in different currencies are never added together; sorting keeps the lines in the same
  // order on each call.
  const currencies = [...new Set(prices.map((price) => price.currency))].sort();
  return currencies.map((currency) => {
    const paid = prices.filter((price) => price.currency === currency);
    return {
      currency,
      games: paid.length,
      revenue_amount_minor: total(paid.map((price) => price.amountMinor)),
    };
  });
}

/** Every full page names the last row as the next cursor, also when nothing follows. */
function shots(call: Call): object {
  const scope = requireRight(call, 'view');
  const { fields, world } = call;
  // A larger limit is cut to 500 and not refused; none means 100.
  const limit = Math.min(fields.optionalInt('limit', { min: 1 }) ?? 100, 500);
  const afterId = fields.optionalInt('after_id', { min: 0 }) ?? 0;
  // With a game named, from and to are not read at all.
  const isAsked = fields.sent('game_id') ? shotsOfGame(findGame(call, scope)) : shotsWithin(call, scope);

  const rows: SimShot[] = [];
  // A row's id is its index plus one, so after_id 500 begins at index 500, the row with id 501.
  // This holds only while rows are neither removed nor reordered. A shot that arrives late stands
  // where it was stored, not where its time would put it.
  for (let index = afterId; index < world.shots.length && rows.length < limit; index += 1) {
    const shot = world.shots[index];
    if (shot && isAsked(shot)) rows.push(shot);
  }
  return {
    shots: rows.flatMap((shot) => shotJson(world, shot)),
    next_after_id: rows.length === limit ? rows.at(-1)?.id : undefined,
  };
}

const shotsOfGame = (game: SimGame) => (shot: SimShot) => shot.gameId === game.id;

/**
 * The period is read once, before the walk. A shot whose game is not found matches no location and
 * is left out.
 */
function shotsWithin(call: Call, { locationId }: Scope): (shot: SimShot) => boolean {
  const period = interval(call);
  return (shot) => within(period, shot.shotAt) && call.world.games.get(shot.gameId)?.locationId === locationId;
}

function shotJson(world: ServerWorld, shot: SimShot): object[] {
  const lane = world.games.get(shot.gameId)?.lanes.find(({ id }) => id === shot.laneId);
  // A shot without its game or lane gives no row, so a page can hold fewer rows than the limit and
  // still name a cursor.
  if (!lane) return [];
  // The payload is left out of the answer. The stored values follow the event's own fields and
  // overrule them, so a hit that a target reported later shows even if the console sent none.
  const { payload: _, ...event } = shot.event;
  const row = {
    ...event,
    id: shot.id,
    game_id: shot.gameId,
    game_lane_id: lane.id,
    device_id: lane.deviceId,
    serial_number: lane.serialNumber,
    device_display_name: lane.deviceName,
    shot_at: stamp(shot.shotAt),
    hit: shot.hit,
    score: shot.score,
    target_zone: shot.targetZone,
    target_id: shot.targetId,
  };
  return [row];
}
