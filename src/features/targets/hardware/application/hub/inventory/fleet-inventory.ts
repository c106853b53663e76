/*
 * Reads the hub's list of targets page by page until one generation is complete, and keeps the
 * nodes in step with it afterwards. A refresh asked for from outside and a generation announced by
 * the hub both end in the same load loop, run through one queue. While a generation is being
 * gathered it lives in the scan; once settled, its number becomes the accepted one and the scan is
 * dropped. Whatever was announced during a load waits as pending and is followed later. Single
 * records go to the scan or straight to the node, depending on which generation they name.
 */
import { delayAt, SerialQueue, sleep } from '@/core/async';
import { TimeoutError } from '@/core/errors';
import { logFailure, logLine, unawaited } from '@/core/log';
import { inventoryFlags, type TargetInventoryRecord } from '@/platform/hub-wire';
import type { TargetHubSession } from '../../../data/client/hub-session';
import type { TargetNode } from '../../../domain';
import { type HubConnection, logPrefix } from '../hub-connection';
import type { HubNews } from '../hub-news';
import type { HubTraffic } from '../hub-traffic';
import { InventoryScan } from './inventory-scan';
import { PatientReading } from './patient-reading';
import { isKnownMatch, recordedState, type TargetHydration } from './target-hydration';
import type { TargetNodes } from './target-nodes';
import { placementOf } from './target-reader';

const scanTimeoutMs = 150_000;
const passPauseMs = 120;
const followAgainMs = [200, 400, 800, 1600];
const hubScanDone = 2;

/** Numbers of inventories go round at 32 bits. */
function isNewer(a: number, b: number): boolean {
  // The difference is taken as a signed 32-bit number, so 2 counts as newer than 4294967295: the
  // result wraps to 3. Two numbers exactly half the range apart are newer in neither direction.
  return a !== b && ((a - b) | 0) >= 0;
}

export interface InventoryParts {
  readonly connection: HubConnection;
  readonly traffic: HubTraffic;
  readonly news: HubNews;
  readonly nodes: TargetNodes;
  readonly hydration: TargetHydration;
}

interface RefreshOptions {
  /** The hub looks for its targets anew. */
  readonly rescan: boolean;
}

interface LoadOptions {
  /** The inventory has to be this one or a newer one. */
  readonly atLeast?: number;
  /** Targets that are gone stay to be seen, offline. */
  readonly keepsMissing?: boolean;
}

/** The inventory that one session's hub keeps of its targets, and what the targets themselves add to it. */
export class FleetInventory {
  private readonly session: TargetHubSession;
  private readonly parts: InventoryParts;
  /**
   * Set while a generation is being gathered, and empty again once the nodes show it whole.
   */
  private scan: InventoryScan | undefined;
  private accepted: number | undefined;
  /**
   * A generation still to be followed, because it was announced during a load or reading it
   * failed.
   */
  private pending: number | undefined;
  /** Targets of which the hub told by itself while a page was on its way: the page is older. */
  private readonly toldMeanwhile = new Set<number>();
  private readonly loads = new SerialQueue();
  private followTimer: ReturnType<typeof setTimeout> | undefined;
  private followFailures = 0;
  private readonly reading: PatientReading;

  constructor(session: TargetHubSession, parts: InventoryParts) {
    this.session = session;
    this.parts = parts;
    this.reading = new PatientReading(session, parts);
    // Otherwise a retry could still fire for a session that is over.
    session.onEnded(() => clearTimeout(this.followTimer));
  }

  /** The inventory that the nodes show. */
  get generation(): number | undefined {
    return this.accepted;
  }

  /**
   * Speaks for the running scan alone; after settling it answers false, and callers have to look
   * at the nodes' completeness instead.
   */
  isVerified(address: number): boolean {
    return this.scan?.isVerified(address) ?? false;
  }

