import { GameCatalogue, normalizedName } from './game-catalogue';
import type { GameProfile } from './game-profile';

interface MergedProfile {
  readonly profile: GameProfile;
  readonly isLocal: boolean;
}

/**
 * Joins what was changed here with what was changed at the server since `baseline`, game by game. Where both changed
 * the same game, this device wins; but what either has deleted is gone.
 */
export function mergeGameProfileCatalogs(
  baseline: GameCatalogue,
  current: GameCatalogue,
  remote: GameCatalogue,
): GameCatalogue {
  const choose = (id: string): MergedProfile | undefined => {
    const mine = current.find(id);
    const before = baseline.find(id);
    const theirs = remote.find(id);
    const isDeletedThere = before !== undefined && theirs === undefined;
    const isLocal = mine ? !mine.equals(before) && !isDeletedThere : before !== undefined;
    const profile = isLocal ? mine : theirs;
    return profile && { profile, isLocal };
  };
  const ids = new Set([...remote.profiles, ...current.profiles].map(({ id }) => id));
  const merged = [...ids].map(choose).filter((choice) => choice !== undefined);
  const profiles = withoutNameClashes(merged);
  const [first] = profiles;
  // A location has one game at least.
  if (!first) return remote;
  const wanted = [
    current.defaultProfileId === baseline.defaultProfileId ? remote.defaultProfileId : current.defaultProfileId,
    remote.defaultProfileId,
  ];
  const defaultId = wanted.find((id) => profiles.some((profile) => profile.id === id)) ?? first.id;
  return new GameCatalogue(profiles, defaultId);
}

/** Of two games with one name the earlier stays, unless only the later one was changed here. */
function withoutNameClashes(merged: readonly MergedProfile[]): GameProfile[] {
  const byName = new Map<string, MergedProfile>();
  for (const next of merged) {
    const name = normalizedName(next.profile.name);
    const holder = byName.get(name);
    if (holder && (!next.isLocal || holder.isLocal)) continue;
    byName.delete(name);
    byName.set(name, next);
  }
  return [...byName.values()].map(({ profile }) => profile);
}
