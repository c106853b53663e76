import { isUnreachable, type JsonObject, RangeApiException, refusal } from '@/core/api';
import { logFailure } from '@/core/log';
import { floorToMs, type Instant } from '@/core/time/instant';
import type { GameOutbox, QueuedTransition } from '../collaborators';
import type { GameRuntime } from '../game-runtime';

/** One step in the life of a game that the server has to learn of. */
export interface GameTransition {
  readonly action: 'game.pause' | 'game.resume' | 'game.finish' | 'game.cancel';
  readonly gameId: string;
  /** Lets the server recognise a repeat. */
  readonly clientEventId: string;
  readonly reason?: string;
  readonly payload?: JsonObject;
}

/** Records a pause or a resume where the game lives: on this console, or on the server, at once or later. */
export async function recordTransition(
  game: GameRuntime,
  { at, ...transition }: GameTransition & { readonly action: 'game.pause' | 'game.resume'; readonly at: Instant },
): Promise<void> {
  const { operations, offlineGameGateway } = game.collaborators;
  const { action, gameId } = transition;
  const isPause = action === 'game.pause';
  if (offlineGameGateway?.ownsGame(gameId)) {
    await (isPause ? offlineGameGateway.pauseGame({ gameId, at }) : offlineGameGateway.resumeGame({ gameId, at }));
    return;
  }
  // The end waits in the queue, and the server would refuse whatever comes after it.
  if (game.isEnding) return;
  if (!operations.canPerformServerMutations || (await hasPendingTransition(game, gameId))) {
    await queueTransition(game, transition);
    return;
  }
  try {
    await game.server<unknown>(() => (isPause ? operations.pauseGame(transition) : operations.resumeGame(transition)));
  } catch (error) {
    if (isUndecided(error)) await queueTransition(game, transition);
    // The guns are blocked, whatever the server says of it. It takes the next resume of a running game.
    else if (isPause) logFailure('tell the server of a pause', error);
    else throw error;
  }
}

/** The server is behind: what is sent directly now would overtake what waits. */
export async function hasPendingTransition(game: GameRuntime, gameId: string): Promise<boolean> {
  return (await game.records.outbox?.hasPendingTransition({ ...game.collaborators.operations.scope, gameId })) === true;
}

/** Completes when the transition is on disk; it reaches the server in the order of its game. */
export function queueTransition(game: GameRuntime, transition: GameTransition) {
  return requireOutbox(game).enqueueRequest(queuedTransition(game, transition));
}

export function queuedTransition(
  game: GameRuntime,
  { action, gameId, clientEventId, reason, payload }: GameTransition,
): QueuedTransition {
  return {
    action,
    clientId: clientEventId,
    eventAt: floorToMs(game.now()),
    body: {
      ...game.collaborators.operations.scope.toParameters(),
      game_id: gameId,
      client_event_id: clientEventId,
      ...(reason !== undefined && { reason }),
      ...(payload !== undefined && { payload }),
    },
  };
}

function requireOutbox({ records: { outbox } }: GameRuntime): GameOutbox {
  if (outbox) return outbox;
  throw refusal('local_queue_unavailable', 'Локальная очередь недоступна.');
}

/**
 * The server has not refused the transition: it was out of reach, failed itself, or another operation of the console
 * kept the request from being sent. The boards are blocked by now, so the game must not hang on it.
 */
function isUndecided(error: unknown): boolean {
  if (isUnreachable(error)) return true;
  if (!(error instanceof RangeApiException)) return false;
  return error.code === 'operation_in_progress' || (error.statusCode ?? 0) >= 500;
}
