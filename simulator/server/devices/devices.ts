/*
 * Serves the actions on boards: listing, binding, detaching, moving, updating and reading their
 * history, while resolving and handovers are handled by neighbouring modules. Binding, detaching
 * and moving check rights and fields first and then run the change inside once, keyed by the
 * client's request id, so that a repeat does not apply it twice. Within the change the refusals
 * come before rebind, because boards are altered in place. Updating runs without once and leaves
 * the binding version alone.
 */
import { type Actions, audit, type Call, forbid, hasRight, locationScope, once, refuse, requireRight } from '../kernel';
import type { SimDevice } from '../records';
import {
  auditDevice,
  changedDeviceJson,
  deviceBySerial,
  deviceJson,
  ownDevice,
  ownershipJson,
  rebind,
} from './device-records';
import { acceptHandover } from './handovers';
import { isInGame } from './readiness';
import { resolveDevice } from './resolution';

export const devicesActions: Actions = {
  'device.list': (call) => {
    const { locationId } = requireRight(call, 'view');
    const devices = [...call.world.devices.values()].filter((device) => device.locationId === locationId);
    return { devices: devices.map((device) => deviceJson(call.world, device)) };
  },
  'device.resolve': resolveDevice,
  'device.bind': bindDevice,
  'device.detach': detachDevice,
  'device.move': moveDevice,
  'device.handover.accept': acceptHandover,
  'device.ownership.history': (call) => {
    const { organizationId } = requireRight(call, 'equipment');
    const device = ownDevice(call, organizationId);
    const events = call.world.ownershipEvents.filter((event) => event.deviceId === device.id);
    // The filter made a new array, so reversing it to show the newest first leaves the world's own
    // list in the order it was written.
    return { history: events.reverse().map((event) => ownershipJson(call, event, organizationId)) };
  },
  'device.update': updateDevice,
};

function bindDevice(call: Call): object {
  const { fields, world } = call;
  const { organizationId, locationId } = requireRight(call, 'equipment');
  // The pattern asks for at least one visible character, so the trimmed text cannot be empty. It
  // is trimmed here because a new board stores it as its serial number.
  const serialNumber = fields.text('serial_number', { max: 128, pattern: /\S/ }).trim();
  const displayName = fields.optionalText('display_name', { min: 1, max: 190 });

  const bind = () => {
    const known = deviceBySerial(world, serialNumber);
    // A board that already stands here is answered as it is: no new version, no event, and a
    // display name sent along is ignored.
    if (known?.locationId === locationId) return { device: deviceJson(world, known) };
    if (known) requireBindable(known, organizationId);
    // Has to be read before rebind overwrites the organisation. Foreign boards were refused above,
    // so false means a board that had no owner or was unknown.
    const reattached = known?.organizationId === organizationId;
    const device = known ?? newDevice(call, serialNumber);
    // A board that was never ours brings the name it announces itself with.
    if (!reattached) device.displayName = displayName ?? device.displayName;
    world.devices.set(device.id, device);
    rebind(call, device, { eventType: 'bind', to: { organizationId, locationId, bindingState: 'bound' } });
    audit(call, {
      action: reattached ? 'device.attach' : 'device.bind',
      organizationId,
      locationId,
      deviceId: device.id,
      entity: { type: 'device', id: device.id },
      payload: { serial_number: device.serialNumber, reattached },
    });
    return { device: deviceJson(world, device) };
  };

  // The client's id does not tell one binding of a board from a later one.
  const stillHolds = () => deviceBySerial(world, serialNumber)?.locationId === locationId;
  // Checked by serial at the time of the repeat: an earlier binding counts as done only while the
  // board still stands at this location.
  return once(call, organizationId, fields.clientId('client_request_id'), bind, { stillHolds });
}

/**
 * The board starts at version 0 and is not yet in the world's table; bindDevice stores it, and the
 * rebind that follows makes it version 1. Its serial serves as its name unless the request sends
 * one.
 */
function newDevice(call: Call, serialNumber: string): SimDevice {
  return {
    id: call.world.newId('dev'),
    serialNumber,
    displayName: serialNumber,
    status: 'active',
    bindingState: 'unassigned',
    bindingVersion: 0,
  };
}

/**
 * A pending handover refuses first, whoever owns the board. A board without an organisation
 * passes, a foreign one is refused, and one of this organisation passes only while it has no
 * location.
 */
function requireBindable(device: SimDevice, organizationId: string): void {
  requireNoHandover(device);
  if (device.organizationId === undefined) return;
  if (device.organizationId !== organizationId)
    refuse(409, 'device_owned_by_other_organization', 'Привод принадлежит другой организации.');
  if (device.locationId !== undefined) refuse(409, 'device_bound_other_location', 'Привод закреплён за другой точкой.');
}

