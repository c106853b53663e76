import { FormatError, parseJson } from '@/core/errors';
import { logFailure } from '@/core/log';
import type { Instant } from '@/core/time/instant';
import type { RangeOfflineScope } from '@/features/offline/domain';
import { ShotEvent } from '@/features/range/domain';
import type { SqlDatabase, SqlExecutor } from '@/platform/ports';
import { byGame, byId, readable, readDetails } from './game-rows';
import { type ImportRequest, importRequest } from './import-request';

/** A game that the server has, with the ids of the shots that it got. */
export interface ImportedGame {
  readonly gameId: string;
  readonly serverGameId: string;
  readonly sentShots: ReadonlySet<string>;
}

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
   * The requests that hand games over, by game; none for a game that cannot be read. They stay what they were at the
   * first try: the server may have taken that one although no answer came, and would refuse the game under the same id
   * with anything else in it.
   */
  async requests(gameIds: readonly string[]): Promise<ReadonlyMap<string, ImportRequest>> {
    return this.database.transaction(async (tx) => {
      const requests = await storedRequests(tx, gameIds);
      const missing = gameIds.filter((gameId) => !requests.has(gameId));
      if (missing.length === 0) return requests;
      const texts: Record<string, string> = {};
      for (const detail of await readDetails(tx, byId(...missing))) {
        const { clientGameId } = detail.game;
        try {
          const request = importRequest(detail);
          texts[clientGameId] = JSON.stringify(request);
          requests.set(clientGameId, request);
        } catch (error) {
          logFailure('read an ended local game', error);
        }
      }
      await tx.run('INSERT OR REPLACE INTO range_offline_imports SELECT key, value FROM json_each(?)', [
        JSON.stringify(texts),
      ]);
      return requests;
    });
  }

  /** Marks games as handed over. For one with shots that the server has not got it gives these instead. */
  async complete(games: readonly ImportedGame[]): Promise<ReadonlyMap<string, readonly ShotEvent[]>> {
    return this.database.transaction(async (tx) => {
      const sent = games.flatMap(({ sentShots }) => [...sentShots]);
      const rows = await tx.all(
        `SELECT client_game_id, event_json AS json
         FROM range_offline_shots JOIN range_offline_lanes USING (client_lane_id)
         WHERE client_game_id IN (SELECT value FROM json_each(?)) AND client_event_id NOT IN (SELECT value FROM json_each(?))
         ORDER BY position, shot_index`,
        [JSON.stringify(games.map(({ gameId }) => gameId)), JSON.stringify(sent)],
      );
      const shotsOf = byGame(rows);
      const missing = new Map(games.map(({ gameId }) => [gameId, readable(shotsOf(gameId), ShotEvent)]));
      const done = games.filter(({ gameId }) => !missing.get(gameId)?.length);
      const serverIds = JSON.stringify(Object.fromEntries(done.map((game) => [game.gameId, game.serverGameId])));
      await tx.run(
        `UPDATE range_offline_games SET sync_state = 'imported', server_game_id = imported.value
         FROM json_each(?) AS imported WHERE client_game_id = imported.key`,
        [serverIds],
      );
      await tx.run('DELETE FROM range_offline_imports WHERE client_game_id IN (SELECT key FROM json_each(?))', [
        serverIds,
      ]);
      return missing;
    });
  }

  /** The games that the server has got, the latest last: its id, and that of this console. */
  async handedOver(most: number): Promise<readonly (readonly [serverGameId: string, gameId: string])[]> {
    const rows = await this.database.all(
      `SELECT client_game_id, server_game_id FROM range_offline_games
       WHERE server_game_id IS NOT NULL ORDER BY ended_at DESC LIMIT ?`,
      [most],
    );
    return rows.reverse().map((row) => [String(row.server_game_id), String(row.client_game_id)]);
  }

  async refused(gameId: string, errorCode: string): Promise<void> {
    await this.database.run(
      "UPDATE range_offline_games SET sync_state = 'needsAttention', sync_error_code = ? WHERE client_game_id = ?",
      [errorCode, gameId],
    );
  }

  forgetImported(endedBefore: Instant): Promise<void> {
    return forgetImported(this.database, endedBefore);
  }
}

/** Removes games that the server has, with their shots. */
export async function forgetImported(db: SqlExecutor, endedBefore: Instant): Promise<void> {
  await db.run("DELETE FROM range_offline_games WHERE sync_state = 'imported' AND ended_at < ?", [endedBefore]);
}

async function storedRequests(tx: SqlExecutor, gameIds: readonly string[]): Promise<Map<string, ImportRequest>> {
  const requests = new Map<string, ImportRequest>();
  const stored = 'SELECT * FROM range_offline_imports WHERE client_game_id IN (SELECT value FROM json_each(?))';
  for (const { client_game_id: gameId, body } of await tx.all(stored, [JSON.stringify(gameIds)])) {
    try {
      requests.set(String(gameId), parseJson(String(body)) as ImportRequest);
    } catch (error) {
      if (!(error instanceof FormatError)) throw error;
      logFailure('read a stored import request', error);
    }
  }
  return requests;
}
