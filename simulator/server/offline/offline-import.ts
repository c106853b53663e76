/*
 * Books a game that a console ran on its own, sent in one request with its lanes, shots and
 * allowance corrections. An upload passes the check of the user's right, the look-up of earlier
 * imports, the reading of all parts and the check of the grant, in that order. Storing comes last,
 * so a refusal leaves no half-stored game. Imports are remembered by organisation, action and
 * client game id, so a repeat gets the same server id. Refusals after the right check, repeats and
 * new imports all go to the audit log.
 */
import { readAdjustment } from '../games/allowance';
import { finishRuleWords, laneNumberOf, limitsOf, priceOf, requireDistinctLanes } from '../games/game-create';
import type { SimGame, SimLane } from '../games/game-records';
import { readShot, type ShotToStore, shotIndexKey, shotKey, storeShot } from '../games/shots';
import {
  audit,
  type Call,
  contentDigest,
  type Fields,
  refuse,
  requireRightSince,
  type Scope,
  ServerError,
  scopeOf,
  signedIn,
} from '../kernel';
import { entryKey } from './batch';
import { grantHolder, grantValidity } from './offline-grants';

/** A game that was played and ended without the server. */
export function importGame(call: Call): object {
  const scope = scopeOf(call);
  const sent = call.fields.object('game');
  const clientGameId = sent.text('client_game_id', { max: 20, pattern: /^cgm_/ });
  // The right is judged at the creation instant the console sends: whoever lost it at 12:00:01 may
  // still upload a game created at 12:00:00. This stands outside the try, so a refusal here writes
  // no `.rejected` entry.
  requireRightSince(call, 'operateGames', scope, sent.instant('created_at'));
  try {
    return importOnce(call, scope, clientGameId);
  } catch (error) {
    // The entry names the local id, since a refused game has no stored server id. Errors of other
    // kinds pass through unlogged.
    if (error instanceof ServerError)
      auditImport(call, scope, '.rejected', ['offline_import', clientGameId], { machine_error_code: error.code });
    throw error;
  }
}

function importOnce(call: Call, scope: Scope, clientGameId: string): object {
  const { raw } = call.fields;
  const { imports, games } = call.world;
  const key = entryKey(scope.organizationId, call.action, clientGameId);
  // The grant and the installation are left out, so the same game under another grant still counts
  // as a repeat. The order of keys does not matter, but the order of lanes and shots does.
  const content = contentDigest([raw.game, raw.lanes, raw.shots, raw.limit_allowance_adjustments]);
  const known = imports.get(key);
  // This comes before the grant check, so a console that missed the first answer can ask again
  // without a grant that still passes.
  if (known) {
    if (known.content !== content)
      refuse(409, 'offline_game_payload_conflict', 'Эта игра уже загружена с другими данными.');
    auditImport(call, scope, '.duplicate', ['offline_game', known.gameId], { replayed: true });
    // The status is the stored game's present one, not a copy from the first answer.
    return { game: { id: known.gameId, status: games.get(known.gameId)?.status }, duplicate: true };
  }
  const read = readImport(call, scope, clientGameId);
  const { game, shots } = read;
  // This and the reading must stay ahead of storeImport, the first step that stores the game and
  // its shots.
  requireGrant(call, scope, game);
  storeImport(call, scope, read);
  // Set only after success, so a refused upload can be corrected and sent again under the same id.
  imports.set(key, { content, gameId: game.id });
  // `shots` sums the lane counts and `detailed_shots` counts the rows: a lane that reports 3 but
  // sends 2 gives 3 and 2.
  auditImport(call, scope, '', ['offline_game', game.id], {
    shots: game.lanes.reduce((sum, lane) => sum + lane.shotsCount, 0),
    detailed_shots: shots.length,
    shot_allowance_adjustments: game.adjustments.filter((one) => one.shotsAmount > 0).length,
    extra_shots_granted: game.adjustments.reduce((sum, one) => sum + one.shotsAmount, 0),
    replayed: false,
  });
  return { game: { id: game.id, status: game.status }, duplicate: false };
}

