/*
 * Lets an organisation take over a board offered to it, once a code or token proves the claim.
 * claim runs the checks and yields the handover with its board; only then does acceptHandover mark
 * the handover used, rebind the board and write the audit entry, all inside once. Wrong codes are
 * counted on the handover itself, and that count locks it for later claims.
 */
import { audit, type Call, once, refuse, requireRight, type Scope } from '../kernel';
import type { SimDevice, SimHandover } from '../records';
import { changedDeviceJson, rebind } from './device-records';

/**
 * Counted per handover, not per user or request, so a different caller does not get fresh
 * attempts.
 */
const ALLOWED_ATTEMPTS = 3;

/** Takes over a board that another organisation gives away, by a typed code or a scanned token. */
export function acceptHandover(call: Call): object {
  const scope = requireRight(call, 'own');
  const { organizationId, locationId } = scope;
  const displayName = call.fields.optionalText('display_name', { min: 1, max: 190 });
  return once(call, organizationId, call.fields.clientId('client_request_id'), () => {
    const { handover, device } = claim(call, scope);
    // Set only after claim has passed. From here on a claim with a new request id is refused as
    // already used.
    handover.state = 'used';
    if (displayName) device.displayName = displayName;
    rebind(call, device, {
      eventType: 'handover_accepted',
      handoverId: handover.id,
      to: { organizationId, locationId, bindingState: 'bound' },
    });
    audit(call, {
      action: 'device.handover.accept',
      organizationId,
      locationId,
      deviceId: device.id,
      entity: { type: 'handover', id: handover.id },
    });
    return { accepted: true, device: changedDeviceJson(device) };
  });
}

function claim(call: Call, scope: Scope): { readonly handover: SimHandover; readonly device: SimDevice } {
  const { fields, world } = call;
  // A token takes precedence: when one is sent, claim_code and handover_id are not read.
  const token = fields.optionalText('claim_token', { min: 1, max: 256 });
  const code = token === undefined ? fields.text('claim_code', { max: 64 }) : undefined;
  const handover = token === undefined ? world.handovers.get(fields.id('handover_id')) : byToken(call, token);
  const device = handover && world.devices.get(handover.deviceId);
  if (!handover || !device) return refuse(404, 'handover_not_found', 'Передача не найдена.');

  // The order decides which refusal shows: state, then lock, then target, then code. An expired,
  // used or locked handover never has its code compared, so the answer gives no hint whether a
  // guess was right.
  if (handover.state === 'expired') {
    auditRejection(call, scope, handover, 'expired');
    refuse(409, 'handover_expired', 'Срок передачи истёк.');
  }
  if (handover.state === 'used') refuse(409, 'handover_already_used', 'Передача уже завершена.');
  if (handover.failedAttempts >= ALLOWED_ATTEMPTS) {
    auditRejection(call, scope, handover, 'rate_limit');
    refuse(423, 'handover_locked', 'Передача заблокирована после неверных попыток.');
  }
  // A handover that names no organisation falls back to the caller's own, so it is open to
  // whichever one claims it.
  if ((handover.forOrganizationId ?? scope.organizationId) !== scope.organizationId) refuseTarget();
  if (code !== undefined && plain(code) !== plain(handover.code)) refuseCode(call, scope, handover);
  // An optional cross-check of the board at hand: a serial that is absent or blank is passed over,
  // and a different one is refused without costing an attempt.
  const serialNumber = fields.optionalText('serial_number')?.trim().toLowerCase();
  if (serialNumber && serialNumber !== device.serialNumber.toLowerCase()) refuseTarget();
  return { handover, device };
}

function refuseTarget(): never {
  return refuse(409, 'handover_target_mismatch', 'Передача предназначена для другого привода или организации.');
}

/** The one refusal that leaves a trace: guessing must come to an end. */
function refuseCode(call: Call, scope: Scope, handover: SimHandover): never {
  // Raised before the audit entry and the answer are built: the first wrong code leaves 3 - 1 = 2
  // attempts, the third leaves 0, and the next claim meets the lock.
  handover.failedAttempts += 1;
  auditRejection(call, scope, handover, 'invalid_credential');
  return refuse(422, 'handover_code_invalid', 'Неверный код передачи.', {
    remaining_attempts: ALLOWED_ATTEMPTS - handover.failedAttempts,
  });
}

/**
 * The locked flag is worked out from the count, so the entry for the third wrong code already
 * reports it.
 */
function auditRejection(call: Call, scope: Scope, { id, failedAttempts }: SimHandover, reason: string): void {
  audit(call, {
    action: 'device.handover.accept_rejected',
    organizationId: scope.organizationId,
    locationId: scope.locationId,
    entity: { type: 'handover', id },
    payload: { reason, failed_attempts: failedAttempts, locked: failedAttempts >= ALLOWED_ATTEMPTS },
  });
}

/**
 * Tokens must match exactly, unlike codes, which are evened out first.
 */
function byToken(call: Call, token: string): SimHandover | undefined {
  return [...call.world.handovers.values()].find((handover) => handover.token === token);
}

/** Codes are typed with or without their dashes, in any case. */
function plain(code: string): string {
  return code.replaceAll('-', '').trim().toUpperCase();
}
