import type { Fields } from '../kernel';
import type { ServerWorld } from '../world';
import type { Json, SimGame, SimLane, SimShot, SimTargetHit } from './game-records';

const day = 86_400_000;
const integerBounds = {
  elapsed_ms: day,
  interval_ms: day,
  reaction_ms: day,
  battery_mv: 100_000,
  battery_drop_mv: 100_000,
};
const realFields = ['trigger_ms', 'motor_on_ms', 'motor_off_ms', 'cycle_ms', 'gear_sensor_ms'];

export interface ShotToStore {
  readonly clientEventId: string;
  readonly shotIndex: number;
  readonly shotAt: number;
  readonly event: Json;
}

/** Checks a shot as the console sends it; its lane is told apart, because it may be named by a local id. */
export function readShot(fields: Fields, laneId: string): ShotToStore {
  for (const [name, max] of Object.entries(integerBounds)) fields.optionalInt(name, { min: 0, max });
  for (const name of realFields) fields.optionalNumber(name, { min: 0, max: 100_000 });
  fields.optionalFlag('hit');
  fields.optionalNumber('score', { min: -1e6, max: 1e6 });
  fields.optionalText('target_zone', { max: 80 });
  fields.optionalObject('payload');
  return {
    clientEventId: fields.clientId('client_event_id'),
    shotIndex: fields.int('shot_index', { min: 1, max: 10_000_000 }),
    shotAt: fields.instant('shot_at'),
    event: { ...fields.raw, game_lane_id: laneId },
  };
}

export function shotKey(organizationId: string, clientEventId: string): string {
  return `${organizationId} ${clientEventId}`;
}

export function shotIndexKey(lane: SimLane, shotIndex: number): string {
  return `${lane.id} ${shotIndex}`;
}

/** Adds a row without counting it: an import brings its own counts. A hit that came before its shot marks it now. */
export function storeShot(world: ServerWorld, game: SimGame, lane: SimLane, shot: ShotToStore): SimShot {
  const { clientEventId, shotIndex, shotAt, event } = shot;
  const row: SimShot = {
    id: world.shots.length + 1,
    gameId: game.id,
    laneId: lane.id,
    shotAt,
    event,
    ...ownResult(event),
  };
  const key = shotKey(game.organizationId, clientEventId);
  world.shots.push(row);
  world.shotsByEvent.set(key, row);
  world.shotsByIndex.set(shotIndexKey(lane, shotIndex), row);
  const waiting = world.hitsBeforeShot.get(key);
  if (waiting) {
    world.hitsBeforeShot.delete(key);
    markHit(lane, row, waiting);
  }
  return row;
}

/** Adds a row and raises the lane's counts by it. */
export function countShot(world: ServerWorld, game: SimGame, lane: SimLane, shot: ShotToStore): void {
  const { hit, score = 0 } = ownResult(shot.event);
  lane.shotsCount += 1;
  lane.hitsCount += hit ? 1 : 0;
  lane.scoreTotal += score;
  const row = storeShot(world, game, lane, shot);
  if (world.switches.hits) markHit(lane, row, {});
}

function ownResult(event: Json): Pick<SimShot, 'hit' | 'score' | 'targetZone'> {
  const { hit, score, target_zone: zone } = event;
  return {
    hit: typeof hit === 'boolean' ? hit : undefined,
    score: typeof score === 'number' ? score : undefined,
    targetZone: typeof zone === 'string' ? zone : undefined,
  };
}

/** A shot hits once, however many targets report it. */
export function markHit(lane: SimLane, shot: SimShot, hit: Partial<SimTargetHit>): void {
  if (shot.hit) return;
  const score = hit.score ?? 1;
  lane.hitsCount += 1;
  lane.scoreTotal += score - (shot.score ?? 0);
  shot.hit = true;
  shot.score = score;
  shot.targetId = hit.targetId;
  shot.targetZone = hit.targetZone;
}
