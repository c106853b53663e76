/*
 * Appends eight fixed entries to the world's audit log, all by usr_owner in org_demo. SAMPLES
 * holds what differs between them, and seedAudit adds ids, times and the location. They are log
 * lines only: nothing they mention is looked up or changed here.
 */
import type { SimAuditEvent } from '../records';
import type { ServerWorld } from '../world';

/**
 * The part of an event that differs from sample to sample; seedAudit fills in the rest.
 */
type Sample = Pick<SimAuditEvent, 'action' | 'entity' | 'deviceId' | 'payload'>;

/** Events that the console shows but never causes, so that each can be seen. */
const SAMPLES: readonly Sample[] = [
  { action: 'auth.refresh', entity: { type: 'user', id: 'usr_owner' } },
  {
    action: 'device.handover.create',
    deviceId: 'dev_1',
    entity: { type: 'handover', id: 'dho_old' },
    payload: { target_organization_id: null, before_binding_version: 2, after_binding_version: 2 },
  },
  {
    action: 'device.handover.cancel',
    deviceId: 'dev_1',
    entity: { type: 'handover', id: 'dho_old' },
    payload: { reason: 'Привод остаётся у нас' },
  },
  {
    action: 'game.finance.update',
    entity: { type: 'game', id: 'gam_paid' },
    payload: { payment_status: 'paid', currency: 'RUB' },
  },
  {
    action: 'offline.grant.revoke',
    entity: { type: 'offline_grant', id: 'ofg_revoked-1' },
    payload: { mode: 'cutoff' },
  },
  {
    action: 'offline.grant.revoke',
    entity: { type: 'offline_grant', id: 'ofg_revoked-2' },
    payload: { mode: 'hard' },
  },
  {
    action: 'target.controller.issue_token',
    entity: { type: 'controller_credential', id: 'KTH-0001' },
    payload: { hub_serial_number: 'KTH-0001' },
  },
  {
    action: 'target.controller.revoke_token',
    entity: { type: 'controller_credential', id: 'KTH-0001' },
    payload: { hub_serial_number: 'KTH-0001' },
  },
];

/**
 * The position in SAMPLES gives both id and age: the first is aud_sample_1 from 5 hours ago, the
 * eighth aud_sample_8 from 40 hours ago. A sample inserted in the middle shifts the ids and times
 * of those after it.
 */
export function seedAudit(world: ServerWorld): void {
  const now = world.now();
  for (const [index, sample] of SAMPLES.entries())
    world.audit.push({
      ...sample,
      id: `aud_sample_${index + 1}`,
      requestId: `r-sample-${index + 1}`,
      createdAt: now - (index + 1) * 5 * 3_600_000,
      organizationId: 'org_demo',
      locationId: sample.action === 'auth.refresh' ? undefined : 'loc_arena',
      actorId: 'usr_owner',
    });
}
