import { SerialQueue } from '@/core/async';
import { logFailure, unawaited } from '@/core/log';
import {
  RangeActiveGameRuntimeState,
  type RangeActiveGameStores,
  type RangeGameDetail,
  type RangeGameDraft,
} from '@/features/range/domain';
import type { PlayedGame } from './played-game';

/** Nothing is stored under no key. */
type Key = string | undefined;
type Change = (state: RangeActiveGameRuntimeState) => RangeActiveGameRuntimeState;

/** What a restart finds of the game that is played. */
export class StoredGame {
  private readonly store: RangeActiveGameStores;
  private readonly key: Key;
  private readonly played: PlayedGame;
  private readonly writes = new SerialQueue();
  private kept: RangeActiveGameRuntimeState | undefined;
  private behind = false;
  /** A start that failed with boards that may be armed: in this run the fleet blocks them. */
  private leftToFleet: string | undefined;
  readonly asked: AskedStart;

  constructor({
    store,
    ownershipKey,
    played,
  }: {
    readonly store: RangeActiveGameStores;
    readonly ownershipKey: Key;
    readonly played: PlayedGame;
  }) {
    this.store = store;
    this.key = ownershipKey;
    this.played = played;
    this.asked = new AskedStart(store, ownershipKey && `${ownershipKey}:start`);
  }

  get hasPlace(): boolean {
    return this.key !== undefined;
  }

  // --- The game's id

  /** From now on a restart finds the game. */
  async remember(gameId: string): Promise<void> {
    if (this.key === undefined) return;
    await this.store.save(this.key, gameId);
    await this.keep(new RangeActiveGameRuntimeState({ gameId }));
  }

  async loadGameId(): Promise<string | undefined> {
    return this.key === undefined ? undefined : this.store.load(this.key);
  }

  /** A restart no longer finds the game. Never fails. */
  async forget(): Promise<void> {
    if (this.key === undefined) return;
    try {
      await this.writes.idle();
      await this.store.clear(this.key);
      this.kept = undefined;
    } catch (error) {
      logFailure('forget the active game', error);
    }
  }

  /** The next run of the console has to find the failed start, but this one no longer deals with it. */
  leaveToFleet(gameId: string): void {
    this.leftToFleet = gameId;
  }

  isLeftToFleet(gameId: string): boolean {
    return gameId === this.leftToFleet;
  }

  /** Its boards are blocked. A game that was started since is left alone. */
  async forgetLeft(gameId: string): Promise<void> {
    if (this.key !== undefined && (await this.store.load(this.key)) === gameId) await this.store.clear(this.key);
  }

  // --- How it stands

  /** Of the game that is played; never that of an earlier one. */
  get state(): RangeActiveGameRuntimeState | undefined {
    return this.kept?.gameId === this.played.detail?.game.id ? this.kept : undefined;
  }

  get gameId(): string | undefined {
    return this.played.detail?.game.id ?? this.kept?.gameId;
  }

  /** In memory at once; completes when it is stored. Nothing happens without a game. */
  async change(change: Change): Promise<void> {
    const gameId = this.played.detail?.game.id;
    if (gameId !== undefined) await this.keep(change(this.state ?? nothingLeft(gameId)));
  }

  /** Not all boards have confirmed their limits yet, for all that was stored: nobody has paid for a game so far. */
  get isLaunchOpen(): boolean {
    const { state } = this;
    if (!state || state.devices.size > 0) return false;
    return state.givenShots.size > 0 || !state.shotExhaustionProofInvalidated;
  }

  /** The last change has not reached the disk. */
  get isBehind(): boolean {
    return this.behind;
  }

  changeUnawaited(change: Change): void {
    unawaited(this.change(change), 'persist active game runtime state');
  }

  /** Gives what was stored of this game. */
  async restore(gameId: string): Promise<RangeActiveGameRuntimeState | undefined> {
    this.kept = undefined;
    const { key } = this;
    if (key === undefined) return undefined;
    this.kept = nothingLeft(gameId);
    try {
      const stored = await this.writes.run(() => this.store.loadRuntimeState(key));
      if (!stored) return undefined;
      if (stored.gameId !== gameId) {
        await this.writes.run(() => this.store.clearRuntimeState(key));
        return undefined;
      }
      this.kept = stored;
      return stored;
    } catch (error) {
      logFailure('restore active game runtime state', error);
      return undefined;
    }
  }

  private async keep(state: RangeActiveGameRuntimeState): Promise<void> {
    this.kept = state;
    const { key } = this;
    if (key === undefined) return;
    // With what changed since: a page that is killed between two writes must not know half of a stop.
    await this.writes.run(async () => {
      this.behind = true;
      await this.store.saveRuntimeState(key, this.kept ?? state);
      this.behind = false;
    });
  }

  // --- What it was set up with, and how it was last seen

  async saveDraft(draft: RangeGameDraft): Promise<void> {
    if (this.key !== undefined) await this.store.saveDraft(this.key, draft);
  }

  async loadDraft(): Promise<RangeGameDraft | undefined> {
    return this.key === undefined ? undefined : this.store.loadDraft(this.key);
  }

  async saveSnapshot(detail: RangeGameDetail): Promise<void> {
    if (this.key !== undefined) await this.store.saveSnapshot(this.key, detail);
  }

  /** False: the disk has refused it. */
  async trySaveSnapshot(detail: RangeGameDetail): Promise<boolean> {
    try {
      await this.saveSnapshot(detail);
      return true;
    } catch (error) {
      logFailure('save the snapshot of the active game', error);
      return false;
    }
  }

  async loadSnapshot(gameId: string): Promise<RangeGameDetail | undefined> {
    const stored = this.key === undefined ? undefined : await this.store.loadSnapshot(this.key);
    return stored?.game.id === gameId ? stored : undefined;
  }

  // --- The duel that has ended last, until somebody has read who has won

  async keepResult(ended: RangeGameDetail): Promise<void> {
    if (this.resultKey !== undefined) await this.store.saveSnapshot(this.resultKey, ended);
  }

  async loadResult(): Promise<RangeGameDetail | undefined> {
    return this.resultKey === undefined ? undefined : this.store.loadSnapshot(this.resultKey);
  }

  async forgetResult(): Promise<void> {
    if (this.resultKey !== undefined) await this.store.clear(this.resultKey);
  }

  private get resultKey(): Key {
    return this.key && `${this.key}:result`;
  }
}

/** Of a game that may have been played for long: nothing can be concluded from it. */
function nothingLeft(gameId: string): RangeActiveGameRuntimeState {
  return new RangeActiveGameRuntimeState({ gameId, shotExhaustionProofInvalidated: true });
}

/** The server was asked for a game and has not answered yet. Kept apart from the games that are played. */
class AskedStart {
  private readonly store: RangeActiveGameStores;
  private readonly key: Key;

  constructor(store: RangeActiveGameStores, key: Key) {
    this.store = store;
    this.key = key;
  }

  async remember(draft: RangeGameDraft): Promise<void> {
    if (this.key !== undefined) await this.store.saveDraft(this.key, draft);
  }

  async load(): Promise<RangeGameDraft | undefined> {
    return this.key === undefined ? undefined : this.store.loadDraft(this.key);
  }

  async forget(): Promise<void> {
    if (this.key !== undefined) await this.store.clear(this.key);
  }
}
