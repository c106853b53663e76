import { isAccessCode, type JsonObject } from '@/core/api';
import { Fields, recordFamily } from '@/core/json';
import type { NewOutboxEntry, OutboxEntry, OutboxSyncReport } from '@/core/sync/entry';
import type { OnlineHooks, Outbox } from '@/core/sync/outbox';
import type { Instant } from '@/core/time/instant';
import type { ShotEvent, TargetCommand, TargetHit } from '@/features/range/domain';
import { gameOfStream, waitingServerGames } from '../data/waiting-games';
import type { WaitingGame } from '../domain';
import type { RangeLocalGameStatisticsRecovery } from '../domain/local-game-recovery';
import { gameTransitions } from './outbox/delivery-rules';
import { type OutboxOpening, type OutboxSession, openOutbox } from './outbox/opening';
import { loadStatisticsRecovery } from './outbox/statistics-recovery';

export { type OutboxEntry, OutboxKeyReusedError, type OutboxSyncReport } from '@/core/sync/entry';
export type { RangeLocalGameStatisticsRecovery };

interface LocationIds {
  readonly locationId: string;
  readonly organizationId: string;
}

interface RefusedEndEntry {
  readonly id: number;
  readonly gameId: string;
  /** The person had no right to end the game. Rights come back. */
  readonly lacksRight: boolean;
}

interface TargetEvent extends LocationIds {
  readonly clientEventId: string;
  readonly event: JsonObject;
  readonly eventAt: Instant;
}

/**
 * The signed-in user's durable queue towards the range server. An `enqueue…` completes when the entry is on disk and
 * never waits for the network; queueing the same again succeeds. Delivery follows by itself, in the order of each game.
 */
export class RangeOutboxService {
  private readonly outbox: Outbox;
  private readonly session: OutboxSession;

  private constructor(outbox: Outbox, session: OutboxSession) {
    this.outbox = outbox;
    this.session = session;
  }

  /** Fails with a StateError without a signed-in user, or with the database's error. */
  static async open(opening: OutboxOpening): Promise<RangeOutboxService> {
    return new RangeOutboxService(await openOutbox(opening), opening.session);
  }

  /** Every call gets the same completion. What was queued before is stored. */
  close(): Promise<void> {
    return this.outbox.close();
  }

  /** Takes the place of the hooks attached before. A hook must not wait for `resume`: it would wait for itself. */
  attachOnlineSynchronizationHooks(
    refresh: OnlineHooks['refresh'],
    synchronizeOffline: OnlineHooks['synchronizeOffline'],
  ): void {
    this.outbox.attachHooks({ refresh, synchronizeOffline });
  }

  /** Looks for the server now and hands it everything that waits, offline games first; then the console refreshes. */
  resume(): Promise<void> {
    return this.outbox.resume();
  }

  /** Delivers what waits, or joins the running delivery. The report covers the whole run. */
  synchronize(): Promise<OutboxSyncReport> {
    return this.outbox.synchronize();
  }

  /** The server does not have everything yet. */
  isWaiting(): Promise<boolean> {
    return this.outbox.isWaiting();
  }

  /** Games of the server that have waited since then for their shots or their end to be delivered. */
  async waitingGames(since: Instant): Promise<readonly WaitingGame[]> {
    return waitingServerGames(await this.outbox.waitingStreams(since));
  }

  enqueueRequest(request: NewOutboxEntry): Promise<OutboxEntry> {
    return this.outbox.add(request);
  }

  enqueueShot({ event, gameId, ...ids }: LocationIds & { event: ShotEvent; gameId: string }): Promise<OutboxEntry> {
    return this.enqueueRequest({
      action: 'shots.batch',
      clientId: event.clientEventId,
      eventAt: event.shotAt,
      body: { ...scopeOf(ids), game_id: gameId, events: [event.toJson()] },
    });
  }

  enqueueTargetHit({ hit, gameId, ...ids }: LocationIds & { hit: TargetHit; gameId: string }): Promise<OutboxEntry> {
    return this.enqueueRequest({
      action: 'target.hit.batch',
      clientId: hit.clientEventId,
      eventAt: hit.eventAt,
      body: { ...scopeOf(ids), game_id: gameId, events: [hit.toRequestJson()] },
    });
  }

