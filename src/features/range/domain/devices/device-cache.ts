/*
 * Describes a cached device list: whose it is, when it was fetched and which devices it holds. The
 * identifiers of the scope are trimmed and checked as that record is built. The snapshot then
 * copies the list and compares its devices with one another and with the scope. A list that breaks
 * a rule throws in the constructor, so no snapshot comes of it.
 */
import { ArgumentError } from '@/core/errors';
import { type Check, kept, record } from '@/core/record';
import type { Instant } from '@/core/time/instant';
import { serialKey } from '@/features/devices/domain/serial';
import type { RangeDeviceRecord } from './device';

export const maxCachedDevices = 2000;

function scopeId(max: number): Check<string> {
  return (value, name) => {
    // Trimming comes first, so a line break at the end is dropped, while one inside the id is
    // refused.
    const id = value.trim();
    // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what an id must not hold.
    const isValid = id.length >= 1 && id.length <= max && !/[\x00-\x1f\x7f]/.test(id);
    if (!isValid) throw new ArgumentError('Invalid cache scope identifier.', name, value);
    return id;
  };
}

/** Whose and which location's device list is kept. */
export class RangeDeviceCacheScope extends record({
  userId: scopeId(128),
  organizationId: scopeId(20),
  locationId: scopeId(20),
}) {}

const SnapshotFields = record({
  scope: kept<RangeDeviceCacheScope>(),
  fetchedAt: kept<Instant>(),
  // A frozen copy, so a caller who later changes its own array cannot undo the checks made on this
  // one.
  devices: (devices: readonly RangeDeviceRecord[]): readonly RangeDeviceRecord[] => Object.freeze([...devices]),
});

/** A device list of one location with the time at which it was fetched. */
export class RangeDeviceCacheSnapshot extends SnapshotFields {
  constructor(init: ConstructorParameters<typeof SnapshotFields>[0]) {
    super(init);
    checkDevices(this.devices, this.scope);
  }
}

function checkDevices(devices: readonly RangeDeviceRecord[], scope: RangeDeviceCacheScope): void {
  const refuse = (message: string, value: unknown) => new ArgumentError(message, 'devices', value);
  if (devices.length > maxCachedDevices) throw refuse('Too many cached devices.', devices.length);
  const ids = new Set<string>();
  const serials = new Set<string | null>();
  for (const { id, serialNumber, organizationId, locationId } of devices) {
    // Two spellings that serialKey maps to the same key count as one serial number.
    const serial = serialKey(serialNumber);
    if (ids.has(id)) throw refuse('Duplicate device id.', id);
    if (serials.has(serial)) throw refuse('Duplicate device serial number.', serialNumber);
    if (isOther(organizationId, scope.organizationId)) {
      throw refuse('Device belongs to another organization.', organizationId);
    }
    if (isOther(locationId, scope.locationId)) throw refuse('Device belongs to another location.', locationId);
    ids.add(id);
    serials.add(serial);
  }
}

/**
 * A device that names no organization or location fits any scope.
 */
function isOther(id: string | undefined, expected: string): boolean {
  return id !== undefined && id !== expected;
}
