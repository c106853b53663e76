import type { EpochMark } from '@/core/async';
import { StateError } from '@/core/errors';
import { GameStatus, type RangeGameDetail, type RangeGameDraft } from '@/features/range/domain';
import { boardsOf, stopBoards } from '../game-boards';
import { synchronizeTimer } from '../game-clock';
import type { GameContext } from '../game-runtime';
import { detailWithStatus } from '../play/detail-with-status';
import { freezeSourceShotModes } from '../shots/captures';
import { rememberActiveGame, saveActiveGameDraft, saveActiveGameSnapshot } from '../stored-game';
import { cancelAskedStart, cancelStoredStart, forgetAskedStart, rememberAskedStart } from './cut-off-start';
import { armLaunch, beginLaunch, countDown, enter, prepareArming, runLaunchedGame } from './launch';
import { preflight } from './preflight';
import { rollBackOnlineStart, type StartProgress } from './rollback';

const defaultCountdownMs = 3000;

export interface OnlineStart {
  readonly draft: RangeGameDraft;
  /** The server decides about a busy board, so the boards stay untouched until it has started the game. */
  readonly allowAuthoritativeDeviceBusyCheck: boolean;
}

/** A game on the range server. Whatever fails, no board stays armed and no game stays on the server. */
export async function createAndStart(game: GameContext, start: OnlineStart): Promise<RangeGameDetail> {
  game.requireCanOperateGames();
  return game.exclusive(async () => {
    const launched = beginLaunch(game);
    const progress: StartProgress = {};
    try {
      return await launchGame(game, start, progress, launched);
    } catch (error) {
      game.launches.next();
      const stopsBoards = !start.allowAuthoritativeDeviceBusyCheck || progress.serverStarted === true;
      await rollBackOnlineStart(game, { progress, draft: start.draft, error, stopsBoards });
      game.phase = 'error';
      throw error;
    }
  });
}

async function launchGame(
  game: GameContext,
  { draft, allowAuthoritativeDeviceBusyCheck }: OnlineStart,
  progress: StartProgress,
  launched: EpochMark,
): Promise<RangeGameDetail> {
  const { operations } = game.collaborators;
  const launch = preflight(game, draft, { allowSoleDeviceBusy: allowAuthoritativeDeviceBusyCheck });
  progress.launch = launch;
  const blockBoards = () => stopBoards(game, boardsOf(launch), { confirmed: true });

  enter(game, 'creating');
  await cancelStoredStart(game);
  await cancelAskedStart(game);
  await rememberAskedStart(game, draft);
  progress.createAsked = true;
  const { gameId } = await game.server(() => operations.createGame(draft));
  progress.gameId = gameId;
  await rememberActiveGame(game, gameId);
  await forgetAskedStart(game);

  enter(game, 'blocking');
  freezeSourceShotModes(game, launch);
  if (!allowAuthoritativeDeviceBusyCheck) await blockBoards();
  const clientEventId = game.ids.nextEventId();
  const { startedAt } = await game.server(() => operations.startGame({ gameId, clientEventId }));
  progress.serverStarted = true;
  if (allowAuthoritativeDeviceBusyCheck) await blockBoards();

  const detail = await game.server(() => operations.loadGameDetail(gameId));
  if (GameStatus.isTerminal(detail.game.status)) throw new StateError('Запуск игры отменён.');
  game.activeGame = detail;
  game.activeDraft = draft;
  game.bleIdsByDevice = launch.bleIdsByDevice;
  synchronizeTimer(game, detail.game, startedAt);
  await saveActiveGameDraft(game, draft);
  await saveActiveGameSnapshot(game, detail);

  await countDown(game, detail.game.countdownMs ?? defaultCountdownMs, launched);
  await prepareArming(game, launch, launched);
  progress.mayBeArmed = true;
  await armLaunch(game, launch);
  const running = detail.game.status === 'running' ? detail : detailWithStatus(detail, 'running');
  return runLaunchedGame(game, { running, startedAt: startedAt ?? detail.game.startedAt, launched });
}
