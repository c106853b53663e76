import type { DeliveryRules } from '@/core/sync/requests';

export const gameTransitions = ['game.pause', 'game.resume', 'game.finish', 'game.cancel'];

/** The entries of a game stay in their order; so do those of a place, by action, that belong to no game. */
export const deliveryRules: DeliveryRules = {
  streamOf({ action, body }) {
    const { organization_id, location_id, game_id } = body;
    return JSON.stringify([organization_id, location_id, game_id ?? action]);
  },

  listOf(action) {
    if (!action.endsWith('.batch')) return undefined;
    return action === 'target.command.batch' ? 'commands' : 'events';
  },

  isAwaited: (action) => gameTransitions.includes(action),

  /** The server learns of a game that was played without it only when that game has ended and was handed over. */
  isPremature(errorCode, { game_id: gameId }) {
    return errorCode === 'game_not_found' && typeof gameId === 'string' && gameId.startsWith('cgm_');
  },
};
