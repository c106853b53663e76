/*
 * Brings a stored game back into play after a restart, or ends it when it can no longer go on. A
 * restore looks up the stored game id, picks the stored snapshot or the server's detail as its
 * source, adopts that detail into the shared runtime and only then decides between going on,
 * pausing, finishing and cleaning up. The order matters, because the decision reads boards,
 * captures, correction and remaining limits that the earlier steps have put in place. A game that
 * is already open here is only checked for an end recorded on the server.
 */
import { mayUseStoredGame, RangeApiException, refusal } from '@/core/api';
import { isHalfExhausted } from '@/features/devices/domain';
import { GameStatus, type RangeGameDetail, type RangeGameDraft } from '@/features/range/domain';
import { closeGame } from '../end/finish';
import { leaveGame } from '../end/leave-game';
import { loadEndedGame } from '../end/record-end';
import { hasPendingTransition } from '../end/record-transition';
import type { GameRuntime } from '../game-runtime';
import { limitCompletion, storedLimitsCompleteGame } from '../play/lane-completion';
import { type RestoredEnd, stopRule } from '../recovery';
import { cancelUnarmedStart, tryCancelAskedStart } from '../start/cut-off-start';
import { draftMatchesDetail } from '../start/launch';
import { cardText } from '../start/start-refusals';
import { wasArmed } from './damaged-checkpoints';
import { goOn } from './go-on';
import { rememberSessions } from './restored-captures';
import { settleOrRecord, showSettlingFailure } from './restored-end';

/**
 * Takes the game of an earlier run back. Asked again and again, after each reconnect and binding: a game that is
 * being played is left alone unless it has ended elsewhere.
 */
export function restoreActiveGame(game: GameRuntime): Promise<void> {
  return game.recovery.restores.run(async () => {
    // Whatever ran before is over.
    if (game.commands.busy && game.played.isLaunching) return;
    if (isPlayed(game)) return leaveGameEndedElsewhere(game);
    if (isStopped(game)) {
      await leaveGameEndedElsewhere(game);
      return game.background.retryRecovery();
    }
    await game.commands.schedule(
      async () => {
        // Checked again inside the command: the game may have come into play while this one waited
        // its turn.
        if (!isPlayed(game)) await restore(game);
      },
      { waits: true },
    );
  });
}

function isPlayed({ played, recovery }: GameRuntime): boolean {
  const isInPlay = played.phase === 'running' || played.phase === 'paused' || played.phase === 'finishing';
  // A pending recovery outweighs the phase: such a game still counts as not played, so restore
  // takes it up again.
  return played.detail !== undefined && !recovery.isPending && isInPlay;
}

/** This run has stopped it and knows what its players have left; a restart would have to guess. */
function isStopped({ played, recovery }: GameRuntime): boolean {
  return played.detail !== undefined && recovery.reason !== undefined && stopRule(recovery.reason).retry === 'stop';
}

/** Somebody at another console has ended a game whose guns were there. */
export async function leaveGameEndedElsewhere(game: GameRuntime): Promise<void> {
  // Kept as a function because it is asked twice, before the server request and again once the
  // command runs.
  const isOpen = () => isPlayed(game) || isStopped(game);
  const id = isOpen() && game.played.require().game.id;
  if (!id || game.records.isLocal(id) || !game.collaborators.operations.canPerformServerMutations) return;
  const ended = await loadEndedGame(game, id);
  if (!ended) return;
  await game.commands.schedule(
    async () => {
      // The ended game was loaded outside the command, so by now another game may be open, or
      // none.
      if (!isOpen() || game.played.detail?.game.id !== id) return;
      try {
        await game.exclusive(() => closeGame(game, { proven: false, mayLoseShots: false }));
        game.played.take(ended, undefined);
        await leaveGame(game, ended);
      } catch (error) {
        // The cleanup retried after a failure works on the detail held in played, so the ended one
        // goes in first.
        game.played.update(ended);
        showSettlingFailure(game, error, { action: 'cleanup' });
      }
    },
    { waits: true },
  );
}

async function restore(game: GameRuntime): Promise<void> {
  const { operations } = game.collaborators;
  const { stored, played } = game;
  game.correction.reset();
  game.ends.allowAutomatic();
  game.recovery.retrySoon();
  if (!stored.hasPlace) return;
  const mayStart = operations.canOperateGames;
  const gameId = await stored.loadGameId();
  // Without a game id there may still be a start that was asked for and never answered; it can
  // only be cancelled while the server takes changes.
  if (gameId === undefined) {
    if (mayStart && operations.canPerformServerMutations) await tryCancelAskedStart(game);
    return;
  }
  if (stored.isLeftToFleet(gameId)) return;
  // A game whose boards were never armed has nothing to take back. A console that may not operate
  // games leaves it as it is.
  if (!(await wasArmed(game, gameId))) return mayStart ? cancelUnarmedStart(game, gameId) : undefined;
  const state = await stored.restore(gameId);
  // Goes in before the game is judged, since ranOutMeanwhile must not finish a game whose
  // correction is still open.
  game.correction.restore(state?.shotLimitCorrectionDeadlineUtc);
  const draft = await stored.loadDraft();
  // A transition still waiting to be sent means the server's copy lags behind the stored one. The
  // queue is asked last, only for a server game while changes are possible.
  const storeKnowsBetter =
    game.records.isLocal(gameId) || !operations.canPerformServerMutations || (await hasPendingTransition(game, gameId));
  // An unusable snapshot falls through. A local game stored before its start, with no end left to
  // recover, then gets game_not_found from loadServerGame and ends in cleanUpUnknownGame.
  if (storeKnowsBetter && (await restoreSnapshot(game, gameId, draft))) return;
  try {
    await restoreServerGame(game, await loadServerGame(game, gameId), draft);
  } catch (error) {
    if (mayUseStoredGame(error) && (await restoreSnapshot(game, gameId, draft))) return;
    if (!(error instanceof RangeApiException) || error.code !== 'game_not_found') throw error;
    if (await cleanUpUnknownGame(game, gameId, draft)) return;
    // With no snapshot either, the lanes are unknown, so no board can be matched to this game.
    game.clock.stop();
    played.fail('Сервер не нашёл игру, а локального снимка недостаточно для безопасной блокировки платы.');
    throw error;
  }
}