  /**
   * After a restart a board of the range may tell the same change again with another time: an OutboxKeyReusedError
   * then means that the change is queued already.
   */
  enqueueTargetState(event: TargetEvent): Promise<OutboxEntry> {
    return this.enqueueTargetEvent('target.state.batch', event);
  }

  enqueueTargetOperation(event: TargetEvent): Promise<OutboxEntry> {
    return this.enqueueTargetEvent('target.operation.batch', event);
  }

  enqueueTargetCommand({ command, ...ids }: LocationIds & { command: TargetCommand }): Promise<OutboxEntry> {
    return this.enqueueRequest({
      action: 'target.command.batch',
      clientId: command.clientRequestId,
      eventAt: this.session.serverClock.nowUtc(),
      body: { ...scopeOf(ids), commands: [command.toJson()] },
    });
  }

  /** True while the server does not know yet that the game was paused, resumed or ended. */
  hasPendingTransition({ gameId, ...ids }: LocationIds & { readonly gameId: string }): Promise<boolean> {
    return this.outbox.hasPending({ ...scopeOf(ids), game_id: gameId }, gameTransitions);
  }

  /** Games of which the server lacks hits that were queued. */
  async gamesWithPendingHits(): Promise<ReadonlySet<string>> {
    const streams = await this.outbox.streamsWaitingFor('target.hit.batch');
    return new Set([...streams].flatMap((stream) => gameOfStream(stream) ?? []));
  }

  /** The lanes of the game's hits that the server will never take; one that has made several comes as often. */
  async lanesOfRefusedHits(gameId: string): Promise<readonly string[]> {
    const lanes: string[] = [];
    for await (const { body } of this.outbox.refused({ action: 'target.hit.batch' })) {
      if (body.game_id !== gameId) continue;
      const hits = new Fields(body, recordFamily, 'hits');
      lanes.push(...hits.list('events', (hit) => hit.textOpt('game_lane_id') ?? ''));
    }
    return lanes;
  }

  /** Shots of the game that the server will never take. */
  countRefusedShots({ gameId, ...ids }: LocationIds & { readonly gameId: string }): Promise<number> {
    return this.outbox.countRefused({ action: 'shots.batch', body: { ...scopeOf(ids), game_id: gameId } });
  }

  /** The entry, when the server has refused it. */
  findNeedsAttentionRequest(key: Pick<OutboxEntry, 'action' | 'clientId'>): Promise<OutboxEntry | undefined> {
    return this.outbox.findRefused(key);
  }

  /** Forgets refused entries; others of the ids stay. */
  discardNeedsAttention(ids: readonly number[]): Promise<void> {
    return this.outbox.discardRefused(ids);
  }

  /** Hands refused entries over once more. */
  sendAgain(ids: readonly number[]): Promise<void> {
    return this.outbox.sendAgain(ids);
  }

  /** Ends of the location's games that the server refused. */
  async refusedEnds({ organizationId, locationId }: LocationIds): Promise<readonly RefusedEndEntry[]> {
    const ends: RefusedEndEntry[] = [];
    for (const action of ['game.finish', 'game.cancel']) {
      for await (const { id, body, lastErrorCode } of this.outbox.refused({ action })) {
        const isHere = body.organization_id === organizationId && body.location_id === locationId;
        if (!isHere || typeof body.game_id !== 'string') continue;
        ends.push({ id, gameId: body.game_id, lacksRight: isAccessCode(lastErrorCode) });
      }
    }
    return ends;
  }

  /** Shots and added limits of these locations that the server refused for good, by game. */
  loadLocalGameStatisticsRecovery(query: {
    readonly locationIds: ReadonlySet<string>;
    readonly organizationId: string;
  }): Promise<readonly RangeLocalGameStatisticsRecovery[]> {
    return loadStatisticsRecovery(this.outbox, query);
  }

  private enqueueTargetEvent(action: string, { clientEventId, event, eventAt, ...ids }: TargetEvent) {
    return this.enqueueRequest({
      action,
      clientId: clientEventId,
      eventAt,
      body: { ...scopeOf(ids), events: [event] },
    });
  }
}

function scopeOf({ organizationId, locationId }: LocationIds) {
  return { organization_id: organizationId, location_id: locationId };
}
