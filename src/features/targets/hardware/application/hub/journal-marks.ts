import { SingleFlight } from '@/core/async';
import { hubCapabilities, inventoryFlags, type TargetInventoryRecord } from '@/platform/hub-wire';
import type { HubConnection } from './hub-connection';
import type { TargetNodes } from './inventory/target-nodes';
import { busDelayUs } from './target-journal';

const complete = 2;
/** While somebody plays. So much at most is in doubt when the link breaks. */
const glanceEveryUs = 2_000_000;
const toldOf = inventoryFlags.online | inventoryFlags.journalCaughtUp;

interface MarkParts {
  readonly clock: { readonly nowUs: number };
  readonly connection: HubConnection;
  readonly nodes: TargetNodes;
  /** The hub has told of everything up to then. */
  readonly told: (untilUs: number) => void;
}

/** Up to when the hub has told of every movement of its targets, by the console's running clock. */
export class JournalMarks {
  private readonly parts: MarkParts;
  private readonly told = new Map<string, number>();
  private readonly flight = new SingleFlight<void>();
  private readonly glances = new SingleFlight<void>();
  private allToldUs = Number.NEGATIVE_INFINITY;
  private glancedUs = Number.NEGATIVE_INFINITY;

  constructor(parts: MarkParts) {
    this.parts = parts;
  }

  /** By then the hub had told of all targets that it could reach. */
  get toldUntilUs(): number {
    return this.allToldUs;
  }

  toldOfUntilUs(targetUid: string): number {
    return this.told.get(targetUid) ?? Number.NEGATIVE_INFINITY;
  }

  /**
   * Reads the hub's list of targets as it is: no target is searched for. Whatever the hub had to tell when it answered has
   * arrived before its answer.
   */
  ask(): Promise<void> {
    return this.flight.run(() => this.read());
  }

  /** Whether the hub still tells everything: one question, however many targets it has, and not more often than needed. */
  async glance(): Promise<void> {
    const { nowUs } = this.parts.clock;
    if (nowUs - this.glancedUs < glanceEveryUs) return;
    this.glancedUs = nowUs;
    await this.glances.run(() => this.read({ isGlance: true }));
  }

  private async read({ isGlance = false } = {}): Promise<void> {
    const { clock, connection } = this.parts;
    const { session } = connection;
    if (!session) return;
    const beganUs = clock.nowUs - busDelayUs;
    const visited = new Set<number>();
    // An older hub keeps no journal: there is nothing to wait for.
    const hasJournal = session.offers(hubCapabilities.fleet);
    for (let cursor = 0; hasJournal && !visited.has(cursor); ) {
      visited.add(cursor);
      const askedUs = clock.nowUs - busDelayUs;
      const page = await connection.exchange(session, () => session.fleet.getInventoryPage(cursor));
      // It looks for its targets at the moment.
      if (page.state !== complete) return;
      for (const record of page.records) this.note(record, askedUs);
      if (isGlance || page.records.length === 0) break;
      cursor = page.nextCursor;
    }
    this.allToldUs = beganUs;
    this.parts.told(beganUs);
  }

  private note({ address, flags, serialHash }: TargetInventoryRecord, askedUs: number): void {
    const node = this.parts.nodes.get(address);
    const isKnown = node?.inventorySerialHash === serialHash && node.identity.uidHex !== '';
    if (isKnown && (flags & toldOf) === toldOf) this.told.set(node.identity.uidHex, askedUs);
  }
}
