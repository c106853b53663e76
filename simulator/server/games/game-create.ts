/*
 * Creates a game with its lanes from one request. After the right and the request id come the
 * search for an earlier game, then mode, limits, rules and lanes, and only then the storing and
 * the audit entry. The checks of a new game all run before it is put into the world, so a request
 * refused by them leaves no game behind. Boards and players are looked up in the world, and their
 * names are copied into the lanes.
 */
import { readinessReasons } from '../devices/readiness';
import { audit, type Call, type Fields, refuse, requireRight, type Scope, signedIn } from '../kernel';
import type { SimDevice } from '../records';
import { gameModes } from './game-modes';
import type { FinishRule, Limits, Price, SimGame, SimGameMode, SimLane } from './game-records';
import { canEnd, finishRules, laneLimits, numbered } from './game-rules';

export const finishRuleWords: readonly FinishRule[] = ['first_limit', 'both_limits', 'manual'];

/** The request id names the game: a repeat finds the first one, whatever else it says. */
export function createGame(call: Call): object {
  const scope = requireRight(call, 'operateGames');
  const clientRequestId = call.fields.clientId('client_request_id');
  const known = findByRequest(call, scope, clientRequestId);
  // The status is the present one, so a late repeat may get `running` or `finished` instead of
  // `created`.
  if (known) return { game: { id: known.id, status: known.status }, duplicate: true };

  const game = newGame(call, scope, clientRequestId);
  call.world.games.set(game.id, game);
  const { organizationId, locationId } = scope;
  const payload = { lanes: game.lanes.length };
  audit(call, { action: 'game.create', organizationId, locationId, entity: { type: 'game', id: game.id }, payload });
  return { game: { id: game.id, status: game.status }, duplicate: false };
}

/**
 * Request ids are told apart by organisation, not by location: the same id sent from a second
 * location of the organisation finds the first game.
 */
function findByRequest(call: Call, scope: Scope, clientRequestId: string): SimGame | undefined {
  for (const game of call.world.games.values())
    if (game.clientRequestId === clientRequestId && game.organizationId === scope.organizationId) return game;
  return undefined;
}

/**
 * The game's own limits come from the request and the mode only, hence the empty first argument of
 * `laneLimits`; each lane resolves its limits separately.
 */
function newGame(call: Call, scope: Scope, clientRequestId: string): SimGame {
  const { fields, world } = call;
  const mode = findMode(fields.optionalId('game_mode_id'));
  const limits = limitsOf(fields);
  const rules = finishRules(
    {
      finishRule: fields.optionalOneOf('finish_rule', finishRuleWords),
      countdownMs: fields.optionalInt('countdown_ms', { min: 0, max: 60_000 }),
    },
    mode,
  );
  const lanes = newLanes(call, scope, limits, mode);
  // Asked for each lane with its resolved limits, because a lane may bring its own. One lane that
  // cannot end refuses the whole game.
  if (!lanes.every((lane) => canEnd(rules.finishRule, lane))) fields.refuse('shot_limit', 'no limit');
  return {
    id: world.newId('gam'),
    organizationId: scope.organizationId,
    locationId: scope.locationId,
    clientRequestId,
    title: fields.optionalText('title', { max: 190 }),
    gameModeId: mode?.id,
    ...laneLimits({}, limits, mode),
    ...rules,
    price: priceOf(fields),
    createdAt: call.now,
    createdBy: signedIn(call).id,
    status: 'created',
    pauseAccumulatedMs: 0,
    lanes,
    adjustments: [],
  };
}

/**
 * No id means a game without a mode, while an id that is not in the list is refused with 404.
 */
function findMode(id: string | undefined): SimGameMode | undefined {
  if (id === undefined) return undefined;
  return (
    gameModes.find((mode) => mode.id === id) ?? refuse(404, 'game_mode_not_found', 'Режим игры не найден.', { id })
  );
}

/**
 * Reads the limits of the whole request and, given a lane's fields, those of that lane, with the
 * same bounds.
 */
