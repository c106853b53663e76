import { inventoryFlags, type TargetInventoryRecord } from '@/platform/hub-wire';
import type { TargetHubSession } from '../../../data/client/hub-session';
import { fingerprintOf, type TargetHydration } from './target-hydration';
import type { Observation, TargetNodes } from './target-nodes';

interface Entry {
  readonly record: TargetInventoryRecord;
  readonly fingerprint: string;
  readonly observation: Observation;
  readonly reading: Promise<boolean>;
  /** Undefined while the target is being asked. */
  isRead?: boolean;
}

/** One generation of the hub's inventory, as far as it is known. */
export class InventoryScan {
  readonly generation: number;
  private readonly session: TargetHubSession;
  private readonly nodes: TargetNodes;
  private readonly hydration: TargetHydration;
  private readonly changed: () => void;
  private readonly entries = new Map<number, Entry>();
  private readonly verified = new Set<number>();

  constructor(
    generation: number,
    parts: {
      readonly session: TargetHubSession;
      readonly nodes: TargetNodes;
      readonly hydration: TargetHydration;
      readonly changed: () => void;
    },
  ) {
    this.generation = generation;
    this.session = parts.session;
    this.nodes = parts.nodes;
    this.hydration = parts.hydration;
    this.changed = parts.changed;
  }

  get records(): readonly TargetInventoryRecord[] {
    return [...this.entries.values()].map(({ record }) => record);
  }

  has(address: number): boolean {
    return this.entries.has(address);
  }

  /** The target itself has answered. One that has just moved goes on obeying while it is asked again. */
  isVerified(address: number): boolean {
    return this.verified.has(address);
  }

  /** Every record is read, and nothing newer is known of any target. */
  get isWhole(): boolean {
    return [...this.entries.values()].every((entry) => entry.isRead === true && this.isLatest(entry));
  }

  /** Asks the target what the record does not tell, once for each news. False when there is newer news already. */
  publish(record: TargetInventoryRecord): Promise<boolean> {
    const { address } = record;
    if (record.flags & inventoryFlags.journalCaughtUp) this.nodes.journalToldOf(address);
    const fingerprint = fingerprintOf(record);
    const known = this.entries.get(address);
    const isEnough = known?.fingerprint === fingerprint && known.isRead !== false && this.isLatest(known);
    if (known && isEnough) return known.reading;
    const observation = this.nodes.observe(address);
    const order = { session: this.session, record, observation, toleratesSilence: true };
    const reading = this.hydration.run(order).then(
      (isRead) => {
        entry.isRead = isRead;
        if (isRead) {
          this.verified.add(address);
          this.changed();
        }
        return isRead;
      },
      (error) => {
        entry.isRead = false;
        throw error;
      },
    );
    const entry: Entry = { record, fingerprint, observation, reading };
    this.entries.set(address, entry);
    return reading;
  }

  private isLatest({ record, observation }: Entry): boolean {
    return this.nodes.latest(record.address) === observation;
  }
}
