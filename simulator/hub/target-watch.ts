/*
 * Keeps the hub's inventory of its targets, one record per address, and reports changes while a
 * console wants them. `rescan` empties the inventory and fills it again after `searchMs`; from
 * then on, changes on the bus lead to a short delayed look that renews the records and marks
 * vanished targets as offline. Scan and look share one timer, so they never wait side by side.
 * Records are updated even when nobody listens, and `page` reads them out in portions.
 */
import { hexUpper, utf8 } from '@/core/bytes';
import { crc32 } from '@/core/crypto';
import {
  hubEventCodes,
  inventoryFlags,
  TargetFleetScanState,
  type TargetInventoryPage,
  type TargetInventoryRecord,
  TargetInventoryUpdate,
  TargetStatus,
} from '@/platform/hub-wire';
import type { ReportingHub } from './reporting-hub';
import { everyCapability } from './target/target-answers';
import type { VirtualTarget } from './target/virtual-target';
import type { TargetBus } from './target-bus';

const LOOK_AFTER_MS = 20;
const scanning = 1;
const complete = 2;

/** What the hub knows of its targets, and what it tells of them by itself. */
export class TargetWatch {
  /** A real bus with many addresses takes up to ten seconds. */
  searchMs = 60;
  private readonly bus: TargetBus;
  private readonly hub: ReportingHub;
  private generation = 0;
  private state = complete;
  private records = new Map<number, TargetInventoryRecord>();
  private readonly locked = new Set<number>();
  /** Their movements were told: their records say that nothing is left to tell. */
  private readonly caughtUp = new Set<number>();
  /**
   * When a record was last made for an address, by `performance.now()`; the age of an offline
   * record is counted from here.
   */
  private readonly heardAt = new Map<number, number>();
  private timer?: ReturnType<typeof setTimeout>;

  constructor(bus: TargetBus, hub: ReportingHub) {
    this.bus = bus;
    this.hub = hub;
    bus.changed.listen((target) => this.notice(target));
  }

  /** With the hub's start. */
  begin(): void {
    this.locked.clear();
    this.rescan();
  }

  end(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }

  /** Nobody's lock outlives the link. */
  endSession(): void {
    // A lock whose owner is gone would keep the record of its target frozen, because `look` passes
    // over locked addresses.
    this.locked.clear();
    this.lookSoon();
  }

  journalTold(address: number): void {
    // The mark waits until `keep` next handles this address, which may be long after if the
    // address is locked.
    this.caughtUp.add(address);
    this.lookSoon();
  }

  lock(address: number, on: boolean): 'ok' | 'busy' {
    // A second lock on the same address is refused, but releasing one that is not held is still
    // `ok`.
    if (on && this.locked.has(address)) return 'busy';
    if (on) this.locked.add(address);
    else this.locked.delete(address);
    this.lookSoon();
    return 'ok';
  }

