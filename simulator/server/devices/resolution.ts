/*
 * Looks a board up by its serial number and tells the caller what it is, whether it could start a
 * game and how it is bound as seen from the caller's location. Readiness, binding and the visible
 * device data are worked out separately, so a board bound elsewhere may still be reported as
 * ready. An unknown serial gets the unbound answer without device or readiness data.
 */
import { type Call, hasRight, requireRight, type Scope } from '../kernel';
import type { SimDevice } from '../records';
import { deviceBySerial } from './device-records';
import { readinessReasons } from './readiness';

/** Who holds a board that somebody switched on here, and what this location may do about it. */
export function resolveDevice(call: Call): object {
  const scope = requireRight(call, 'equipment');
  const device = deviceBySerial(call.world, call.fields.text('serial_number', { max: 128 }));
  if (!device) return { binding: UNBOUND };
  const reasons = readinessReasons(call.world, device);
  return {
    device: resolvedDevice(device, scope.organizationId),
    ready_for_game: reasons.length === 0,
    game_readiness: { ready: reasons.length === 0, reasons },
    binding: bindingOf(call, device, scope),
  };
}

const UNBOUND = { state: 'unbound', can_bind: true, can_move: false, auto_bind_allowed: true };
/**
 * Spread before the exceptions, so that a later key such as `can_bind: true` overrides it.
 */
const NOTHING_ALLOWED = { can_bind: false, can_move: false, auto_bind_allowed: false };

/**
 * The order of the checks matters: the location is compared before the handover, so a board of
 * this very location is `bound_here` even while its handover is pending.
 */
function bindingOf(call: Call, device: SimDevice, scope: Scope): object {
  if (device.organizationId === undefined) return UNBOUND;
  if (device.locationId === scope.locationId) return { state: 'bound_here', ...NOTHING_ALLOWED };
  const isOurs = device.organizationId === scope.organizationId;
  if (device.bindingState === 'handover_pending')
    return {
      state: 'handover_pending',
      ...NOTHING_ALLOWED,
      required_action: 'accept_handover',
      claim_methods: isOurs ? [] : ['code', 'qr'],
    };
  if (!isOurs) return { state: 'bound_other_organization', ...NOTHING_ALLOWED, required_action: 'handover' };
  // A location id that the world does not know counts like no location at all: the board may then
  // be bound here.
  const location = device.locationId === undefined ? undefined : call.world.locations.get(device.locationId);
  if (!location)
    return { state: 'unassigned_same_organization', ...NOTHING_ALLOWED, can_bind: true, required_action: 'bind' };
  // The right is asked for the location that holds the board now; the caller's own one was checked
  // at the start.
  return {
    state: 'bound_same_org_other_location',
    ...NOTHING_ALLOWED,
    can_move: hasRight(call, 'equipment', { organizationId: scope.organizationId, locationId: location.id }),
    current_location: { id: location.id, name: location.name },
    required_action: 'move',
  };
}

/** Another organisation's board shows nothing but what is printed on it. */
function resolvedDevice(device: SimDevice, organizationId: string): object {
  const printed = { serial_number: device.serialNumber, device_type: device.deviceType };
  // A board without an organisation passes on to the full answer, with its ids undefined.
  if (device.organizationId !== undefined && device.organizationId !== organizationId) return printed;
  return {
    ...printed,
    id: device.id,
    organization_id: device.organizationId,
    location_id: device.locationId,
    display_name: device.displayName,
    binding_version: device.bindingVersion,
  };
}
