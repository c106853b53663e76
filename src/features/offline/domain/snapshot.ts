import { FormatError } from '@/core/errors';
import { Fields, recordFamily } from '@/core/json';
import {
  RangeDeviceCacheScope,
  RangeDeviceCacheSnapshot,
  RangeDeviceRecord,
  RangeGameModeRecord,
} from '@/features/range/domain';
import type { RangeOfflineSnapshot } from './bootstrap';
import { RangeOfflineScope } from './scope';

const schemaVersion = 1;

/** Reads a location's snapshot; a FormatError or an ArgumentError tells that it cannot be used. */
export function readOfflineSnapshot(json: unknown, userId: string): RangeOfflineSnapshot {
  const f = new Fields(json, recordFamily, 'snapshot');
  if (f.int('schema_version') !== schemaVersion) throw new FormatError('The snapshot has another schema version.');
  const devices = f.list('devices', (device) => ({
    record: RangeDeviceRecord.fromJson(device.json),
    mayStart: device.flagOr('offline_start_allowed', false),
  }));
  const scope = new RangeOfflineScope({
    organizationId: f.text('organization_id'),
    locationId: f.text('location_id'),
  });
  const generatedAt = f.time('generated_at');
  // The location opens only with devices that the device cache takes; a snapshot with others would lock it.
  const cached = new RangeDeviceCacheSnapshot({
    scope: new RangeDeviceCacheScope({ ...scope, userId }),
    fetchedAt: generatedAt,
    devices: devices.map(({ record }) => record),
  });
  return {
    scope,
    generatedAt,
    devices: cached.devices,
    startableDevices: new Set(devices.filter(({ mayStart }) => mayStart).map(({ record }) => record.id)),
    gameModes: f.list('game_modes', (mode) => RangeGameModeRecord.fromJson(mode.json)),
  };
}
