/*
 * Questions one target in the background and leaves the answer in the shared nodes through the
 * hydration. A failure that counts as passing is tried again after a wait, once the hub's traffic
 * leaves room. The observation given at the start is kept through the retries, so newer news of
 * the target or the end of the session stops the whole chain.
 */
import { delayAt, sleep } from '@/core/async';
import { unawaited } from '@/core/log';
import type { TargetInventoryRecord } from '@/platform/hub-wire';
import type { TargetHubSession } from '../../../data/client/hub-session';
import { logPrefix } from '../hub-connection';
import type { InventoryParts } from './fleet-inventory';
import type { Observation } from './target-nodes';
import { isPassing } from './target-reader';

/**
 * The length is also the limit: one first try and at most four retries.
 */
const againMs = [200, 400, 800, 1600];

/** Asks single targets what the hub's records do not tell. Most that do not answer are only busy. */
export class PatientReading {
  private readonly session: TargetHubSession;
  private readonly parts: Omit<InventoryParts, 'connection'>;

  constructor(session: TargetHubSession, parts: Omit<InventoryParts, 'connection'>) {
    this.session = session;
    this.parts = parts;
  }

  /** Nobody waits for it. Given up as soon as something newer is known of the target. */
  begin(record: TargetInventoryRecord, observation: Observation): void {
    unawaited(this.read(record, observation), `read target ${record.address}`, logPrefix);
  }

  private async read(record: TargetInventoryRecord, observation: Observation, failures = 0): Promise<void> {
    const { nodes, news, hydration } = this.parts;
    const isCurrent = () => this.session.open && nodes.latest(record.address) === observation;
    try {
      const order = { session: this.session, record, observation, toleratesSilence: false };
      if (!(await hydration.run(order))) return;
      nodes.known();
      news.changed();
    } catch (error) {
      // An error of an outdated read is dropped unreported.
      if (!isCurrent()) return;
      // Reported even when a retry follows.
      news.fail(error);
      if (!isPassing(error) || failures >= againMs.length) return;
      await this.turn(delayAt(againMs, failures), isCurrent);
      // The turn also ends when the read is outdated, hence the second look.
      if (isCurrent()) await this.read(record, observation, failures + 1);
    }
  }

  /**
   * Sleeps at least once, then repeats the same wait for as long as the hub is busy.
   */
  private async turn(waitMs: number, isCurrent: () => boolean): Promise<void> {
    const { traffic } = this.parts;
    const isBusy = () => traffic.isFirmwareAtWork || traffic.busyTargetAddress !== undefined || !traffic.isRadioFree;
    do {
      await sleep(waitMs);
    } while (isCurrent() && isBusy());
  }
}
