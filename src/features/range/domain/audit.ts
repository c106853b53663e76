/*
 * Turns JSON entries of the server's audit log into flat records and defines the page that holds
 * them. The entity, actor, location and device are read as separate parts, and an absent part
 * leaves its fields undefined, except that the actor gets a fallback name. The payload is kept as
 * a plain object without being interpreted.
 */
import { Fields, operationsFamily, partOf } from '@/core/json';
import { kept, list, record } from '@/core/record';
import type { Instant } from '@/core/time/instant';

const event = {
  id: kept<string>(),
  requestId: kept<string>(),
  action: kept<string>(),
  entityType: kept<string | undefined>(),
  entityId: kept<string | undefined>(),
  actorName: kept<string>(),
  locationName: kept<string | undefined>(),
  deviceName: kept<string | undefined>(),
  laneNumber: kept<number | undefined>(),
  payload: kept<Readonly<Record<string, unknown>>>(),
  createdAt: kept<Instant>(),
};

/** One entry of the server's log: who did what to which thing. */
export class RangeAuditEvent extends record(event) {
  static fromJson(json: unknown): RangeAuditEvent {
    const fields = new Fields(json, operationsFamily, 'events');
    const entity = partOf(fields, 'entity');
    const actor = partOf(fields, 'actor');
    const location = partOf(fields, 'location');
    const device = partOf(fields, 'device');
    const result = new RangeAuditEvent({
      payload: payloadOf(fields),
      id: fields.text('id'),
      requestId: fields.text('request_id'),
      action: fields.text('action'),
      entityType: entity?.textOpt('type'),
      entityId: entity?.textOpt('id'),
      actorName: actor?.textOpt('display_name') ?? 'Система',
      locationName: location?.textOpt('name'),
      deviceName: device?.textOpt('display_name'),
      laneNumber: device?.intOpt('lane_number'),
      createdAt: fields.time('created_at'),
    });
    // The record keeps none of these three values; they are read only so that the checks in Fields
    // apply to them too.
    location?.textOpt('id');
    device?.textOpt('id');
    device?.textOpt('serial_number');
    return result;
  }
}

/** The server writes an empty map as an empty list. */
function payloadOf(fields: Fields): Readonly<Record<string, unknown>> {
  const payload = fields.raw('payload');
  // Only an empty list passes for a map. A list such as [1] goes on to objectOpt, which refuses
  // it.
  if (Array.isArray(payload) && payload.length === 0) return Object.freeze({});
  // Without a payload the spread yields an empty object. The freeze covers the top level, not
  // nested values.
  return Object.freeze({ ...fields.objectOpt('payload')?.json });
}

const page = { events: list<RangeAuditEvent>(), nextOffset: kept<number | undefined>() };

export class RangeAuditPage extends record(page) {}
