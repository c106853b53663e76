/*
 * Saves one location's target structure as JSON text in the preferences and reads it back. Both
 * methods log a failure instead of throwing, so a caller sees a failed read just as it sees an
 * empty store: as undefined.
 */
import { parseJson } from '@/core/errors';
import { logFailure } from '@/core/log';
import { TargetLayout } from '@/features/range/domain';
import type { OpenPreferences } from '@/platform/ports';
import type { StructureScope } from './target-structure-repository';

/** Keeps the last structure of a location's targets for when the server is out of reach. */
export class TargetLayoutStore {
  private readonly open: OpenPreferences;
  private readonly key: string;

  constructor(open: OpenPreferences, { organization_id, location_id }: StructureScope) {
    this.open = open;
    // Organization and location are both part of the key, so structures of different locations do
    // not overwrite each other.
    this.key = `kelo.target.layout.v1.${organization_id}:${location_id}`;
  }

  async read(): Promise<TargetLayout | undefined> {
    try {
      const stored = await (await this.open()).get(this.key);
      // Parsing happens inside the `try`, so text that cannot be parsed also ends as undefined.
      return typeof stored === 'string' ? TargetLayout.fromJson(parseJson(stored)) : undefined;
    } catch (error) {
      logFailure('read the stored structure of the targets', error);
      return undefined;
    }
  }

  async write(layout: TargetLayout): Promise<void> {
    try {
      await (await this.open()).set(this.key, JSON.stringify(layout.toJson()));
    } catch (error) {
      logFailure('store the structure of the targets', error);
    }
  }
}
