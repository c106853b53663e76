import { useEffect } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import type { GameProfilesController } from '../application/game-profiles-controller';

/** For a list that opens: somebody may have changed a price since the server was last asked. */
export function useGamesForSale(games: GameProfilesController): GameProfilesController {
  useEffect(() => unawaited(games.refreshFromServer(), 'ask for the prices of the games'), [games]);
  return useNotifier(games);
}
