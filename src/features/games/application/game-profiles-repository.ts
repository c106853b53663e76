import { RangeApiException, type RangeServerCalls } from '@/core/api';
import { Rerun } from '@/core/async';
import { hex } from '@/core/bytes';
import { secureRandom } from '@/core/crypto';
import { StateError } from '@/core/errors';
import { Broadcast } from '@/core/state';
import type { Clock, OpenPreferences } from '@/platform/ports';
import { RangeApiGameProfilesRemoteDataSource } from '../data/game-profiles-server';
import { GameProfilesStore } from '../data/game-profiles-store';
import {
  acceptRemote,
  acceptUpload,
  dropRefused,
  type GameCatalogue,
  type GameCatalogueState,
  type GameProfile,
  type GameProfilesRemoteSnapshot,
  type GameProfilesScope,
  hasPrice,
  rebaseDirty,
  replaceAll,
  type SentCatalogue,
} from '../domain';

export interface GameProfilesInit {
  readonly scope: GameProfilesScope;
  readonly session: RangeServerCalls;
  readonly openPreferences: OpenPreferences;
  readonly clock: Clock;
}

/** Keeps the games on this device in step with the server's. */
export class GameProfilesRepository {
  /** Edits that the server will never take; its own games are shown instead. */
  readonly refusals = new Broadcast<RangeApiException>();
  private readonly store: GameProfilesStore;
  private readonly remote: RangeApiGameProfilesRemoteDataSource;
  private readonly clock: Clock;
  private readonly passes = new Rerun(() => this.synchronize());

  constructor({ scope, session, openPreferences, clock }: GameProfilesInit) {
    this.store = new GameProfilesStore(scope, openPreferences);
    this.remote = new RangeApiGameProfilesRemoteDataSource(session, scope);
    this.clock = clock;
  }

  initialize(): Promise<void> {
    return this.store.initialize();
  }

  /** A running request goes on unheard; the next repository asks what became of it. */
  close(): void {
    this.store.close();
  }

  /** Undefined before loading. */
  get catalogue(): GameCatalogue | undefined {
    return this.store.state?.catalogue;
  }

  /** The server has told its games once. */
  get areFromServer(): boolean {
    return this.store.state?.isFromServer ?? false;
  }

  hasPrice(profile: GameProfile): boolean {
    return this.store.state !== undefined && hasPrice(this.store.state, profile);
  }

  get hasPendingChanges(): boolean {
    return this.store.state?.pendingRequestId !== undefined;
  }

  /** Changes the games on this device; the next refresh takes the change to the server. True when there was one. */
  async edit(change: (catalogue: GameCatalogue) => GameCatalogue): Promise<boolean> {
    let isChanged = false;
    await this.store.change((state) => {
      const next = replaceAll(state, change(state.catalogue), this.nextRequestId());
      isChanged = next !== state;
      return next;
    });
    return isChanged;
  }

  /** Asked while it runs, it runs once more. */
  refresh(): Promise<void> {
    return this.passes.request();
  }

  private async synchronize(): Promise<void> {
    await this.initialize();
    if (this.hasPendingChanges) return this.upload();
    const remote = await this.remote.fetch();
    await this.store.change((state) => acceptRemote(state, remote));
  }

  /** The server refuses edits of an old version; they are then joined with its own once. */
  private async upload(): Promise<void> {
    await this.settleUnanswered();
    try {
      await this.send(this.store.state);
    } catch (error) {
      if (!isConflict(error)) throw error;
      const remote = await this.remote.fetch();
      await this.send(await this.store.change((state) => rebaseDirty(state, remote, this.nextRequestId())));
    }
  }

  /** A server that has moved on since knows the request again, if it was that, and tells what it made of it. */
  private async settleUnanswered(): Promise<void> {
    const { unanswered, pendingRequestId } = this.store.state ?? {};
    if (!unanswered || unanswered.requestId === pendingRequestId) return;
    const { version } = await this.remote.fetch();
    if (version === unanswered.baseVersion) return;
    try {
      const held = await this.remote.replace(unanswered);
      const sentId = unanswered.requestId;
      await this.store.change((now) => acceptUpload(now, { sentId, held, nextId: this.nextRequestId() }));
    } catch (error) {
      if (!isConflict(error) && !isRefusedForGood(error)) throw error;
      await this.store.change(({ unanswered: _, ...state }) => state);
    }
  }

  private async send(state: GameCatalogueState | undefined): Promise<void> {
    const sentId = state?.pendingRequestId;
    if (!state || sentId === undefined) throw new StateError('Dirty game catalog has no idempotency key.');
    const { catalogue, serverVersion: baseVersion } = state;
    const sent: SentCatalogue = { requestId: sentId, catalogue, baseVersion };
    await this.store.change((now) => ({ ...now, unanswered: sent }));
    let held: GameProfilesRemoteSnapshot;
    try {
      held = await this.remote.replace(sent);
    } catch (error) {
      if (!isRefusedForGood(error)) throw error;
      const remote = await this.remote.fetch();
      await this.store.change((now) => dropRefused(now, { sentId, remote }));
      this.refusals.emit(error);
      return;
    }
    await this.store.change((now) => acceptUpload(now, { sentId, held, nextId: this.nextRequestId() }));
  }

  private nextRequestId(): string {
    return `gpf_${this.clock.wallUs()}_${hex(secureRandom(12))}`;
  }
}

/** The person may no longer change the games, or the server does not take such ones. */
function isRefusedForGood(error: unknown): error is RangeApiException {
  return error instanceof RangeApiException && [403, 422].includes(error.statusCode ?? 0);
}

function isConflict(error: unknown): boolean {
  return error instanceof RangeApiException && error.code === 'game_profiles_conflict';
}
