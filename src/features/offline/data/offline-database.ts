/*
 * Opens the SQLite file that holds one user's offline games and defines its tables. Lanes belong
 * to a game, shots and adjustments to a lane, and a game has at most one stored import request.
 * These references cascade, so forgetImported deletes only the row of the game and leaves the rest
 * to SQLite, which does that only on a connection with foreign keys switched on. Bootstraps stand
 * apart: no game refers to them by a foreign key.
 */
import type { SqlDatabase, SqliteFactory } from '@/platform/ports';
import { steps } from '@/platform/sqlite/steps';
import { userFiles } from './user-files';

/**
 * userFiles throws for a user id that cannot be part of a file name. This function is not async,
 * so that error comes at once and not as a rejected promise.
 */
export function openOfflineDatabase(sqlite: SqliteFactory, userId: string): Promise<SqlDatabase> {
  return sqlite.open(userFiles(userId).offlineStore, schema);
}

/** Instants are microseconds, as everywhere in the console. */
const release1 = [
  `CREATE TABLE range_offline_bootstraps (
    grant_id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL,
    organization_id TEXT NOT NULL,
    location_id TEXT NOT NULL,
    snapshot_json TEXT NOT NULL,
    stored_at INTEGER NOT NULL,
    UNIQUE (user_id, organization_id, location_id))`,

  // The grant's row may be gone long before the game is.
  `CREATE TABLE range_offline_games (
    client_game_id TEXT PRIMARY KEY,
    client_request_id TEXT NOT NULL,
    organization_id TEXT NOT NULL,
    location_id TEXT NOT NULL,
    grant_id TEXT NOT NULL,
    installation_id TEXT NOT NULL,
    state TEXT NOT NULL,
    title TEXT,
    game_mode_id TEXT,
    shot_limit INTEGER,
    time_limit_ms INTEGER,
    finish_rule TEXT NOT NULL,
    countdown_ms INTEGER NOT NULL,
    price_amount_minor INTEGER,
    currency TEXT,
    created_at INTEGER NOT NULL,
    started_at INTEGER,
    armed_monotonic_us INTEGER,
    paused_at INTEGER,
    pause_accumulated_ms INTEGER NOT NULL,
    ended_at INTEGER,
    end_reason TEXT,
    sync_state TEXT NOT NULL,
    sync_error_code TEXT,
    server_game_id TEXT)`,
  'CREATE INDEX range_offline_games_by_creation ON range_offline_games (created_at)',
  'CREATE INDEX range_offline_games_by_start ON range_offline_games (started_at)',
  'CREATE INDEX range_offline_games_by_sync ON range_offline_games (sync_state, ended_at)',

  `CREATE TABLE range_offline_lanes (
    client_lane_id TEXT PRIMARY KEY,
    client_game_id TEXT NOT NULL REFERENCES range_offline_games ON DELETE CASCADE,
    position INTEGER NOT NULL,
    device_id TEXT NOT NULL,
    serial_number TEXT NOT NULL,
    device_display_name TEXT NOT NULL,
    lane_number INTEGER NOT NULL,
    player_id TEXT,
    player_label TEXT,
    shot_limit INTEGER,
    time_limit_ms INTEGER,
    shots_count INTEGER NOT NULL,
    hits_count INTEGER NOT NULL,
    score_total REAL NOT NULL,
    UNIQUE (client_game_id, device_id),
    UNIQUE (client_game_id, lane_number))`,

  `CREATE TABLE range_offline_shots (
    client_event_id TEXT PRIMARY KEY,
    client_lane_id TEXT NOT NULL REFERENCES range_offline_lanes ON DELETE CASCADE,
    shot_index INTEGER NOT NULL,
    event_json TEXT NOT NULL,
    UNIQUE (client_lane_id, shot_index))`,

  `CREATE TABLE range_offline_adjustments (
    client_event_id TEXT PRIMARY KEY,
    client_lane_id TEXT NOT NULL REFERENCES range_offline_lanes ON DELETE CASCADE,
    adjustment_json TEXT NOT NULL)`,
  'CREATE INDEX range_offline_adjustments_by_lane ON range_offline_adjustments (client_lane_id)',

  // What was sent to the server first, word for word: a later try must not differ from it.
  `CREATE TABLE range_offline_imports (
    client_game_id TEXT PRIMARY KEY REFERENCES range_offline_games ON DELETE CASCADE,
    body TEXT NOT NULL)`,
];

/**
 * The order within release1 matters: an index can be created only after its table. So does the
 * order of columns in range_offline_imports, because ImportStore.requests inserts key and value by
 * position, without naming columns; a column added or moved there would break that statement.
 */
const schema = steps(release1);
