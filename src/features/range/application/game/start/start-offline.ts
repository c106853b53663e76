import { RangeApiException } from '@/core/api';
import type { EpochMark } from '@/core/async';
import type { RangeGameDetail, RangeGameDraft } from '@/features/range/domain';
import { boardsOf, stopBoards } from '../game-boards';
import { synchronizeTimer } from '../game-clock';
import type { GameContext } from '../game-runtime';
import type { RangeOfflineGameGateway } from '../offline-game-gateway';
import { detailWithStatus } from '../play/detail-with-status';
import { freezeSourceShotModes } from '../shots/captures';
import { rememberActiveGame, saveActiveGameDraft, saveActiveGameSnapshot } from '../stored-game';
import { cancelStoredStart } from './cut-off-start';
import { armLaunch, beginLaunch, countDown, enter, prepareArming, runLaunchedGame } from './launch';
import { preflight } from './preflight';
import { rollBackOfflineStart, type StartProgress } from './rollback';

const defaultCountdownMs = 3000;

/** A game that lives on this console under the location's grant. No request goes to the server. */
export async function createAndStartOffline(game: GameContext, draft: RangeGameDraft): Promise<RangeGameDetail> {
  game.requireCanOperateGames();
  const gateway = game.collaborators.offlineGameGateway;
  if (!gateway) {
    throw new RangeApiException({
      code: 'offline_storage_unavailable',
      message: 'Автономное хранилище игр ещё не готово.',
    });
  }
  return game.exclusive(async () => {
    const launched = beginLaunch(game);
    const progress: StartProgress = {};
    try {
      return await launchGame(game, { draft, gateway, progress, launched });
    } catch (error) {
      game.launches.next();
      await rollBackOfflineStart(game, progress);
      game.phase = 'error';
      throw error;
    }
  });
}

async function launchGame(
  game: GameContext,
  {
    draft,
    gateway,
    progress,
    launched,
  }: {
    readonly draft: RangeGameDraft;
    readonly gateway: RangeOfflineGameGateway;
    readonly progress: StartProgress;
    readonly launched: EpochMark;
  },
): Promise<RangeGameDetail> {
  const launch = preflight(game, draft, { allowOfflineAuthorized: true, checkOfflineStartAuthorization: true });
  enter(game, 'creating');
  await cancelStoredStart(game);
  const prepared = await gateway.prepareGame({ at: game.now(), draft });
  progress.gameId = prepared.game.id;

  progress.launch = launch;
  game.bleIdsByDevice = launch.bleIdsByDevice;
  enter(game, 'blocking');
  freezeSourceShotModes(game, launch);
  await stopBoards(game, boardsOf(launch), { confirmed: true });
  await countDown(game, draft.rules.countdownMs ?? defaultCountdownMs, launched);

  const startedAt = game.now();
  const armed = await gateway.armGame({ game: prepared, at: startedAt });
  await rememberActiveGame(game, armed.game.id);
  game.activeGame = armed;
  game.activeDraft = draft;
  synchronizeTimer(game, armed.game, startedAt);
  await saveActiveGameDraft(game, draft);
  await saveActiveGameSnapshot(game, armed);

  await prepareArming(game, launch, launched);
  progress.mayBeArmed = true;
  await armLaunch(game, launch);
  await gateway.markRunning(armed.game.id);
  return runLaunchedGame(game, { running: detailWithStatus(armed, 'running'), startedAt, launched });
}
