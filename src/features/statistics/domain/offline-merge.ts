/*
 * Joins the games and shots kept on the tablet with those of the server, without counting one
 * twice. Snapshots are first reduced to one account per game, then folded into the server's rows,
 * and the summary is raised by the difference between the merged rows and the server's own. Games
 * are matched by server id, client id or request id, shots by client event id. The server's rows
 * must stay at hand after the merge, since the summary is worked out against them. Nothing is kept
 * between calls, and the arrays passed in are not changed.
 */
import { GameStatus, RangeServerGame, type ShotEvent } from '@/features/range/domain';
import type { RangeStatisticsCalendarInterval } from './calendar';
import { gameTime, newestFirst, type RangeStatisticsGame } from './game';
import type { RangeOfflineStatisticsGameSnapshot as OfflineGame } from './offline-source';
import { byShotTime, filledText, type RangeShotStatistic, shotOfEvent } from './shot';
import { accuracyOf, isAdjusted, type RangeStatisticsSummary, revenueOf } from './summary';

/** The ended games of the interval, each once: one that is being imported may be told of twice. */
export function offlineGamesOf(
  games: readonly OfflineGame[],
  interval: RangeStatisticsCalendarInterval,
  locationIds: ReadonlySet<string>,
): readonly OfflineGame[] {
  // Accounts by client game id. The second map leads from a request id to the client game id last
  // kept for it, so one game is recognised under two client ids.
  const kept = new Map<string, OfflineGame>();
  const idOfRequest = new Map<string, string>();
  for (const game of games) {
    const { clientGameId, clientRequestId, locationId, detail } = game;
    const isAsked = locationIds.has(locationId) && interval.includes(gameTime(detail.game));
    if (!isAsked || !GameStatus.isTerminal(detail.game.status) || isUnplayed(game)) continue;
    // Up to two accounts can be in the way: one with the same client id, one with the same request
    // id. Both lookups may find the same one, which does no harm. With none found, the check below
    // passes and the game is kept.
    const twins = [clientGameId, idOfRequest.get(clientRequestId) ?? ''].flatMap((id) => kept.get(id) ?? []);
    // The newcomer must beat every twin. In a full tie it loses, so the earlier account stays.
    if (!twins.every((twin) => isPreferred(game, twin))) continue;
    // The twin may stand under another client id, where set() would not replace it. With g1/r1 at
    // 10 shots and then g2/r1 at 12, all else equal, g1 goes and only g2 is left.
    for (const twin of twins) kept.delete(twin.clientGameId);
    kept.set(clientGameId, game);
    idOfRequest.set(clientRequestId, clientGameId);
  }
  return [...kept.values()];
}

/** A start that failed is no game to the server either, so every tablet counts the same. */
function isUnplayed({ detail: { game }, needsAttention }: OfflineGame): boolean {
  // A cancelled game that never started still counts when it needs attention, so it stays visible
  // in the list.
  return game.status === 'cancelled' && game.startedAt === undefined && !needsAttention;
}

/** Of two accounts of one game the more urgent one counts, then the fuller one. */
function isPreferred(a: OfflineGame, b: OfflineGame): boolean {
  // Each rule decides only when the ones before it are equal: an account of 3 shots that needs
  // attention beats one of 40 that does not.
  if (a.needsAttention !== b.needsAttention) return a.needsAttention;
  if (a.pendingUpload !== b.pendingUpload) return a.pendingUpload;
  if (a.shotEvents.length !== b.shotEvents.length) return a.shotEvents.length > b.shotEvents.length;
  return endOf(a) > endOf(b);
}

function endOf({ detail: { game } }: OfflineGame): number {
  // The 0 keeps the comparison numeric for a game without any date; such a game loses to a dated
  // one.
  return game.endedAt ?? game.createdAt ?? 0;
}

