import type { Work } from '@/core/async';
import { ArgumentError, FormatError } from '@/core/errors';
import { logFailure } from '@/core/log';
import type { Instant } from '@/core/time/instant';
import { serialKey } from '@/features/devices/domain';
import {
  type RangeDeviceCacheScope,
  RangeDeviceCacheSnapshot,
  type RangeDeviceRecord,
  type RangeDeviceResolution,
} from '@/features/range/domain';
import {
  RangeDeviceCacheUnavailableException,
  type SharedPreferencesRangeDeviceCacheStore,
} from '../../data/device-cache-store';
import { needsPerson } from './binding-rules';

/** Serial numbers, alike without regard to case and surrounding blanks. */
class SerialSet extends Set<string> {
  override has(serial: string): boolean {
    return super.has(serialKey(serial) ?? '');
  }

  override add(serial: string): this {
    return super.add(serialKey(serial) ?? '');
  }

  override delete(serial: string): boolean {
    return super.delete(serialKey(serial) ?? '');
  }
}

/** The boards of the location, their copy on this tablet, and what is known of boards that are not here. */
export class LocationDevices {
  list: readonly RangeDeviceRecord[] = [];
  /** The list is not the server's present one. */
  isCached = false;
  cachedAt: Instant | undefined;
  /** There is a stored list that can stand in for the server's. */
  hasCache = false;
  readonly detachedSerials = new SerialSet();
  private readonly resolutions = new Map<string, RangeDeviceResolution>();
  private readonly cache: SharedPreferencesRangeDeviceCacheStore;
  private readonly cacheScope: RangeDeviceCacheScope | undefined;
  private readonly now: () => Instant;
  private cacheWasRead = false;
  /** Questions to the server and changes, counted in one order. */
  private turns = 0;
  private shownTurn = 0;

  constructor(init: {
    cache: SharedPreferencesRangeDeviceCacheStore;
    cacheScope: RangeDeviceCacheScope | undefined;
    now: () => Instant;
  }) {
    this.cache = init.cache;
    this.cacheScope = init.cacheScope;
    this.now = init.now;
  }

  /** The server has told them since the console was opened, and nothing speaks against it. */
  get areFromServer(): boolean {
    return this.shownTurn > 0 && !this.isCached;
  }

  withSerial(serial: string): RangeDeviceRecord | undefined {
    const key = serialKey(serial);
    return this.list.find((device) => key !== null && serialKey(device.serialNumber) === key);
  }

  withId(id: string): RangeDeviceRecord | undefined {
    return this.list.find((device) => device.id === id);
  }

  /**
   * Takes the server's answer, unless something newer is shown by then: a late answer would bring back a board that has
   * left, or one out of use that is back.
   */
  async load(ask: Work<readonly RangeDeviceRecord[]>): Promise<void> {
    this.turns += 1;
    const turn = this.turns;
    const devices = await ask();
    if (turn >= this.shownTurn) await this.show(devices, turn);
  }

  /** Takes what is newer than all that was asked so far. */
  replace(devices: readonly RangeDeviceRecord[]): Promise<void> {
    this.turns += 1;
    return this.show(devices, this.turns);
  }

  /** Also stores it. A list of another location is refused and changes nothing. */
  private async show(devices: readonly RangeDeviceRecord[], turn: number): Promise<void> {
    const fetchedAt = this.now();
    const snapshot = this.checkedSnapshot(devices, fetchedAt);
    this.shownTurn = turn;
    this.list = Object.freeze([...devices]);
    this.isCached = false;
    this.forgetListed();
    if (!snapshot) return;
    const isStored = await this.tryCache('persist the device cache', () => this.cache.replace(snapshot));
    if (!isStored) return;
    this.hasCache = true;
    this.cachedAt = fetchedAt;
  }

  /** Shows the stored list at the first call; true when there was one. */
  async restoreOnce(): Promise<boolean> {
    if (this.cacheWasRead) return false;
    this.cacheWasRead = true;
    const scope = this.cacheScope;
    if (!scope) return false;
    const before = this.list;
    let restored = false;
    await this.tryCache('restore the device cache', async () => {
      const snapshot = await this.cache.read(scope);
      const isOutdated = this.list !== before;
      if (!snapshot || isOutdated) return;
      this.showCached(snapshot);
      restored = true;
    });
    return restored;
  }

  offlineSnapshot(devices: readonly RangeDeviceRecord[], fetchedAt: Instant): RangeDeviceCacheSnapshot | undefined {
    return this.cacheScope && new RangeDeviceCacheSnapshot({ scope: this.cacheScope, fetchedAt, devices });
  }

  /** The stored list, when it is younger: the boards may have been renamed, moved or taken off since. */
  async storedAfter(instant: Instant): Promise<RangeDeviceCacheSnapshot | undefined> {
    const scope = this.cacheScope;
    let stored: RangeDeviceCacheSnapshot | undefined;
    await this.tryCache('read the device cache', async () => {
      stored = scope && (await this.cache.read(scope));
    });
    return stored && stored.fetchedAt > instant ? stored : undefined;
  }

  async adopt(snapshot: RangeDeviceCacheSnapshot): Promise<void> {
    await this.tryCache('persist verified offline devices', () => this.cache.replace(snapshot));
  }

  showCached(snapshot: RangeDeviceCacheSnapshot): void {
    this.list = snapshot.devices;
    this.hasCache = true;
    this.isCached = true;
    this.cachedAt = snapshot.fetchedAt;
    this.cacheWasRead = true;
    this.forgetListed();
  }

  /** The user may no longer see this location: nothing of its boards stays on the tablet. */
  async deny(): Promise<void> {
    this.list = Object.freeze([]);
    this.hasCache = false;
    this.isCached = false;
    this.cachedAt = undefined;
    this.resolutions.clear();
    const scope = this.cacheScope;
    if (scope) await this.tryCache('delete the denied device cache', () => this.cache.delete(scope));
  }

  get pendingResolutions(): readonly RangeDeviceResolution[] {
    return Object.freeze([...this.resolutions.values()]);
  }

  pendingResolution(serial: string): RangeDeviceResolution | undefined {
    return this.resolutions.get(serialKey(serial) ?? '');
  }

  /** Keeps what a person has to decide about the board, and forgets what is settled. */
  remember(resolution: RangeDeviceResolution): void {
    const key = serialKey(resolution.serialNumber);
    if (key === null) return;
    if (needsPerson(resolution.binding)) this.resolutions.set(key, resolution);
    else this.resolutions.delete(key);
  }

  forgetResolution(serial: string): void {
    this.resolutions.delete(serialKey(serial) ?? '');
  }

  private forgetListed(): void {
    for (const { serialNumber } of this.list) {
      this.forgetResolution(serialNumber);
      this.detachedSerials.delete(serialNumber);
    }
  }

  private checkedSnapshot(devices: readonly RangeDeviceRecord[], fetchedAt: Instant) {
    try {
      return this.offlineSnapshot(devices, fetchedAt);
    } catch (error) {
      if (error instanceof ArgumentError)
        throw new FormatError('device.list returned another scope.', { cause: error });
      throw error;
    }
  }

  /** The stored copy is a help, never a condition: its failures end here. */
  private async tryCache(action: string, work: () => Promise<void>): Promise<boolean> {
    try {
      await work();
      return true;
    } catch (error) {
      if (!(error instanceof RangeDeviceCacheUnavailableException)) logFailure(action, error);
      return false;
    }
  }
}
