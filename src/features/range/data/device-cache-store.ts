/*
 * Saves a device list per user, organization and location as JSON text in the preferences, and
 * checks it fully when it is read back. Writes, deletions and clean-up removals run one after
 * another in a single queue; a read waits for that queue to be idle and then works outside it.
 * Both paths get the preferences through reach, which opens them once and remembers success or
 * unavailability for the life of the store.
 */
import { SerialQueue, withTimeout } from '@/core/async';
import { utf8 } from '@/core/bytes';
import { scopeDigest } from '@/core/crypto';
import { ArgumentError, FormatError, parseJson, StateError, StorageFullError, TimeoutError } from '@/core/errors';
import { isObject } from '@/core/json';
import { formatUtc, type Instant, parseIso } from '@/core/time/instant';
import {
  maxCachedDevices,
  type RangeDeviceCacheScope,
  RangeDeviceCacheSnapshot,
  RangeDeviceRecord,
} from '@/features/range/domain';
import { type OpenPreferences, type Preferences, PreferencesUnavailableError } from '@/platform/ports';

const keyPrefix = 'kelo.range.devices.cache.v1';
/**
 * 2 MiB, counted in UTF-8 bytes, both before writing and before parsing.
 */
const maxBytes = 2_097_152;
const openWithinMs = 2000;

/** The preferences could not be reached. The store does not ask for them again. */
export class RangeDeviceCacheUnavailableException extends Error {
  override readonly name = 'RangeDeviceCacheUnavailableException';
}

/** Keeps the last device list of each location, so that its boards are known without the server. */
export class SharedPreferencesRangeDeviceCacheStore {
  private readonly open: OpenPreferences;
  /**
   * One queue serves all scopes, so a slow write for one location also delays the others.
   */
  private readonly writes = new SerialQueue();
  private preferences: Preferences | undefined;
  /**
   * Never reset: once it is set, reach fails at once instead of waiting for the timeout again.
   */
  private unavailable = false;

  constructor(open: OpenPreferences) {
    this.open = open;
  }

  async replace(snapshot: RangeDeviceCacheSnapshot): Promise<void> {
    // Encoding and the size check come before the queue, so a list that is too large leaves the
    // stored one untouched.
    const text = encode(snapshot);
    if (utf8(text).length > maxBytes) throw new StateError('The device cache snapshot is unexpectedly large.');
    return this.writes.run(async () => {
      const preferences = await this.reach();
      const stored = await preferences.set(keyOf(snapshot.scope), text);
      if (!stored) throw new StorageFullError();
    });
  }

  /** Gives nothing for an entry that cannot be used, and removes it. */
  async read(scope: RangeDeviceCacheScope): Promise<RangeDeviceCacheSnapshot | undefined> {
    // Without this wait a read could miss a list whose write was queued just before.
    await this.writes.idle();
    const preferences = await this.reach();
    const stored = await preferences.get(keyOf(scope));
    if (stored === undefined || stored === null) return undefined;
    const snapshot = tryDecode(stored, scope);
    // Awaited, so a removal that fails makes the read fail as well.
    if (!snapshot) await this.removeIfUnchanged(scope, stored);
    return snapshot;
  }

  async delete(scope: RangeDeviceCacheScope): Promise<void> {
    return this.writes.run(async () => (await this.reach()).remove(keyOf(scope)));
  }

  /** A list that was written since must stay. */
  private removeIfUnchanged(scope: RangeDeviceCacheScope, unusable: unknown): Promise<void> {
    return this.writes.run(async () => {
      const preferences = await this.reach();
      const key = keyOf(scope);
      // The entry is read again inside the queue. If replace has stored a different text since,
      // the comparison fails and the new list stays.
      if ((await preferences.get(key)) === unusable) await preferences.remove(key);
    });
  }

  private async reach(): Promise<Preferences> {
    if (this.preferences) return this.preferences;
    if (this.unavailable) throw new RangeDeviceCacheUnavailableException();
    try {
      this.preferences = await withTimeout(this.open(), openWithinMs);
      return this.preferences;
    } catch (error) {
      // Other errors pass through without setting the flag, so a later call tries to open again.
      if (!(error instanceof TimeoutError || error instanceof PreferencesUnavailableError)) throw error;
      this.unavailable = true;
      throw new RangeDeviceCacheUnavailableException();
    }
  }
}

/**
 * The ids enter the key only through the digest.
 */
function keyOf({ userId, organizationId, locationId }: RangeDeviceCacheScope): string {
  return `${keyPrefix}.${scopeDigest(userId, organizationId, locationId)}`;
}

/**
 * The ids are written into the text as well, so that decode can compare them with the scope asked
 * for.
 */
function encode({ scope, fetchedAt, devices }: RangeDeviceCacheSnapshot): string {
  return JSON.stringify({
    schema_version: 1,
    user_id: scope.userId,
    organization_id: scope.organizationId,
    location_id: scope.locationId,
    fetched_at_utc: formatUtc(fetchedAt),
    devices: devices.map((device) => device.toJson()),
  });
}

/**
 * Returns undefined for what the cache can do without: a value that is no text, an empty or too
 * large one, or one that decode or a record refuses. Other errors go on to the caller of read, and
 * the entry is then not removed.
 */
function tryDecode(stored: unknown, scope: RangeDeviceCacheScope): RangeDeviceCacheSnapshot | undefined {
  if (typeof stored !== 'string' || stored === '' || utf8(stored).length > maxBytes) return undefined;
  try {
    return decode(stored, scope);
  } catch (error) {
    if (error instanceof FormatError || error instanceof ArgumentError) return undefined;
    throw error;
  }
}

function decode(text: string, scope: RangeDeviceCacheScope): RangeDeviceCacheSnapshot {
  const json = parseJson(text);
  if (!isObject(json)) throw new FormatError('Device cache must be an object.');
  const isOfScope =
    json.schema_version === 1 &&
    json.user_id === scope.userId &&
    json.organization_id === scope.organizationId &&
    json.location_id === scope.locationId;
  if (!isOfScope) throw new FormatError('Device cache scope or schema mismatch.');
  // The constructor applies the list rules again, so a stored text with two devices of the same id
  // is refused here too.
  return new RangeDeviceCacheSnapshot({
    scope,
    fetchedAt: fetchedAtOf(json.fetched_at_utc),
    devices: devicesOf(json.devices),
  });
}

function fetchedAtOf(value: unknown): Instant {
  const instant = typeof value === 'string' ? parseIso(value, 'local') : null;
  if (instant === null) throw new FormatError('Device cache timestamp is invalid.');
  return instant;
}

function devicesOf(value: unknown): RangeDeviceRecord[] {
  // The count is checked before any record is built.
  if (!Array.isArray(value) || value.length > maxCachedDevices) throw new FormatError('Device cache list is invalid.');
  return value.map((device) => {
    if (!isObject(device)) throw new FormatError('Cached device must be an object.');
    return RangeDeviceRecord.fromJson(device);
  });
}
