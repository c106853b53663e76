import { RangeApiException } from '@/core/api';
import { SerialQueue } from '@/core/async';
import { logFailure } from '@/core/log';
import { Backoff } from '@/core/sync/backoff';
import { concernsAllEntries, retryAfterMs, verdictOf } from '@/core/sync/refusals';
import type { RangeOfflineScope, RangeOfflineSyncSummary } from '@/features/offline/domain';
import type { ShotEvent } from '@/features/range/domain';
import type { ImportClient } from '../data/import-client';
import type { ImportRequest } from '../data/import-request';
import type { ImportStore } from '../data/import-store';

export interface ImportRun {
  /** Nothing: games of every location. */
  readonly scope?: RangeOfflineScope;
  /** Also games that wait for their next try. */
  readonly forcePending?: boolean;
}

/** Nothing brings a game back from these, so they are only for refusals that stay the same at every try. */
const lastingRefusals = [
  'offline_game_payload_conflict',
  'offline_grant_revoked',
  'offline_grant_expired',
  'offline_scope_mismatch',
  'bad_request',
];
const shotsPerRequest = 500;

type Outcome = keyof RangeOfflineSyncSummary | 'stopped';

/** Hands ended games to the server, one at a time and the oldest first. */
export class GameImport {
  private readonly store: ImportStore;
  private readonly client: ImportClient;
  private readonly isOwnerSignedIn: () => boolean;
  private readonly runs = new SerialQueue();
  private readonly backoff = new Backoff();

  constructor(store: ImportStore, client: ImportClient, isOwnerSignedIn: () => boolean) {
    this.store = store;
    this.client = client;
    this.isOwnerSignedIn = isOwnerSignedIn;
  }

  /** Nothing when no game was due. */
  run({ scope, forcePending = false }: ImportRun): Promise<RangeOfflineSyncSummary | undefined> {
    return this.runs.run(async () => {
      const pending = await this.store.pending(scope);
      const due = pending.filter((gameId) => forcePending || !this.backoff.isPaused(gameId));
      return due.length === 0 ? undefined : this.handOverAll(due);
    });
  }

  private async handOverAll(gameIds: readonly string[]): Promise<RangeOfflineSyncSummary> {
    const summary = { imported: 0, refused: 0, postponed: 0 };
    for (const [index, gameId] of gameIds.entries()) {
      const outcome = await this.tryToHandOver(gameId);
      if (outcome === 'stopped') return { ...summary, postponed: summary.postponed + gameIds.length - index };
      summary[outcome] += 1;
    }
    return summary;
  }

  private async tryToHandOver(gameId: string): Promise<Outcome> {
    if (!this.isOwnerSignedIn()) return 'stopped';
    try {
      await this.handOver(gameId);
      this.backoff.succeeded(gameId);
      return 'imported';
    } catch (error) {
      const verdict = verdictOf(error);
      if (verdict === 'unreachable' || verdict === 'sessionOver') return 'stopped';
      logFailure('import a local game', error);
      if (error instanceof RangeApiException && lastingRefusals.includes(error.code)) {
        await this.store.refused(gameId, error.code);
        return 'refused';
      }
      this.backoff.failed(gameId, retryAfterMs(error));
      return 'postponed';
    }
  }

  private async handOver(gameId: string): Promise<void> {
    const request = await this.store.request(gameId);
    const serverGameId = await this.client.importGame(request);
    const sent = new Set(request.shots.map((shot) => shot.client_event_id));
    // Shots that were read from a board after the first try, or that did not fit into it.
    for (;;) {
      const missing = await this.store.complete(gameId, serverGameId, sent);
      if (missing.length === 0) return;
      const next = missing.slice(0, shotsPerRequest);
      await this.addShots(request, next);
      for (const shot of next) sent.add(shot.clientEventId);
    }
  }

  /** The server has the game by now: a shot that it refuses costs neither the others nor the game. */
  private async addShots(request: ImportRequest, shots: readonly ShotEvent[]): Promise<void> {
    try {
      await this.client.addShots(request, shots);
    } catch (error) {
      if (!isAboutOneShot(error)) throw error;
      if (shots.length === 1) return logFailure('hand over a shot of a local game', error);
      const middle = Math.ceil(shots.length / 2);
      await this.addShots(request, shots.slice(0, middle));
      await this.addShots(request, shots.slice(middle));
    }
  }
}

function isAboutOneShot(error: unknown): boolean {
  return error instanceof RangeApiException && verdictOf(error) === 'refused' && !concernsAllEntries(error.code);
}
