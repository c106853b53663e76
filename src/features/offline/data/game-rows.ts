/*
 * Turns rows of the local game tables into domain objects, and games back into columns.
 * `readGames` reads the games alone; `readDetails` adds lanes, shots and adjustments with one
 * query for each table and then deals the rows out by game id. Damage is contained: an unreadable
 * time or place gets a substitute, and an unreadable shot or adjustment is logged and left out.
 * Filters carry their condition and its arguments together, so that the same condition can be
 * reused in subqueries.
 */
import { parseJson } from '@/core/errors';
import { logFailure } from '@/core/log';
import { type Instant, instantFromUs } from '@/core/time/instant';
import {
  type RangeOfflineLocalGame,
  type RangeOfflineLocalGameDetail,
  type RangeOfflineLocalLane,
  RangeOfflineScope,
} from '@/features/offline/domain';
import { RangeLimitAllowanceAdjustment, ShotEvent } from '@/features/range/domain';
import type { SqlExecutor, SqlRow, SqlValue } from '@/platform/ports';
import { columnsOf, fieldsOf } from './columns';

/**
 * The scope is an object and has to be split into two plain columns; `gameOf` puts it together
 * again.
 */
export function gameColumns({ scope, ...fields }: RangeOfflineLocalGame) {
  return columnsOf({ ...fields, organizationId: scope.organizationId, locationId: scope.locationId });
}

/** Storage may have damaged any value. The game is still found, and can be ended and handed over. */
function gameOf(row: SqlRow): RangeOfflineLocalGame {
  // The fields named here are taken out because they are replaced below. A damaged `createdAt`
  // becomes instant 0, while a damaged `startedAt` becomes undefined, as if the game had not
  // started.
  const { organizationId, locationId, createdAt, startedAt, pausedAt, endedAt, ...fields } = fieldsOf(row);
  return {
    ...fields,
    scope: scopeOf(row),
    createdAt: readableInstant(createdAt) ?? instantFromUs(0),
    startedAt: readableInstant(startedAt),
    pausedAt: readableInstant(pausedAt),
    endedAt: readableInstant(endedAt),
  } as unknown as RangeOfflineLocalGame;
}

/**
 * Times are stored as numbers of microseconds; any other type counts as unreadable.
 */
function readableInstant(value: SqlValue | undefined): Instant | undefined {
  return typeof value === 'number' ? instantFromUs(value) : undefined;
}

/** Nobody works there: a game whose place cannot be read ends like one at a place that is closed to its player. */
const nowhere = new RangeOfflineScope({ organizationId: '-', locationId: '-' });

/**
 * Takes the raw row with its snake-case columns, not the result of `fieldsOf`.
 */
export function scopeOf({ organization_id, location_id }: SqlRow): RangeOfflineScope {
  try {
    return new RangeOfflineScope({ organizationId: String(organization_id), locationId: String(location_id) });
  } catch (error) {
    logFailure('read the place of a local game', error);
    return nowhere;
  }
}

function laneOf(row: SqlRow): RangeOfflineLocalLane {
  // Both have done their work by now: the id in grouping the lanes, the position in sorting them.
  const { clientGameId, position, ...fields } = fieldsOf(row);
  return fields as unknown as RangeOfflineLocalLane;
}

/** Which games to read: a condition over their columns. */
interface GameFilter {
  readonly where: string;
  readonly args: readonly SqlValue[];
}

/**
 * Two ids give "client_game_id IN (?, ?)" with both as arguments.
 */
export function byId(...gameIds: readonly string[]): GameFilter {
  return { where: `client_game_id IN (${gameIds.map(() => '?').join(', ')})`, args: gameIds };
}

export async function readGames(db: SqlExecutor, { where, args }: GameFilter): Promise<RangeOfflineLocalGame[]> {
  // The id settles the order of games created at the same instant.
  const order = 'created_at DESC, client_game_id DESC';
  return (await db.all(`SELECT * FROM range_offline_games WHERE ${where} ORDER BY ${order}`, args)).map(gameOf);
}

interface DetailOptions {
  /** Leaves out the shots of games that the server has. */
  readonly onlyUnsentShots?: boolean;
}

/** Newest first. */
export async function readDetails(
  tx: SqlExecutor,
  filter: GameFilter,
  { onlyUnsentShots = false }: DetailOptions = {},
): Promise<RangeOfflineLocalGameDetail[]> {
  const games = await readGames(tx, filter);
  if (games.length === 0) return [];
  // The arguments of the filter are bound unchanged, so a different `where` must have the same
  // placeholders in the same order.
  const parts = async (columns: string, table: string, order: string, where = filter.where) => {
    const ofGames = `client_game_id IN (SELECT client_game_id FROM range_offline_games WHERE ${where})`;
    return byGame(await tx.all(`SELECT ${columns} FROM ${table} WHERE ${ofGames} ORDER BY ${order}`, filter.args));
  };
  const withLanes = (table: string) => `${table} JOIN range_offline_lanes USING (client_lane_id)`;

  const lanes = await parts('*', 'range_offline_lanes', 'position');
  // Games that were imported stay in the result with no shots. The parentheses keep the added
  // condition valid for the whole filter, even if that contains an OR. Passing undefined selects
  // the default condition.
  const shots = await parts(
    'client_game_id, event_json AS json',
    withLanes('range_offline_shots'),
    'position, shot_index',
    onlyUnsentShots ? `(${filter.where}) AND sync_state <> 'imported'` : undefined,
  );
  const adjustments = await parts(
    'client_game_id, adjustment_json AS json',
    withLanes('range_offline_adjustments'),
    'range_offline_adjustments.rowid',
  );
  return games.map((game) => ({
    game,
    lanes: lanes(game.clientGameId).map(laneOf),
    shotEvents: readable(shots(game.clientGameId), ShotEvent),
    adjustments: readable(adjustments(game.clientGameId), RangeLimitAllowanceAdjustment),
  }));
}

/** Rows by the id of their game. */
export function byGame(rows: readonly SqlRow[]): (gameId: string) => readonly SqlRow[] {
  // Rows keep the order of the query within their group, so the sorting done in SQL survives.
  const groups = new Map<SqlValue | undefined, SqlRow[]>();
  for (const row of rows) {
    const group = groups.get(row.client_game_id);
    if (group) group.push(row);
    else groups.set(row.client_game_id, [row]);
  }
  // A game without rows gets an empty list.
  return (gameId) => groups.get(gameId) ?? [];
}

/** One damaged entry costs only itself. */
export function readable<T>(rows: readonly SqlRow[], type: { fromJson(json: unknown): T }): T[] {
  // Of three rows with a damaged second one, the first and third remain, in their order.
  return rows.flatMap((row) => {
    try {
      return [type.fromJson(parseJson(String(row.json)))];
    } catch (error) {
      logFailure('read an entry of a local game', error);
      return [];
    }
  });
}
