/*
 * Keeps the tree of cabinets, shelves and targets of a location, creates it with default
 * numbering, and binds a hardware board to a place in it. Only cabinets are keyed in the world;
 * shelves and targets are reached by walking down from them. The lookups hand out the stored
 * records rather than copies, which is how callers elsewhere change a target in place. The two
 * changing actions demand the 'equipment' right, validate before they write, and end with an audit
 * line, while reading the layout needs only 'view'.
 */
import type { SimCabinet, SimShelf, SimTarget } from '../games/game-records';
import { type Actions, audit, type Call, refuse, requireRight, type Scope, stamp } from '../kernel';
import type { ServerWorld } from '../world';

export const targetsActions: Actions = {
  'target.layout': (call) => {
    const { locationId } = requireRight(call, 'view');
    return { cabinets: cabinetsOf(call.world, locationId).map(cabinetJson) };
  },
  'target.layout.createDefault': createDefault,
  'target.hardware.bind': bindHardware,
};

export function cabinetsOf(world: ServerWorld, locationId: string): SimCabinet[] {
  return [...world.cabinets.values()].filter((cabinet) => cabinet.locationId === locationId);
}

/**
 * Flattens the tree in order of cabinet, shelf and target. The array is new but the targets in it
 * are the stored ones.
 */
export function targetsOf(world: ServerWorld, locationId: string): SimTarget[] {
  return cabinetsOf(world, locationId).flatMap((cabinet) => cabinet.shelves.flatMap((shelf) => shelf.targets));
}

// --- Structure ----------------------------------------------------------------------------------

interface LayoutSize {
  readonly cabinets: number;
  readonly shelves: number;
  readonly targets: number;
}

/**
 * Adds without looking at what the location already holds, so a caller that wants a single layout
 * must check first. The default newId ignores the numbers; a caller can pass its own to build ids
 * from the cabinet, shelf and target numbers.
 */
export function addCabinets(
  world: ServerWorld,
  locationId: string,
  size: LayoutSize,
  newId: (prefix: string, ...numbers: number[]) => string = (prefix) => world.newId(prefix),
): void {
  // Numbers start at 1: upTo(3) gives 1, 2, 3. Shelf and target numbers start again under each
  // parent, so a place is known only by all three numbers together.
  const upTo = (count: number) => Array.from({ length: count }, (_, index) => index + 1);
  for (const cabinet of upTo(size.cabinets)) {
    const shelves = upTo(size.shelves).map((shelf) => ({
      id: newId('shf', cabinet, shelf),
      number: shelf,
      targets: upTo(size.targets).map((target) => newTarget(newId('tgt', cabinet, shelf, target), target)),
    }));
    // The cabinet's id is drawn after those of its shelves and targets. With a newId that counts,
    // moving this line would change the ids handed out.
    const id = newId('cab', cabinet);
    world.cabinets.set(id, { id, locationId, number: cabinet, shelves });
  }
}

/**
 * No stateAt is set, so the first state event is accepted whatever its instant.
 */
function newTarget(id: string, number: number): SimTarget {
  return { id, number, mechanicalState: 'unknown', lightOn: false, background: '#000000', sensorEnabled: true };
}

function createDefault(call: Call): object {
  const { fields, world } = call;
  const { organizationId, locationId } = requireRight(call, 'equipment');
  const size = {
    cabinets: fields.int('cabinet_count', { min: 1, max: 32 }),
    shelves: fields.int('shelves_per_cabinet', { min: 1, max: 32 }),
    targets: fields.int('targets_per_shelf', { min: 1, max: 64 }),
  };
  const shelves = size.cabinets * size.shelves;
  const targets = shelves * size.targets;
  // The field ranges alone would allow 32 × 32 × 64 = 65536 targets, so the product is limited
  // too: 32 × 32 × 4 = 4096 still passes, and 5 per shelf does not.
  if (targets > 4096) fields.refuse('targets_per_shelf', 'more than 4096 targets');
  // A layout is created once per location; a repeated call gets 409 and adds nothing.
  if (targetsOf(world, locationId).length > 0) refuse(409, 'target_layout_exists', 'Структура мишеней уже создана.');
  addCabinets(world, locationId, size);
  audit(call, {
    action: 'target.layout.create_default',
    organizationId,
    locationId,
    entity: { type: 'location', id: locationId },
    payload: { requested: size, created: { cabinets: size.cabinets, shelves, targets } },
  });
  return {};
}

