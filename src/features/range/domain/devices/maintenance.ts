/*
 * Reads periods in which a board was out of use, and groups them into a page. fromJson flattens
 * the nested device into the record, so the board's id, name and lane sit beside the dates and
 * reasons. The location and the people involved are read but not kept.
 */
import { Fields, operationsFamily, partOf, requiredPartOf, wireEnum } from '@/core/json';
import { kept, list, record } from '@/core/record';
import type { Instant } from '@/core/time/instant';

export type RangeMaintenanceStatus = 'open' | 'closed';
export const RangeMaintenanceStatus = wireEnum<RangeMaintenanceStatus>('Unknown maintenance status: ', {
  open: 'open',
  closed: 'closed',
});

/**
 * `overdue` is taken from the server and is false when missing; it is not worked out from dueAt,
 * so it doesn't change as time passes.
 */
const maintenance = {
  id: kept<string>(),
  status: kept<RangeMaintenanceStatus>(),
  reason: kept<string>(),
  note: kept<string | undefined>(),
  dueAt: kept<Instant | undefined>(),
  openedAt: kept<Instant>(),
  closedAt: kept<Instant | undefined>(),
  closeReason: kept<string | undefined>(),
  version: kept<number>(),
  deviceId: kept<string>(),
  deviceName: kept<string>(),
  laneNumber: kept<number | undefined>(),
  overdue: kept<boolean>(),
};

/** One time that a board was out of use, from the reason it was opened with to the reason it was closed with. */
export class RangeMaintenanceRecord extends record(maintenance) {
  static fromJson(json: unknown): RangeMaintenanceRecord {
    const fields = new Fields(json, operationsFamily, 'maintenance');
    // Both nested objects are asked for before the record is built, the location too, although
    // nothing of it is kept.
    const device = requiredPartOf(fields, 'device');
    const location = requiredPartOf(fields, 'location');
    const result = new RangeMaintenanceRecord({
      id: fields.text('id'),
      status: RangeMaintenanceStatus.fromWire(fields.text('status')),
      reason: fields.text('reason'),
      note: fields.textOpt('note'),
      dueAt: fields.timeOpt('due_at'),
      openedAt: fields.time('opened_at'),
      closedAt: fields.timeOpt('closed_at'),
      closeReason: fields.textOpt('close_reason'),
      version: fields.int('version'),
      deviceId: device.text('id'),
      deviceName: device.text('display_name'),
      laneNumber: device.intOpt('lane_number'),
      overdue: fields.flagOr('overdue', false),
    });
    // Whoever opened or closed the record may be missing, and `?.` then skips the name. The
    // results from here on are dropped, so these reads serve only as checks.
    partOf(fields, 'opened_by', 'actor')?.textOpt('display_name');
    partOf(fields, 'closed_by', 'actor')?.textOpt('display_name');
    fields.textOpt('close_note');
    device.text('serial_number');
    device.textOpt('status');
    location.text('id');
    location.text('name');
    return result;
  }
}

export class RangeMaintenancePage extends record({ records: list<RangeMaintenanceRecord>() }) {}
