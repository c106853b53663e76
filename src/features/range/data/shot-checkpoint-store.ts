/*
 * Keeps the shot checkpoints of a game as one JSON text in the preferences, under a key made of
 * owner and game. Writing checks the whole list first and then replaces the text in a single set,
 * so a refused list leaves the earlier document in place. Reading goes from the parsed root to the
 * schema version and the single checkpoints, and ends with the same check of the list that writing
 * begins with. A failure on that path reaches the caller as a corruption error naming the game.
 */
import { ArgumentError, FormatError, parseJson, StorageFullError } from '@/core/errors';
import { checkpointFamily, Fields, isObject } from '@/core/json';
import {
  checkCheckpoint,
  checkCheckpoints,
  maxCheckpoints,
  RangeShotCheckpoint,
  RangeShotCheckpointCorruptException,
  type RangeShotCheckpointStore,
} from '@/features/range/domain';
import type { OpenPreferences } from '@/platform/ports';

const prefix = 'kelo.range.shot-checkpoints.v1.';
const schemaVersion = 3;

/** One document for each game and owner. What cannot be read is never repaired or removed here. */
export class SharedPreferencesRangeShotCheckpointStore implements RangeShotCheckpointStore {
  private readonly openPreferences: OpenPreferences;

  constructor(openPreferences: OpenPreferences) {
    this.openPreferences = openPreferences;
  }

  async load(ownershipKey: string, gameId: string): Promise<readonly RangeShotCheckpoint[]> {
    const key = documentKey(ownershipKey, gameId);
    // What cannot be read now is not damaged.
    const text = await (await this.openPreferences()).get(key);
    try {
      return Object.freeze(text === undefined ? [] : readDocument(text, gameId));
    } catch (cause) {
      throw new RangeShotCheckpointCorruptException({ gameId, cause });
    }
  }

  async replace(ownershipKey: string, gameId: string, checkpoints: readonly RangeShotCheckpoint[]): Promise<void> {
    const key = documentKey(ownershipKey, gameId);
    checkCheckpoints(checkpoints, gameId);
    for (const checkpoint of checkpoints) checkCheckpoint(checkpoint);
    const text = JSON.stringify({
      schema_version: schemaVersion,
      checkpoints: checkpoints.map((checkpoint) => checkpoint.toJson()),
    });
    const saved = await (await this.openPreferences()).set(key, text);
    // A refused write shows only in the result of set; ignoring it would lose the checkpoints
    // silently.
    if (!saved) throw new StorageFullError();
  }

  async delete(ownershipKey: string, gameId: string): Promise<void> {
    await (await this.openPreferences()).remove(documentKey(ownershipKey, gameId));
  }
}

function documentKey(ownershipKey: string, gameId: string): string {
  return `${prefix}${keyPart(ownershipKey, 180, 'ownershipKey')}.${keyPart(gameId, 20, 'gameId')}`;
}

/**
 * Trims before measuring, so ' 7 ' and '7' lead to the same document, and blanks alone are
 * refused.
 */
function keyPart(value: string, max: number, name: string): string {
  const part = value.trim();
  if (part.length >= 1 && part.length <= max) return part;
  throw new ArgumentError(`must contain 1 to ${max} chars`, name, value);
}

function readDocument(text: unknown, gameId: string): RangeShotCheckpoint[] {
  if (typeof text !== 'string' || text === '') throw new FormatError('Shot checkpoint payload is empty.');
  const root = parseJson(text);
  if (!isObject(root)) throw new FormatError('Shot checkpoint root is invalid.');
  // The version is needed before the checkpoints, because fromJson reads them according to it.
  // Schemas 1 and 2 are still read, while replace writes 3.
  const version = new Fields(root, checkpointFamily, 'root').int('schema_version');
  if (version < 1 || version > schemaVersion) {
    throw new FormatError(`Shot checkpoint schema ${version} is unsupported.`);
  }
  if (!Array.isArray(root.checkpoints) || root.checkpoints.length > maxCheckpoints) {
    throw new FormatError('Shot checkpoint list is invalid.');
  }
  const checkpoints = root.checkpoints.map((checkpoint) => {
    if (!isObject(checkpoint)) throw new FormatError('Invalid shot checkpoint.');
    return RangeShotCheckpoint.fromJson(checkpoint, version);
  });
  // Finds what shows only across the list or against the key, such as a repeated device or a
  // checkpoint of another game.
  checkCheckpoints(checkpoints, gameId);
  return checkpoints;
}
