import { FormatError, parseJson } from '@/core/errors';
import { logFailure } from '@/core/log';
import type { OpenPreferences } from '@/platform/ports';
import { type PlacedBoard, TargetPlacement } from '../hardware/domain';
import type { StructureScope } from './target-structure-repository';

/** Keeps what the server has still to learn of a location's boards, whoever works there. It never fails. */
export class UntoldPlaceStore {
  private readonly open: OpenPreferences;
  private readonly key: string;

  constructor(open: OpenPreferences, { organization_id, location_id }: StructureScope) {
    this.open = open;
    this.key = `kelo.target.places.untold.v1.${organization_id}:${location_id}`;
  }

  async read(): Promise<readonly PlacedBoard[]> {
    try {
      const stored = await (await this.open()).get(this.key);
      return typeof stored === 'string' ? boardsOf(parseJson(stored)) : [];
    } catch (error) {
      logFailure('read which places the server has still to learn', error);
      return [];
    }
  }

  async write(boards: readonly PlacedBoard[]): Promise<void> {
    try {
      const preferences = await this.open();
      if (boards.length === 0) return await preferences.remove(this.key);
      const records = boards.map(({ uid, address, placement }) => ({ uid, address, placement: placement?.toJson() }));
      await preferences.set(this.key, JSON.stringify(records));
    } catch (error) {
      logFailure('remember which places the server has still to learn', error);
    }
  }
}

function boardsOf(json: unknown): readonly PlacedBoard[] {
  if (!Array.isArray(json)) throw new FormatError('The boards must be a list.');
  return json.map(({ uid, address, placement }) => {
    if (typeof uid !== 'string' || typeof address !== 'number') throw new FormatError('A board needs UID and address.');
    return { uid, address, placement: placement && TargetPlacement.fromJson(placement) };
  });
}
