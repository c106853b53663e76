import { logFailure, unawaited } from '@/core/log';
import { GameStatus, type RangeGameDetail } from '@/features/range/domain';
import { ensureBoardsLocked } from '../game-boards';
import type { GameContext } from '../game-runtime';
import { withPauseRequested } from '../play/pause-request';
import { refreshActiveGameScoreboard } from '../play/scoreboard';
import { closeSourceShots } from '../shots/close-source-shots';
import { sourceShotExhaustionProven } from '../shots/exhausted-tail';
import { flushShotTelemetry } from '../shots/telemetry-flush';
import { persistCurrentBoardLimitsForResume, persistKnownBoardLimits } from '../stored-game';
import { leaveGame } from './leave-game';
import { type GameEnd, recordEnd } from './record-end';

/** Who ends the game decides what may be lost with it. */
type EndedBy =
  /** Goes on without shots that a board has forgotten: there must always be a way to end a game. */
  | 'operator'
  /** The limits ran out: shots that a board has forgotten are made up where their number is certain. */
  | 'limits'
  /** A restored game that ran out, or whose end had begun. */
  | 'restore'
  /** The game was stopped, and is complete. */
  | 'recovery';

export function finish(game: GameContext, reason: string): Promise<void> {
  return scheduleEnd(game, { status: 'finished', reason }, 'operator');
}

/** The game did not take place. */
export function cancel(game: GameContext, reason: string): Promise<void> {
  return scheduleEnd(game, { status: 'cancelled', reason }, 'operator');
}

export function finishAutomatically(game: GameContext, reason: string): Promise<void> {
  return scheduleEnd(game, { status: 'finished', reason }, 'limits');
}

async function scheduleEnd(game: GameContext, end: GameEnd, by: EndedBy): Promise<void> {
  if (by === 'operator') game.automaticFinish.failed = false;
  await withPauseRequested(game, () => game.operations.schedule(() => endGame(game, end, by)));
  const isFinishedDuel = game.phase === 'finished' && (game.activeGame?.lanes.length ?? 0) > 1;
  if (end.status === 'finished' && isFinishedDuel) {
    unawaited(refreshActiveGameScoreboard(game), 'load the final score of a duel');
  }
}

/** Blocks the boards, stores every shot, and only then records the end. Runs inside an operation. */
export async function endGame(game: GameContext, end: GameEnd, by: EndedBy = 'recovery'): Promise<void> {
  // A game that is stopped because its person was signed out has nobody with rights any more.
  if (by === 'operator' || by === 'limits') game.requireCanOperateGames();
  const detail = game.requireActiveGame();
  const proven = by === 'limits' && sourceShotExhaustionProven(game, detail);
  await game.exclusive(async () => {
    const phaseBefore = game.phase;
    game.phase = 'finishing';
    game.notify();
    try {
      await markStopping(game, detail.game.id);
      await closeGame(game, { proven, mayLoseShots: by === 'operator' });
      const hasResult = end.status === 'cancelled' || (await wasPlayed(game, detail, by));
      await leaveGame(game, await recordEnd(game, detail, hasResult ? end : neverStarted));
    } catch (error) {
      game.phase = phaseBefore;
      game.notify();
      throw error;
    }
  });
}

/** Nobody pays for a game that the console was ended in the middle of starting. */
const neverStarted: GameEnd = { status: 'cancelled', reason: 'recovered_incomplete_start' };

/** Limits run out by shooting only: without a shot the boards were never armed. */
async function wasPlayed(game: GameContext, { game: { id, status } }: RangeGameDetail, by: EndedBy): Promise<boolean> {
  if (GameStatus.isBeforeStart(status)) return false;
  return by === 'operator' || by === 'recovery' || (await game.recorder?.hasShots(id)) === true;
}

/** From now on a restart ends the local game instead of going on with it. */
async function markStopping(game: GameContext, gameId: string): Promise<void> {
  if (!game.ownsOffline(gameId)) return;
  await game.collaborators.offlineGameGateway?.markStopping(gameId);
  game.endingGameId = gameId;
}

/** Nothing is fired any more, and everything that was fired is stored. */
export async function closeGame(
  game: GameContext,
  { proven, mayLoseShots }: { readonly proven: boolean; readonly mayLoseShots: boolean },
): Promise<void> {
  if (proven) {
    await persistCurrentBoardLimitsForResume(game);
    await flushShotTelemetry(game);
  } else {
    // When the end fails the game may still be paused and go on.
    unawaited(persistKnownBoardLimits(game), 'keep what the boards have left');
  }
  await ensureBoardsLocked(game);
  await closeSourceShots(game, { proven, mayLoseShots });
  await flushShotTelemetry(game);
  await tellCaptureClosed(game);
}

/** The targets' evidence is a help to the shots, never a condition for them. */
async function tellCaptureClosed(game: GameContext): Promise<void> {
  const { markTargetSourceCaptureClosed, ownershipKey: shotOwnershipKey } = game.collaborators;
  if (shotOwnershipKey === undefined) return;
  const { id: gameId } = game.requireActiveGame().game;
  try {
    await markTargetSourceCaptureClosed({ gameId, shotOwnershipKey, closedAtUtc: game.now() });
  } catch (error) {
    logFailure('close the evidence of a game', error);
  }
}
