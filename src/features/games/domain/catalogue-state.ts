import { refusal } from '@/core/api';
import { ArgumentError, FormatError } from '@/core/errors';
import { GameCatalogue } from './game-catalogue';
import { GameProfile } from './game-profile';
import { mergeGameProfileCatalogs } from './merge';

/** The server's catalogue at one moment. Its version grows with every change. */
export class GameProfilesRemoteSnapshot {
  readonly catalogue: GameCatalogue;
  readonly version: number;

  constructor(profiles: readonly GameProfile[], defaultProfileId: string, version: number) {
    if (version < 0) throw new ArgumentError('must not be negative', 'version', version);
    if (!profiles.some(({ id }) => id === defaultProfileId.trim())) {
      throw new FormatError('Remote default game profile is invalid.');
    }
    this.catalogue = new GameCatalogue(profiles, defaultProfileId);
    this.version = version;
  }
}

/** What was sent to the server. */
export interface SentCatalogue {
  readonly requestId: string;
  readonly catalogue: GameCatalogue;
  /** The server's version on which the edits were made. */
  readonly baseVersion: number;
}

/** What a device knows of a location's games. */
export interface GameCatalogueState {
  readonly catalogue: GameCatalogue;
  /** What the server has last confirmed, and its version there. */
  readonly baseline: GameCatalogue;
  readonly serverVersion: number;
  /** The server has told its games once, also when their version is 0. */
  readonly isFromServer: boolean;
  /** Edits wait for the server under this id; it recognises a repeated upload by it. */
  readonly pendingRequestId?: string;
  /**
   * The server may have taken this, though no answer came. Until that is known nobody can say whether a game that is
   * missing here was deleted here or added there.
   */
  readonly unanswered?: SentCatalogue;
}

// The functions below give the next state, or the same one when there is nothing to do.

/** An edit of this device. */
export function replaceAll(state: GameCatalogueState, catalogue: GameCatalogue, requestId: string): GameCatalogueState {
  return catalogue === state.catalogue ? state : { ...state, catalogue, pendingRequestId: requestId };
}

/** The server's catalogue takes the place of this device's, unless edits wait here. */
export function acceptRemote(state: GameCatalogueState, remote: GameProfilesRemoteSnapshot): GameCatalogueState {
  if (remote.version < state.serverVersion) {
    throw refusal('game_profiles_version_regressed', 'Сервер вернул устаревшую версию списка игр.');
  }
  const isSameVersion = state.isFromServer && remote.version === state.serverVersion;
  const isKnown = isSameVersion && remote.catalogue.equals(state.catalogue);
  return isKnown || state.pendingRequestId !== undefined ? state : confirmed(remote);
}

/** The server had moved on: the edits of both sides are joined, and this device's wait under a new id. */
export function rebaseDirty(
  state: GameCatalogueState,
  remote: GameProfilesRemoteSnapshot,
  requestId: string,
): GameCatalogueState {
  const catalogue = mergeGameProfileCatalogs(state.baseline, state.catalogue, remote.catalogue);
  return { ...confirmed(remote), catalogue, pendingRequestId: requestId };
}

/** The server holds what was sent under `sentId`. Whatever was edited here since then still waits. */
export function acceptUpload(
  state: GameCatalogueState,
  { sentId, held, nextId }: { sentId: string; held: GameProfilesRemoteSnapshot; nextId: string },
): GameCatalogueState {
  if (state.pendingRequestId === undefined) return state;
  if (state.pendingRequestId === sentId) return confirmed(held);
  return { ...confirmed(held), catalogue: state.catalogue, pendingRequestId: nextId };
}

/** The server will never take what was sent under `sentId`: its own catalogue counts again. */
export function dropRefused(
  state: GameCatalogueState,
  { sentId, remote }: { sentId: string; remote: GameProfilesRemoteSnapshot },
): GameCatalogueState {
  return state.pendingRequestId === sentId ? confirmed(remote) : state;
}

function confirmed({ catalogue, version }: GameProfilesRemoteSnapshot): GameCatalogueState {
  return { catalogue, baseline: catalogue, serverVersion: version, isFromServer: true };
}

export const seedProfiles: readonly GameProfile[] = [
  new GameProfile({ id: 'twenty-shots', name: '20 выстрелов', shots: 20 }),
  new GameProfile({ id: 'twenty-shots-30-seconds', name: '20 выстрелов / 30 секунд', shots: 20, timeSeconds: 30 }),
];

/** A catalogue that the server has never seen. */
export function neverSynchronized(catalogue: GameCatalogue): GameCatalogueState {
  return { catalogue, baseline: catalogue, serverVersion: 0, isFromServer: false };
}

/** Somebody has set it, be it 0: at the server, or here. Of the games that every device begins with nobody has. */
export function hasPrice({ isFromServer }: GameCatalogueState, profile: GameProfile): boolean {
  return isFromServer || !seedProfiles.some((seed) => seed.equals(profile));
}

/** What a device begins with. */
export const seedState = neverSynchronized(new GameCatalogue(seedProfiles, 'twenty-shots'));
