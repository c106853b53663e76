/*
 * Records shots and limit adjustments of local games, and decides why one is refused. A shot first
 * tries a single conditional INSERT; when that stores nothing, `storeShot` looks for the reason
 * step by step, inside a transaction. Events may be sent repeatedly: the same id with the same
 * content passes silently, with other content it is a conflict. Shots are refused by a returned
 * error, adjustments by a thrown one. Apart from `storeShots`, the exported functions expect to
 * run in the caller's transaction.
 */
import { parseJson } from '@/core/errors';
import { sameJson } from '@/core/json';
import { hasEnded, type RangeOfflineLocalGame, resultsOf, takesShots } from '@/features/offline/domain';
import { type RangeLimitAllowanceAdjustment, RangeOfflineGameError, type ShotEvent } from '@/features/range/domain';
import type { SqlDatabase, SqlExecutor, SqlValue } from '@/platform/ports';
import { byId, readDetails, readGames } from './game-rows';

/**
 * The SELECT yields one row if the lane belongs to the game and the game is in one of the four
 * states, otherwise none. A conflict with a stored shot is skipped too. One changed row thus means
 * stored, and zero leaves the reason open. The parameters are the four values of `shotRow`, then
 * the game id.
 */
const insertWhilePlayed = `
  INSERT INTO range_offline_shots (client_event_id, client_lane_id, shot_index, event_json)
  SELECT ?1, client_lane_id, ?3, ?4
  FROM range_offline_lanes JOIN range_offline_games USING (client_game_id)
  WHERE client_lane_id = ?2 AND client_game_id = ?5 AND state IN ('armed', 'running', 'paused', 'stopping')
  ON CONFLICT DO NOTHING`;
const insertShot = 'INSERT INTO range_offline_shots VALUES (?, ?, ?, ?)';
const insertAdjustment = 'INSERT INTO range_offline_adjustments VALUES (?, ?, ?)';

type ShotRefusal = RangeOfflineGameError | undefined;

export interface NewShot {
  readonly gameId: string;
  readonly event: ShotEvent;
}

/** Gives the refusal of each shot, or nothing: one that is refused does not take the others with it. */
export async function storeShots(database: SqlDatabase, shots: readonly NewShot[]): Promise<ShotRefusal[]> {
  const [first] = shots;
  // By itself a statement is a transaction already, and most shots come alone.
  if (shots.length === 1 && first && (await storeWhilePlayed(database, first))) return [undefined];
  // A shot that failed alone above is tried again here, where its reason is found.
  return database.transaction(async (tx) => {
    const refusals: ShotRefusal[] = [];
    // One after the other, so that a shot is checked against those before it in the same batch.
    // Refusals come back as values and let the transaction commit; any other error is thrown and
    // ends it.
    for (const shot of shots) refusals.push(await refusalOf(storeShot(tx, shot)));
    return refusals;
  });
}

async function refusalOf(storing: Promise<void>): Promise<ShotRefusal> {
  try {
    await storing;
    return undefined;
  } catch (error) {
    if (error instanceof RangeOfflineGameError) return error;
    throw error;
  }
}

/** Nearly every shot is done with this one statement; only when it stores nothing, the reason matters. */
async function storeWhilePlayed(db: SqlExecutor, { gameId, event }: NewShot): Promise<boolean> {
  return (await db.run(insertWhilePlayed, [...shotRow(event), gameId])).changes === 1;
}

