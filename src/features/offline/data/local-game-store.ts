import { GroupedWrites } from '@/core/sync/grouped-writes';
import type { Instant } from '@/core/time/instant';
import type {
  RangeOfflineLocalGame,
  RangeOfflineLocalGameDetail,
  RangeOfflineLocalLane,
  RangeOfflineScope,
} from '@/features/offline/domain';
import type { RangeLimitAllowanceAdjustment, ShotEvent } from '@/features/range/domain';
import type { SqlDatabase } from '@/platform/ports';
import { columnsOf, insert, update } from './columns';
import { type NewShot, storeAdjustment, storeResults, storeShots } from './game-events';
import { byId, gameColumns, readDetails, readGames } from './game-rows';

const gamesAtOnce = 20;
const hasEnded = "state IN ('finished', 'cancelled')";

export interface GameChange {
  /** Gives the same object when there is nothing to change. */
  readonly change: (game: RangeOfflineLocalGame) => RangeOfflineLocalGame;
  /** Whether the lanes then get the results of their shots. */
  readonly countShots?: boolean;
}

/** The local games of one user. A call resolves when its change is on disk. */
export class LocalGameStore {
  private readonly database: SqlDatabase;
  /** What costs time is the disk, not the row. */
  private readonly shots = new GroupedWrites((shots: readonly NewShot[]) => storeShots(this.database, shots));

  constructor(database: SqlDatabase) {
    this.database = database;
  }

  async create(game: RangeOfflineLocalGame, lanes: readonly RangeOfflineLocalLane[]): Promise<void> {
    const { clientGameId } = game;
    await this.database.transaction(async (tx) => {
      await insert(tx, 'range_offline_games', gameColumns(game));
      for (const [position, lane] of lanes.entries()) {
        await insert(tx, 'range_offline_lanes', columnsOf({ ...lane, clientGameId, position }));
      }
    });
  }

  /** Gives the game as it is then; nothing when there is no such game. */
  async change(gameId: string, { change, countShots }: GameChange): Promise<RangeOfflineLocalGame | undefined> {
    return this.database.transaction(async (tx) => {
      const [before] = await readGames(tx, byId(gameId));
      if (!before) return undefined;
      const after = change(before);
      if (after !== before) {
        const columns = { before: gameColumns(before), after: gameColumns(after) };
        await update(tx, 'range_offline_games', { client_game_id: gameId }, columns);
        if (countShots) await storeResults(tx, gameId);
      }
      return after;
    });
  }

  async appendShot(gameId: string, event: ShotEvent): Promise<void> {
    const refusal = await this.shots.add({ gameId, event });
    if (refusal) throw refusal;
  }

  appendAdjustment(gameId: string, adjustment: RangeLimitAllowanceAdjustment): Promise<void> {
    return this.database.transaction((tx) => storeAdjustment(tx, gameId, adjustment));
  }

  async find(gameId: string): Promise<RangeOfflineLocalGame | undefined> {
    return (await readGames(this.database, byId(gameId)))[0];
  }

  async load(gameId: string): Promise<RangeOfflineLocalGameDetail | undefined> {
    return (await readDetails(this.database, byId(gameId)))[0];
  }

  /** Newest first, like every list here; without a scope those of every location. */
  unended(scope?: RangeOfflineScope): Promise<RangeOfflineLocalGame[]> {
    return readGames(this.database, {
      where: `${scope ? 'organization_id = ? AND location_id = ? AND ' : ''}NOT ${hasEnded}`,
      args: scope ? [scope.organizationId, scope.locationId] : [],
    });
  }

  /**
   * Games that ended and were created or started in [from, to). A busy month has thousands: shots are stored and boards
   * drawn between the parts, and of games that the server has only the results are read.
   */
  async ended(query: {
    readonly organizationId: string;
    readonly locationIds: ReadonlySet<string>;
    readonly from: Instant;
    readonly to: Instant;
  }): Promise<RangeOfflineLocalGameDetail[]> {
    const locations = [...query.locationIds];
    const interval = [query.from, query.to];
    const games = await readGames(this.database, {
      where: `((created_at >= ? AND created_at < ?) OR (started_at >= ? AND started_at < ?))
        AND ${hasEnded} AND organization_id = ? AND location_id IN (${locations.map(() => '?').join(', ')})`,
      args: [...interval, ...interval, query.organizationId, ...locations],
    });
    const details: RangeOfflineLocalGameDetail[] = [];
    for (let next = 0; next < games.length; next += gamesAtOnce) {
      const part = games.slice(next, next + gamesAtOnce).map((game) => game.clientGameId);
      details.push(...(await readDetails(this.database, byId(...part), { onlyUnsentShots: true })));
    }
    return details;
  }

  /** Completes when every shot given until now is stored. */
  idle(): Promise<void> {
    return this.shots.idle();
  }
}
