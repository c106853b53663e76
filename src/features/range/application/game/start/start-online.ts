/*
 * Starts a game that the server keeps: it is created there, started there, loaded back, and only
 * then are the boards counted down and armed. The inner function records each stage in a shared
 * progress object, and the exported one uses that after a failure to choose how much to roll back.
 * Requests may carry a time limit, and whether the boards are put to rest before or after the
 * server's start depends on who judges a busy board.
 */
import { isUnreachable, refusal } from '@/core/api';
import { type EpochMark, type Work, withTimeout } from '@/core/async';
import { StateError, TimeoutError } from '@/core/errors';
import { GameStatus, type RangeGameDetail, type RangeGameDraft } from '@/features/range/domain';
import type { GameRuntime } from '../game-runtime';
import { detailWithStatus } from '../play/detail-with-status';
import { cancelAskedStart, cancelStoredStart } from './cut-off-start';
import { armLaunch, beginLaunch, countDown, prepareArming, reachBoards, runLaunchedGame } from './launch';
import { preflight } from './preflight';
import { rollBackOnlineStart, type StartProgress, stopArmedStart } from './rollback';

const defaultCountdownMs = 3000;

export interface OnlineStart {
  readonly draft: RangeGameDraft;
  /** The server decides about a busy board, so the boards stay untouched until it has started the game. */
  readonly allowAuthoritativeDeviceBusyCheck: boolean;
  /** Whoever can play without the server does not wait longer for any of its answers. */
  readonly patienceMs?: number | undefined;
}

/** A game on the range server. Whatever fails, no board stays armed and no game stays on the server. */
export async function createAndStart(game: GameRuntime, start: OnlineStart): Promise<RangeGameDetail> {
  game.requireCanOperateGames();
  return game.exclusive(async () => {
    const launched = beginLaunch(game, start.draft);
    const progress: StartProgress = {};
    try {
      return await launchGame(game, start, progress, launched);
    } catch (error) {
      game.played.giveUpArming();
      if (stopArmedStart(game, progress, error)) throw error;
      // With the server's busy check, a failure in createGame gives false here: the board may be
      // busy with something else and was not touched yet. Once startGame has answered, the boards
      // are stopped in either case.
      const stopsBoards = !start.allowAuthoritativeDeviceBusyCheck || progress.serverStarted === true;
      try {
        // Without a patience limit an unreachable server is not treated as away, whatever the
        // error was.
        const isServerAway = start.patienceMs !== undefined && isUnreachable(error);
        const rollback = { progress, draft: start.draft, error, stopsBoards, isServerAway };
        await rollBackOnlineStart(game, rollback);
      } finally {
        game.played.fail();
      }
      throw error;
    }
  });
}

async function launchGame(
  game: GameRuntime,
  { draft, allowAuthoritativeDeviceBusyCheck, patienceMs }: OnlineStart,
  progress: StartProgress,
  launched: EpochMark,
): Promise<RangeGameDetail> {
  const { played, stored, boards } = game;
  const { operations } = game.collaborators;
  // The limit holds for each request, not for their sum: with 2000 ms, creating and starting may
  // take nearly 4000 ms together.
  const ask = <T>(request: Work<T>) => answerWithin(patienceMs, game.server(request));
  const launch = preflight(game, draft, { allowSoleDeviceBusy: allowAuthoritativeDeviceBusyCheck });
  await reachBoards(game, launch);
  progress.launch = launch;

  played.enter('creating');
  await cancelStoredStart(game);
  await answerWithin(patienceMs, cancelAskedStart(game));
  await stored.asked.remember(draft);
  // Set before the request goes out, because a creation whose answer is lost may still have
  // happened on the server.
  progress.createAsked = true;
  const { gameId } = await ask(() => operations.createGame(draft));
  progress.gameId = gameId;
  await stored.remember(gameId);
  // Forgotten only after the id is stored, so an interruption between the two leaves both traces
  // and not none.
  await stored.asked.forget();

  played.enter('blocking');
  game.captures.decide(launch);
  if (!allowAuthoritativeDeviceBusyCheck) await boards.rest(launch);
  const clientEventId = game.ids.nextEventId();
  const { startedAt } = await ask(() => operations.startGame({ gameId, clientEventId }));
  progress.serverStarted = true;
  if (allowAuthoritativeDeviceBusyCheck) await boards.rest(launch);

  const detail = await ask(() => operations.loadGameDetail(gameId));
  // Somebody may have ended the game since startGame. Throwing here leads to a rollback that stops
  // the boards, as serverStarted is already true.
  if (GameStatus.isTerminal(detail.game.status)) throw new StateError('Запуск игры отменён.');
  played.take(detail, draft);
  boards.take(launch);
  game.clock.synchronize(detail.game, startedAt);
  await stored.saveDraft(draft);
  await stored.saveSnapshot(detail);

  await countDown(game, detail.game.countdownMs ?? defaultCountdownMs, launched);
  await prepareArming(game, { launch, launched });
  const running = detail.game.status === 'running' ? detail : detailWithStatus(detail, 'running');
  const note = async () => {
    await stored.saveSnapshot(running);
    played.update(running);
    progress.mayBeArmed = true;
  };
  await armLaunch(game, { launch, launched, note });
  return runLaunchedGame(game, { running, startedAt: startedAt ?? detail.game.startedAt });
}

/** What arrives later is taken back by the next start, or when the connection returns. */
async function answerWithin<T>(ms: number | undefined, answer: Promise<T>): Promise<T> {
  // Only undefined means waiting without a limit; 0 is passed on as a limit.
  if (ms === undefined) return answer;
  try {
    return await withTimeout(answer, ms);
  } catch (error) {
    // Other failures keep their own type and code; only a timeout becomes a refusal.
    if (!(error instanceof TimeoutError)) throw error;
    throw refusal('request_timeout', 'Сервер не ответил за отведенное время.');
  }
}