// --- Boards at their places ---------------------------------------------------------------------

function bindHardware(call: Call): object {
  const { fields, world } = call;
  const scope = requireRight(call, 'equipment');
  // The keys are spelled as on the wire because this same object serves as the audit payload and
  // as the answer.
  const binding = {
    hub_serial_number: fields.text('hub_serial_number', { min: 3, max: 64, pattern: /^[^a-z]*$/ }),
    hardware_uid: fields.text('hardware_uid', { pattern: /^[0-9A-F]{24}$/ }),
    rs485_address: fields.int('rs485_address', { min: 1, max: 254 }),
    cabinet_number: fields.int('cabinet_number', { min: 1 }),
    shelf_number: fields.int('shelf_number', { min: 1 }),
    target_number: fields.int('target_number', { min: 1 }),
  };
  // The place is found by its numbers, step by step; a missing cabinet or shelf makes the later
  // lookups undefined instead of throwing.
  const cabinet = cabinetsOf(world, scope.locationId).find(({ number }) => number === binding.cabinet_number);
  const shelf = cabinet?.shelves.find(({ number }) => number === binding.shelf_number);
  const target = shelf?.targets.find(({ number }) => number === binding.target_number);
  // A found target implies a found cabinet; testing both lets the compiler treat both as defined
  // below.
  if (!cabinet || !target) return refuse(404, 'target_not_found', 'Место мишени не найдено.');

  // A board sits at one place per location, so its old place is released first. This must come
  // before the assignments: run afterwards, it would also clear the target just bound.
  for (const held of targetsOf(world, scope.locationId)) if (held.hardwareUid === binding.hardware_uid) unbind(held);
  // The serial number belongs to the cabinet, so binding one target sets it for the cabinet's
  // other targets too, and the latest binding holds.
  cabinet.hubSerial = binding.hub_serial_number;
  target.hardwareUid = binding.hardware_uid;
  target.busAddress = binding.rs485_address;
  auditTarget(call, scope, 'target.hardware.bind', { type: 'target', id: target.id }, binding);
  return { binding };
}

/**
 * Clears the board's id and bus address together and leaves the cabinet's hub serial as it is.
 */
function unbind(target: SimTarget): void {
  target.hardwareUid = undefined;
  target.busAddress = undefined;
}

/**
 * Fills in organization and location from the scope. An undefined entity is allowed for lines
 * about a whole batch or an operation that named no id.
 */
export function auditTarget(
  call: Call,
  { organizationId, locationId }: Scope,
  action: string,
  entity: { readonly type: string; readonly id: string } | undefined,
  payload: object,
): void {
  audit(call, { action, organizationId, locationId, entity, payload });
}

// --- Answers ------------------------------------------------------------------------------------

function cabinetJson(cabinet: SimCabinet): object {
  return {
    id: cabinet.id,
    cabinet_number: cabinet.number,
    display_name: `Шкаф ${cabinet.number}`,
    status: 'active',
    controller_reference: cabinet.hubSerial,
    shelves: cabinet.shelves.map(shelfJson),
  };
}

function shelfJson(shelf: SimShelf): object {
  return {
    id: shelf.id,
    shelf_number: shelf.number,
    display_name: `Полка ${shelf.number}`,
    status: 'active',
    targets: shelf.targets.map(targetJson),
  };
}

/**
 * The bus address goes out as text under controller_channel, so 17 becomes "17"; an unbound target
 * has undefined there and in hardware_uid.
 */
function targetJson(target: SimTarget): object {
  return {
    id: target.id,
    target_number: target.number,
    display_name: `Мишень ${target.number}`,
    status: 'active',
    mechanical_state: target.mechanicalState,
    hardware_uid: target.hardwareUid,
    controller_channel: target.busAddress?.toString(),
    target_light_on: target.lightOn,
    background_rgb: target.background,
    sensor_enabled: target.sensorEnabled,
    last_hit_at: stamp(target.lastHitAt),
    last_seen_at: stamp(target.lastSeenAt),
  };
}