function storeImport({ world }: Call, { organizationId }: Scope, { game, shots, localIds }: ReadImport): void {
  world.games.set(game.id, game);
  for (const { lane, shot } of shots) {
    storeShot(world, game, lane, shot);
    // The same shot may also come as a row of the outbox.
    const row = entryKey(organizationId, 'shots.batch', shot.clientEventId);
    // The key is built as applyBatch builds it for `shots.batch`. There an equal digest makes the
    // later row a duplicate, and a different one a conflict.
    world.deliveredEntries.set(row, contentDigest(shot.event));
  }
  // Lets later requests go on naming the game by the console's id; the lane ids go into the same
  // map.
  for (const [local, id] of localIds) world.localIds.set(local, id);
}

function auditImport(call: Call, scope: Scope, outcome: string, [type, id]: [string, string], payload: object): void {
  const { organizationId, locationId } = scope;
  audit(call, { action: call.action + outcome, organizationId, locationId, entity: { type, id }, payload });
}

/** What counts is when the game began, not when it is uploaded. */
function requireGrant(call: Call, scope: Scope, game: SimGame): void {
  // The holder is built from this request. The seal in the grant id covers user, organisation,
  // location and installation, so a difference in one of them fails just like a malformed id.
  const holder = grantHolder(call, scope);
  const validity =
    grantValidity(call.fields.text('grant_id'), holder) ??
    refuse(409, 'offline_scope_mismatch', 'Разрешение выдано для другой точки.');
  // A grant issued at 12:00:00 covers starts from 11:59:00 until 30 days after issue, both ends
  // included. A game that never started is judged by its creation.
  const began = game.startedAt ?? game.createdAt;
  if (began < validity.notBefore || began > validity.expires)
    refuse(409, 'offline_grant_expired', 'Срок офлайн-доступа истёк.');
  // A revocation from before the issue does not touch the grant. A `hard` one voids it for every
  // game, a cutoff only for games created later: with a cutoff at 12:00:01, a game created at
  // 12:00:00 counts and one created at 12:00:02 does not.
  const isRevoked = call.world.grantRevocations.some(
    (one) =>
      one.userId === holder.userId &&
      one.organizationId === holder.organizationId &&
      one.at >= validity.issued &&
      (one.mode === 'hard' || one.at < game.createdAt),
  );
  if (isRevoked) refuse(409, 'offline_grant_revoked', 'Офлайн-доступ был отозван.');
}

// --- Reading ------------------------------------------------------------------------------------

interface ReadImport {
  readonly game: SimGame;
  readonly shots: readonly { readonly lane: SimLane; readonly shot: ShotToStore }[];
  /** Server ids by the local ones. */
  readonly localIds: ReadonlyMap<string, string>;
}

function readImport(call: Call, scope: Scope, clientGameId: string): ReadImport {
  const { fields } = call;
  const sentShots = fields.objects('shots', { optional: true });
  // Keyed by the console's lane ids. It must be filled before corrections and shots are read,
  // because they find their lane through it.
  const lanes = new Map<string, SimLane>();
  for (const lane of fields.objects('lanes', { min: 1, max: 100 }))
    lanes.set(lane.text('client_lane_id', { max: 20, pattern: /^cln_/ }), readLane(call, lane, sentShots));
  requireDistinctLanes(fields, [...lanes.values()]);
  const laneOf = (entry: Fields) => lanes.get(entry.id('game_lane_id')) ?? entry.refuse('game_lane_id');

  const game = readGame(call, scope, [...lanes.values()]);
  for (const entry of fields.objects('limit_allowance_adjustments', { optional: true })) {
    const sent = { fields: entry, id: entry.clientId('id'), occurredAt: entry.instant('occurred_at') };
    // Pushed in the order sent, so each correction is read against a game that already holds the
    // earlier ones.
    game.adjustments.push(readAdjustment(call, game, laneOf(entry), sent));
  }
  const shots = sentShots.map((entry) => ({ lane: laneOf(entry), shot: readShot(entry, laneOf(entry).id) }));
  requireNewShots(call, scope, shots);
  const localIds = new Map([[clientGameId, game.id]]);
  for (const [local, lane] of lanes) localIds.set(local, lane.id);
  return { game, shots, localIds };
}