  /** When it fails everything is as it was before. */
  async refresh(options: RefreshOptions): Promise<void> {
    try {
      await this.loads.run(() => this.readAnew(options));
    } finally {
      // An announcement during the refresh could not start its own load, so it gets its chance
      // now, after success and failure alike.
      this.followPending();
    }
  }

  private async readAnew({ rescan }: RefreshOptions): Promise<void> {
    const { nodes, traffic, news } = this.parts;
    // Taken before anything is reset, since the next steps put the nodes offline and clear the
    // accepted number.
    const before = { nodes: [...nodes.all], isComplete: nodes.isComplete, accepted: this.accepted };
    this.beginAnew();
    nodes.allOffline();
    news.clearError();
    news.changed();
    let atLeast: number | undefined;
    try {
      if (rescan) {
        await traffic.radioFree(() => this.session.open);
        atLeast = await this.ask(() => this.session.fleet.rescan());
        // With the scan in place before the first page is asked for, records that the hub tells of
        // this generation already find it.
        this.adopt(atLeast);
      }
      await this.load({ atLeast });
    } catch (error) {
      // Has to be read before restoring, which drops the scan.
      const latest = this.scan?.generation ?? atLeast;
      if (this.session.open) this.restore(before, error);
      // The hub knows better by now: it is asked again, unnoticed.
      this.pending ??= latest;
      throw error;
    }
  }

  private restore(
    before: { nodes: [number, TargetNode][]; isComplete: boolean; accepted: number | undefined },
    error: unknown,
  ): void {
    const { nodes, news } = this.parts;
    this.scan = undefined;
    nodes.forgetObservations();
    nodes.replaceAll(before.nodes);
    this.accepted = before.accepted;
    if (before.isComplete) nodes.completed();
    news.fail(error);
  }

  // --- Reading one inventory

  /** Completes when the nodes show a whole inventory. */
  private async load({ atLeast, keepsMissing = false }: LoadOptions): Promise<void> {
    // The limit is checked between passes, so a pass that has begun may run beyond it.
    const deadline = performance.now() + scanTimeoutMs;
    const reported = { line: '' };
    let required = atLeast;
    for (;;) {
      if (performance.now() >= deadline) throw new TimeoutError('Target Hub inventory scan did not complete');
      const pass = await this.readPages(required);
      required = pass.required;
      this.report(pass, reported, atLeast);
      // Settling is tried when all pages belonged to one generation and the hub reports its scan
      // as done. If a record is still unclear, the pages are read again after the pause.
      if (pass.isWhole && pass.state === hubScanDone && (await this.settle(keepsMissing))) return;
      await this.session.run(() => sleep(passPauseMs));
    }
  }

  /** One way through the hub's pages. It breaks off when the hub begins another inventory in between. */
  private async readPages(required: number | undefined): Promise<Pass> {
    const visited = new Set<number>();
    let pass: Pass = { state: 0, records: 0, required, isWhole: false };
    // Without a required generation, the first page decides which one the rest of the pass must
    // have.
    let expected = required;
    let scan: InventoryScan | undefined;
    let cursor = 0;
    // A cursor that comes back ends the pass, so pages that point in a circle cannot hold it
    // forever.
    while (!visited.has(cursor)) {
      visited.add(cursor);
      const page = await this.readPage(cursor);
      expected ??= page.generation;
      // If 7 was required and the page says 9, then 9 is adopted and the next pass requires it. If
      // the page says 6, the requirement stays 7 and the pages are asked for again.
      if (page.generation !== expected) return { ...pass, required: this.newestOf(page.generation, required) };
      // The hub may have told of a new inventory while the page was being read.
      const isOld = this.scan !== undefined && isNewer(this.scan.generation, page.generation);
      if (isOld || (scan && scan !== this.scan)) return pass;
      scan = this.adopt(page.generation);
      await this.take(page.records, scan);
      pass = { ...pass, state: page.state, records: pass.records + page.records.length };
      cursor = page.nextCursor;
      if (cursor === 0 || page.records.length === 0) break;
    }
    // The scan is compared once more, because another may have replaced it while the last page's
    // records were published.
    return { ...pass, isWhole: scan !== undefined && scan === this.scan };
  }

