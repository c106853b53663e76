/*
 * Turns batches of client reports into changes on the targets of one location, or into audit
 * lines. The handlers settle the caller's right and scope first, then give applyBatch a prepare
 * function that reads one entry and returns a closure holding its effect. Validation stays in
 * prepare and writes to the world stay in the closure, so an entry that is refused has changed
 * nothing. Reported states and the raise and lower commands meet in one setter, which lets the
 * later instant win.
 */
import { findLane, gameToGoOn } from '../games/game-lookup';
import type { SimTarget, SimTargetHit } from '../games/game-records';
import { markHit, shotKey } from '../games/shots';
import { type Call, type Fields, refuse, requireRight, type Scope } from '../kernel';
import { applyBatch, type BatchAnswer } from '../offline/batch';
import { auditTarget, targetsOf } from './targets';

/**
 * The map is built once per call from the targets of the scope's location, so an entry costs one
 * lookup, and an id from another location is refused with the same 404 as an unknown one. The
 * records are the live ones, so closures change the world through them.
 */
function finder(call: Call, scope: Scope): (id: string) => SimTarget {
  const targets = new Map(targetsOf(call.world, scope.locationId).map((target) => [target.id, target]));
  return (id) => targets.get(id) ?? refuse(404, 'target_not_found', 'Мишень не найдена.', { target_id: id });
}

/**
 * An unset instant counts as 0: latest(undefined, 500) gives 500, while latest(900, 500) stays
 * 900, so a late report never moves a time back.
 */
const latest = (known: number | undefined, instant: number) => Math.max(known ?? 0, instant);

export function targetStates(call: Call): BatchAnswer {
  const scope = requireRight(call, 'view');
  const target = finder(call, scope);
  return applyBatch(call, scope, {
    prepare: (entry) => {
      const held = target(entry.id('target_id'));
      // Called for its check alone: just one kind of state is accepted, and the value is not kept.
      entry.oneOf('state_type', ['mechanical_state']);
      const state = entry.oneOf('new_value', ['raised', 'lowered']);
      const eventAt = entry.instant('event_at');
      return () => setMechanicalState(held, state, eventAt);
    },
  });
}

/** Events may arrive in any order: the latest one by its own clock holds. */
function setMechanicalState(target: SimTarget, state: 'raised' | 'lowered', eventAt: number): void {
  target.lastSeenAt = latest(target.lastSeenAt, eventAt);
  // The comparison is strict. After an event at 900, one at 500 leaves the state alone, but a
  // second one at 900 still replaces it, so among equal instants the one applied last holds.
  if (target.stateAt !== undefined && target.stateAt > eventAt) return;
  target.mechanicalState = state;
  target.stateAt = eventAt;
}

export function targetHits(call: Call): BatchAnswer {
  const { world } = call;
  const { scope, game } = gameToGoOn(call, 'view');
  const target = finder(call, scope);
  return applyBatch(call, scope, {
    prepare: (entry) => {
      const held = target(entry.id('target_id'));
      const laneId = entry.optionalId('game_lane_id');
      // The lane id is checked but not stored with the hit; the lane to mark is found later
      // through the shot.
      if (laneId !== undefined && !findLane(world, game, laneId))
        entry.refuse('game_lane_id', 'not a lane of the game');
      const hit = readHit(entry, scope);
      return () => {
        held.lastHitAt = latest(held.lastHitAt, hit.eventAt);
        held.lastSeenAt = latest(held.lastSeenAt, hit.eventAt);
        world.targetHits.push(hit);
        // A hit that names no shot stays in the list of hits and still moves the target's times,
        // but is tied to no lane.
        if (hit.shotClientEventId === undefined) return;
        const key = shotKey(scope.organizationId, hit.shotClientEventId);
        const shot = world.shotsByEvent.get(key);
        const lane = shot && findLane(world, game, shot.laneId);
        // Three cases: a known shot on a lane of this game is marked at once; an unknown shot
        // leaves the hit waiting under the same key; a known shot whose lane is not in this game
        // does neither.
        if (lane) markHit(lane, shot, hit);
        else if (!shot) world.hitsBeforeShot.set(key, hit);
      };
    },
  });
}

/**
 * Organization and location come from the checked scope, not from the entry. The shot's id is read
 * only if it was sent, because a hit may arrive without one.
 */