function requireNewShots(call: Call, scope: Scope, shots: ReadImport['shots']): void {
  // A set drops repeats, so a size below the number of rows means that two rows share an event id,
  // or a lane and index. Two rows that are both `shot-1` give a size of 1.
  const events = new Set(shots.map(({ shot }) => shotKey(scope.organizationId, shot.clientEventId)));
  const indexes = new Set(shots.map(({ lane, shot }) => shotIndexKey(lane, shot.shotIndex)));
  const isKnown = [...events].some((event) => call.world.shotsByEvent.has(event));
  if (isKnown || events.size < shots.length || indexes.size < shots.length) call.fields.refuse('shots', 'repeated');
}

function readGame(call: Call, scope: Scope, lanes: readonly SimLane[]): SimGame {
  const game = call.fields.object('game');
  const userId = signedIn(call).id;
  const startedAt = game.optionalInstant('started_at');
  // Only a game that is over gets in, as `status` takes nothing but finished or cancelled. The
  // uploader is entered as creator and ender, and as starter only if there was a start.
  return {
    id: call.world.newId('gam'),
    organizationId: scope.organizationId,
    locationId: scope.locationId,
    clientRequestId: game.clientId('client_request_id'),
    title: game.optionalText('title', { max: 190 }),
    gameModeId: game.optionalId('game_mode_id'),
    ...limitsOf(game),
    finishRule: game.oneOf('finish_rule', finishRuleWords),
    countdownMs: game.int('countdown_ms', { min: 0, max: 60_000 }),
    price: priceOf(game),
    status: game.oneOf('status', ['finished', 'cancelled']),
    createdAt: game.instant('created_at'),
    createdBy: userId,
    startedAt,
    startedBy: startedAt === undefined ? undefined : userId,
    pauseAccumulatedMs: game.optionalInt('pause_accumulated_ms', { min: 0 }) ?? 0,
    endedAt: game.instant('ended_at'),
    endedBy: userId,
    endReason: game.optionalText('end_reason', { max: 50 }),
    lanes,
    adjustments: [],
  };
}

/** The counts are the console's own, though never fewer shots than it sends. */
function readLane({ world }: Call, lane: Fields, shots: readonly Fields[]): SimLane {
  const device = world.devices.get(lane.id('device_id')) ?? lane.refuse('device_id', 'unknown');
  // An id that matches no player is not refused here; the lane then has no player name.
  const playerId = lane.optionalId('player_id');
  // Raw values are compared because the shots are still unread and name the lane by its local id.
  // A lane that reports 3 and sends 2 is stored with 3; one that reports nothing is stored with 2.
  const sent = shots.filter((shot) => shot.raw.game_lane_id === lane.raw.client_lane_id).length;
  return {
    id: world.newId('lan'),
    laneNumber: laneNumberOf(lane) ?? lane.refuse('lane_number', 'missing'),
    deviceId: device.id,
    serialNumber: device.serialNumber,
    deviceName: device.displayName,
    playerId,
    playerName: playerId === undefined ? undefined : world.players.get(playerId)?.displayName,
    playerLabel: lane.optionalText('player_label', { max: 190 }),
    ...limitsOf(lane),
    shotsCount: Math.max(sent, lane.optionalInt('shots_count', { min: 0 }) ?? 0),
    hitsCount: lane.optionalInt('hits_count', { min: 0 }) ?? 0,
    scoreTotal: lane.optionalNumber('score_total') ?? 0,
  };
}
