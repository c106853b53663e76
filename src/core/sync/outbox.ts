import { defaultEndpoint, type JsonObject, type RangeServerCalls } from '@/core/api';
import { StateError } from '@/core/errors';
import { logFailure, unawaited } from '@/core/log';
import type { NetworkAvailability } from '@/core/network/availability';
import type { Instant } from '@/core/time/instant';
import type { SqliteFactory, Unsubscribe } from '@/platform/ports';
import { Backoff } from './backoff';
import { Delivery } from './delivery';
import type { NewOutboxEntry, OutboxEntry, OutboxSyncReport } from './entry';
import { Heartbeat } from './heartbeat';
import { OutboxStore, type RefusedKind } from './outbox-store';
import type { DeliveryRules } from './requests';

/** What the console does beside the queue when the server answers. */
export interface OnlineHooks {
  /** After an outage and on demand, when everything that waited is delivered; when it fails, at the next contact again. */
  readonly refresh: () => Promise<unknown>;
  /** At every contact, before the queue. `forcePending`: also what waits for its next try. */
  readonly synchronizeOffline: (contact: { readonly forcePending: boolean }) => Promise<unknown>;
}

interface OutboxPorts {
  readonly sqlite: SqliteFactory;
  readonly file: string;
  /** The server for which entries are queued; those for another one wait until the console speaks to it again. */
  readonly endpoint?: string;
  readonly server: Pick<RangeServerCalls, 'authorizedPost'>;
  readonly serverNow: () => Instant;
  readonly availability: NetworkAvailability;
  /** Tells that another part of the console got no answer. */
  readonly onAnswerLost?: (told: () => void) => Unsubscribe;
  readonly rules: DeliveryRules;
  /** Throws when nothing may be added at present. */
  readonly checkMayAdd: () => void;
  readonly mayDeliver: () => boolean;
  /** True: the server answers. */
  readonly probe: () => Promise<boolean>;
}

const refreshing = 'refresh the console';

/** A durable queue towards the server. What is stored is delivered, whatever happens to the console or the network. */
export class Outbox {
  private readonly ports: OutboxPorts;
  private readonly store: OutboxStore;
  private readonly delivery: Delivery;
  private readonly heartbeat: Heartbeat;
  private readonly leaveSources: readonly (Unsubscribe | undefined)[];
  private hooks?: OnlineHooks;
  private closing?: Promise<void>;
  private isRefreshDue = false;
  private readonly refreshPauses = new Backoff();

  private constructor(ports: OutboxPorts, store: OutboxStore) {
    this.ports = ports;
    this.store = store;
    this.delivery = new Delivery({ ...ports, store, onUnreachable: () => this.heartbeat.connectionLost() });
    this.heartbeat = new Heartbeat({ probe: ports.probe, reached: ({ resumed }) => this.catchUp(resumed) });
    this.leaveSources = [
      ports.availability.listen((available) => this.heartbeat.networkChanged(available)),
      ports.onAnswerLost?.(() => this.heartbeat.answerLost()),
    ];
  }

  static async open(ports: OutboxPorts): Promise<Outbox> {
    return new Outbox(ports, await OutboxStore.open(ports.sqlite, ports.file, ports.endpoint ?? defaultEndpoint));
  }

  close(): Promise<void> {
    this.closing ??= this.closeNow();
    return this.closing;
  }

  attachHooks(hooks: OnlineHooks): void {
    this.hooks = hooks;
  }

  resume(): Promise<void> {
    return this.heartbeat.force();
  }

  async synchronize(): Promise<OutboxSyncReport> {
    this.requireOpen();
    return this.delivery.run('all');
  }

  /** Completes when the entry is on disk. */
  async add(entry: NewOutboxEntry): Promise<OutboxEntry> {
    this.requireOpen();
    this.ports.checkMayAdd();
    const stream = this.ports.rules.streamOf(entry);
    const stored = await this.store.add(entry, this.ports.serverNow(), stream);
    this.deliverSoon(stream);
    return stored;
  }

  /** True while one of the actions waits in the stream that such a body belongs to. */
  async hasPending(body: JsonObject, actions: readonly string[]): Promise<boolean> {
    this.requireOpen();
    const streams = new Set(actions.map((action) => this.ports.rules.streamOf({ action, body })));
    const waiting = await Promise.all([...streams].map((stream) => this.store.hasPending(stream, actions)));
    return waiting.includes(true);
  }

  /** Of the stream that such an entry belongs to. */
  async countRefused(like: Pick<NewOutboxEntry, 'action' | 'body'>): Promise<number> {
    this.requireOpen();
    return this.store.countRefused(this.ports.rules.streamOf(like), like.action);
  }

  /** One question for all streams, however many there are. */
  async streamsWaitingFor(action: string): Promise<ReadonlySet<string>> {
    this.requireOpen();
    return this.store.streamsWaitingFor(action);
  }

  /** Something has not reached the server yet. */
  async isWaiting(): Promise<boolean> {
    this.requireOpen();
    return (await this.store.pending(0, [], 1)).length > 0;
  }

  async waitingStreams(addedBefore: Instant): Promise<readonly string[]> {
    this.requireOpen();
    return this.store.pendingStreams(addedBefore);
  }

  async findRefused(key: Pick<OutboxEntry, 'action' | 'clientId'>): Promise<OutboxEntry | undefined> {
    this.requireOpen();
    return this.store.findRefused(key);
  }

  async discardRefused(ids: readonly number[]): Promise<void> {
    this.requireOpen();
    await this.store.deleteRefused(ids);
  }

  /** Hands refused entries over once more. */
  async sendAgain(ids: readonly number[]): Promise<void> {
    this.requireOpen();
    await this.store.markPending(ids);
    unawaited(this.delivery.run('due'), 'deliver what was refused');
  }

  refused(kind: RefusedKind): AsyncIterable<OutboxEntry> {
    this.requireOpen();
    return this.store.refused(kind);
  }

  private requireOpen(): void {
    if (this.closing) throw new StateError('The outbox is closed.');
  }

  private deliverSoon(stream: string): void {
    if (this.closing || !this.heartbeat.isConnected || this.delivery.isPaused(stream)) return;
    unawaited(this.delivery.run('due'), 'deliver the queue');
  }

  private async catchUp(resumed: boolean): Promise<void> {
    // Also when the disk refuses a delivery now.
    this.isRefreshDue ||= resumed;
    await this.callHook('synchronize offline work', (hooks) => hooks.synchronizeOffline({ forcePending: resumed }));
    await this.delivery.run(resumed ? 'all' : 'due');
    if (!this.isRefreshDue || !this.heartbeat.isConnected) return;
    // One list that the server cannot give must not cost it all others with every beat.
    if (!resumed && this.refreshPauses.isPaused(refreshing)) return;
    this.isRefreshDue = !(await this.callHook(refreshing, (hooks) => hooks.refresh()));
    if (this.isRefreshDue) this.refreshPauses.failed(refreshing);
    else this.refreshPauses.succeeded(refreshing);
  }

  /** False: it has failed. */
  private async callHook(action: string, call: (hooks: OnlineHooks) => Promise<unknown>): Promise<boolean> {
    try {
      if (this.hooks) await call(this.hooks);
      return true;
    } catch (error) {
      logFailure(action, error);
      return false;
    }
  }

  private async closeNow(): Promise<void> {
    for (const leave of this.leaveSources) leave?.();
    this.heartbeat.close();
    this.delivery.close();
    this.hooks = undefined;
    await this.store.close();
  }
}
