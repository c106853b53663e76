import { SerialQueue } from '@/core/async';
import { StateError, StorageFullError } from '@/core/errors';
import { logFailure } from '@/core/log';
import type { OpenPreferences, Preferences } from '@/platform/ports';
import type { GameCatalogueState, GameProfilesScope } from '../domain';
import { decodeCatalogue, encodeCatalogue } from './stored-catalogue';

interface Loaded {
  readonly preferences: Preferences;
  state: GameCatalogueState;
}

/** Keeps the games of one location on this device. */
export class GameProfilesStore {
  readonly scope: GameProfilesScope;
  private readonly open: OpenPreferences;
  private readonly writes = new SerialQueue();
  private loading?: Promise<void>;
  private loaded?: Loaded;
  private closed = false;

  constructor(scope: GameProfilesScope, open: OpenPreferences) {
    this.scope = scope;
    this.open = open;
  }

  get effectiveStorageKey(): string {
    return `kelo_game_profiles.v1.scope.${this.scope.localStorageFingerprint}`;
  }

  /** Nothing is written any more: a later store of the same location would lose what it has stored since. */
  close(): void {
    this.closed = true;
  }

  initialize(): Promise<void> {
    this.loading ??= this.load();
    return this.loading;
  }

  /** As it was last written; undefined before loading. */
  get state(): GameCatalogueState | undefined {
    return this.loaded?.state;
  }

  /**
   * Changes the state, one change after the other. `next` sees the state as all earlier changes have left it, so
   * whatever decides about the change belongs into it. Gives the state that is on disk afterwards.
   */
  change(next: (state: GameCatalogueState) => GameCatalogueState): Promise<GameCatalogueState> {
    return this.writes.run(async () => {
      const { loaded } = this;
      if (this.closed) throw new StateError('The games of the location are closed.');
      if (!loaded) throw new StateError('Call and await GameProfilesStore.initialize() first.');
      const state = next(loaded.state);
      if (state === loaded.state) return state;
      await this.persist(loaded.preferences, state);
      loaded.state = state;
      return state;
    });
  }

  private async load(): Promise<void> {
    const preferences = await this.open();
    const { state, isOutdated } = decodeCatalogue(await preferences.get(this.effectiveStorageKey));
    if (isOutdated) {
      await this.persist(preferences, state).catch((error) => logFailure('renew the stored games', error));
    }
    this.loaded = { preferences, state };
  }

  private async persist(preferences: Preferences, state: GameCatalogueState): Promise<void> {
    const isWritten = await preferences.set(this.effectiveStorageKey, encodeCatalogue(state));
    if (!isWritten) throw new StorageFullError();
  }
}
