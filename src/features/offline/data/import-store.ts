import { parseJson } from '@/core/errors';
import type { RangeOfflineScope } from '@/features/offline/domain';
import type { ShotEvent } from '@/features/range/domain';
import type { SqlDatabase } from '@/platform/ports';
import { byId, readDetails } from './game-rows';
import { type ImportRequest, importRequest } from './import-request';

/** Which local games the server still has to get. */
export class ImportStore {
  private readonly database: SqlDatabase;

  constructor(database: SqlDatabase) {
    this.database = database;
  }

  /** The ids of ended games, the one that ended first in front; without a scope those of every location. */
  async pending(scope?: RangeOfflineScope): Promise<string[]> {
    const place = scope ? ' AND organization_id = ? AND location_id = ?' : '';
    const rows = await this.database.all(
      `SELECT client_game_id FROM range_offline_games
       WHERE sync_state = 'pending' AND ended_at IS NOT NULL${place} ORDER BY ended_at, client_game_id`,
      scope ? [scope.organizationId, scope.locationId] : [],
    );
    return rows.map((row) => String(row.client_game_id));
  }

  /**
   * The request that hands a game over. It stays what it was at the first try: the server may have taken that one
   * although no answer came, and would refuse the game under the same id with anything else in it.
   */
  async request(gameId: string): Promise<ImportRequest> {
    return this.database.transaction(async (tx) => {
      const [known] = await tx.all('SELECT body FROM range_offline_imports WHERE client_game_id = ?', [gameId]);
      if (known) return parseJson(String(known.body)) as ImportRequest;
      const [detail] = await readDetails(tx, byId(gameId));
      const text = JSON.stringify(detail && importRequest(detail));
      await tx.run('INSERT INTO range_offline_imports VALUES (?, ?)', [gameId, text]);
      return parseJson(text) as ImportRequest;
    });
  }

  /** Marks the game as handed over, unless there are shots that the server has not got: these it gives instead. */
  async complete(gameId: string, serverGameId: string, sentShots: ReadonlySet<string>): Promise<readonly ShotEvent[]> {
    return this.database.transaction(async (tx) => {
      const [detail] = await readDetails(tx, byId(gameId));
      const missing = detail?.shotEvents.filter((shot) => !sentShots.has(shot.clientEventId)) ?? [];
      if (missing.length > 0) return missing;
      await tx.run(
        "UPDATE range_offline_games SET sync_state = 'imported', server_game_id = ? WHERE client_game_id = ?",
        [serverGameId, gameId],
      );
      await tx.run('DELETE FROM range_offline_imports WHERE client_game_id = ?', [gameId]);
      return [];
    });
  }

  async refused(gameId: string, errorCode: string): Promise<void> {
    await this.database.run(
      "UPDATE range_offline_games SET sync_state = 'needsAttention', sync_error_code = ? WHERE client_game_id = ?",
      [errorCode, gameId],
    );
  }
}
