/*
 * Checks the request body of an audit event, once with many of its fields filled in and once with
 * the bare minimum. Both bodies pass through cloneJson before they are compared, so fields without
 * a value are expected to be gone.
 */
import { expect, it } from 'vitest';
import { cloneJson } from '@/core/json';
import { instantFromUs } from '@/core/time/instant';
import { TargetPlacement } from './target-models';
import { TargetOperationAuditEvent } from './target-operation-audit';

/**
 * Microseconds since 1970; the last six digits reappear as the fraction .123456.
 */
const entry = { clientEventId: 'evt_1', eventAt: instantFromUs(1_700_000_000_123_456) };

it('an operation goes to the server with all that is known of it, and nothing else', () => {
  const failed = new TargetOperationAuditEvent({
    kind: 'rs485Address',
    result: 'failed',
    durationMs: 1999.9,
    address: 5,
    placement: new TargetPlacement({ cabinet: 1, shelf: 2, position: 3 }),
    gatewayStatus: 'timeout',
    auditDetails: { new_address: 6 },
    errorMessage: 'no answer',
  });
  // The duration is cut, not rounded, and new_address from auditDetails lands beside the fixed
  // details.
  expect(cloneJson(failed.toRequestJson({ ...entry, targetId: '77' }), 'event')).toEqual({
    client_event_id: 'evt_1',
    target_id: '77',
    operation: 'rs485_address',
    result: 'failed',
    event_at: '2023-11-14T22:13:20.123456Z',
    rs485_address: 5,
    placement: { cabinet_number: 1, shelf_number: 2, target_number: 3 },
    details: { duration_ms: 1999, gateway_status: 'timeout', new_address: 6 },
    error_message: 'no answer',
  });

  // Nothing optional is given, yet details remains, because it holds the duration.
  const update = new TargetOperationAuditEvent({ kind: 'hubFirmware', result: 'completed', durationMs: 5 });
  expect(Object.keys(cloneJson(update.toRequestJson(entry), 'event'))).toEqual([
    'client_event_id',
    'operation',
    'result',
    'event_at',
    'details',
  ]);
});
