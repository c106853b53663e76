import { pendingStreams } from '@/core/sync/outbox-store';
import type { Instant } from '@/core/time/instant';
import { RangeOfflineScope, type WaitingGame } from '@/features/offline/domain';
import type { SecureValueStore, SqlDatabase, SqlExecutor, SqliteFactory } from '@/platform/ports';
import { scopeOf } from './game-rows';
import { forgetImported } from './import-store';
import { userFiles } from './user-files';

/** Those that ended before an instant; without one also those that were left running. No cancelled ones without a shot. */
export async function waitingLocalGames(db: SqlExecutor, endedBefore?: Instant): Promise<readonly WaitingGame[]> {
  const rows = await db.all(
    `SELECT organization_id, location_id, sync_error_code FROM range_offline_games AS game
     WHERE sync_state <> 'imported' AND state <> 'prepared' AND (? IS NULL OR ended_at < ?)
     AND (state <> 'cancelled' OR EXISTS (
       SELECT 1 FROM range_offline_lanes JOIN range_offline_shots USING (client_lane_id)
       WHERE client_game_id = game.client_game_id))`,
    [endedBefore ?? null, endedBefore ?? null],
  );
  return rows.map((row) => ({
    scope: scopeOf(row),
    refusal: row.sync_error_code === null ? undefined : String(row.sync_error_code),
  }));
}

/** Games of the server of which it does not know every shot, or the end. */
export function waitingServerGames(streams: readonly string[]): readonly WaitingGame[] {
  return streams.flatMap((stream) => {
    const [organizationId, locationId] = JSON.parse(stream) as readonly string[];
    const gameId = gameOfStream(stream);
    // The entries of a local game wait for its import.
    const isServerGame = gameId !== undefined && !gameId.startsWith('cgm_');
    if (!isServerGame || organizationId === undefined || locationId === undefined) return [];
    return [{ scope: new RangeOfflineScope({ organizationId, locationId }) }];
  });
}

/** Nothing for entries that belong to no game: they go by their action. */
export function gameOfStream(stream: string): string | undefined {
  const gameId = (JSON.parse(stream) as readonly string[])[2];
  return gameId?.includes('.') ? undefined : gameId;
}

export const personKeyPrefix = 'kelo.range.tablet_person.v1.';

/** Who has worked on this tablet, and what is left of their games. */
export class TabletPeople {
  private readonly platform: { readonly secure: SecureValueStore; readonly sqlite: SqliteFactory };

  constructor(platform: { readonly secure: SecureValueStore; readonly sqlite: SqliteFactory }) {
    this.platform = platform;
  }

  async add(userId: string, name: string): Promise<void> {
    const { secure } = this.platform;
    const key = personKeyPrefix + userId;
    if ((await secure.read(key)) !== name) await secure.write(key, name);
  }

  async all(): Promise<readonly { readonly userId: string; readonly name: string }[]> {
    const entries = [...(await this.platform.secure.readAll())].filter(([key]) => key.startsWith(personKeyPrefix));
    return entries.map(([key, name]) => ({ userId: key.slice(personKeyPrefix.length), name }));
  }

  /**
   * Only while the person is not signed in: their own work needs the files for itself. Whoever does not come back leaves
   * nothing for good: what the server has had since `keptSince` is forgotten here.
   */
  async gamesOf(userId: string, keptSince: Instant): Promise<readonly WaitingGame[]> {
    const { offlineStore, outbox } = userFiles(userId);
    const local = await this.withDatabase(offlineStore, async (database) => {
      await forgetImported(database, keptSince);
      return waitingLocalGames(database);
    });
    const streams = await this.withDatabase(outbox, (database) => pendingStreams(database));
    return [...(local ?? []), ...waitingServerGames(streams ?? [])];
  }

  /** The games go to the server when the person signs in again. */
  async forgetRefusals(userId: string): Promise<void> {
    await this.withDatabase(userFiles(userId).offlineStore, (database) => forgetRefusals(database));
  }

  private async withDatabase<T>(file: string, work: (database: SqlDatabase) => Promise<T>): Promise<T | undefined> {
    const { sqlite } = this.platform;
    if (!(await sqlite.exists(file))) return undefined;
    const database = await sqlite.open(file);
    try {
      return await work(database);
    } finally {
      await database.close();
    }
  }
}

/** Of one game, or of all. */
export async function forgetRefusals(db: SqlExecutor, gameId?: string): Promise<void> {
  await db.run(
    `UPDATE range_offline_games SET sync_state = 'pending', sync_error_code = NULL
     WHERE sync_state = 'needsAttention' AND (? IS NULL OR client_game_id = ?)`,
    [gameId ?? null, gameId ?? null],
  );
}
