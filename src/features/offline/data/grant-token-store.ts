/*
 * Reads and writes grant tokens under a key made of a fixed prefix and the grant id, and creates
 * the installation's id when it is first needed.
 */
import { SingleFlight } from '@/core/async';
import { hex } from '@/core/bytes';
import { secureRandom } from '@/core/crypto';
import type { SecureValueStore } from '@/platform/ports';

export const grantKeyPrefix = 'kelo.range.offline_grant.v1.';
const installationKey = 'kelo.range.offline_installation.v1';

/** Keeps the signed grants in secure storage, and the name under which the server knows this installation. */
export class SecureRangeOfflineGrantTokenStore {
  private readonly values: SecureValueStore;
  /**
   * Callers that ask at the same time share one run. Otherwise each could find no id and draw its
   * own, and all but the last would hold one that is not stored.
   */
  private readonly naming = new SingleFlight<string>();

  constructor(values: SecureValueStore) {
    this.values = values;
  }

  read(grantId: string): Promise<string | undefined> {
    return this.values.read(grantKeyPrefix + grantId);
  }

  write(grantId: string, token: string): Promise<void> {
    return this.values.write(grantKeyPrefix + grantId, token);
  }

  delete(grantId: string): Promise<void> {
    return this.values.delete(grantKeyPrefix + grantId);
  }

  installationId(): Promise<string> {
    return this.naming.run(async () => {
      const known = await this.values.read(installationKey);
      if (known) return known;
      const id = hex(secureRandom(16));
      // Written before it is handed out: if this fails, nobody gets an id that the next start
      // would not know.
      await this.values.write(installationKey, id);
      return id;
    });
  }
}
