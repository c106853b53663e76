/*
 * Creates, changes and reads the location's games, and keeps the shared list in step with the
 * server's answers. Creating and changing need the operator's right, reading only a visible
 * location. The list is touched after the server has answered, so a failed request leaves it as it
 * was.
 */
import type { Work } from '@/core/async';
import { logFailure } from '@/core/log';
import type {
  RangeGameCreateResult,
  RangeGameDetail,
  RangeGameDraft,
  RangeGameMutationResult,
} from '@/features/range/domain';
import type { OperationsContext } from './context';

export async function createGame(context: OperationsContext, draft: RangeGameDraft): Promise<RangeGameCreateResult> {
  const { access, server, scope, games } = context;
  access.requireOperator();
  const created = await server.createGame(scope, draft);
  try {
    games.showFirst(await server.listGames(scope));
  } catch (error) {
    // The game exists: a list that is late must not look like a failed creation.
    logFailure('refresh games after creating one', error);
  }
  return created;
}

/** The server decides whether the game may change in this way. */
export async function changeGame(
  { access, games }: OperationsContext,
  change: Work<RangeGameMutationResult>,
): Promise<RangeGameMutationResult> {
  access.requireOperator();
  const result = await change();
  games.apply(result);
  return result;
}

export async function loadMoreGames({ access, server, scope, games }: OperationsContext): Promise<void> {
  access.requireVisibleLocation();
  // `nextOffset` counts what the server sent, not what is shown: a page at offset 20 with 20 games
  // makes it 40, even if some were dropped as duplicates.
  games.append(await server.listGames(scope, { offset: games.nextOffset }));
}

export async function gameDetail(
  { access, server, scope }: OperationsContext,
  gameId: string,
): Promise<RangeGameDetail> {
  access.requireVisibleLocation();
  return server.gameDetail(scope, gameId);
}
