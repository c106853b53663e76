/*
 * Names a board by its serial number for a request and turns the server's JSON answer into
 * records. RangeDeviceResolution.fromJson is the way in: it joins what was asked with the optional
 * device and the required binding, and hands the raw JSON of both to their own classes. Several
 * fields are read and their results dropped, so those calls can matter only by throwing on a
 * malformed answer. Callers then use the permission flags, or isHeldElsewhere, which is worked out
 * from the binding state.
 */
import { ArgumentError, FormatError } from '@/core/errors';
import { Fields, resolutionFamily, wireEnum } from '@/core/json';
import { freeText, kept, presentValue, record } from '@/core/record';
import { RangeDeviceGameReadiness } from './device-readiness';

/** Names a board when the server is asked who holds it. */
export class RangeDeviceReference {
  readonly serialNumber: string;

  constructor(serialNumber: string | undefined) {
    // freeText gives undefined for a blank string, so a missing serial and one of spaces end in
    // the same error below.
    const serial = freeText(serialNumber, 'serialNumber');
    if (!serial) throw new ArgumentError('serialNumber or sourceDeviceId is required.');
    this.serialNumber = serial;
  }

  toJson() {
    return { serial_number: this.serialNumber };
  }
}

export type RangeDeviceBindingState =
  | 'unbound'
  | 'unassignedSameOrganization'
  | 'boundHere'
  | 'boundSameOrganizationOtherLocation'
  | 'boundOtherOrganization'
  | 'handoverPending';
/**
 * Matching is exact, so "BOUND_HERE" is refused. The wire strings can't be derived from the names:
 * boundSameOrganizationOtherLocation is shortened to "same_org" on the wire.
 */
export const RangeDeviceBindingState = wireEnum<RangeDeviceBindingState>('Unknown device binding state: ', {
  unbound: 'unbound',
  unassignedSameOrganization: 'unassigned_same_organization',
  boundHere: 'bound_here',
  boundSameOrganizationOtherLocation: 'bound_same_org_other_location',
  boundOtherOrganization: 'bound_other_organization',
  handoverPending: 'handover_pending',
});

export class RangeDeviceLocationReference extends record({ id: presentValue, name: presentValue }) {
  static fromJson(json: unknown, key = 'current_location'): RangeDeviceLocationReference {
    const fields = new Fields(json, resolutionFamily, key);
    return new RangeDeviceLocationReference({ id: fields.text('id'), name: fields.text('name') });
  }
}

/**
 * Only the serial number must be there once a device is sent; a board without an id or a binding
 * version is still accepted.
 */
const resolvedDevice = {
  id: kept<string | undefined>(),
  serialNumber: presentValue,
  bindingVersion: kept<number | undefined>(),
};

/** The board as the server knows it, wherever it is bound. */
export class RangeResolvedDevice extends record(resolvedDevice) {
  static fromJson(json: unknown): RangeResolvedDevice {
    const fields = new Fields(json, resolutionFamily, 'device');
    const device = new RangeResolvedDevice({
      id: fields.textOpt('id'),
      serialNumber: fields.text('serial_number'),
      bindingVersion: fields.intOpt('binding_version'),
    });
    // These values are not kept. The reads come after the constructor, so a missing serial number
    // is reported before a fault in one of them.
    fields.textOpt('organization_id');
    fields.textOpt('location_id');
    fields.intOpt('source_device_id');
    freeText(fields.textOpt('device_type'), 'deviceType');
    freeText(fields.textOpt('display_name'), 'displayName');
    return device;
  }
}

const bindingResolution = {
  state: kept<RangeDeviceBindingState>(),
  canBind: kept<boolean>(),
  canMove: kept<boolean>(),
  autoBindAllowed: kept<boolean>(),
  currentLocation: kept<RangeDeviceLocationReference | undefined>(),
};

/** Who holds the board, and what this location may do with it. */
export class RangeDeviceBindingResolution extends record(bindingResolution) {
  static fromJson(json: unknown): RangeDeviceBindingResolution {
    const fields = new Fields(json, resolutionFamily, 'binding');
    const location = fields.objectOpt('current_location');
    // The defaults differ on purpose of the flag: a missing permission to bind or move means no,
    // while a missing auto_bind_allowed means yes. For example, state "unbound" with can_bind "1"
    // gives canBind true, canMove false and autoBindAllowed true.
    const resolution = new RangeDeviceBindingResolution({
      state: RangeDeviceBindingState.fromWire(fields.text('state')),
      canBind: fields.flagOpt('can_bind') ?? false,
      canMove: fields.flagOpt('can_move') ?? false,
      autoBindAllowed: fields.flagOpt('auto_bind_allowed') ?? true,
      currentLocation: location && RangeDeviceLocationReference.fromJson(location.json),
    });
    freeText(fields.textOpt('required_action'), 'requiredAction');
    checkClaimMethods(fields);
    return resolution;
  }
}

/**
 * Checks the list without keeping it. A missing key passes, and so does an empty list, because
 * `every` is true for one; [" "] is refused, since the entry is blank once trimmed.
 */
function checkClaimMethods(fields: Fields): void {
  if (!fields.has('claim_methods')) return;
  const methods = fields.raw('claim_methods');
  if (!Array.isArray(methods)) throw fields.fault('list', 'claim_methods');
  if (methods.every((method) => typeof method === 'string' && method.trim())) return;
  throw new FormatError('claim_methods entries must be strings.');
}

const resolution = {
  reference: kept<RangeDeviceReference>(),
  device: kept<RangeResolvedDevice | undefined>(),
  binding: kept<RangeDeviceBindingResolution>(),
  suggestedDisplayName: freeText,
};

/**
 * A pending handover counts as held elsewhere too. The states unbound, unassignedSameOrganization
 * and boundHere do not.
 */
const heldElsewhere: ReadonlySet<RangeDeviceBindingState> = new Set([
  'boundSameOrganizationOtherLocation',
  'boundOtherOrganization',
  'handoverPending',
]);

/** The server's answer to the question who holds a board. */
export class RangeDeviceResolution extends record(resolution) {
  static fromJson(
    json: unknown,
    asked: { reference: RangeDeviceReference; suggestedDisplayName?: string },
  ): RangeDeviceResolution {
    const fields = new Fields(json, resolutionFamily, 'device.resolve');
    const device = fields.objectOpt('device');
    fields.flagOpt('ready_for_game');
    const readiness = fields.objectOpt('game_readiness');
    // The device is parsed before the binding, so when both are broken the device's error is the
    // one thrown: { device: {}, binding: {} } complains about serial_number, not about state.
    const result = new RangeDeviceResolution({
      ...asked,
      device: device && RangeResolvedDevice.fromJson(device.json),
      binding: RangeDeviceBindingResolution.fromJson(fields.object('binding').json),
    });
    // Parsed only to be checked: a malformed game_readiness fails the whole resolution although
    // the result doesn't carry it.
    if (readiness) RangeDeviceGameReadiness.fromJson(readiness.json);
    return result;
  }

  /** As the server writes it, else as it was asked for. */
  get serialNumber(): string {
    // presentValue refuses a blank serial, so `??` is enough here: a device that exists never
    // yields an empty string.
    return this.device?.serialNumber ?? this.reference.serialNumber;
  }

  get isHeldElsewhere(): boolean {
    return heldElsewhere.has(this.binding.state);
  }
}
