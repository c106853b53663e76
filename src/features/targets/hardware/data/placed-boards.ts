/*
 * Stores a list of boards as one JSON text under a key chosen by the caller, and reads it back in
 * the same order. Both functions throw on trouble and leave it to the caller whether that matters.
 */
import { FormatError, parseJson, StorageFullError } from '@/core/errors';
import type { Preferences } from '@/platform/ports';
import { type PlacedBoard, TargetPlacement } from '../domain';

/** None where nothing was stored. */
export async function readBoards(preferences: Preferences, key: string): Promise<readonly PlacedBoard[]> {
  const stored = await preferences.get(key);
  if (typeof stored !== 'string') return [];
  const boards = parseJson(stored);
  if (!Array.isArray(boards)) throw new FormatError('The boards must be a list.');
  return boards.map(({ uid, address, placement }) => {
    // One record without a proper UID or address fails the whole list, so a caller does not get a
    // shelf with a board silently left out.
    if (typeof uid !== 'string' || typeof address !== 'number') throw new FormatError('A board needs UID and address.');
    return { uid, address, placement: placement && TargetPlacement.fromJson(placement) };
  });
}

export async function writeBoards(preferences: Preferences, key: string, boards: readonly PlacedBoard[]) {
  // An empty list is kept as an absent key, which reads back as an empty list.
  if (boards.length === 0) return preferences.remove(key);
  // JSON leaves out an undefined placement, so a board without a place comes back without one.
  const records = boards.map(({ uid, address, placement }) => ({ uid, address, placement: placement?.toJson() }));
  if (!(await preferences.set(key, JSON.stringify(records)))) throw new StorageFullError();
}