function detachDevice(call: Call): object {
  const { organizationId, locationId } = requireRight(call, 'equipment');
  // Read outside once, so a malformed reason is refused on a repeated request too.
  const reason = call.fields.text('reason', { max: 255 });
  return once(call, organizationId, call.fields.clientId('client_request_id'), () => {
    const device = ownDevice(call, organizationId);
    // Without this check a detached board would fall through to the less exact
    // device_not_bound_here.
    if (device.locationId === undefined) refuse(409, 'device_already_unassigned', 'Привод уже отвязан от точки.');
    requireRebindable(call, device, locationId);
    // A shallow copy is enough, since auditDevice compares plain fields and rebind replaces them
    // on the original.
    const before = { ...device };
    // The organisation stays on the board, so other organisations still cannot bind it and a later
    // binding here counts as an attach.
    rebind(call, device, {
      eventType: 'detach',
      reason,
      to: { organizationId, locationId: undefined, bindingState: 'unassigned' },
    });
    auditDevice(call, before, device, locationId);
    return { detached: true, duplicate: false, device: changedDeviceJson(device) };
  });
}

function moveDevice(call: Call): object {
  const { fields } = call;
  const organizationId = fields.id('organization_id');
  const from = locationScope(call, organizationId, fields.id('from_location_id'));
  const to = locationScope(call, organizationId, fields.id('to_location_id'));
  // The right is needed at both ends: holding it at one location alone allows neither taking a
  // board away nor bringing one in.
  if (!hasRight(call, 'equipment', from) || !hasRight(call, 'equipment', to)) forbid();
  const reason = fields.text('reason', { max: 255 });
  return once(call, organizationId, fields.clientId('client_request_id'), () => {
    const device = ownDevice(call, organizationId);
    requireRebindable(call, device, from.locationId);
    const before = { ...device };
    const { locationId } = to;
    rebind(call, device, { eventType: 'move', reason, to: { organizationId, locationId, bindingState: 'bound' } });
    // The entry is filed under the location that receives the board, and its payload names the one
    // it left.
    auditDevice(call, before, device, locationId);
    return { moved: true, device: changedDeviceJson(device) };
  });
}

/** The board is where the client believes, nobody changed its binding since, and nothing holds it. */
function requireRebindable(call: Call, device: SimDevice, locationId: string): void {
  if (device.locationId !== locationId) refuse(409, 'device_not_bound_here', 'Привод не закреплён за этой точкой.');
  requireNoHandover(device);
  // The client names the version it last saw. If it sends 1 while the board is at 2, the binding
  // changed in between and the client's picture is stale.
  if (call.fields.int('expected_binding_version') !== device.bindingVersion)
    refuse(409, 'binding_version_conflict', 'Привязка привода уже изменилась. Обновите список.');
  if (isInGame(call.world, device.id)) refuse(409, 'device_busy', 'Привод участвует в игре.');
}

function requireNoHandover(device: SimDevice): void {
  if (device.bindingState === 'handover_pending')
    refuse(409, 'device_handover_pending', 'Привод ожидает передачи другой организации.');
}

function updateDevice(call: Call): object {
  const { fields, world } = call;
  const { organizationId, locationId } = requireRight(call, 'equipment');
  const device = ownDevice(call, organizationId);
  // A board at another location of the same organisation is refused just like an unknown one.
  if (device.locationId !== locationId) refuse(404, 'device_not_found', 'Привод не найден.');
  // The lane must be sent, if only as null. A lane left out would also read as undefined further
  // down and clear the stored one by accident.
  if (!fields.sent('lane_number')) fields.refuse('lane_number', 'missing');
  const laneNumber = fields.optionalInt('lane_number', { min: 1, max: 10_000 });
  const displayName = fields.text('display_name', { max: 190 });
  const status = fields.oneOf('status', ['active', 'maintenance', 'disabled']);
  // Unlike the lane, a missing firmware version keeps the stored value.
  const firmwareVersion = fields.optionalText('firmware_version', { min: 1, max: 64 }) ?? device.firmwareVersion;
  requireNoHandover(device);
  // A board that keeps its lane skips the search, which would otherwise find the board itself and
  // refuse.
  if (laneNumber !== undefined && laneNumber !== device.laneNumber) requireFreeLane(call, locationId, laneNumber);

  const before = { ...device };
  // A client that does not know of an open repair must not end it.
  const isRepaired = [...world.maintenance.values()].some((row) => row.deviceId === device.id && row.status === 'open');
  // The checks are all behind this point, so a refused update changes none of these fields.
  Object.assign(device, { laneNumber, displayName, firmwareVersion, status: isRepaired ? device.status : status });
  auditDevice(call, before, device, locationId);
  return { updated: true };
}

/**
 * Lanes are unique within one location only: two locations may both have a lane 1. Boards without
 * a lane never clash.
 */
function requireFreeLane(call: Call, locationId: string, laneNumber: number): void {
  for (const other of call.world.devices.values())
    if (other.locationId === locationId && other.laneNumber === laneNumber)
      refuse(409, 'lane_already_used', 'Этот рубеж уже занят другим приводом.');
}