export function limitsOf(fields: Fields): Limits {
  return {
    shotLimit: fields.optionalInt('shot_limit', { min: 1, max: 1_000_000 }),
    timeLimitMs: fields.optionalInt('time_limit_ms', { min: 100, max: 86_400_000 }),
  };
}

/**
 * The whole `finance` object may be absent, but once sent it needs both amount and currency. An
 * amount of 0 is allowed.
 */
export function priceOf(fields: Fields): Price | undefined {
  const finance = fields.optionalObject('finance');
  return (
    finance && {
      amountMinor: finance.int('price_amount_minor', { min: 0, max: 1e12 }),
      currency: finance.text('currency', { pattern: /^[A-Z]{3}$/ }),
    }
  );
}

/**
 * Works in two passes, since numbering needs the whole list with the numbers that were asked for.
 * By the second pass all boards have been accepted; players are checked during it.
 */
function newLanes(call: Call, scope: Scope, limits: Limits, mode?: SimGameMode): SimLane[] {
  const asked = call.fields.objects('lanes', { min: 1, max: 100 }).map((fields) => ({
    fields,
    device: readyDevice(call, scope, fields.id('device_id')),
    askedNumber: laneNumberOf(fields),
  }));
  const lanes = numbered(asked).map(({ fields, device, laneNumber }) => ({
    id: call.world.newId('lan'),
    laneNumber,
    ...laneDevice(device),
    ...lanePlayer(call, scope, fields),
    ...laneLimits(limitsOf(fields), limits, mode),
    shotsCount: 0,
    hitsCount: 0,
    scoreTotal: 0,
  }));
  requireDistinctLanes(call.fields, lanes);
  return lanes;
}

/**
 * An absent number stays undefined and is left to `numbered`.
 */
export const laneNumberOf = (lane: Fields) => lane.optionalInt('lane_number', { min: 1, max: 10_000 });

export function requireDistinctLanes(fields: Fields, lanes: readonly SimLane[]): void {
  // A set drops repeats, so a smaller size shows one: boards A, B, A make a set of 2 for 3 lanes.
  if (new Set(lanes.map((lane) => lane.deviceId)).size < lanes.length) fields.refuse('lanes', 'repeated device');
  if (new Set(lanes.map((lane) => lane.laneNumber)).size < lanes.length) fields.refuse('lanes', 'repeated number');
}

/** Only a start decides about boards that are in another game: that one may end before. */
function readyDevice(call: Call, scope: Scope, id: string): SimDevice {
  const device = findDevice(call, id);
  // Both must match: a board of the same organisation at another location is refused too.
  const here = device.organizationId === scope.organizationId && device.locationId === scope.locationId;
  if (!here) refuse(409, 'device_not_bound_here', 'Привод не привязан к этой точке.', { device_id: id });
  // The reasons come weightiest first, so `find` gives the one to report. A board that is in a
  // game and in maintenance is refused for maintenance; one that is only in a game passes.
  const reason = readinessReasons(call.world, device).find(({ code }) => code !== 'device_busy');
  if (reason) refuse(409, reason.code, reason.message, { device_id: id });
  return device;
}

function findDevice(call: Call, id: string): SimDevice {
  return call.world.devices.get(id) ?? refuse(404, 'device_not_found', 'Привод не найден.', { device_id: id });
}

/**
 * Copies, so renaming the board later does not change the lanes of existing games.
 */
function laneDevice(device: SimDevice) {
  return { deviceId: device.id, serialNumber: device.serialNumber, deviceName: device.displayName };
}

function lanePlayer(call: Call, scope: Scope, lane: Fields) {
  const playerId = lane.optionalId('player_id');
  const player = playerId === undefined ? undefined : call.world.players.get(playerId);
  // An unknown player and one of another organisation get the same answer, so the caller cannot
  // tell that the id exists elsewhere. A lane without a player id passes and may still carry a
  // label.
  if (playerId !== undefined && player?.organizationId !== scope.organizationId)
    refuse(404, 'player_not_found', 'Игрок не найден.', { player_id: playerId });
  return {
    playerId,
    playerName: player?.displayName,
    playerLabel: lane.optionalText('player_label', { max: 190 }),
  };
}
