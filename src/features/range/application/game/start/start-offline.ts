/*
 * Starts a game on this console alone: the gateway prepares it, the boards are taken, put to rest
 * and counted down, and then the game is armed and run. The exported function holds the game
 * exclusively and deals with failure, while the inner one takes the steps in order. Both share a
 * progress object, filled in as the steps succeed, from which the rollback learns what there is to
 * undo.
 */
import type { EpochMark } from '@/core/async';
import type { RangeGameDetail, RangeGameDraft } from '@/features/range/domain';
import type { GameRuntime } from '../game-runtime';
import type { RangeOfflineGameGateway } from '../offline-game-gateway';
import { detailWithStatus } from '../play/detail-with-status';
import { cancelStoredStart } from './cut-off-start';
import { armLaunch, beginLaunch, countDown, prepareArming, reachBoards, runLaunchedGame, sideBySide } from './launch';
import { preflight } from './preflight';
import { rollBackOfflineStart, type StartProgress, stopArmedStart } from './rollback';
import { refuseStart } from './start-refusals';

const defaultCountdownMs = 3000;

/** A game that lives on this console under the location's grant. No request goes to the server. */
export async function createAndStartOffline(game: GameRuntime, draft: RangeGameDraft): Promise<RangeGameDetail> {
  game.requireCanOperateGames();
  const gateway = game.collaborators.offlineGameGateway;
  if (!gateway) throw refuseStart('offlineStorageMissing');
  return game.exclusive(async () => {
    const launched = beginLaunch(game, draft);
    const progress: StartProgress = {};
    try {
      return await launchGame(game, { draft, gateway, progress, launched });
    } catch (error) {
      game.played.giveUpArming();
      // When this answers true, the error goes out as it is, without the rollback and without
      // marking the game as failed.
      if (stopArmedStart(game, progress, error)) throw error;
      try {
        await rollBackOfflineStart(game, progress);
      } finally {
        // Runs even if the rollback throws; the caller then gets the rollback's error instead of
        // the first one.
        game.played.fail();
      }
      throw error;
    }
  });
}

async function launchGame(
  game: GameRuntime,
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
  const { played, stored, boards } = game;
  const launch = preflight(game, draft, { allowOfflineAuthorized: true, checkOfflineStartAuthorization: true });
  await reachBoards(game, launch);
  played.enter('creating');
  await cancelStoredStart(game);
  const prepared = await gateway.prepareGame({ at: game.now(), draft });
  progress.gameId = prepared.game.id;

  // A failure up to and including prepareGame leaves progress empty, so neither a game nor boards
  // are named to the rollback.
  progress.launch = launch;
  boards.take(launch);
  played.take(prepared, draft);
  played.enter('blocking');
  game.captures.decide(launch);
  await boards.rest(launch);
  // A countdown of 0 in the draft stays 0; the 3000 ms apply only when it names none.
  await countDown(game, draft.rules.countdownMs ?? defaultCountdownMs, launched);

  // Read after the countdown, so those seconds are not part of the game.
  const startedAt = game.now();
  const armed = await gateway.armGame({ game: prepared, at: startedAt });
  played.take(armed, draft);
  game.clock.synchronize(armed.game, startedAt);
  // Whatever is written at once reaches the disk together.
  const store = () =>
    sideBySide(
      () => stored.remember(armed.game.id),
      () => stored.saveDraft(draft),
      () => stored.saveSnapshot(armed),
    );
  await prepareArming(game, { launch, launched, store });
  const running = detailWithStatus(armed, 'running');
  const note = async () => {
    await sideBySide(
      () => gateway.markRunning(armed.game.id),
      () => stored.saveSnapshot(running),
    );
    played.update(running);
    // Reached only once both writes were awaited.
    progress.mayBeArmed = true;
  };
  await armLaunch(game, { launch, launched, note });
  return runLaunchedGame(game, { running, startedAt });
}
