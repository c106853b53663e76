import { isAccessRefused, RangeApiException } from '@/core/api';
import { logFailure } from '@/core/log';
import { concernsAllEntries, verdictOf } from '@/core/sync/refusals';
import type { RangeGameDraft } from '@/features/range/domain';
import { forgetGame } from '../end/leave-game';
import { queueTransition } from '../end/record-transition';
import type { GameRuntime } from '../game-runtime';
import { mayHaveBeenArmed } from '../restore/restored-captures';
import { refuseStart } from './start-refusals';

/*
 * The page can be left, or the server fall silent, at any step of a start. A paid game that nobody plays must not stay
 * behind, so whoever comes next ends it.
 */

export const startRollback = 'client_start_rollback';

// --- The server was asked for a game and did not answer

/** The same request gives the game, if there is one. Fails while that is not known. */
export async function cancelAskedStart(game: GameRuntime, known?: RangeGameDraft): Promise<void> {
  const { stored } = game;
  const draft = known ?? (await stored.asked.load());
  if (!draft) return;
  try {
    const { gameId } = await game.server(() => game.collaborators.operations.createGame(draft));
    const isOther = (await stored.loadGameId()) !== gameId;
    if (isOther && !(await cancelOnServer(game, gameId))) return;
  } catch (error) {
    if (mayHaveBeenCreated(error)) throw error;
  }
  await stored.asked.forget();
}

/** While the server is away the request waits for the next restore or start. */
export async function tryCancelAskedStart(game: GameRuntime, draft?: RangeGameDraft): Promise<void> {
  try {
    await cancelAskedStart(game, draft);
  } catch (error) {
    logFailure('find the game of a start without an answer', error);
  }
}

/** Only a refusal of the game itself says that there is none: the session may have ended, or somebody else answered. */
export function mayHaveBeenCreated(error: unknown): boolean {
  if (!(error instanceof RangeApiException) || verdictOf(error) !== 'refused') return true;
  return error.code === 'operation_in_progress' || concernsAllEntries(error.code);
}

// --- The game is known, its boards were never armed

export async function cancelStoredStart(game: GameRuntime): Promise<void> {
  const gameId = await game.stored.loadGameId();
  if (gameId === undefined || game.stored.isLeftToFleet(gameId) || game.records.isLocal(gameId)) return;
  if (await mayHaveBeenArmed(game, gameId)) throw refuseStart('startNotTakenBack');
  await cancelUnarmedStart(game, gameId);
}

/** Its boards are blocked, and nobody has played or pays. */
export async function cancelUnarmedStart(game: GameRuntime, gameId: string): Promise<void> {
  if (game.records.isLocal(gameId)) {
    const end = { gameId, at: game.now(), reason: startRollback };
    await game.collaborators.offlineGameGateway?.cancelPreparedGame(end);
    game.records.announceLocal();
  } else {
    await cancelOnServer(game, gameId);
  }
  await forgetGame(game);
}

/** What cannot be cancelled now waits in the queue. False: not even that was possible. */
export async function cancelOnServer(
  game: GameRuntime,
  gameId: string,
  { isServerAway = false } = {},
): Promise<boolean> {
  const { operations } = game.collaborators;
  const cancel = { gameId, clientEventId: game.ids.nextEventId(), payload: { reason: startRollback } };
  try {
    if (operations.canPerformServerMutations && !isServerAway) {
      await game.server(() => operations.cancelGame(cancel));
      return true;
    }
  } catch (error) {
    if (isEndedAlready(error)) return true;
    // The queue would be refused, too. Whoever may play here next cancels it.
    if (isAccessRefused(error)) return false;
  }
  try {
    await queueTransition(game, { action: 'game.cancel', ...cancel });
    return true;
  } catch (error) {
    logFailure('queue the cancel of a failed start', error);
    return false;
  }
}

function isEndedAlready(error: unknown): boolean {
  return error instanceof RangeApiException && ['invalid_game_state', 'game_not_found'].includes(error.code);
}
