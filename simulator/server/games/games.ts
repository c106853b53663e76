/*
 * Answers the game, mode and player actions and moves a game from created through running and
 * paused to finished or cancelled. Every such move goes through one path, which finds the game,
 * answers a repeated client event id without running the change again, and logs what was changed.
 * Each change checks the state before it touches the game, so a refusal leaves the game as it was.
 * Paused time is settled on resuming or at the end, whichever comes first.
 */
import { isInGame } from '../devices/readiness';
import { type Actions, audit, type Call, once, page, refuse, requireRight, stamp } from '../kernel';
import { adjustmentJson, gameJson, gameModeJson, laneJson, playerJson } from './game-answers';
import { createGame } from './game-create';
import { gameToGoOn, hasEnded } from './game-lookup';
import { gameModes } from './game-modes';
import type { SimGame } from './game-records';

export const gamesActions: Actions = {
  'game.list': listGames,
  'game.detail': (call) => gameDetail(call, gameToGoOn(call, 'view').game),
  'game.create': createGame,
  'game.start': (call) => transition(call, start),
  'game.pause': (call) => transition(call, pause),
  'game.resume': (call) => transition(call, resume),
  'game.finish': (call) => transition(call, finish),
  'game.cancel': (call) => transition(call, cancel),
  'gameMode.list': (call) => {
    requireRight(call, 'view');
    return { game_modes: gameModes.map(gameModeJson) };
  },
  'player.list': (call) => {
    const { organizationId } = requireRight(call, 'view');
    const players = [...call.world.players.values()].filter((player) => player.organizationId === organizationId);
    return { players: page(call, players).rows.map(playerJson) };
  },
};

function listGames(call: Call): object {
  const { locationId } = requireRight(call, 'view');
  // Newest first. Games made at the same instant fall back to descending ids, so that the order
  // stays the same from page to page.
  const games = [...call.world.games.values()]
    .filter((game) => game.locationId === locationId)
    .sort((a, b) => b.createdAt - a.createdAt || (a.id < b.id ? 1 : -1));
  const { rows, pagination } = page(call, games);
  return { pagination, games: rows.map((game) => gameJson(call.world, game)) };
}

function gameDetail({ world }: Call, game: SimGame): object {
  return {
    game: gameJson(world, game),
    lanes: game.lanes.map((lane) => laneJson(game, lane)),
    limit_allowance_adjustments: game.adjustments.map((one) => adjustmentJson(world, game, one)),
  };
}

// --- Transitions --------------------------------------------------------------------------------

/** Changes the game and gives what the audit log says of it; nothing when the game already was in that state. */
type Transition = (call: Call, game: SimGame) => object | undefined;

function transition(call: Call, change: Transition): object {
  const { scope, game } = gameToGoOn(call, 'operateGames');
  return once(call, scope.organizationId, call.fields.clientId('client_event_id'), () => {
    const payload = change(call, game);
    // An empty object passes this test, so start, pause and resume are logged although they have
    // no details. Only undefined skips the entry, and the answer below is given either way.
    if (payload) {
      const { organizationId, locationId } = scope;
      audit(call, { action: call.action, organizationId, locationId, entity: { type: 'game', id: game.id }, payload });
    }
    return { game: { id: game.id, status: game.status, started_at: stamp(game.startedAt) } };
  });
}

/**
 * With no allowed states it refuses whatever the state is.
 */
function requireStatus(game: SimGame, ...allowed: readonly SimGame['status'][]): void {
  if (!allowed.includes(game.status))
    refuse(409, 'invalid_game_state', 'Действие недоступно в текущем состоянии игры.', { status: game.status });
}

/** The game runs at once; its start lies ahead by the countdown, which the console counts itself. */
function start(call: Call, game: SimGame): object {
  requireStatus(game, 'created');
  if (game.lanes.some((lane) => isInGame(call.world, lane.deviceId, game.id)))
    refuse(409, 'device_busy', 'Привод участвует в другой игре.');
  game.status = 'running';
  game.startedAt = call.now + game.countdownMs;
  game.startedBy = call.user?.id;
  return {};
}

function pause(call: Call, game: SimGame): object | undefined {
  requireStatus(game, 'running', 'paused');
  // A repeated pause must leave pausedAt alone. Paused at 0 s, again at 60 s and resumed then, the
  // game has been paused for 60 s; setting it anew would lose them.
  if (game.status === 'paused') return undefined;
  game.status = 'paused';
  game.pausedAt = call.now;
  return {};
}

function resume(call: Call, game: SimGame): object | undefined {
  requireStatus(game, 'running', 'paused');
  if (game.status === 'running') return undefined;
  endPause(call, game);
  game.status = 'running';
  return {};
}

function finish(call: Call, game: SimGame): object {
  requireStatus(game, 'running', 'paused');
  return end(call, game, 'finished', call.fields.text('reason', { max: 50 }));
}

function cancel(call: Call, game: SimGame): object {
  // Called without states, so it refuses every ended game. Unlike finish, a cancel is also open to
  // a game that was only created.
  if (hasEnded(game)) requireStatus(game);
  const reason = call.fields.optionalObject('payload')?.optionalText('reason', { min: 1, max: 50 });
  return end(call, game, 'cancelled', reason ?? 'cancelled');
}

function end(call: Call, game: SimGame, status: 'finished' | 'cancelled', reason: string): object {
  // A game may end while paused; its last pause is added here before the end is recorded.
  endPause(call, game);
  game.status = status;
  game.endedAt = call.now;
  game.endedBy = call.user?.id;
  game.endReason = reason;
  return { reason };
}

function endPause(call: Call, game: SimGame): void {
  if (game.pausedAt === undefined) return;
  // The sum grows over several pauses and never shrinks, even if the clock was set back meanwhile.
  // Clearing pausedAt keeps the same pause from being added twice.
  game.pauseAccumulatedMs += Math.max(0, call.now - game.pausedAt);
  game.pausedAt = undefined;
}