  private async readPage(cursor: number) {
    await this.parts.traffic.discoveryTurn(() => this.session.open);
    // Cleared after the wait for the radio, right before asking: what the hub told earlier does
    // not make this page outdated.
    this.toldMeanwhile.clear();
    return this.ask(() => this.session.fleet.getInventoryPage(cursor));
  }

  /** The inventory that the next way through the pages has to find. */
  private newestOf(found: number, required: number | undefined): number | undefined {
    if (required !== undefined && !isNewer(found, required)) return required;
    this.adopt(found);
    return found;
  }

  private async take(records: readonly TargetInventoryRecord[], scan: InventoryScan): Promise<void> {
    for (const record of records) {
      // A record is skipped only if the scan already holds that target; otherwise even an older
      // one is better than none.
      const isOutdated = this.toldMeanwhile.has(record.address) && scan.has(record.address);
      if (!isOutdated) await scan.publish(record);
    }
    this.parts.news.changed();
  }

  private report({ state, records }: Pass, reported: { line: string }, required: number | undefined): void {
    const line = `generation=${this.scan?.generation} state=${state} records=${records} required=${required}`;
    // Passes repeat at short intervals, so a line is logged when it differs from the last.
    if (line !== reported.line) logLine(`${logPrefix}inventory ${line}`);
    reported.line = line;
  }

  /** The nodes show the inventory, unless something is still unclear. */
  private async settle(keepsMissing: boolean): Promise<boolean> {
    const { scan } = this;
    if (!scan) return false;
    for (const record of scan.records) if (!(await scan.publish(record))) return false;
    // Publishing waits, and meanwhile the hub may have begun another generation or the link may
    // have closed. From here on nothing waits, so the nodes, the accepted number and the scan
    // change together.
    if (scan !== this.scan || !scan.isWhole || !this.session.open) return false;
    const { nodes, news } = this.parts;
    for (const address of [...nodes.all.keys()]) {
      if (scan.has(address)) continue;
      nodes.observe(address);
      if (keepsMissing) nodes.update(address, { online: false });
      else nodes.delete(address);
    }
    this.accepted = scan.generation;
    this.scan = undefined;
    nodes.completed();
    news.changed();
    for (const record of scan.records) {
      const observation = nodes.latest(record.address);
      // The hub counts the target as online but its node does not show it so; reading it goes on
      // after the inventory is complete.
      const isSilent = (record.flags & inventoryFlags.online) !== 0 && !nodes.get(record.address)?.online;
      if (observation && isSilent) this.reading.begin(record, observation);
    }
    return true;
  }

  private ask<T>(question: () => Promise<T>): Promise<T> {
    return this.parts.connection.exchange(this.session, question);
  }

  private beginAnew(): void {
    this.accepted = undefined;
    this.scan = undefined;
    this.parts.nodes.outdated();
    this.parts.nodes.forgetObservations();
  }

  private adopt(generation: number): InventoryScan {
    // Passes over the same generation share one scan, so what earlier passes gathered is kept.
    if (this.scan?.generation === generation) return this.scan;
    const { nodes, hydration, news } = this.parts;
    nodes.forgetObservations();
    const scan = new InventoryScan(generation, { session: this.session, nodes, hydration, changed: news.changed });
    this.scan = scan;
    return scan;
  }

  // --- The hub begins a new inventory by itself

