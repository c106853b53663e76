import { isUnreachable, RangeApiException, refusal } from '@/core/api';
import { withTimeout } from '@/core/async';
import { logFailure, unawaited } from '@/core/log';
import { GameStatus, RangeGameDetail, RangeServerGame } from '@/features/range/domain';
import type { GameOutbox } from '../collaborators';
import type { GameRuntime } from '../game-runtime';
import { detailWithStatus } from '../play/detail-with-status';
import { withOwnShots } from '../play/scoreboard';
import type { GameEnd } from '../state/game-ends';
import { type GameTransition, queuedTransition, queueTransition } from './record-transition';

const serverMomentMs = 3000;

/** The server will say the same again: only a person can do something about it. */
export class EndRefused extends RangeApiException {
  constructor(code = 'terminal_transition_failed') {
    super({ code, message: 'Сервер не подтвердил завершение игры. Повторите Stop.', statusCode: 409 });
  }
}

/** Gives the ended game once the end is recorded where the game lives. */
export async function recordEnd(game: GameRuntime, detail: RangeGameDetail, end: GameEnd): Promise<RangeGameDetail> {
  const { offlineGameGateway } = game.collaborators;
  if (offlineGameGateway?.ownsGame(detail.game.id)) {
    const ended = await offlineGameGateway.finishGame({ game: detail, at: game.nowInGame(), ...end });
    game.records.announceLocal();
    return ended;
  }
  const transition = transitionOf(game, detail, end);
  const { outbox } = game.records;
  const answer = outbox
    ? await endThroughQueue(game, outbox, { transition, detail, end })
    : await endDirectly(game, transition);
  if (answer instanceof RangeGameDetail) return answer;
  const ended = detailWithStatus(withOwnShots(game, detail), end.status);
  if (answer === 'later') unawaited(keepMeanwhile(game, ended, end), 'keep an ended game until the server knows');
  return ended;
}

/** What the server says of the end: it knows now, or gets to know later, or the game had ended before. */
type Answer = 'knows' | 'later' | RangeGameDetail;

/** Until then this console alone can tell of it, in the history and the statistics. */
async function keepMeanwhile(game: GameRuntime, detail: RangeGameDetail, { reason }: GameEnd): Promise<void> {
  const { operations, offlineGameGateway } = game.collaborators;
  const endedAt = game.nowInGame();
  const ended = new RangeServerGame({ ...detail.game, endedAt, endReason: reason });
  operations.showEndedGame(ended);
  await offlineGameGateway?.keepEnded(new RangeGameDetail({ ...detail, game: ended }));
}

function transitionOf(game: GameRuntime, detail: RangeGameDetail, { status, reason }: GameEnd): GameTransition {
  const event = { gameId: detail.game.id, clientEventId: game.ids.nextEventId() };
  return status === 'cancelled'
    ? { ...event, action: 'game.cancel', payload: { reason } }
    : { ...event, action: 'game.finish', reason };
}

/**
 * The shots wait in the same queue, so the end cannot arrive before them. On disk it counts: nothing of this game can
 * follow it, and its lanes do not wait for the server.
 */
async function endThroughQueue(
  game: GameRuntime,
  outbox: GameOutbox,
  {
    transition,
    detail,
    end,
  }: { readonly transition: GameTransition; readonly detail: RangeGameDetail; readonly end: GameEnd },
): Promise<Answer> {
  const { gameId } = transition;
  const queued = game.ends.requestOf(transition, () => queuedTransition(game, transition));
  const { id } = await outbox.enqueueRequest(queued);
  game.ends.begin(gameId, end);
  // A restart must not go on with a game of which the server learns the end meanwhile.
  await game.stored.trySaveSnapshot(detailWithStatus(detail, end.status));
  // The next duel on these lanes needs the server to know, so it gets a moment.
  const report = await withTimeout(outbox.synchronize(), serverMomentMs).catch(() => undefined);
  if (!report) return 'later';
  if (report.deliveredIds.has(id) || report.duplicateIds.has(id)) {
    const refusedShots = await outbox.countRefusedShots({ ...game.collaborators.operations.scope, gameId });
    game.played.loseShots(refusedShots, 'server');
    return 'knows';
  }

  const refused = await outbox.findNeedsAttentionRequest(queued);
  if (!refused) return 'later';
  const ended = await loadEndedGame(game, gameId);
  if (ended) {
    await outbox.discardNeedsAttention([refused.id]);
    return ended;
  }
  game.ends.refused(transition);
  await game.stored.trySaveSnapshot(detail);
  throw new EndRefused(refused.lastErrorCode);
}

async function endDirectly(game: GameRuntime, transition: GameTransition): Promise<Answer> {
  const { operations } = game.collaborators;
  if (!operations.canPerformServerMutations) {
    throw refusal(
      'local_queue_unavailable',
      'Локальная очередь статистики недоступна. Повторите завершение после восстановления хранилища.',
    );
  }
  const { reason, ...event } = transition;
  try {
    await game.server<unknown>(() =>
      reason === undefined ? operations.cancelGame(event) : operations.finishGame({ ...event, reason }),
    );
    return 'knows';
  } catch (error) {
    if (isUnreachable(error)) {
      await queueTransition(game, transition);
      return 'later';
    }
    const mayHaveEnded = error instanceof RangeApiException && error.code === 'invalid_game_state';
    const ended = mayHaveEnded ? await loadEndedGame(game, transition.gameId) : undefined;
    if (!ended) throw error;
    return ended;
  }
}

/** The server's game when it has ended there; nothing when it goes on or the server cannot be asked. */
export async function loadEndedGame(game: GameRuntime, gameId: string): Promise<RangeGameDetail | undefined> {
  try {
    // Beside the operator's requests: one of them must not hide that the game is over.
    const detail = await game.server(() => game.collaborators.operations.loadGameDetailInBackground(gameId));
    return GameStatus.isTerminal(detail.game.status) ? detail : undefined;
  } catch (error) {
    logFailure('ask the server whether a game has ended', error);
    return undefined;
  }
}
