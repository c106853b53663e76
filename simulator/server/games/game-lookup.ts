import { type Call, type Right, refuse, requireRightSince, type Scope, scopeOf } from '../kernel';
import type { ServerWorld } from '../world';
import type { SimGame, SimLane } from './game-records';

/** A game or lane may be named by the local id that it had before its import. */
function serverIdOf(world: ServerWorld, id: string): string {
  return world.localIds.get(id) ?? id;
}

export function findGame(call: Call, scope: Scope, id = call.fields.id('game_id')): SimGame {
  const game = call.world.games.get(serverIdOf(call.world, id));
  const here = game?.organizationId === scope.organizationId && game.locationId === scope.locationId;
  return game && here ? game : refuse(404, 'game_not_found', 'Игра не найдена.');
}

/** The game that a request goes on with. Whoever has lost a right since its beginning may do so. */
export function gameToGoOn(call: Call, right: Right): { readonly scope: Scope; readonly game: SimGame } {
  const scope = scopeOf(call);
  const game = findGame(call, scope);
  requireRightSince(call, right, scope, game.createdAt);
  return { scope, game };
}

export function findLane(world: ServerWorld, game: SimGame, id: string): SimLane | undefined {
  const serverId = serverIdOf(world, id);
  return game.lanes.find((lane) => lane.id === serverId);
}

export function hasEnded(game: SimGame): boolean {
  return game.status === 'finished' || game.status === 'cancelled';
}
