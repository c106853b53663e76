import { StateError } from '@/core/errors';
import { type GameProfile, maxNameLength, nameLength } from './game-profile';

/** Names that differ only in case or outer blanks count as one. */
export function normalizedName(name: string): string {
  return name.trim().toLowerCase();
}

function requireUnique(texts: readonly string[], message: string): void {
  if (new Set(texts).size < texts.length) throw new StateError(message);
}

const gone = 'Игра больше не существует';

/** The games that a location sells, in their order, and the one that a short press of Play starts. */
export class GameCatalogue {
  readonly profiles: readonly GameProfile[];
  readonly defaultProfileId: string;

  constructor(profiles: readonly GameProfile[], defaultProfileId: string) {
    this.profiles = Object.freeze([...profiles]);
    this.defaultProfileId = defaultProfileId.trim();
    const ids = profiles.map(({ id }) => id);
    requireUnique(ids, 'Game profile ids must be unique.');
    requireUnique(
      profiles.map(({ name }) => normalizedName(name)),
      'Game profile names must be unique.',
    );
    if (ids.length === 0) throw new StateError('At least one game profile is required.');
    if (!ids.includes(this.defaultProfileId)) throw new StateError('The default game profile must exist.');
  }

  find(id: string): GameProfile | undefined {
    return this.profiles.find((profile) => profile.id === id);
  }

  equals(other: GameCatalogue): boolean {
    return (
      this.defaultProfileId === other.defaultProfileId &&
      this.profiles.length === other.profiles.length &&
      this.profiles.every((profile, index) => profile.equals(other.profiles[index]))
    );
  }

  isNameAvailable(name: string, excludingProfileId?: string): boolean {
    const wanted = normalizedName(name);
    if (wanted === '' || nameLength(name.trim()) > maxNameLength) return false;
    return !this.profiles.some(({ id, name: taken }) => id !== excludingProfileId && normalizedName(taken) === wanted);
  }

  /** The id itself, or the first free one of "id-2", "id-3" and so on. */
  freeId(id: string): string {
    let free = id;
    for (let next = 2; this.find(free); next += 1) free = `${id}-${next}`;
    return free;
  }

  // Each edit gives the catalogue as it is to be, and this very one when nothing changes. A refusal is for the operator.

  add(profile: GameProfile): GameCatalogue {
    this.requireFreeName(profile);
    return new GameCatalogue([...this.profiles, profile], this.defaultProfileId);
  }

  update(profile: GameProfile): GameCatalogue {
    const present = this.require(profile.id);
    this.requireFreeName(profile);
    if (profile.equals(present)) return this;
    const profiles = this.profiles.map((other) => (other === present ? profile : other));
    return new GameCatalogue(profiles, this.defaultProfileId);
  }

  delete(id: string): GameCatalogue {
    const present = this.require(id);
    const [first, ...others] = this.profiles.filter((profile) => profile !== present);
    if (!first) throw new StateError('Нельзя удалить единственную игру');
    return new GameCatalogue([first, ...others], id === this.defaultProfileId ? first.id : this.defaultProfileId);
  }

  withDefault(id: string): GameCatalogue {
    this.require(id);
    return id === this.defaultProfileId ? this : new GameCatalogue(this.profiles, id);
  }

  private require(id: string): GameProfile {
    const profile = this.find(id);
    if (!profile) throw new StateError(gone);
    return profile;
  }

  private requireFreeName({ id, name }: GameProfile): void {
    if (!this.isNameAvailable(name, id)) throw new StateError('Игра с таким названием уже существует');
  }
}
