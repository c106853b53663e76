import { isUnreachable, RangeApiException } from '@/core/api';
import { logFailure } from '@/core/log';
import type { RangeGameDraft } from '@/features/range/domain';
import { queueTransition } from '../end/record-transition';
import type { GameContext } from '../game-runtime';
import { mayHaveBeenArmed } from '../restore/restored-captures';
import { notifyLocalGameQueued } from '../shots/shot-telemetry';
import { forgetActiveGame } from '../stored-game';

/*
 * The page can be left, or the server fall silent, at any step of a start. A paid game that nobody plays must not stay
 * behind, so whoever comes next ends it.
 */

export const startRollback = 'client_start_rollback';

// --- The server was asked for a game and did not answer

/** The request is kept apart from the games that are played: they must not hide it. */
function requestKey({ collaborators: { ownershipKey } }: GameContext): string | undefined {
  return ownershipKey && `${ownershipKey}:start`;
}

export async function rememberAskedStart(game: GameContext, draft: RangeGameDraft): Promise<void> {
  const key = requestKey(game);
  if (key !== undefined) await game.collaborators.activeGameStore.saveDraft(key, draft);
}

export async function forgetAskedStart(game: GameContext): Promise<void> {
  const key = requestKey(game);
  if (key !== undefined) await game.collaborators.activeGameStore.clear(key);
}

/** The same request gives the game, if there is one. Fails while that is not known. */
export async function cancelAskedStart(game: GameContext, known?: RangeGameDraft): Promise<void> {
  const { activeGameStore, operations, ownershipKey } = game.collaborators;
  const key = requestKey(game);
  const draft = known ?? (key === undefined ? undefined : await activeGameStore.loadDraft(key));
  if (!draft) return;
  try {
    const { gameId } = await game.server(() => operations.createGame(draft));
    const isStored = ownershipKey !== undefined && (await activeGameStore.load(ownershipKey)) === gameId;
    if (!isStored) await cancelOnServer(game, gameId);
  } catch (error) {
    if (mayHaveBeenCreated(error) || isBusy(error)) throw error;
  }
  await forgetAskedStart(game);
}

/** While the server is away the request waits for the next restore or start. */
export async function tryCancelAskedStart(game: GameContext, draft?: RangeGameDraft): Promise<void> {
  try {
    await cancelAskedStart(game, draft);
  } catch (error) {
    logFailure('find the game of a start without an answer', error);
  }
}

export function mayHaveBeenCreated(error: unknown): boolean {
  return isUnreachable(error) || (error instanceof RangeApiException && (error.statusCode ?? 0) >= 500);
}

function isBusy(error: unknown): boolean {
  return error instanceof RangeApiException && error.code === 'operation_in_progress';
}

// --- The game is known, its boards were never armed

export async function cancelStoredStart(game: GameContext): Promise<void> {
  const { ownershipKey, activeGameStore } = game.collaborators;
  const gameId = ownershipKey === undefined ? undefined : await activeGameStore.load(ownershipKey);
  if (gameId === undefined || gameId === game.startLeftToFleet || game.ownsOffline(gameId)) return;
  if (await mayHaveBeenArmed(game, gameId)) throw gameNotTakenBack();
  await cancelUnarmedStart(game, gameId);
}

/** Its boards are blocked, and nobody has played or pays. */
export async function cancelUnarmedStart(game: GameContext, gameId: string): Promise<void> {
  if (game.ownsOffline(gameId)) {
    const end = { gameId, at: game.now(), reason: startRollback };
    await game.collaborators.offlineGameGateway?.cancelPreparedGame(end);
    notifyLocalGameQueued(game);
  } else {
    await cancelOnServer(game, gameId);
  }
  await forgetActiveGame(game);
}

function gameNotTakenBack(): RangeApiException {
  return new RangeApiException({
    code: 'active_game_exists',
    message: 'Найден незавершённый запуск. Отмените игру перед созданием новой.',
    statusCode: 409,
  });
}

/** What cannot be cancelled now waits in the queue. */
export async function cancelOnServer(game: GameContext, gameId: string): Promise<void> {
  const { operations } = game.collaborators;
  const cancel = { gameId, clientEventId: game.ids.nextEventId(), payload: { reason: startRollback } };
  try {
    if (operations.canPerformServerMutations) {
      await game.server(() => operations.cancelGame(cancel));
      return;
    }
  } catch (error) {
    if (isEndedAlready(error)) return;
  }
  try {
    await queueTransition(game, { action: 'game.cancel', ...cancel });
  } catch (error) {
    logFailure('queue the cancel of a failed start', error);
  }
}

function isEndedAlready(error: unknown): boolean {
  return error instanceof RangeApiException && ['invalid_game_state', 'game_not_found'].includes(error.code);
}
