import { isUnreachable, RangeApiException } from '@/core/api';
import { logFailure, unawaited } from '@/core/log';
import { isConfirmedZero } from '@/features/devices/domain';
import type { RangeGameDraft } from '@/features/range/domain';
import { boardsOf, stopBoards } from './boards';
import { finishSourceShotCaptures } from './captures';
import { clearCorrectionWindow } from './correction-window';
import { detailWithStatus } from './detail-with-status';
import type { GameContext, LaunchConfiguration } from './game-context';
import { dropGame } from './launch';
import { queueTransition } from './record-transition';
import { mayHaveBeenArmed } from './restored-captures';
import { abandonCaptures, forgetActiveGame, forgetStoredGame, trySaveActiveGameSnapshot } from './runtime-state';
import { notifyLocalGameQueued } from './shot-telemetry';

const reason = 'client_start_rollback';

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
  } else if (progress.createAsked) {
    if (mayHaveBeenCreated(error)) await tryCancelLeftStart(game, draft);
    else await forgetActiveGame(game);
  }
  dropGame(game);
}

export async function rollBackOfflineStart(game: GameContext, progress: StartProgress): Promise<void> {
  const { launch, gameId } = progress;
  await blockLaunchedBoards(game, { launch, recoveryReason: 'offline_start_rollback_pending' });
  if (gameId !== undefined) {
    try {
      await game.collaborators.offlineGameGateway?.cancelPreparedGame({ gameId, at: game.now(), reason });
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

/** While the server is away the stored draft waits for the next restore or start. */
export async function tryCancelLeftStart(game: GameContext, draft?: RangeGameDraft): Promise<void> {
  try {
    await cancelLeftStart(game, draft);
  } catch (error) {
    logFailure('find the game of a start without an answer', error);
  }
}

/**
 * The console asked for a game and heard no answer, or was ended before it came: a draft without a game is stored. The
 * same request gives the game, if there is one. Fails while that is not known.
 */
export async function cancelLeftStart(game: GameContext, known?: RangeGameDraft): Promise<void> {
  const draft = known ?? (await loadLeftDraft(game));
  if (!draft) return;
  try {
    const { gameId } = await game.server(() => game.collaborators.operations.createGame(draft));
    await cancelOnServer(game, gameId);
  } catch (error) {
    if (mayHaveBeenCreated(error) || isBusy(error)) throw error;
  }
  await forgetActiveGame(game);
}

/** The same for a start that was cut off later: its game is known. */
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
    await game.collaborators.offlineGameGateway?.cancelPreparedGame({ gameId, at: game.now(), reason });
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

async function loadLeftDraft(game: GameContext): Promise<RangeGameDraft | undefined> {
  const { ownershipKey, activeGameStore } = game.collaborators;
  if (ownershipKey === undefined || (await activeGameStore.load(ownershipKey)) !== undefined) return undefined;
  return activeGameStore.loadDraft(ownershipKey);
}

function mayHaveBeenCreated(error: unknown): boolean {
  return isUnreachable(error) || (error instanceof RangeApiException && (error.statusCode ?? 0) >= 500);
}

function isBusy(error: unknown): boolean {
  return error instanceof RangeApiException && error.code === 'operation_in_progress';
}

/** A paid game that nobody plays must not stay on the server: what cannot be cancelled now waits in the queue. */
async function cancelOnServer(game: GameContext, gameId: string): Promise<void> {
  const { operations } = game.collaborators;
  const cancel = { gameId, clientEventId: game.ids.nextEventId(), payload: { reason } };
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