async function storeShot(tx: SqlExecutor, shot: NewShot): Promise<void> {
  const { gameId, event } = shot;
  const { clientEventId, gameLaneId, shotIndex } = event;
  // The repeated shot is looked for before the state of the game, so sending it again succeeds
  // even when the game takes no more shots.
  if ((await storeWhilePlayed(tx, shot)) || (await isStored(tx, 'shots', clientEventId, event))) return;
  const game = await requireGameOfLane(tx, gameId, gameLaneId);
  if (!takesShots(game)) throw notRecording(game);
  // Asked beforehand, so that a taken index gives a refusal with its own code and not a bare
  // database error.
  const sameIndex = 'SELECT 1 FROM range_offline_shots WHERE client_lane_id = ? AND shot_index = ?';
  if ((await tx.all(sameIndex, [gameLaneId, shotIndex])).length > 0) {
    throw new RangeOfflineGameError('shot_index_conflict', `The lane has another shot ${shotIndex}.`);
  }
  await tx.run(insertShot, shotRow(event));
  // A shot that comes this far was turned down by the quick statement because of the game's state,
  // yet `takesShots` admits it. Results may already be on the lanes, so they are counted again.
  await storeResults(tx, gameId);
}

function shotRow(event: ShotEvent): SqlValue[] {
  return [event.clientEventId, event.gameLaneId, event.shotIndex, JSON.stringify(event.toJson())];
}

export async function storeAdjustment(
  tx: SqlExecutor,
  gameId: string,
  adjustment: RangeLimitAllowanceAdjustment,
): Promise<void> {
  const { id, gameLaneId } = adjustment;
  if (await isStored(tx, 'adjustments', id, adjustment)) return;
  const game = await requireGameOfLane(tx, gameId, gameLaneId);
  // Too early before the game is armed, too late once it has ended. A repeated adjustment has
  // already returned above.
  if (game.state === 'prepared' || hasEnded(game)) throw notRecording(game);
  await tx.run(insertAdjustment, [id, gameLaneId, JSON.stringify(adjustment.toJson())]);
}

/** Gives the lanes of an ended game what their shots come to. */
export async function storeResults(tx: SqlExecutor, gameId: string): Promise<void> {
  // Counts from all readable stored shots instead of adding to the old numbers, so running it
  // twice gives the same result. For an unknown game nothing happens.
  const [detail] = await readDetails(tx, byId(gameId));
  for (const { clientLaneId } of detail?.lanes ?? []) {
    const { shotsCount, hitsCount, scoreTotal } = resultsOf(clientLaneId, detail?.shotEvents ?? []);
    await tx.run(
      'UPDATE range_offline_lanes SET shots_count = ?, hits_count = ?, score_total = ? WHERE client_lane_id = ?',
      [shotsCount, hitsCount, scoreTotal, clientLaneId],
    );
  }
}

/** Whatever is repeated after a crash must be the same as before. */
async function isStored(
  tx: SqlExecutor,
  kind: 'shots' | 'adjustments',
  id: string,
  event: { toJson(): object },
): Promise<boolean> {
  const column = kind === 'shots' ? 'event_json' : 'adjustment_json';
  const [row] = await tx.all(`SELECT ${column} AS json FROM range_offline_${kind} WHERE client_event_id = ?`, [id]);
  if (!row) return false;
  if (sameJson(parseJson(String(row.json)), event.toJson())) return true;
  // Keeping the first content silently would lose the second event without anybody knowing.
  throw new RangeOfflineGameError('event_conflict', 'The event id was used for something else.');
}

/**
 * Tells apart an unknown game and a lane of another game, which the quick statement cannot.
 */
async function requireGameOfLane(tx: SqlExecutor, gameId: string, laneId: string): Promise<RangeOfflineLocalGame> {
  const [game] = await readGames(tx, byId(gameId));
  if (!game) throw new RangeOfflineGameError('game_not_recording', 'The game is not known here.');
  const lanes = await tx.all('SELECT 1 FROM range_offline_lanes WHERE client_lane_id = ? AND client_game_id = ?', [
    laneId,
    gameId,
  ]);
  if (lanes.length === 0) throw new RangeOfflineGameError('lane_mismatch', 'The lane does not belong to the game.');
  return game;
}

function notRecording({ state, syncState }: RangeOfflineLocalGame): RangeOfflineGameError {
  // For a game the server already has, "imported" explains more than the state in which it ended.
  const what = syncState === 'imported' ? 'imported' : state;
  return new RangeOfflineGameError('game_not_recording', `A game that is ${what} records nothing.`);
}