/** The server's games with those of this tablet; a game that both know is one row. */
export function mergeOfflineGames(
  serverRows: readonly RangeStatisticsGame[],
  offlineGames: readonly OfflineGame[],
): readonly RangeStatisticsGame[] {
  const rows: RangeStatisticsGame[] = [];
  // Both maps hold positions in rows. They stay right because rows are only appended or replaced
  // in place until the final sort.
  const byId = new Map<string, number>();
  const byRequest = new Map<string, number>();
  for (const row of serverRows) {
    const { id, clientRequestId } = row.game;
    // Of server rows that share an id or a request id, the first one stays.
    if (byId.has(id) || (clientRequestId !== undefined && byRequest.has(clientRequestId))) continue;
    const place = rows.push(row) - 1;
    byId.set(id, place);
    if (clientRequestId !== undefined) byRequest.set(clientRequestId, place);
  }
  for (const offline of offlineGames) {
    const { clientGameId, clientRequestId, serverGameId } = offline;
    // The fallbacks use ?? because position 0 is a valid find.
    const known = byId.get(serverGameId ?? clientGameId) ?? byId.get(clientGameId) ?? byRequest.get(clientRequestId);
    const place = known ?? rows.length;
    // For an unknown game the place is one past the end, so the row read there is undefined and
    // the assignment appends.
    rows[place] = offlineRow(offline, rows[place]);
    // Recorded under both ids, so that a later snapshot of the same game lands on this row too.
    for (const id of [clientGameId, serverGameId]) if (id !== undefined) byId.set(id, place);
    byRequest.set(clientRequestId, place);
  }
  return rows.sort(newestFirst);
}

/**
 * A row already in place decides the location and the server id, while the state of the upload and
 * the refusal come from the snapshot.
 */
function offlineRow(offline: OfflineGame, known?: RangeStatisticsGame): RangeStatisticsGame {
  const { clientGameId, pendingUpload, needsAttention, refusal, detail } = offline;
  return {
    game: known ? withOfflineAggregate(known.game, detail.game) : detail.game,
    locationId: known?.locationId ?? offline.locationId,
    locationName: known?.locationName ?? offline.locationName,
    serverGameId: known ? (known.serverGameId ?? known.game.id) : offline.serverGameId,
    isOffline: true,
    clientGameId,
    pendingUpload,
    needsAttention,
    refusal,
  };
}

/**
 * The figures that are compared and raised one by one. The summary takes its allowed keys from
 * this list as well.
 */
const counters = [
  'shotsCount',
  'hitsCount',
  'scoreTotal',
  'extraShotsGranted',
  'extraTimeGrantedMs',
  'shotAllowanceAdjustmentCount',
  'timeAllowanceAdjustmentCount',
  'limitAllowanceAdjustmentCount',
] as const;

/** What the server may have left out. */
const details = [
  'title',
  'shotLimit',
  'timeLimitMs',
  'countdownMs',
  'clientRequestId',
  'createdAt',
  'startedAt',
  'pauseAccumulatedMs',
  'endedAt',
  'endReason',
  'laneCount',
  'finance',
] as const;

/** Both count the same shots, so the larger figure is the fuller one; their sum would count a shot twice. */
function withOfflineAggregate(server: RangeServerGame, offline: RangeServerGame): RangeServerGame {
  // When no tablet figure is larger, the server's object comes back as it is, without its gaps
  // being filled.
  if (counters.every((key) => offline[key] <= server[key])) return server;
  // Later spreads win over earlier ones. A server game with 30 shots and 12 hits and a tablet game
  // with 28 and 14 give 30 and 14. Details are taken from the tablet only where the server has
  // null or undefined, so a 0 of the server stays.
  return new RangeServerGame({
    ...server,
    ...Object.fromEntries(counters.map((key) => [key, Math.max(server[key], offline[key])])),
    ...Object.fromEntries(details.map((key) => [key, server[key] ?? offline[key]])),
    isModified: server.isModified || offline.isModified,
  });
}

interface MergedGames {
  readonly rows: readonly RangeStatisticsGame[];
  /** The rows as they were before the tablet's games came in. */
  readonly serverRows: readonly RangeStatisticsGame[];
  /**
   * Must be the games that were merged into the rows: a row finds its snapshot here by client game
   * id.
   */
  readonly offlineGames: readonly OfflineGame[];
}

