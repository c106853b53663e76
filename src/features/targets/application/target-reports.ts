/*
 * Queues hits, target states and operator actions for the range server in an outbox, and converts
 * times between the console's running clock and the server's clock. `send` and `record` share one
 * mutable `queue`: it may be missing at first, can be attached later, and is dropped for good by
 * `end`. While it is missing, nothing is stored here for later. Both time conversions rest on the
 * same difference between the two clocks, read at the moment of asking.
 */
import { sleep } from '@/core/async';
import { OutboxKeyReusedError } from '@/core/sync/entry';
import { type Instant, instantFromUs, parseUtcMilliseconds } from '@/core/time/instant';
import type { RunningClock } from '@/core/time/running-clock';
import type { RangeServerClock } from '@/core/time/server-clock';
import type { RangeOutboxService } from '@/features/offline/application/outbox-service';
import { ClientIdGenerator, type TargetLayout } from '@/features/range/domain';
import { resolveTargetOperationId } from '../domain/operation-target';
import type { Letter, TargetOperationAuditEvent } from '../hardware/domain';

/**
 * The wait before each attempt of `record`: the first goes at once, the second after 40 ms, the
 * third 160 ms after that fails, so the waits add up to at most 200 ms.
 */
const auditWaitsMs = [0, 40, 160];

export type ServerTimes = (runningUs: number) => Instant;

interface ReportNeeds {
  readonly serverClock: Pick<RangeServerClock, 'quality' | 'nowUtc'>;
  readonly runningClock: Pick<RunningClock, 'nowUs'>;
  readonly organizationId: string;
  readonly locationId: string;
  readonly outbox: RangeOutboxService | undefined;
  readonly layout: () => TargetLayout | undefined;
}

/** What the server is told of a location's targets, and when that was by its clock. Nothing once the location is left. */
export class TargetReports {
  private readonly needs: ReportNeeds;
  private readonly ids = new ClientIdGenerator();
  private queue: RangeOutboxService | undefined;
  private hasEnded = false;

  constructor(needs: ReportNeeds) {
    this.needs = needs;
    this.queue = needs.outbox;
  }

  attachOutbox(outbox: RangeOutboxService): void {
    // An outbox that arrives after `end` is ignored; otherwise a location already left would start
    // queueing again.
    if (!this.hasEnded) this.queue = outbox;
  }

  end(): void {
    this.hasEnded = true;
    this.queue = undefined;
  }

  /**
   * The inverse of `serverTimes`: with the server 5000000 µs ahead, server time 12000000 gives
   * running time 7000000. As an arrow property it keeps `this` when handed on as a bare function.
   */
  readonly runningTimeOf = (serverUs: number) => serverUs - this.serverAheadUs;

  /** When something was by the server's clock, as it is known now. Nothing between two people: nobody knows it then. */
  get serverTimes(): ServerTimes | undefined {
    if (this.needs.serverClock.quality === 'unavailable') return undefined;
    // Read once, outside the returned function, so whatever one caller converts with it is shifted
    // by the same amount. A later correction of the server clock shows only after asking this
    // getter again.
    const { serverAheadUs } = this;
    return (runningUs) => instantFromUs(runningUs + serverAheadUs);
  }

  private get serverAheadUs(): number {
    const { serverClock, runningClock } = this.needs;
    return serverClock.nowUtc() - runningClock.nowUs;
  }

  /** Nothing while there is no queue. */
  async gamesWithPendingHits(): Promise<ReadonlySet<string> | undefined> {
    return this.queue?.gamesWithPendingHits();
  }

  async lanesOfRefusedHits(gameId: string): Promise<readonly string[]> {
    return this.queue?.lanesOfRefusedHits(gameId) ?? [];
  }

  /** False while there is no queue. */
  async send(letter: Letter): Promise<boolean> {
    const { queue } = this;
    if (!queue) return false;
    try {
      await this.enqueue(queue, letter);
    } catch (error) {
      // An earlier release has told the same in other words.
      if (!(error instanceof OutboxKeyReusedError)) throw error;
    }
    return true;
  }

  private enqueue(queue: RangeOutboxService, letter: Letter): Promise<unknown> {
    const { scope } = this;
    if (letter.kind === 'hit') return queue.enqueueTargetHit({ ...scope, gameId: letter.gameId, hit: letter.hit });
    const { event } = letter;
    // A state keeps the time written in its own event, whereas `record` stamps the current server
    // time.
    const eventAt = parseUtcMilliseconds(event.event_at, 'event_at');
    return queue.enqueueTargetState({ ...scope, clientEventId: event.client_event_id, event, eventAt });
  }

  private get scope() {
    const { organizationId, locationId } = this.needs;
    return { organizationId, locationId };
  }

  /** What somebody has done to a target, for the location's journal. */
  async record(operation: TargetOperationAuditEvent): Promise<void> {
    // Time, id and target are settled once, before the loop, so each attempt queues the same event
    // under the same id, even if the layout changes during the waits.
    const eventAt = this.needs.serverClock.nowUtc();
    const clientEventId = this.ids.nextEventId();
    const targetId = resolveTargetOperationId(this.needs.layout(), operation);
    const event = operation.toRequestJson({ clientEventId, eventAt, targetId });
    let failure: unknown;
    for (const waitMs of auditWaitsMs) {
      if (waitMs > 0) await sleep(waitMs);
      // Looked at anew after each wait, since `end` may have run meanwhile. The method then
      // resolves with nothing queued.
      if (!this.queue) return;
      try {
        await this.queue.enqueueTargetOperation({ ...this.scope, clientEventId, event, eventAt });
        return;
      } catch (error) {
        failure = error;
      }
    }
    // Reached only when all attempts have failed; the caller gets the last error.
    throw failure;
  }
}
