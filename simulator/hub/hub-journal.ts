import { hexUpper } from '@/core/bytes';
import { Broadcast } from '@/core/state';
import { hubEventCodes, journalFlags, TargetJournalNotification } from '@/platform/hub-wire';
import type { ReportingHub } from './reporting-hub';
import type { TargetBus } from './target-bus';

const LENGTH = 1024;
/** What was sent so shortly before the link ended may not have arrived. */
const DOUBTFUL_MS = 2000;

interface Note {
  readonly address: number;
  readonly payload: Uint8Array;
  sentAt?: number;
}

/** Each movement of a target with the hub's time, kept until a console has heard of it. */
export class HubJournal {
  /** The address of the target whose movement was told. */
  readonly told = new Broadcast<number>();
  private readonly hub: ReportingHub;
  private notes: Note[] = [];

  constructor(bus: TargetBus, hub: ReportingHub) {
    this.hub = hub;
    bus.noted.listen(({ target, entry }) => {
      if (!hub.running || target.address === 0) return;
      const { timeUs, bootId } = hub.clock;
      const payload = TargetJournalNotification.encodeV2({
        address: target.address,
        targetUidHex: hexUpper(target.uid),
        epoch: entry.epoch,
        sequence: entry.sequence,
        raised: entry.raised,
        flags: journalFlags.timesValid | (entry.driven ? journalFlags.actuatorDriven : 0),
        targetLocalTimeUs: BigInt(entry.localTimeUs),
        hubTimeUs: BigInt(timeUs),
        syncId: bootId,
      });
      this.notes = [...this.notes.slice(1 - LENGTH), { address: target.address, payload }];
      this.tell();
    });
  }

  tell(): void {
    if (!this.hub.reporting) return;
    for (const note of this.notes) {
      if (note.sentAt !== undefined) continue;
      note.sentAt = performance.now();
      this.hub.report(hubEventCodes.journalV2, note.payload);
      this.told.emit(note.address);
    }
  }

  /** The next console hears again what this one may have missed. */
  endSession(): void {
    const doubtful = performance.now() - DOUBTFUL_MS;
    this.notes = this.notes
      .filter(({ sentAt }) => sentAt === undefined || sentAt > doubtful)
      .map(({ address, payload }) => ({ address, payload }));
  }

  forget(): void {
    this.notes = [];
  }
}