/** Adds what only this tablet knows. Accuracy and revenue are always those of the rows on screen. */
export function summaryWithOfflineGames(
  summary: RangeStatisticsSummary,
  { rows, serverRows, offlineGames }: MergedGames,
): RangeStatisticsSummary {
  const snapshots = new Map(offlineGames.map((game) => [game.clientGameId, game]));
  const servers = new Map<string | undefined, RangeServerGame>();
  for (const { game } of serverRows) servers.set(game.id, game).set(game.clientRequestId, game);
  // Server games without a request id were stored under undefined. Left there, a row without a
  // server id would match one of them.
  servers.delete(undefined);
  const sum = { ...summary };
  const onlyHere: OfflineGame[] = [];
  for (const { game, clientGameId = '', serverGameId } of rows) {
    const snapshot = snapshots.get(clientGameId);
    // A row without a snapshot is the server's alone and already in the summary.
    if (!snapshot) continue;
    const server = servers.get(serverGameId) ?? servers.get(clientGameId) ?? servers.get(snapshot.clientRequestId);
    if (!server) onlyHere.push(snapshot);
    // With a server game only the surplus counts: 30 shots in the row against 28 give 2. Without
    // one, all 30 are added.
    const added = (key: (typeof counters)[number]) => Math.max(0, game[key] - (server?.[key] ?? 0));
    sum.games += server ? 0 : 1;
    sum.shots += added('shotsCount');
    sum.hits += added('hitsCount');
    sum.score += added('scoreTotal');
    sum.extraShotsGranted += added('extraShotsGranted');
    sum.extraTimeGrantedMs += added('extraTimeGrantedMs');
    // A game that the server's own row already shows as adjusted is not counted again.
    sum.adjustedGames += isAdjusted(game) && !(server && isAdjusted(server)) ? 1 : 0;
  }
  // A location is new only if a game known here alone was played there and no server row has it.
  const serverLocations = new Set(serverRows.map(({ locationId }) => locationId));
  const lanes = offlineGames.flatMap(({ detail }) => detail.lanes);
  return {
    ...sum,
    locations:
      sum.locations + distinct(onlyHere.map((game) => game.locationId).filter((id) => !serverLocations.has(id))),
    // Both count the same boards and people, and the server does not name its own.
    devices: Math.max(sum.devices, distinct(lanes.map((lane) => lane.deviceId))),
    players: Math.max(sum.players, distinct(lanes.map((lane) => lane.playerId ?? lane.playerLabel ?? lane.playerName))),
    accuracyPercent: accuracyOf(sum),
    finance: revenueOf(rows.map(({ game }) => game)),
  };
}

/**
 * Missing and empty values are not counted.
 */
function distinct(values: readonly (string | undefined)[]): number {
  return new Set(values.filter(Boolean)).size;
}

/** The first shots of an interval, with all that this tablet has of it. */
export function mergeOfflineShots(
  serverShots: readonly RangeShotStatistic[],
  offlineGames: readonly OfflineGame[],
): readonly RangeShotStatistic[] {
  const shots = new Map(serverShots.map((shot) => [shot.clientEventId, shot]));
  // Counts down across all games of the call, so the added shots get -1, -2 and so on, and no two
  // of them share an id.
  let id = 0;
  for (const game of offlineGames) {
    for (const event of game.shotEvents) {
      if (shots.has(event.clientEventId)) continue;
      id -= 1;
      shots.set(event.clientEventId, offlineShot(event, game, { id, gameId: game.serverGameId ?? game.clientGameId }));
    }
  }
  // Shots of the same instant go by id, which puts a tablet's negative id before a positive one of
  // the server.
  return [...shots.values()].sort((a, b) => a.shotAt - b.shotAt || a.id - b.id);
}

/**
 * Numbers the shots in the order they were kept, before sorting. Of events with the same client
 * event id only the first counts, so the ids have no gaps.
 */
export function shotsOfOfflineGame(game: OfflineGame, gameId: string): readonly RangeShotStatistic[] {
  const events = new Map<string, ShotEvent>();
  for (const event of game.shotEvents) if (!events.has(event.clientEventId)) events.set(event.clientEventId, event);
  return [...events.values()]
    .map((event, index) => offlineShot(event, game, { id: -1 - index, gameId }))
    .sort(byShotTime);
}

function offlineShot(
  event: ShotEvent,
  { detail }: OfflineGame,
  ids: { readonly id: number; readonly gameId: string },
): RangeShotStatistic {
  // The lane may not be found. The serial number then falls to what shotOfEvent can get from the
  // payload.
  const lane = detail.lanes.find(({ id }) => id === event.gameLaneId);
  return shotOfEvent(event, {
    ...ids,
    serialNumber: lane?.serialNumber,
    deviceDisplayName: lane?.deviceDisplayName,
    targetId: filledText(event.payload.target_id),
  });
}
