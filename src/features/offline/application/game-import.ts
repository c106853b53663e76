import { RangeApiException, refusal } from '@/core/api';
import { BoundedMap, SerialQueue, type Work } from '@/core/async';
import { logFailure } from '@/core/log';
import { Backoff } from '@/core/sync/backoff';
import { concernsAllEntries, retryAfterMs, verdictOf } from '@/core/sync/refusals';
import { addMs, type Instant } from '@/core/time/instant';
import type { RangeOfflineScope, RangeOfflineSyncSummary } from '@/features/offline/domain';
import type { ShotEvent } from '@/features/range/domain';
import type { ImportClient } from '../data/import-client';
import type { ImportRequest } from '../data/import-request';
import type { ImportedGame, ImportStore } from '../data/import-store';

interface ImportRun {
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
const keptIds = 1000;

/** Read and marked together: what costs time is the disk, not the game. */
const gamesAtOnce = 25;
/** The statistics of the server cover them by then. */
export const keptForMs = 92 * 24 * 3_600_000;

type Outcome = keyof RangeOfflineSyncSummary | 'stopped';

interface Handover extends ImportedGame {
  readonly request: ImportRequest;
  readonly sentShots: Set<string>;
}

interface ImportSession {
  /** Whether the one who is signed in is the one who played the games. */
  readonly isOwnerSignedIn: () => boolean;
  readonly now: () => Instant;
}

/** Hands ended games to the server, one at a time and the oldest first. */
export class GameImport {
  private readonly store: ImportStore;
  private readonly client: ImportClient;
  private readonly session: ImportSession;
  private readonly runs = new SerialQueue();
  private readonly backoff = new Backoff();
  /** The local ids of the latest games that were handed over, by those of the server. */
  readonly playedAs = new BoundedMap<string, string>(keptIds);

  constructor(store: ImportStore, client: ImportClient, session: ImportSession) {
    this.store = store;
    this.client = client;
    this.session = session;
  }

  /** Also those of an earlier run of the console. */
  async recallNames(): Promise<void> {
    for (const [serverGameId, gameId] of await this.store.handedOver(keptIds)) this.playedAs.set(serverGameId, gameId);
  }

  /** Nothing when no game was due. */
  run({ scope, forcePending = false }: ImportRun): Promise<RangeOfflineSyncSummary | undefined> {
    return this.runs.run(async () => {
      const pending = await this.store.pending(scope);
      const due = pending.filter((gameId) => forcePending || !this.backoff.isPaused(gameId));
      if (due.length === 0) return undefined;
      const summary = await this.handOverAll(due);
      if (summary.imported > 0) await this.store.forgetImported(addMs(this.session.now(), -keptForMs));
      return summary;
    });
  }

  private async handOverAll(gameIds: readonly string[]): Promise<RangeOfflineSyncSummary> {
    const summary = { imported: 0, refused: 0, postponed: 0 };
    for (let next = 0; next < gameIds.length; next += gamesAtOnce) {
      const outcomes = await this.handOverPart(gameIds.slice(next, next + gamesAtOnce));
      for (const outcome of outcomes) summary[outcome === 'stopped' ? 'postponed' : outcome] += 1;
      if (outcomes.includes('stopped')) {
        return { ...summary, postponed: summary.postponed + Math.max(0, gameIds.length - next - gamesAtOnce) };
      }
    }
    return summary;
  }

  private async handOverPart(gameIds: readonly string[]): Promise<readonly Outcome[]> {
    const requests = await this.store.requests(gameIds);
    const taken: Handover[] = [];
    const outcomes = new Map<string, Outcome>();
    for (const gameId of gameIds) {
      const outcome = await this.attempt(gameId, async () => {
        taken.push(await this.handOver(gameId, requests.get(gameId)));
      });
      outcomes.set(gameId, outcome);
      if (outcome === 'stopped') break;
    }
    const late = taken.length > 0 ? await this.store.complete(taken) : new Map<string, readonly ShotEvent[]>();
    for (const game of taken) {
      const shots = late.get(game.gameId) ?? [];
      if (shots.length > 0) outcomes.set(game.gameId, await this.attempt(game.gameId, () => this.follow(game, shots)));
    }
    return gameIds.map((gameId) => outcomes.get(gameId) ?? 'stopped');
  }

  private async attempt(gameId: string, work: Work<void>): Promise<Outcome> {
    if (!this.session.isOwnerSignedIn()) return 'stopped';
    try {
      await work();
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

  private async handOver(gameId: string, request: ImportRequest | undefined): Promise<Handover> {
    if (!request) throw refusal('bad_request', 'The stored game cannot be read.', 400);
    const serverGameId = await this.client.importGame(request);
    this.playedAs.set(serverGameId, gameId);
    return { gameId, request, serverGameId, sentShots: new Set(request.shots.map((shot) => shot.client_event_id)) };
  }

  /** Brings the shots that were read from a board after the first try, or that did not fit into it. */
  private async follow(game: Handover, shots: readonly ShotEvent[]): Promise<void> {
    for (let missing = shots; missing.length > 0; ) {
      const next = missing.slice(0, shotsPerRequest);
      await this.addShots(game.request, next);
      for (const shot of next) game.sentShots.add(shot.clientEventId);
      missing = (await this.store.complete([game])).get(game.gameId) ?? [];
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