  /** False when this inventory is out of date. */
  observe(generation: number): boolean {
    if (this.accepted === undefined && !this.scan) return false;
    const known = this.scan?.generation ?? this.accepted ?? generation;
    // Measured against the newest number known: with 7 accepted and 9 pending, a late 8 is
    // refused.
    const reference = this.pending !== undefined && isNewer(this.pending, known) ? this.pending : known;
    if (isNewer(reference, generation)) return false;
    // The nodes show this generation already, so there is nothing to follow.
    if (generation === this.accepted && !this.scan) return true;
    if (generation !== this.scan?.generation) {
      logLine(`${logPrefix}following inventory generation ${generation} (accepted=${this.accepted})`);
      this.beginAnew();
      this.adopt(generation);
      this.parts.news.changed();
    }
    this.pending = generation;
    clearTimeout(this.followTimer);
    // A fresh announcement cuts short the wait after a failure. The field must be emptied too,
    // since following does not start while it holds a timer.
    this.followTimer = undefined;
    this.followPending();
    return true;
  }

  /** Nothing when an update has just read the inventory itself. */
  forgetPending(): void {
    this.pending = undefined;
    clearTimeout(this.followTimer);
    this.followTimer = undefined;
  }

  followPending(): void {
    const { pending, accepted, session, parts } = this;
    const isFree = session.open && !parts.traffic.isFirmwareAtWork && this.loads.pending === 0 && !this.followTimer;
    if (!isFree || pending === undefined) return;
    this.pending = undefined;
    // A refresh may have read this generation or a newer one in the meantime.
    if (accepted !== undefined && !isNewer(pending, accepted)) return;
    const followed = this.loads.run(() => this.follow(pending)).then(() => this.followPending());
    unawaited(followed, 'follow the inventory of the hub', logPrefix);
  }

  private async follow(generation: number): Promise<void> {
    try {
      await this.load({ atLeast: generation, keepsMissing: true });
      this.followFailures = 0;
      this.parts.news.clearError();
      this.parts.news.changed();
    } catch (error) {
      if (!this.session.open) return;
      logFailure('follow the inventory of the hub', error, logPrefix);
      this.parts.news.fail(error);
      const latest = this.scan?.generation ?? generation;
      // An even newer announcement that came during the failed load is not overwritten.
      if (this.pending === undefined || isNewer(latest, this.pending)) this.pending = latest;
      const waitMs = delayAt(followAgainMs, this.followFailures);
      this.followFailures += 1;
      this.followTimer = setTimeout(() => {
        this.followTimer = undefined;
        this.followPending();
      }, waitMs);
    }
  }

  // --- The hub tells of one target

  hear(generation: number, record: TargetInventoryRecord): void {
    // A record of an unknown generation first has that generation adopted, and is then published
    // into its new scan; one that is out of date is dropped.
    if (generation !== this.accepted && generation !== this.scan?.generation && !this.observe(generation)) return;
    if (generation === this.scan?.generation) this.publishNews(record);
    else if (generation === this.accepted) this.refreshTarget(record);
  }

  private publishNews(record: TargetInventoryRecord): void {
    // Marked before publishing, so that a page already on its way does not put the older record
    // back.
    this.toldMeanwhile.add(record.address);
    this.scan?.publish(record).catch((error) => {
      if (this.session.open) this.parts.news.fail(error);
    });
  }

  /** What the record says shows at once, the rest when the target has answered. */
  private refreshTarget(record: TargetInventoryRecord): void {
    const { nodes } = this.parts;
    const { address } = record;
    const observation = nodes.observe(address);
    const node = nodes.get(address);
    if (node) {
      const state = recordedState(node, record);
      // An offline target, or one that matches what is known, keeps the details read earlier.
      if (!state.online || isKnownMatch(node, record)) {
        nodes.update(address, state);
      } else {
        const unknown = { status: undefined, lighting: undefined, online: false };
        // The cleared fields come after the recorded state and override it: the target stays
        // offline here until it has been read, though the hub calls it online.
        nodes.update(address, { ...state, ...unknown, placement: placementOf(record) });
      }
    }
    this.reading.begin(record, observation);
  }
}

interface Pass {
  readonly state: number;
  readonly records: number;
  readonly required: number | undefined;
  /** All pages were read, of one inventory. */
  readonly isWhole: boolean;
}
