/*
 * Turns a catalogue state into the JSON text kept on the device and back again. Decoding parses
 * the text, builds the catalogue, then the sync data, and finally lets the document version decide
 * what of it counts. The readers signal bad input by throwing, and `decodeCatalogue` alone catches
 * that, logs it and answers with the seed state. Uniqueness of ids and names is left to the
 * `GameCatalogue` constructor.
 */
import { FormatError, parseJson } from '@/core/errors';
import { isObject, readInt } from '@/core/json';
import { logFailure } from '@/core/log';
import {
  GameCatalogue,
  type GameCatalogueState,
  GameProfile,
  neverSynchronized,
  normalizedName,
  type SentCatalogue,
  seedProfiles,
  seedState,
} from '../domain';

type Json = Readonly<Record<string, unknown>>;

const documentVersion = 3;

export function encodeCatalogue(state: GameCatalogueState): string {
  const { catalogue, baseline, serverVersion, pendingRequestId, unanswered } = state;
  // `JSON.stringify` omits keys whose value is undefined, so without an unanswered upload there is
  // no `unanswered` key, which `readUnanswered` reads as undefined again.
  return JSON.stringify({
    version: documentVersion,
    defaultProfileId: catalogue.defaultProfileId,
    profiles: catalogue.profiles,
    sync: {
      serverVersion,
      dirty: pendingRequestId !== undefined,
      pendingRequestId: pendingRequestId ?? null,
      serverBaselineDefaultProfileId: baseline.defaultProfileId,
      serverBaselineProfiles: baseline.profiles,
      unanswered: unanswered && {
        requestId: unanswered.requestId,
        baseVersion: unanswered.baseVersion,
        defaultProfileId: unanswered.catalogue.defaultProfileId,
        profiles: unanswered.catalogue.profiles,
      },
      isFromServer: state.isFromServer,
    },
  });
}

interface DecodedCatalogue {
  readonly state: GameCatalogueState;
  /** Stored by an earlier version of the console. */
  readonly isOutdated: boolean;
}

/** Whatever cannot be read counts as nothing stored: the server has the games, and the console must open. */
export function decodeCatalogue(stored: unknown): DecodedCatalogue {
  // Nothing stored is an ordinary first start, so it is not logged as a failure.
  if (typeof stored !== 'string' || stored === '') return { state: seedState, isOutdated: false };
  try {
    return decode(parseJson(stored));
  } catch (error) {
    logFailure('read the stored games', error);
    return { state: seedState, isOutdated: false };
  }
}

function decode(document: unknown): DecodedCatalogue {
  if (!isObject(document)) throw new FormatError('Not a catalogue.');
  const catalogue = readCatalogue(document.profiles, document.defaultProfileId);
  // This runs before the version is looked at, so malformed sync data makes a document of any
  // version unreadable.
  const state = isObject(document.sync) ? readSync(document.sync, catalogue) : neverSynchronized(catalogue);
  switch (document.version) {
    case 1:
      // Sync data is ignored for version 1: the games become their own baseline at server version
      // 0.
      return { state: neverSynchronized(withoutLegacySeed(catalogue)), isOutdated: true };
    case 2:
      return { state, isOutdated: true };
    case documentVersion:
      return { state, isOutdated: false };
    default:
      throw new FormatError('Unknown version of the stored games.');
  }
}

function readCatalogue(profiles: unknown, defaultProfileId: unknown): GameCatalogue {
  if (!Array.isArray(profiles) || typeof defaultProfileId !== 'string') throw new FormatError('Not a catalogue.');
  return new GameCatalogue(profiles.map(GameProfile.fromJson), defaultProfileId);
}

function readSync(sync: Json, catalogue: GameCatalogue): GameCatalogueState {
  const serverVersion = readInt(sync.serverVersion);
  if (typeof serverVersion !== 'number' || serverVersion < 0 || typeof sync.dirty !== 'boolean') {
    throw new FormatError('Invalid game-profile sync metadata.');
  }
  const baseline = readCatalogue(sync.serverBaselineProfiles, sync.serverBaselineDefaultProfileId);
  // A positive version proves that the server has answered, even when the stored flag is absent.
  // At version 0 only the flag can tell: 0 with `isFromServer: true` stays true, 0 without it
  // gives false.
  return {
    catalogue,
    baseline,
    serverVersion,
    isFromServer: serverVersion > 0 || sync.isFromServer === true,
    pendingRequestId: readPendingId(sync),
    unanswered: readUnanswered(sync.unanswered),
  };
}

function readUnanswered(sent: unknown): SentCatalogue | undefined {
  // An incomplete envelope counts as no upload, but unreadable profiles inside a complete one
  // throw and discard the whole document.
  if (!isObject(sent)) return undefined;
  const { requestId, baseVersion } = sent;
  if (typeof requestId !== 'string' || typeof baseVersion !== 'number') return undefined;
  return { requestId, baseVersion, catalogue: readCatalogue(sent.profiles, sent.defaultProfileId) };
}

/**
 * `dirty` and the id must agree. Dirty needs an id that is not blank, and clean accepts only null
 * or a missing key; anything else throws.
 */
function readPendingId({ dirty, pendingRequestId: id }: Json): string | undefined {
  if (dirty && typeof id === 'string' && id.trim() !== '') return id;
  if (dirty) throw new FormatError('Dirty catalog requires a request id.');
  if (id !== undefined && id !== null) throw new FormatError('Clean catalog cannot have a request id.');
  return undefined;
}

const legacySeed = new GameProfile({ id: 'standard', name: 'Стандартная', shots: 10, timeSeconds: 60 });

/** The first consoles came with another game; unless somebody has changed it, the present ones take its place. */
function withoutLegacySeed({ profiles: stored, defaultProfileId }: GameCatalogue): GameCatalogue {
  // `filter` makes a new array, which the loop below may extend although the catalogue's own list
  // is frozen.
  const profiles = stored.filter((profile) => !profile.equals(legacySeed));
  // Matches by id or by name because `GameCatalogue` refuses duplicates of either.
  const alike = (seed: GameProfile) => (profile: GameProfile) =>
    profile.id === seed.id || normalizedName(profile.name) === normalizedName(seed.name);
  for (const seed of seedProfiles) if (!profiles.some(alike(seed))) profiles.push(seed);
  if (profiles.some(({ id }) => id === defaultProfileId)) return new GameCatalogue(profiles, defaultProfileId);
  const [firstSeed] = seedProfiles;
  // The loop has ensured that something matches the first seed, be it the seed itself or a stored
  // game. A stored 'own' named '20 ВЫСТРЕЛОВ' thus becomes the default in place of the removed
  // 'standard'.
  const successor = firstSeed && profiles.find(alike(firstSeed));
  return new GameCatalogue(profiles, successor?.id ?? '');
}
