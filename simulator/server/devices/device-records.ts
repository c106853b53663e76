/*
 * Holds what the device actions share: finding a board, changing its binding, auditing the change,
 * and turning boards and their history into JSON. Detaching and moving find the board with
 * ownDevice, copy it, call rebind, which changes the board in place and appends an ownership
 * event, and then hand the copy and the board to auditDevice. The copy must be taken before
 * rebind, or both sides would compare equal.
 */
import { audit, type Call, person, refuse, stamp } from '../kernel';
import type { Place, SimDevice, SimOwnershipEvent } from '../records';
import type { ServerWorld } from '../world';
import { readinessReasons } from './readiness';

/** A board as the lists of its location show it. */
export function deviceJson(world: ServerWorld, device: SimDevice): object {
  // One computation feeds both the ready flags and the reasons, so they cannot disagree.
  const reasons = readinessReasons(world, device);
  return {
    id: device.id,
    serial_number: device.serialNumber,
    display_name: device.displayName,
    device_type: device.deviceType,
    organization_id: device.organizationId,
    location_id: device.locationId,
    lane_number: device.laneNumber,
    status: device.status,
    binding_state: device.bindingState,
    binding_version: device.bindingVersion,
    firmware_version: device.firmwareVersion,
    last_seen_at: stamp(device.lastSeenAt),
    ready_for_game: reasons.length === 0,
    game_readiness: { ready: reasons.length === 0, reasons },
  };
}

/** A board as a change of its binding left it. */
export function changedDeviceJson(device: SimDevice): object {
  return {
    id: device.id,
    serial_number: device.serialNumber,
    organization_id: device.organizationId,
    location_id: device.locationId,
    lane_number: device.laneNumber,
    binding_state: device.bindingState,
    binding_version: device.bindingVersion,
  };
}

/**
 * Case and outer spaces of the wanted serial do not matter: " plx-0004" finds PLX-0004. An unknown
 * serial gives undefined.
 */
export function deviceBySerial(world: ServerWorld, serialNumber: string): SimDevice | undefined {
  const wanted = serialNumber.trim().toLowerCase();
  return [...world.devices.values()].find((device) => device.serialNumber.toLowerCase() === wanted);
}

/** The organisation's board that `device_id` names. */
export function ownDevice(call: Call, organizationId: string): SimDevice {
  const device = call.world.devices.get(call.fields.id('device_id'));
  // An unknown id and a board of another organisation get the same 404, so the answer does not
  // tell that a foreign board exists.
  if (device?.organizationId !== organizationId) return refuse(404, 'device_not_found', 'Привод не найден.');
  return device;
}

/**
 * The target is copied onto the board as it stands, so a locationId of undefined clears the old
 * one. The remaining fields go into the ownership event.
 */
interface Rebinding {
  readonly eventType: string;
  readonly to: Pick<SimDevice, 'organizationId' | 'locationId' | 'bindingState'>;
  readonly reason?: string;
  readonly handoverId?: string;
}

/** Gives a board another place. Its lane number was the old place's; every later change must know the new version. */
export function rebind(call: Call, device: SimDevice, { to, ...event }: Rebinding): void {
  // Read before the assignment below, which overwrites the old location and lane.
  const from = placeOf(device);
  const beforeVersion = device.bindingVersion;
  Object.assign(device, to, { laneNumber: undefined, bindingVersion: beforeVersion + 1 });
  call.world.ownershipEvents.push({
    ...event,
    id: call.world.newId('own'),
    deviceId: device.id,
    createdAt: call.now,
    beforeVersion,
    afterVersion: device.bindingVersion,
    from,
    to: placeOf(device),
    actorId: call.user?.id,
  });
}

/**
 * A board without an organisation has no place at all, while one without a location still has a
 * place that names its organisation.
 */
function placeOf({ organizationId, locationId, laneNumber }: SimDevice): Place | undefined {
  return organizationId === undefined ? undefined : { organizationId, locationId, laneNumber };
}

/** Writes what a call changed on a board; fields that stayed equal are left out. */
export function auditDevice(call: Call, before: SimDevice, device: SimDevice, locationId: string): void {
  const changes: [string, unknown, unknown][] = [
    ['lane_number', before.laneNumber, device.laneNumber],
    ['status', before.status, device.status],
    ['binding_version', before.bindingVersion, device.bindingVersion],
  ];
  const payload: Record<string, unknown> = {};
  for (const [name, from, to] of changes) {
    if (from === to) continue;
    // The binding version puts the side first, as in before_binding_version, while the others put
    // it last, as in status_before.
    const [fromKey, toKey] =
      name === 'binding_version' ? [`before_${name}`, `after_${name}`] : [`${name}_before`, `${name}_after`];
    // JSON drops undefined, so a missing value is written as null: clearing lane 3 gives
    // lane_number_before 3 and lane_number_after null.
    payload[fromKey] = from ?? null;
    payload[toKey] = to ?? null;
  }
  if (before.locationId !== device.locationId) {
    payload.from_location_id = before.locationId ?? null;
    payload.to_location_id = device.locationId ?? null;
  }
  // The caller supplies the location because a detached board no longer has one, and the entry
  // would otherwise belong to no location.
  audit(call, {
    action: call.action,
    organizationId: device.organizationId,
    locationId,
    deviceId: device.id,
    entity: { type: 'device', id: device.id },
    payload,
  });
}

/** An entry of a board's history as one organisation may see it: others stay nameless. */
export function ownershipJson(call: Call, event: SimOwnershipEvent, organizationId: string): object {
  const { world } = call;
  // A side held by another organisation shrinks to a bare external mark, without its location or
  // lane. A side that had no place stays undefined.
  const place = (side: Place | undefined) => {
    if (!side) return undefined;
    if (side.organizationId !== organizationId) return { external: true };
    const location = side.locationId === undefined ? undefined : world.locations.get(side.locationId);
    return {
      external: false,
      organization_id: organizationId,
      location: location && { id: location.id, name: location.name },
      lane_number: side.laneNumber,
    };
  };
  const user = event.actorId === undefined ? undefined : world.users.get(event.actorId);
  // Membership is checked at the time of reading. An event without an actor, or by someone who is
  // not a member of the asking organisation, shows an external actor.
  const isOwn =
    user && [...world.members.values()].some((m) => m.userId === user.id && m.organizationId === organizationId);
  return {
    id: event.id,
    event_type: event.eventType,
    created_at: stamp(event.createdAt),
    before_binding_version: event.beforeVersion,
    after_binding_version: event.afterVersion,
    reason: event.reason,
    handover_id: event.handoverId,
    from: place(event.from),
    to: place(event.to),
    actor: isOwn ? { external: false, ...person(world, user.id) } : { external: true },
  };
}
