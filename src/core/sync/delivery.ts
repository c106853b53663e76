import { RangeApiException, type RangeServerCalls } from '@/core/api';
import { isObject } from '@/core/json';
import { Backoff } from './backoff';
import type { OutboxSyncReport } from './entry';
import type { OutboxStore, PendingEntry } from './outbox-store';
import { concernsAllEntries, retryAfterMs, verdictOf } from './refusals';
import { type DeliveryRequest, type DeliveryRules, planRequests, readBody } from './requests';

const entriesAtOnce = 2000;
/**
 * Entries that the server cannot digest hold back what comes after them for so many tries. Then the rest of a game may
 * pass: its end must reach the server though one of its shots makes the server stumble.
 */
const triesBeforeOvertaking = 3;

/** In place of the server's reason, for an entry that storage has damaged. */
const unreadableEntry = 'unreadable_entry';

interface DeliveryPorts {
  readonly store: OutboxStore;
  readonly rules: DeliveryRules;
  readonly server: Pick<RangeServerCalls, 'authorizedPost'>;
  /** Asked before each request: whether the one who is signed in is the one who queued the entries. */
  readonly mayDeliver: () => boolean;
  readonly onUnreachable: () => void;
}

/** All pending entries, or only those whose stream is not paused. */
type Extent = 'all' | 'due';

/** `held`: the server could not take it now. `stopped`: nothing more can be delivered at present. */
type Outcome = 'done' | 'held' | 'stopped';

class Report implements OutboxSyncReport {
  readonly deliveredIds = new Set<number>();
  readonly duplicateIds = new Set<number>();
  readonly needsAttentionIds = new Set<number>();
}

/** Hands the stored entries to the server, one run at a time. */
export class Delivery {
  private readonly ports: DeliveryPorts;
  private readonly backoff = new Backoff();
  private running?: Promise<OutboxSyncReport>;
  private wanted?: Extent;
  private report = new Report();
  private closed = false;

  constructor(ports: DeliveryPorts) {
    this.ports = ports;
  }

  /** A running run makes one more pass, so that it also takes what was added since; its report covers all passes. */
  run(extent: Extent): Promise<OutboxSyncReport> {
    if (this.wanted !== 'all') this.wanted = extent;
    this.running ??= this.makePasses();
    return this.running;
  }

  isPaused(stream: string): boolean {
    return this.backoff.isPaused(stream);
  }

  /** A running run ends with what it has done until now. */
  close(): void {
    this.closed = true;
  }

  private async makePasses(): Promise<OutboxSyncReport> {
    const report = new Report();
    this.report = report;
    try {
      while (this.wanted) {
        const extent = this.wanted;
        this.wanted = undefined;
        if ((await this.pass(extent)) === 'stopped') break;
      }
    } catch (error) {
      if (!this.closed) throw error;
    } finally {
      this.wanted = undefined;
      this.running = undefined;
    }
    return report;
  }

  private async pass(extent: Extent): Promise<Outcome> {
    const { store, rules, mayDeliver } = this.ports;
    if (!mayDeliver()) return 'stopped';
    const held = new Set(extent === 'all' ? [] : this.backoff.pausedStreams());
    let after = 0;
    for (;;) {
      const entries = await store.pending(after, held, entriesAtOnce);
      for (const request of planRequests(entries, rules)) {
        if (held.has(request.stream)) continue;
        const outcome = await this.deliver(request);
        if (outcome === 'stopped') return outcome;
        if (outcome === 'held' && !this.mayBeOvertaken(request)) held.add(request.stream);
      }
      if (entries.length < entriesAtOnce) return 'done';
      after = entries.at(-1)?.id ?? after;
    }
  }

  /** Splits what the server refuses until the entry that it means stands alone. */
  private async deliver(request: DeliveryRequest): Promise<Outcome> {
    const answer = await this.send(request);
    if (typeof answer === 'string') return answer;
    const { entries } = request;
    if (entries.length === 1 || (await this.isMeantForAll(request, answer.refusal))) {
      await this.keepForAttention(entries, answer.refusal);
      return 'done';
    }
    const middle = Math.ceil(entries.length / 2);
    const first = await this.deliver({ ...request, entries: entries.slice(0, middle) });
    return first === 'done' ? this.deliver({ ...request, entries: entries.slice(middle) }) : first;
  }

  /** Splitting ten thousand entries of a deleted game would take twenty thousand requests. */
  private async isMeantForAll(request: DeliveryRequest, refusal: string): Promise<boolean> {
    if (!concernsAllEntries(refusal)) return false;
    const answer = await this.send({ ...request, entries: request.entries.slice(0, 1) });
    return typeof answer === 'object' && answer.refusal === refusal;
  }

  private async send(request: DeliveryRequest): Promise<Outcome | { readonly refusal: string }> {
    const { stream, action, entries } = request;
    const { rules, server, mayDeliver, onUnreachable } = this.ports;
    if (this.closed || !mayDeliver()) return 'stopped';
    const body = readBody(entries, rules.listOf(action));
    if (!body) return this.sendReadable(request);
    let isKnown: boolean;
    try {
      const { data } = await server.authorizedPost(action, body);
      isKnown = isObject(data) && data.duplicate === true;
    } catch (error) {
      const verdict = verdictOf(error);
      if (verdict === 'unreachable') onUnreachable();
      if (verdict === 'unreachable' || verdict === 'sessionOver') return 'stopped';
      const isRefused = verdict === 'refused' || (verdict === 'mayNot' && rules.isAwaited(action));
      if (isRefused && error instanceof RangeApiException && !this.isPremature(entries, error.code)) {
        return { refusal: error.code };
      }
      this.backoff.failed(stream, retryAfterMs(error));
      return 'held';
    }
    this.backoff.succeeded(stream);
    await this.forget(entries, isKnown);
    return 'done';
  }

  /** An entry that storage has damaged costs only itself. */
  private async sendReadable(request: DeliveryRequest): Promise<Outcome | { readonly refusal: string }> {
    const list = this.ports.rules.listOf(request.action);
    const entries = request.entries.filter((entry) => readBody([entry], list));
    const damaged = request.entries.filter((entry) => !entries.includes(entry));
    await this.keepForAttention(damaged, unreadableEntry);
    return entries.length > 0 ? this.send({ ...request, entries }) : 'done';
  }

  private isPremature(entries: readonly PendingEntry[], errorCode: string): boolean {
    return this.ports.rules.isPremature(errorCode, readBody(entries.slice(0, 1), undefined) ?? {});
  }

  private mayBeOvertaken({ stream, action }: DeliveryRequest): boolean {
    return this.ports.rules.listOf(action) !== undefined && this.backoff.failures(stream) >= triesBeforeOvertaking;
  }

  private async forget(entries: readonly PendingEntry[], isKnown: boolean): Promise<void> {
    const ids = entries.map(({ id }) => id);
    await this.ports.store.delete(ids);
    const delivered = isKnown ? this.report.duplicateIds : this.report.deliveredIds;
    for (const id of ids) delivered.add(id);
  }

  private async keepForAttention(entries: readonly PendingEntry[], errorCode: string): Promise<void> {
    const ids = entries.map(({ id }) => id);
    await this.ports.store.markRefused(ids, errorCode);
    for (const id of ids) this.report.needsAttentionIds.add(id);
  }
}
