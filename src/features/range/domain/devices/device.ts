/*
 * Holds a location's view of a board and the two requests that change it.
 * RangeDeviceRecord.fromJson reads the server's JSON and also what toJson wrote earlier, so the
 * two must stay in step. RangeDeviceBinding attaches a board by its serial number;
 * RangeDeviceUpdate carries new settings, which withUpdate also applies to a record at hand. The
 * field checks run in the constructors, so a record made from an update is checked again.
 */
import { ArgumentError } from '@/core/errors';
import { Fields, recordFamily, wireEnum } from '@/core/json';
import {
  type Check,
  instantOpt,
  intOpt,
  kept,
  optional,
  optionalText,
  publicId,
  record,
  text,
  textOpt,
  type WireFields,
} from '@/core/record';
import { formatUtcMilliseconds } from '@/core/time/instant';
import { RangeDeviceGameReadiness } from './device-readiness';

export type RangeDeviceStatus = 'active' | 'maintenance' | 'disabled';
export const RangeDeviceStatus = wireEnum<RangeDeviceStatus>('Unknown device status: ', {
  active: 'active',
  maintenance: 'maintenance',
  disabled: 'disabled',
});

/**
 * Narrower than the binding state of a resolution: it doesn't say which location or organization
 * holds the board.
 */
export type RangeDeviceOwnershipState = 'bound' | 'handoverPending' | 'unassigned';
export const RangeDeviceOwnershipState = wireEnum<RangeDeviceOwnershipState>('Unknown device ownership state: ', {
  bound: 'bound',
  handoverPending: 'handover_pending',
  unassigned: 'unassigned',
});

/**
 * Zero is refused as well as negative numbers. The message is empty, so the name and the value
 * passed along are what tells the failure apart.
 */
const positive: Check<number> = (value, name) => {
  if (value <= 0) throw new ArgumentError('', name, value);
  return value;
};
/**
 * Shared by the record and the update. With separate ranges, an update could be accepted and then
 * make withUpdate throw. The same goes for the lengths of the name (190) and the firmware version
 * (64).
 */
const lane = intOpt(1, 10_000);

const deviceFields = {
  id: publicId,
  serialNumber: text(128),
  deviceType: text(128),
  displayName: text(190),
  firmwareVersion: textOpt(64),
  lastSeenAt: instantOpt,
  sourceDeviceId: optional(positive),
  bindingVersion: optional(positive),
  laneNumber: lane,
  organizationId: kept<string | undefined>(),
  locationId: kept<string | undefined>(),
  status: kept<RangeDeviceStatus>(),
  bindingState: kept<RangeDeviceOwnershipState>(),
  gameReadiness: kept<RangeDeviceGameReadiness>(),
};
/** One that is new does not compile before it is read from the server, and stored for work without it. */
type DeviceField = keyof typeof deviceFields;

/** A shot-counting board as the server's registry knows it at one location. */
export class RangeDeviceRecord extends record(deviceFields) {
  static fromJson(json: unknown): RangeDeviceRecord {
    const fields = new Fields(json, recordFamily, 'device');
    // Read even if game_readiness is there, so a malformed flag such as "yes" is refused either
    // way.
    const readyForGame = fields.flagOr('ready_for_game', false);
    const readiness = fields.objectOpt('game_readiness');
    // The detailed readiness wins over the plain flag, which counts only when no object was sent:
    // ready_for_game 1 alone makes the board ready. The other defaults turn a record with just an
    // id, a serial number and a name into an active, bound board.
    return new RangeDeviceRecord({
      gameReadiness: readiness
        ? RangeDeviceGameReadiness.fromJson(readiness.json)
        : RangeDeviceGameReadiness.fromLegacy(readyForGame),
      id: fields.text('id'),
      serialNumber: fields.text('serial_number'),
      deviceType: fields.textOr('device_type', 'Не указан'),
      displayName: fields.text('display_name'),
      organizationId: fields.textOpt('organization_id'),
      locationId: fields.textOpt('location_id'),
      sourceDeviceId: fields.intOpt('source_device_id'),
      laneNumber: fields.intOpt('lane_number'),
      status: RangeDeviceStatus.fromWire(fields.textOr('status', 'active')),
      bindingState: RangeDeviceOwnershipState.fromWire(fields.textOr('binding_state', 'bound')),
      bindingVersion: fields.intOpt('binding_version'),
      firmwareVersion: fields.textOpt('firmware_version'),
      lastSeenAt: fields.timeOpt('last_seen_at'),
    } satisfies Record<DeviceField, unknown>);
  }

  get readyForGame(): boolean {
    // Derived and not stored, so the flag can't disagree with the readiness that toJson writes
    // beside it.
    return this.gameReadiness.ready;
  }

  /** The same device after its settings were changed. An update without a firmware version keeps the known one. */
  withUpdate(update: RangeDeviceUpdate): RangeDeviceRecord {
    // The spread comes first so that the update's values replace the old ones. An undefined lane
    // replaces too: a board on lane 7 whose update names no lane ends up without one. Only the
    // firmware version falls back to the old value.
    return new RangeDeviceRecord({
      ...this,
      displayName: update.displayName,
      laneNumber: update.laneNumber,
      status: update.status,
      firmwareVersion: update.firmwareVersion ?? this.firmwareVersion,
    });
  }

  toJson() {
    // An unset lane is written as null, while other undefined members disappear in JSON.stringify.
    // Enums go through toWire because fromJson accepts only the wire strings, such as
    // "handover_pending".
    return {
      id: this.id,
      serial_number: this.serialNumber,
      device_type: this.deviceType,
      display_name: this.displayName,
      organization_id: this.organizationId,
      location_id: this.locationId,
      source_device_id: this.sourceDeviceId,
      lane_number: this.laneNumber ?? null,
      status: RangeDeviceStatus.toWire(this.status),
      binding_state: RangeDeviceOwnershipState.toWire(this.bindingState),
      binding_version: this.bindingVersion,
      firmware_version: this.firmwareVersion,
      last_seen_at: this.lastSeenAt === undefined ? undefined : formatUtcMilliseconds(this.lastSeenAt),
      ready_for_game: this.readyForGame,
      game_readiness: this.gameReadiness.toJson(),
    } satisfies WireFields<DeviceField | 'readyForGame'>;
  }
}

/** Attaches a board to the location. */
export class RangeDeviceBinding {
  readonly serialNumber: string;
  readonly displayName?: string;

  constructor(init: { serialNumber?: string; displayName?: string }) {
    // A blank serial number comes back empty and is refused by the next line; the limit of 128 is
    // that of the record.
    const serialNumber = optionalText(init.serialNumber, 128, 'serialNumber');
    if (!serialNumber) throw new ArgumentError('serialNumber or sourceDeviceId is required.');
    this.serialNumber = serialNumber;
    this.displayName = optionalText(init.displayName, 190, 'displayName');
  }

  toJson() {
    return { serial_number: this.serialNumber, display_name: this.displayName };
  }
}

const updateFields = {
  displayName: text(190),
  firmwareVersion: textOpt(64),
  laneNumber: lane,
  status: kept<RangeDeviceStatus>(),
};

/** Changes what the location calls a board, its lane and whether it is in use. */
export class RangeDeviceUpdate extends record(updateFields) {
  toJson() {
    // The lane is sent even when unset, as null, and an unknown firmware version is omitted. This
    // matches withUpdate, which clears the lane but keeps the firmware version.
    return {
      display_name: this.displayName,
      lane_number: this.laneNumber ?? null,
      status: RangeDeviceStatus.toWire(this.status),
      firmware_version: this.firmwareVersion,
    };
  }
}