function readHit(entry: Fields, { organizationId, locationId }: Scope): SimTargetHit {
  return {
    organizationId,
    locationId,
    targetId: entry.id('target_id'),
    shotClientEventId: entry.sent('shot_client_event_id') ? entry.clientId('shot_client_event_id') : undefined,
    eventAt: entry.instant('event_at'),
    targetZone: entry.optionalText('target_zone', { max: 80 }),
    score: entry.optionalNumber('score', { min: -1e6, max: 1e6 }),
  };
}

// --- Commands -----------------------------------------------------------------------------------

type Command = (target: SimTarget, entry: Fields, now: number) => void;

const commands = {
  // A command takes part in the same ordering as reported events, with call.now as its instant, so
  // a report of an earlier event that arrives afterwards does not undo it.
  raise: (target, _, now) => setMechanicalState(target, 'raised', now),
  lower: (target, _, now) => setMechanicalState(target, 'lowered', now),
  target_light_on: (target) => {
    target.lightOn = true;
  },
  target_light_off: (target) => {
    target.lightOn = false;
  },
  background_rgb: (target, entry) => {
    target.background = colourOf(entry);
  },
  sensor_enable: (target) => {
    target.sensorEnabled = true;
  },
  sensor_disable: (target) => {
    target.sensorEnabled = false;
  },
  reset_hit_sensor: (target) => {
    // Clears only the time on the target; hits already pushed to world.targetHits stay.
    target.lastHitAt = undefined;
  },
} as const satisfies Record<string, Command>;

/**
 * Taken from the table's keys, so a command added there is accepted by the batch without a second
 * list to maintain.
 */
const commandTypes = Object.keys(commands) as (keyof typeof commands)[];
/**
 * Upper-case hex only: "#00FF7A" passes and "#00ff7a" does not.
 */
const colourOf = (entry: Fields) => entry.object('payload').text('color', { pattern: /^#[0-9A-F]{6}$/ });

export function targetCommands(call: Call): BatchAnswer {
  const scope = requireRight(call, 'view');
  const target = finder(call, scope);
  const answer = applyBatch(call, scope, {
    list: 'commands',
    prepare: (entry) => {
      const held = target(entry.id('target_id'));
      const type = entry.oneOf('type', commandTypes);
      // The result is dropped on purpose: reading the colour here refuses a bad payload during
      // preparation. Without this line the refusal would come only when the command is carried
      // out, which reads the colour again.
      if (type === 'background_rgb') colourOf(entry);
      const carryOut: Command = commands[type];
      return () => carryOut(held, entry, call.now);
    },
  });
  const { inserted, duplicates } = answer;
  // One audit line sums up the whole batch, and a batch that inserted nothing, such as a pure
  // repeat, leaves none.
  if (inserted > 0) auditTarget(call, scope, 'target.command.batch', undefined, { inserted, duplicates });
  return answer;
}

// --- Operations on the hardware -----------------------------------------------------------------

const operations = [
  'raise',
  'lower',
  'cycle',
  'stop',
  'clear_fault',
  'lighting',
  'indicators',
  'configuration',
  'hall_calibration',
  'placement',
  'rs485_address',
  'provision',
  'target_firmware',
  'hub_firmware',
] as const;

/** Each leaves one line in the audit log and changes nothing else: places follow only from a binding. */
export function targetOperations(call: Call): BatchAnswer {
  const scope = requireRight(call, 'view');
  return applyBatch(call, scope, {
    prepare: (entry) => {
      const operation = entry.oneOf('operation', operations);
      const result = entry.oneOf('result', ['completed', 'failed']);
      // This read and the two after it only validate; the values reach the audit line through
      // entry.raw below.
      entry.instant('event_at');
      entry.object('details');
      entry.optionalText('error_message', { max: 255 });
      const targetId = entry.optionalId('target_id');
      // The two ids are taken out of the payload, and the remaining raw fields go to the audit
      // line as they were sent.
      const { client_event_id: _, target_id: __, ...payload } = entry.raw;
      const type = operation === 'hub_firmware' ? 'target_hub' : 'target';
      // A hub is identified by its serial number, other operations by the target's id. If that id
      // was not sent, the line is written without an entity.
      const id = operation === 'hub_firmware' ? entry.optionalText('hub_serial_number') : targetId;
      return () =>
        auditTarget(call, scope, `target.operation.${result}`, id === undefined ? undefined : { type, id }, payload);
    },
  });
}
