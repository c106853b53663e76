import { logFailure, unawaited } from '@/core/log';
import { isConfirmedZero } from '@/features/devices/domain';
import type { RangeGameDraft } from '@/features/range/domain';
import { clearCorrectionWindow } from '../correction-window';
import { boardsOf, stopBoards } from '../game-boards';
import type { GameContext, LaunchConfiguration } from '../game-runtime';
import { detailWithStatus } from '../play/detail-with-status';
import { finishSourceShotCaptures } from '../shots/captures';
import { abandonCaptures, forgetActiveGame, forgetStoredGame, trySaveActiveGameSnapshot } from '../stored-game';
import {
  cancelOnServer,
  forgetAskedStart,
  mayHaveBeenCreated,
  startRollback,
  tryCancelAskedStart,
} from './cut-off-start';
import { dropGame } from './launch';

/** How far a start came before it failed. */
export interface StartProgress {
  /** Only the boards of this start may be stopped: all others can belong to running games. */
  launch?: LaunchConfiguration;
  gameId?: string;
  /** The server was asked for a game; without an answer it may exist. */
  createAsked?: boolean;
  serverStarted?: boolean;
  mayBeArmed?: boolean;
}

export async function rollBackOnlineStart(
  game: GameContext,
  {
    progress,
    draft,
    error,
    stopsBoards,
  }: {
    readonly progress: StartProgress;
    readonly draft: RangeGameDraft;
    readonly error: unknown;
    readonly stopsBoards: boolean;
  },
): Promise<void> {
  await blockLaunchedBoards(game, {
    launch: stopsBoards ? progress.launch : undefined,
    recoveryReason: 'start_rollback_pending',
  });
  if (progress.gameId !== undefined) {
    await cancelOnServer(game, progress.gameId);
    await forgetStartedGame(game, progress);
  }
  if (progress.createAsked) {
    const isUnanswered = progress.gameId === undefined && mayHaveBeenCreated(error);
    await (isUnanswered ? tryCancelAskedStart(game, draft) : forgetAskedStart(game));
  }
  dropGame(game);
}

export async function rollBackOfflineStart(game: GameContext, progress: StartProgress): Promise<void> {
  const { launch, gameId } = progress;
  await blockLaunchedBoards(game, { launch, recoveryReason: 'offline_start_rollback_pending' });
  if (gameId !== undefined) {
    try {
      await game.collaborators.offlineGameGateway?.cancelPreparedGame({
        gameId,
        at: game.now(),
        reason: startRollback,
      });
    } finally {
      await forgetStartedGame(game, progress);
    }
  }
  dropGame(game);
}

/** Fails, and leaves the game to the recovery, when shots could already be fired and the boards cannot be closed. */
async function blockLaunchedBoards(
  game: GameContext,
  { launch, recoveryReason }: { readonly launch: LaunchConfiguration | undefined; readonly recoveryReason: string },
): Promise<void> {
  const { sourceShots } = game;
  clearCorrectionWindow(game);
  if (launch && sourceShots.prepared) {
    try {
      await stopBoards(game, boardsOf(launch), { confirmed: true });
      await finishSourceShotCaptures(game);
    } catch (error) {
      game.recoveryPending(recoveryReason);
      throw error;
    }
    return;
  }
  if (launch) await stopBoards(game, boardsOf(launch), { confirmed: false });
  if (sourceShots.active) await tryReadShots(game);
  abandonCaptures(game);
}

/** A board may have been armed, and shot, while its answer was lost or another board gave none. */
async function tryReadShots(game: GameContext): Promise<void> {
  try {
    await finishSourceShotCaptures(game);
  } catch (error) {
    logFailure('read the shots of a failed start', error);
  }
}

/** While a board may still be armed the next run of the console has to find the game, and blocks the board then. */
async function forgetStartedGame(game: GameContext, { launch, mayBeArmed }: StartProgress): Promise<void> {
  const armed = new Set(launch && mayBeArmed ? boardsOf(launch) : []);
  const dropBlocked = () => {
    for (const bleId of armed) if (isConfirmedZero(game.board(bleId))) armed.delete(bleId);
    return armed.size === 0;
  };
  const detail = game.activeGame;
  if (dropBlocked() || !detail) return forgetActiveGame(game);
  await trySaveActiveGameSnapshot(game, detailWithStatus(detail, 'cancelled'));
  game.startLeftToFleet = detail.game.id;
  const leave = game.collaborators.fleet.listen(() => {
    if (!dropBlocked()) return;
    leave();
    unawaited(forgetStoredGame(game, detail.game.id), 'forget a failed start');
  });
}
