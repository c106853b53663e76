/*
 * Checks how maintenance records and audit events are read from the server's JSON. A valid object
 * serves as the base in both groups, and a case overrides some of its top-level keys to see either
 * the values read or the message of the refusal.
 */
import { describe, expect, it } from 'vitest';
import { RangeAuditEvent } from './audit';
import { RangeMaintenanceRecord } from './devices/maintenance';

describe('a maintenance record', () => {
  const record = {
    id: 'm1',
    status: ' open ',
    reason: 'Смазка',
    opened_at: '2025-01-02T03:04:05Z',
    version: '3',
    device: { id: 'd1', display_name: 'Привод 1', serial_number: 'S1', lane_number: '' },
    location: { id: 'l1', name: 'Арена' },
  };

  it('is read with its device', () => {
    // Numbers and flags may arrive as text: '3' becomes 3 and '1' becomes true. Blank text for the
    // lane number or the due date counts as absent.
    expect(RangeMaintenanceRecord.fromJson({ ...record, due_at: '', overdue: '1' })).toMatchObject({
      status: 'open',
      version: 3,
      deviceId: 'd1',
      laneNumber: undefined,
      dueAt: undefined,
      overdue: true,
    });
  });

  it.each([
    [{ status: 'OPEN' }, 'Unknown maintenance status: OPEN'],
    [{ location: undefined }, 'location must be an object.'],
    [{ version: 3.5 }, 'version must be an integer.'],
    [{ opened_at: undefined }, 'opened_at must be a date.'],
    [{ opened_by: 'Ольга' }, 'actor must be an object.'],
    [{ device: { ...record.device, id: '' } }, 'device.id must be a non-empty string.'],
    [{ overdue: 'yes' }, 'Expected a boolean.'],
  ])('%j is refused', (change, message) => {
    // The spread is shallow, so a case that changes one field of the device must spread the base
    // device itself.
    expect(() => RangeMaintenanceRecord.fromJson({ ...record, ...change })).toThrow(message);
  });
});

describe('an audit event', () => {
  const event = { id: 'a1', request_id: 'r1', action: 'device.move', created_at: '2025-01-02T03:04:05Z' };

  it('without an actor was caused by the system, and an empty list is an empty payload', () => {
    // A name of blanks counts as missing, so the fallback name applies.
    const actor = { display_name: ' ' };
    expect(RangeAuditEvent.fromJson({ ...event, actor, payload: [] })).toMatchObject({
      actorName: 'Система',
      payload: {},
    });
  });

  it.each([
    [{ payload: [1] }, 'payload must be an object.'],
    [{ device: { lane_number: 'one' } }, 'device.lane_number must be an integer.'],
    [{ request_id: null }, 'request_id must be a non-empty string.'],
  ])('%j is refused', (change, message) => {
    expect(() => RangeAuditEvent.fromJson({ ...event, ...change })).toThrow(message);
  });
});
