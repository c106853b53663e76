import type { RangeApiException } from '@/core/api';
import { StateError } from '@/core/errors';
import { logFailure, unawaited } from '@/core/log';
import { type Broadcast, ChangeNotifier } from '@/core/state';
import { mayAnswerLater } from '@/core/sync/refusals';
import type { Clock } from '@/platform/ports';
import { type GameCatalogue, GameProfile, type GameProfileInit } from '../domain';
import { type GameProfilesInit, GameProfilesRepository } from './game-profiles-repository';

export type NewGameProfile = Omit<GameProfileInit, 'id'>;

/** The games that the current location sells. */
export class GameProfilesController extends ChangeNotifier {
  private readonly repository: GameProfilesRepository;
  private readonly clock: Clock;
  private opening?: Promise<void>;
  private isOpen = false;
  private isUnanswered = false;

  constructor(init: GameProfilesInit) {
    super();
    this.repository = new GameProfilesRepository(init);
    this.clock = init.clock;
  }

  /** Loads the games of this device, and begins to ask the server for its own. */
  initialize(): Promise<void> {
    this.opening ??= this.open();
    return this.opening;
  }

  get isInitialized(): boolean {
    return this.isOpen;
  }

  /** These are the games of the location. Until then they are those that every tablet begins with. */
  get areFromServer(): boolean {
    return this.repository.areFromServer;
  }

  /** The server could not be asked when it last was to be, and may answer the next time. */
  get isOutdated(): boolean {
    return this.isUnanswered;
  }

  /** In the same order, those whose price is known. */
  get forSale(): readonly GameProfile[] {
    return this.profiles.filter((profile) => this.hasPrice(profile));
  }

  /** False: nobody has said yet what the game costs here, so it cannot be sold. */
  hasPrice(profile: GameProfile): boolean {
    return this.repository.hasPrice(profile);
  }

  /** In the order in which they are offered; empty until initialised. */
  get profiles(): readonly GameProfile[] {
    return this.catalogue?.profiles ?? [];
  }

  /** The game that a short press of Play starts. */
  get defaultProfile(): GameProfile | undefined {
    const { catalogue } = this;
    return catalogue?.find(catalogue.defaultProfileId);
  }

  /** Edits that the server has not got yet. */
  get hasPendingChanges(): boolean {
    return this.repository.hasPendingChanges;
  }

  isNameAvailable(name: string, excludingProfileId?: string): boolean {
    return this.catalogue?.isNameAvailable(name, excludingProfileId) ?? false;
  }

  /** Tells of edits that the server has refused for good. The server's games are sold again by then. */
  get refusedEdits(): Broadcast<RangeApiException> {
    return this.repository.refusals;
  }

  /** Edits fail with a text for the operator; the games are then as before. */
  async addProfile(game: NewGameProfile): Promise<GameProfile> {
    const id = `game-${this.clock.wallUs().toString(36)}`;
    let profile = new GameProfile({ ...game, id });
    await this.edit((catalogue) => {
      profile = new GameProfile({ ...game, id: catalogue.freeId(id) });
      return catalogue.add(profile);
    });
    return profile;
  }

  updateProfile(profile: GameProfile): Promise<void> {
    return this.edit((catalogue) => catalogue.update(profile));
  }

  deleteProfile(id: string): Promise<void> {
    return this.edit((catalogue) => catalogue.delete(id));
  }

  setDefaultProfile(id: string): Promise<void> {
    return this.edit((catalogue) => catalogue.withDefault(id));
  }

  /** False when the server could not be reached or refused; edits then go on waiting. */
  async refreshFromServer(): Promise<boolean> {
    if (!this.isOpen || this.disposed) return false;
    try {
      await this.repository.refresh();
      this.isUnanswered = false;
      return true;
    } catch (error) {
      this.isUnanswered = mayAnswerLater(error);
      logFailure('synchronise the games', error);
      return false;
    } finally {
      this.notify();
    }
  }

  override dispose(): void {
    this.repository.close();
    super.dispose();
  }

  private get catalogue(): GameCatalogue | undefined {
    return this.isOpen ? this.repository.catalogue : undefined;
  }

  private async open(): Promise<void> {
    await this.repository.initialize();
    if (this.disposed) return;
    this.isOpen = true;
    this.notify();
    this.synchronize();
  }

  private async edit(change: (catalogue: GameCatalogue) => GameCatalogue): Promise<void> {
    if (!this.isOpen) throw new StateError('Call and await GameProfilesController.initialize() first.');
    if (!(await this.repository.edit(change))) return;
    this.notify();
    this.synchronize();
  }

  private synchronize(): void {
    unawaited(this.refreshFromServer(), 'synchronise the games');
  }
}
