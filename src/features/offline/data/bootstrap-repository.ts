/*
 * Fetches the signed offline grant of a location with its snapshot, keeps both and gives them back
 * only after verifying them again. The two halves live apart: the token in secure storage under
 * its grant id, the snapshot and that id in a table row, and `load` joins them by the id.
 * `download` writes nothing; its result has to be passed to `store`, which replaces the row of the
 * same scope. The statements here bind the user's id, so rows of other users in the same table
 * stay out of reach.
 */
import type { RangeServerCalls } from '@/core/api';
import { parseJson } from '@/core/errors';
import { answerFamily, Fields } from '@/core/json';
import { logFailure, unawaited } from '@/core/log';
import type { Instant } from '@/core/time/instant';
import {
  type Ed25519OfflineGrantVerifier,
  RangeOfflineScope,
  type RangeVerifiedOfflineBootstrap,
} from '@/features/offline/domain';
import type { SqlDatabase, SqlExecutor } from '@/platform/ports';
import type { SecureRangeOfflineGrantTokenStore } from './grant-token-store';

interface DownloadedBootstrap {
  readonly token: string;
  readonly snapshotJson: string;
  readonly verified: RangeVerifiedOfflineBootstrap;
}

interface BootstrapSources {
  readonly database: SqlDatabase;
  readonly tokens: SecureRangeOfflineGrantTokenStore;
  readonly verifier: Ed25519OfflineGrantVerifier;
  readonly server: Pick<RangeServerCalls, 'authorizedPost'>;
  readonly userId: string;
  readonly appVersion: string;
}

/**
 * The placeholders stand in the order in which `key` gives its values.
 */
const ofScope = 'user_id = ? AND organization_id = ? AND location_id = ?';

/** The signed grants of one user with their snapshots: one for each location, verified whenever they are read. */
export class BootstrapRepository {
  private readonly sources: BootstrapSources;

  constructor(sources: BootstrapSources) {
    this.sources = sources;
  }

  /** Nothing when there is none, and when what is stored does not verify: the next download repairs it. */
  async load(scope: RangeOfflineScope): Promise<RangeVerifiedOfflineBootstrap | undefined> {
    const { database, tokens, verifier, userId } = this.sources;
    const [row] = await database.all(
      `SELECT grant_id, snapshot_json FROM range_offline_bootstraps WHERE ${ofScope}`,
      this.key(scope),
    );
    // Without a row, secure storage is not asked at all. A row whose token is gone counts as
    // nothing stored.
    const token = row && (await tokens.read(String(row.grant_id)));
    if (!token) return undefined;
    // Outside the `try` on purpose of the result: a failing secure store rejects the call, while
    // only content that does not parse or verify becomes `undefined`.
    const holder = { userId, scope, installationId: await tokens.installationId() };
    try {
      return verifier.verify(token, parseJson(String(row.snapshot_json)), holder);
    } catch (error) {
      logFailure('verify the stored offline access', error);
      return undefined;
    }
  }

  /**
   * Another location of the same organization, the one stored most recently, or nothing. `key`
   * fits here too, because its third value is the location to leave out.
   */
  async lastStored(except: RangeOfflineScope): Promise<RangeOfflineScope | undefined> {
    const [row] = await this.sources.database.all(
      `SELECT organization_id, location_id FROM range_offline_bootstraps
       WHERE user_id = ? AND organization_id = ? AND location_id <> ? ORDER BY stored_at DESC LIMIT 1`,
      this.key(except),
    );
    return (
      row && new RangeOfflineScope({ organizationId: String(row.organization_id), locationId: String(row.location_id) })
    );
  }

  /**
   * Throws when the answer lacks a part or does not verify, so a `DownloadedBootstrap` made here
   * has passed the check.
   */
  async download(scope: RangeOfflineScope): Promise<DownloadedBootstrap> {
    const { tokens, verifier, server, userId, appVersion } = this.sources;
    const installationId = await tokens.installationId();
    const { data } = await server.authorizedPost('offline.bootstrap', {
      ...scope.toParameters(),
      installation_id: installationId,
      app_version: appVersion,
    });
    const answer = new Fields(data, answerFamily, 'data');
    const token = answer.text('grant');
    const snapshot = answer.object('snapshot').json;
    // The check runs on the parsed snapshot, and the same object is then turned into the JSON to
    // store. `load` parses that text and verifies it again.
    const verified = verifier.verify(token, snapshot, { userId, scope, installationId });
    return { token, snapshotJson: JSON.stringify(snapshot), verified };
  }

  /** At every moment there is one whole bootstrap: the token comes before its row and goes after it. */
  async store({ token, snapshotJson, verified }: DownloadedBootstrap, storedAt: Instant): Promise<void> {
    const { database, tokens } = this.sources;
    const { id, scope } = verified.grant;
    await tokens.write(id, token);
    const replaced = await database.transaction(async (tx) => {
      const old = await this.deleteRows(tx, scope);
      // Values go by position: grant id, user, organization, location, snapshot, time. The columns
      // of the table must keep this order.
      await tx.run('INSERT INTO range_offline_bootstraps VALUES (?, ?, ?, ?, ?, ?)', [
        id,
        ...this.key(scope),
        snapshotJson,
        storedAt,
      ]);
      return old;
    });
    // The server may send a grant with an id that is stored already. With old ids ["g1"] and new
    // id "g1" nothing is deleted; otherwise the token just written would be lost.
    this.forgetTokens(replaced.filter((old) => old !== id));
  }

  async remove(scope: RangeOfflineScope): Promise<void> {
    // The tokens go only after the transaction has succeeded; if it fails, row and token both
    // stay.
    this.forgetTokens(await this.sources.database.transaction((tx) => this.deleteRows(tx, scope)));
  }

  /** Gives the ids of their grants. */
  private async deleteRows(tx: SqlExecutor, scope: RangeOfflineScope): Promise<string[]> {
    const rows = await tx.all(
      `DELETE FROM range_offline_bootstraps WHERE ${ofScope} RETURNING grant_id`,
      this.key(scope),
    );
    return rows.map((row) => String(row.grant_id));
  }

  /** Without its row a token is worth nothing, so a failure here must not keep anybody from signing out. */
  private forgetTokens(grantIds: readonly string[]): void {
    for (const id of grantIds) unawaited(this.sources.tokens.delete(id), 'delete an offline grant');
  }

  private key({ organizationId, locationId }: RangeOfflineScope): readonly string[] {
    return [this.sources.userId, organizationId, locationId];
  }
}
