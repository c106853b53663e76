/*
 * Answers the audit log of one location, newest first and page by page. The scope comes from the
 * check of the right, and only the rows of the requested page are turned into JSON, with ids
 * looked up in the world at the time of reading.
 */
import { type Actions, page, person, requireRight, stamp } from './kernel';
import type { SimAuditEvent } from './records';
import type { ServerWorld } from './world';

export const auditActions: Actions = {
  'audit.list': (call) => {
    const { organizationId, locationId } = requireRight(call, 'audit');
    // An event without a location shows at whichever location of its organisation is asked for.
    // Reversing before the stable sort puts the later written of two events with equal times
    // first.
    const events = call.world.audit
      .filter((event) => event.organizationId === organizationId && (event.locationId ?? locationId) === locationId)
      .reverse()
      .sort((a, b) => b.createdAt - a.createdAt);
    const { rows, pagination } = page(call, events);
    return { pagination, events: rows.map((event) => auditJson(call.world, event)) };
  },
};

function auditJson(world: ServerWorld, event: SimAuditEvent): object {
  const location = event.locationId === undefined ? undefined : world.locations.get(event.locationId);
  const device = event.deviceId === undefined ? undefined : world.devices.get(event.deviceId);
  return {
    id: event.id,
    request_id: event.requestId,
    action: event.action,
    created_at: stamp(event.createdAt),
    entity: event.entity,
    actor: person(world, event.actorId),
    location: location && { id: location.id, name: location.name },
    device: device && {
      id: device.id,
      display_name: device.displayName,
      serial_number: device.serialNumber,
      lane_number: device.laneNumber,
    },
    payload: event.payload,
  };
}