  /** Looks for targets on the whole bus; gives the number of the inventory that this makes. */
  rescan(): number {
    // Stays within 32 bits: after 4294967295 comes 0.
    this.generation = (this.generation + 1) >>> 0;
    this.state = scanning;
    this.records.clear();
    this.tellScan();
    // Drops a waiting look or an unfinished scan, so only the newest generation gets completed.
    clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      this.timer = undefined;
      this.state = complete;
      for (const target of this.present()) this.records.set(target.address, this.recordOf(target));
      this.tellScan();
    }, this.searchMs);
    return this.generation;
  }

  /** In the order of the addresses, from the cursor on. */
  page(cursor: number, limit: number): TargetInventoryPage {
    const { generation, state } = this;
    const rest = [...this.records.values()]
      .filter(({ address }) => address >= cursor)
      .sort((a, b) => a.address - b.address);
    // Stored records have age 0; the real age is worked out only when a page is read.
    const records = rest.slice(0, limit).map((record) => ({ ...record, ageMs: this.ageOf(record) }));
    // The cursor names the first record left out. With addresses 1 to 5, cursor 1 and limit 2 give
    // records 1 and 2 and next cursor 3. At the end it is 0, which cannot be mistaken for a
    // target, as address 0 is never recorded.
    return { generation, state, nextCursor: rest[limit]?.address ?? 0, records };
  }

  private present(): VirtualTarget[] {
    // Leaves out targets without an address, those offline, and those that share their address
    // with another online target.
    return this.bus.targets.filter((target) => target.address !== 0 && this.bus.at(target.address) === target);
  }

  private notice(target: VirtualTarget): void {
    if (!this.hub.running) return;
    if (this.hub.reporting && target.online && this.records.has(target.address)) {
      // The short status goes out at once; the full record follows with the look, when the target
      // may have come to rest.
      this.hub.report(hubEventCodes.compactStatus, TargetStatus.toCompact(target.address, target.status));
    }
    this.lookSoon();
  }

  private lookSoon(): void {
    // Changes in quick succession share one look, since a timer already set is kept. During a scan
    // nothing is planned, because its end records the targets afresh.
    if (this.hub.running && this.state === complete) this.timer ??= setTimeout(() => this.look(), LOOK_AFTER_MS);
  }

  private look(): void {
    // Must be cleared first, or `lookSoon` would take the spent timer for a waiting one and never
    // plan another look.
    this.timer = undefined;
    const present = this.present();
    for (const target of present) {
      // A moving target tells its state itself.
      if (!this.locked.has(target.address) && !target.drive.busy) this.keep(this.recordOf(target));
    }
    for (const record of this.records.values()) {
      const isGone = !present.some(({ address }) => address === record.address) && !this.locked.has(record.address);
      // Once the online flag is gone the loss has been told, so later looks pass over the record.
      if (!isGone || !(record.flags & inventoryFlags.online)) continue;
      if (this.hub.reporting) this.hub.report(hubEventCodes.targetLost, Uint8Array.of(record.address));
      // Replacing the value of an existing key adds no entry to the map, so the loop over it still
      // ends.
      this.keep({ ...record, flags: record.flags & ~inventoryFlags.online });
    }
  }

  private keep(record: TargetInventoryRecord): void {
    const known = this.records.get(record.address);
    this.records.set(record.address, record);
    // The deletion has to stand first: behind the comparison it would be skipped for a changed
    // record, and the mark would cause a needless update later. The comparison as text relies on
    // records having their fields in the same order, and on the stored age staying 0.
    const isNews = this.caughtUp.delete(record.address) || JSON.stringify(known) !== JSON.stringify(record);
    if (!this.hub.reporting || !isNews) return;
    const update = TargetInventoryUpdate.encode({ generation: this.generation, record });
    this.hub.report(hubEventCodes.inventoryUpdate, update);
  }

  private recordOf({ address, uid, serial, location, status, flash }: VirtualTarget): TargetInventoryRecord {
    // Making a record counts as hearing from the target, so this is to be called only for one that
    // is present.
    this.heardAt.set(address, performance.now());
    const flags = [
      inventoryFlags.online | inventoryFlags.raisedValid | inventoryFlags.journalCaughtUp,
      status.motorEnabled ? inventoryFlags.motorEnabled : 0,
      status.fault === 'none' ? 0 : inventoryFlags.fault,
      location ? inventoryFlags.placementValid : 0,
    ];
    const { major, minor, patch } = flash.version;
    return {
      address,
      cabinet: location?.cabinet ?? 0,
      shelf: location?.shelf ?? 0,
      position: location?.position ?? 0,
      raisedState: status.raised ? 1 : 2,
      flags: flags.reduce((all, flag) => all | flag, 0),
      firmwareMajor: major,
      firmwareMinor: minor,
      firmwarePatch: patch,
      capabilities: everyCapability,
      detail: 0,
      serialHash: crc32(utf8(`${hexUpper(uid)} ${serial}`)),
      ageMs: 0,
    };
  }

  private ageOf({ address, flags }: TargetInventoryRecord): number {
    if (flags & inventoryFlags.online) return 0;
    // Capped at 65535 ms: a target gone for 70 seconds is still given as 65535.
    return Math.min(Math.round(performance.now() - (this.heardAt.get(address) ?? 0)), 0xffff);
  }

  private tellScan(): void {
    if (!this.hub.reporting) return;
    // The address range is fixed and does not depend on the targets found. The count is 0 in the
    // report that opens a scan, because the records were just cleared.
    const scan = { onlineCount: this.records.size, firstAddress: 1, lastAddress: 254 };
    const { generation, state } = this;
    this.hub.report(hubEventCodes.scanState, TargetFleetScanState.encode({ generation, state, ...scan }));
  }
}
