import type { Work } from '@/core/async';
import { logFailure, unawaited } from '@/core/log';
import { isConfirmedZero } from '@/features/devices/domain';
import type { RangeGameDraft } from '@/features/range/domain';
import { forgetGame } from '../end/leave-game';
import type { GameRuntime } from '../game-runtime';
import { detailWithStatus } from '../play/detail-with-status';
import { insist } from '../recovery';
import { boardsOf, gunsMayFire, type LaunchConfiguration, stoppedSafely } from '../state/game-boards';
import { cancelOnServer, mayHaveBeenCreated, startRollback, tryCancelAskedStart } from './cut-off-start';
import { dropGame } from './launch';
import { isRefusedDuringStop, StartCalledOff } from './start-refusals';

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

/**
 * The gun of a lane may have been live for a while, and whoever has fired has got his game, whatever became of the last
 * answer. So it is stopped like any other; only one without a shot is taken back. False: nothing was armed. A duel needs
 * both of its guns.
 */
export function stopArmedStart(game: GameRuntime, { launch, mayBeArmed }: StartProgress, error: unknown): boolean {
  if (!mayBeArmed || launch?.lanes.length !== 1) return false;
  game.remainders.keepLaunched(launch);
  const isCalledOff = error instanceof StartCalledOff || isRefusedDuringStop(error);
  game.background.emergencyStop(isCalledOff ? 'start_called_off' : 'start_rollback_pending');
  return true;
}

export async function rollBackOnlineStart(
  game: GameRuntime,
  {
    progress,
    draft,
    error,
    stopsBoards,
    isServerAway,
  }: {
    readonly progress: StartProgress;
    readonly draft: RangeGameDraft;
    readonly error: unknown;
    readonly stopsBoards: boolean;
    /** The game is played without it at once: nobody waits until it can be told. */
    readonly isServerAway: boolean;
  },
): Promise<void> {
  await blockLaunchedBoards(game, stopsBoards ? progress.launch : undefined);
  if (progress.gameId !== undefined) {
    const isCancelled = await cancelOnServer(game, progress.gameId, { isServerAway });
    await forgetStartedGame(game, progress);
    // The next restore or start asks for it once more, and cancels it then.
    await noteAsked(game, isCancelled ? undefined : draft);
  } else if (progress.createAsked && !isServerAway) {
    if (mayHaveBeenCreated(error)) await tryCancelAskedStart(game, draft);
    else await noteAsked(game, undefined);
  }
  dropGame(game);
}

/** Unless the lane was sold again meanwhile. */
function noteAsked(game: GameRuntime, draft: RangeGameDraft | undefined): Promise<void> {
  const { asked } = game.stored;
  const started = game.played.draft;
  return takeBack(game, async () => {
    const { draft: present = started } = game.played;
    if (present === started) await (draft ? asked.remember(draft) : asked.forget());
  });
}

function takeBack(game: GameRuntime, work: Work<unknown>): Promise<void> {
  return insist(work, { what: 'take a start back', isOver: () => game.disposed });
}

export async function rollBackOfflineStart(game: GameRuntime, progress: StartProgress): Promise<void> {
  const { launch, gameId } = progress;
  await blockLaunchedBoards(game, launch);
  if (gameId !== undefined) {
    const end = { gameId, at: game.now(), reason: startRollback };
    // The tablet may be full just now: the lane can be sold all the same.
    game.stored.leaveToFleet(gameId);
    await takeBack(game, async () => game.collaborators.offlineGameGateway?.cancelPreparedGame(end));
    await forgetStartedGame(game, progress);
  }
  dropGame(game);
}

async function blockLaunchedBoards(game: GameRuntime, launch: LaunchConfiguration | undefined): Promise<void> {
  const { boards, captures } = game;
  game.correction.close();
  if (launch) await boards.tryStop(boardsOf(launch));
  if (captures.areStoring) await tryReadShots(game);
  if (launch) await boards.release();
  captures.abandon();
}

/** A board may have been armed, and shot, while its answer was lost or another board gave none. */
async function tryReadShots(game: GameRuntime): Promise<void> {
  try {
    await game.intake.finish();
  } catch (error) {
    logFailure('read the shots of a failed start', error);
  }
}

/** While a board may still be armed the next run of the console has to find the game, and blocks the board then. */
async function forgetStartedGame(game: GameRuntime, { launch, mayBeArmed }: StartProgress): Promise<void> {
  game.boards.leave();
  const armed = new Set(launch && mayBeArmed ? boardsOf(launch) : []);
  const dropBlocked = () => {
    for (const bleId of armed) if (isConfirmedZero(game.boards.board(bleId))) armed.delete(bleId);
    return armed.size === 0;
  };
  const { detail } = game.played;
  if (dropBlocked() || !detail) return forgetGame(game);
  await game.stored.trySaveSnapshot(detailWithStatus(detail, 'cancelled'));
  game.stored.leaveToFleet(detail.game.id);
  const leave = game.collaborators.fleet.listen(() => {
    if (!dropBlocked()) return;
    leave();
    if (game.played.errorMessage?.endsWith(gunsMayFire)) game.played.say(stoppedSafely);
    unawaited(game.stored.forgetLeft(detail.game.id), 'forget a failed start');
  });
}