/** The server is never asked for a game that it cannot know. */
function loadServerGame(game: GameRuntime, gameId: string): Promise<RangeGameDetail> {
  if (game.records.isLocal(gameId)) {
    // Takes the form of a server's refusal, so that restore handles both in one catch.
    throw refusal('game_not_found', 'Локальная игра не найдена.', 404);
  }
  return game.server(() => game.collaborators.operations.loadGameDetail(gameId));
}

async function restoreServerGame(
  game: GameRuntime,
  detail: RangeGameDetail,
  draft: RangeGameDraft | undefined,
): Promise<void> {
  await adopt(game, detail, draft);
  const action = actionFor(game, detail);
  if (action) return settleOrRecord(game, detail, { action });
  if (detail.game.status === 'running') {
    await goOn(game, detail);
  } else {
    // Reached when the game is neither ended, paused nor running, such as one the server still
    // holds as not started.
    game.boards.countAsLocked();
    game.clock.stop();
    game.played.take(detail, undefined);
    game.played.fail(cardText('startNotTakenBack'));
  }
  await game.stored.trySaveSnapshot(game.played.detail ?? detail);
}

/** False: there is none, or it was not played yet. One that has ended here may still hold its boards. */
async function restoreSnapshot(game: GameRuntime, gameId: string, draft: RangeGameDraft | undefined): Promise<boolean> {
  const detail = await game.stored.loadSnapshot(gameId);
  // A missing offline gateway counts as no.
  const isLeftEnding =
    detail !== undefined &&
    game.records.isLocal(gameId) &&
    (await game.collaborators.offlineGameGateway?.requiresTerminalRecovery(gameId)) === true;
  if (!detail || (GameStatus.isBeforeStart(detail.game.status) && !isLeftEnding)) return false;
  await adopt(game, detail, draft);
  const action = isLeftEnding ? 'finish' : actionFor(game, detail);
  if (action) await settleOrRecord(game, detail, { action });
  else await goOn(game, detail);
  // Also true when settling failed: settleOrRecord records that for a later try, and the server
  // need not be asked.
  return true;
}

/** The boards may still hold the limits of a game that the server has dropped. */
async function cleanUpUnknownGame(
  game: GameRuntime,
  gameId: string,
  draft: RangeGameDraft | undefined,
): Promise<boolean> {
  const detail = await game.stored.loadSnapshot(gameId);
  if (!detail) return false;
  await adopt(game, detail, draft);
  await settleOrRecord(game, detail, { action: 'cleanup', forgetToIdle: true });
  return true;
}

async function adopt(game: GameRuntime, detail: RangeGameDetail, draft: RangeGameDraft | undefined): Promise<void> {
  // Compared before take replaces the detail. Restoring the same game again keeps what this run
  // already knows of its locks and captures.
  const isAnother = game.played.detail?.game.id !== detail.game.id;
  game.played.take(detail, draftMatchesDetail(draft, detail) ? draft : undefined);
  game.boards.follow();
  if (isAnother) {
    game.boards.countAsLocked(game.stored.state?.boardsLocked === true);
    game.captures.leaveUnread();
  }
  game.clock.synchronize(detail.game);
  // Must come before the clock follows the boards: their counters mean something only once the
  // sessions are known.
  await rememberSessions(game, detail);
  game.clock.followBoards(game.remainders.secondsLeft);
}

/** What has to be done at once. Nothing for a game that goes on. */
function actionFor(game: GameRuntime, detail: RangeGameDetail): RestoredEnd['action'] | undefined {
  const { status } = detail.game;
  if (GameStatus.isTerminal(status)) return 'cleanup';
  if (status === 'paused') return 'pause';
  return status === 'running' && ranOutMeanwhile(game, detail) ? 'finish' : undefined;
}

/** An open time for corrections goes on after a restart, and so does a duel in which one player is done. */
function ranOutMeanwhile(game: GameRuntime, detail: RangeGameDetail): boolean {
  if (game.boards.areLocked || game.correction.isOpen || game.stored.state?.openCorrection) return false;
  // One exhausted lane only raises the question; every lane must be complete to finish. With two
  // lanes, one at zero and one with 5 shots left, the result is false and the game goes on.
  const ranOutByItself = detail.lanes.some(({ deviceId }) => isHalfExhausted(game.boards.of(deviceId)));
  return (
    (ranOutByItself || storedLimitsCompleteGame(game, detail)) &&
    limitCompletion(game, detail, game.remainders.shown).everyLaneComplete
  );
}
