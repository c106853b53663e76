import { parseJson } from '@/core/errors';
import { logFailure } from '@/core/log';
import type { OpenPreferences } from '@/platform/ports';
import { TargetPlacement } from '../domain';

const keyOf = (uid: string) => `kelo.target.placement.${uid}`;

/** Remembers where each target was last known to sit, for targets that cannot tell it themselves. */
export class SharedPreferencesTargetPlacementStore {
  private readonly open: OpenPreferences;

  constructor(open: OpenPreferences) {
    this.open = open;
  }

  async read(uid: string): Promise<TargetPlacement | undefined> {
    try {
      const stored = await (await this.open()).get(keyOf(uid));
      return typeof stored === 'string' ? TargetPlacement.fromJson(parseJson(stored)) : undefined;
    } catch (error) {
      logFailure('read the remembered place of a target', error);
      return undefined;
    }
  }

  async write(uid: string, placement: TargetPlacement): Promise<void> {
    await (await this.open()).set(keyOf(uid), JSON.stringify(placement.toJson()));
  }

  async remove(uid: string): Promise<void> {
    await (await this.open()).remove(keyOf(uid));
  }
}
