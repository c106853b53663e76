/*
 * Stops a running game and later arms its boards again with what was left. A pause blocks the
 * boards, stores what they fired, settles an open correction and then records the transition; a
 * resume builds its lanes from those stored remainders, records itself and arms. When arming
 * fails, the game is put back into the pause, with shots fired meanwhile taken off. Both commands
 * wait their turn in `game.commands` and do their work inside `game.exclusive`, so neither runs
 * into the middle of the other.
 */
import { conflict, RangeApiException, refusal } from '@/core/api';
import type { EpochMark } from '@/core/async';
import { StateError } from '@/core/errors';
import { logFailure } from '@/core/log';
import type { Instant } from '@/core/time/instant';
import { unlimited } from '@/features/devices/domain';
import type { RangeActiveGameDeviceRuntimeState, RangeGameDetail, RangeGameDraft } from '@/features/range/domain';
import { blockAtOnce, blockForGood, restAfterFailedStop } from '../end/block-boards';
import { finishAutomatically } from '../end/finish';
import { recordTransition } from '../end/record-transition';
import type { GameRuntime } from '../game-runtime';
import { closeSourceShots } from '../shots/close-source-shots';
import { flushShotTelemetry, observeShotTelemetry } from '../shots/shot-telemetry';
import { armLaunch, requireHardwareArming, requireLeave } from '../start/launch';
import { preflight } from '../start/preflight';
import { type HardwareLane, type LaunchConfiguration, mayFire } from '../state/game-boards';
import { resumeLimitsUnavailable } from '../state/remainders';
import { detailWithStatus } from './detail-with-status';
import { storedLimitsCompleteGame } from './lane-completion';
import { settleCorrection } from './open-correction';

const notPaused = 'Игра сейчас не находится на паузе.';

/** Blocks the boards, stores every shot, and only then records the pause. */
export async function pause(game: GameRuntime): Promise<void> {
  // Done before the command is queued, so the guns need not wait for a command that is still
  // running. While the rest is unknown nothing is blocked here, and pauseNow refuses.
  if (knowsRest(game)) blockAtOnce(game);
  try {
    await game.played.stoppingInput(() => game.commands.schedule(() => pauseNow(game)));
  } catch (error) {
    restAfterFailedStop(game);
    throw error;
  }
  // Reached after a pause that succeeded, when the shots it has read are in the stored remainders.
  await endIfShotOut(game);
}

/** The last shots of a duel have fallen while it was being paused: nobody could go on. */
async function endIfShotOut(game: GameRuntime): Promise<void> {
  const { detail } = game.played;
  // A single player with nothing left stays paused, and the operator ends that game himself. A
  // duel ends here once its stored limits are used up.
  if (!detail || detail.lanes.length === 1 || !storedLimitsCompleteGame(game, detail)) return;
  await finishAutomatically(game, 'limits_reached');
}

/** Of a game that was stopped before it is stored. */
function knowsRest({ boards, remainders, stored }: GameRuntime): boolean {
  // Locked boards fire no more, so what is left is settled even if they do not show it. While a
  // launch is open the rest counts as unknown in either case.
  return !stored.isLaunchOpen && (boards.areLocked || remainders.allShown !== undefined);
}

/**
 * The order matters: a step that throws keeps the pause from being recorded, so no game counts as
 * paused while its shots are still unread.
 */
async function pauseNow(game: GameRuntime): Promise<void> {
  const { played, clock } = game;
  game.requireCanOperateGames();
  played.require();
  await game.exclusive(async () => {
    // Asked again, because the command may have waited in the queue since the first look.
    if (!knowsRest(game)) throw resumeLimitsUnavailable();
    await blockForGood(game);
    // Also of a game that an earlier run has left, and that was not taken back yet.
    await closeSourceShots(game, { proven: false, mayLoseShots: true });
    await game.remainders.keepFired();
    await flushShotTelemetry(game);
    await settleCorrection(game);
    const pausedAt = game.nowInGame();
    // Taken before the record is awaited, so the time that takes is not counted as played.
    const { elapsedMs } = clock;
    await recordPause(game, pausedAt);
    // Reads the detail afresh, since settling the correction may have added an adjustment to it.
    const paused = detailWithStatus(played.require(), 'paused', pausedAt);
    played.pause(paused);
    game.recovery.done();
    clock.changeStatus('paused', elapsedMs);
    await game.stored.saveSnapshot(paused);
  });
}

function recordPause(game: GameRuntime, at: Instant): Promise<void> {
  const gameId = game.played.require().game.id;
  // Each call gets an event id of its own, so the pause after a failed resume is a separate event
  // from the one before it.
  return recordTransition(game, { action: 'game.pause', gameId, clientEventId: game.ids.nextEventId(), at });
}

/** Arms the boards with what they had left, never with the limits of the start. */
export function resume(game: GameRuntime): Promise<void> {
  // The game is marked as resuming when its turn comes and not while it waits, unlike a pause,
  // which stops the input before it is queued.
  return game.commands.schedule(() => game.played.resuming(() => resumeNow(game)));
}

async function resumeNow(game: GameRuntime): Promise<void> {
  const { played, boards } = game;
  game.requireCanOperateGames();
  if (game.recovery.isPending) {
    throw conflict(
      'shot_buffer_recovery_pending',
      'Дождитесь переподключения Palvex и чтения RAM-буфера предыдущего запуска.',
    );
  }
  const paused = played.require();
  // A running game would get the shots of its last pause a second time.
  if (played.phase !== 'paused') throw new StateError(notPaused);
  const { draft } = played;
  if (!draft) {
    throw refusal('resume_requires_reconfiguration', 'После перезапуска выберите параметры дорожек заново.');
  }
  await game.exclusive(async () => {
    requireHardwareArming(game);
    const resumed = played.beginResume();
    // Built before anything is recorded: a game with nothing left is refused here, and the server
    // hears of no resume.
    const launch = resumeLaunchConfiguration(game, paused, draft);
    const at = game.nowInGame();
    const { id: gameId } = paused.game;
    await recordTransition(game, { action: 'game.resume', gameId, clientEventId: game.ids.nextEventId(), at });
    boards.take(launch);
    const running = detailWithStatus(paused, 'running', at);
    played.update(running);
    try {
      await armAgain(game, { detail: running, launch, resumed });
    } catch (error) {
      // The resume is on record by now, so throwing alone would leave the game running on paper
      // with boards that are not armed.
      await pauseAgain(game);
      throw error;
    }
    observeShotTelemetry(game);
    game.clock.start();
  });
}

async function armAgain(
  game: GameRuntime,
  { detail, launch, resumed }: { detail: RangeGameDetail; launch: LaunchConfiguration; resumed: EpochMark },
): Promise<void> {
  game.captures.follow(detail);
  requireLeave(game, resumed);
  // Captures are opened before the boards are armed, so that the first shot finds somebody
  // listening. The game counts as running after all boards are armed.
  await game.captures.open(launch);
  await armLaunch(game, { launch, launched: resumed, note: () => game.stored.saveSnapshot(detail) });
  game.played.run();
  game.clock.changeStatus('running');
  // Those of a duel were given what its clock has left.
  if (detail.lanes.length === 1) game.clock.followBoards(game.remainders.secondsLeft);
}

/** The boards could not be armed, but the resume is recorded already. */
async function pauseAgain(game: GameRuntime): Promise<void> {
  // Otherwise they still stand as the pause has left them.
  if (game.counters.areUnsettled) await takeLimitsBack(game);
  const at = game.nowInGame();
  try {
    await recordPause(game, at);
  } catch (error) {
    // A pause that cannot be recorded must not keep the game from being paused here.
    logFailure('record the pause after a failed resume', error);
  }
  const paused = detailWithStatus(game.played.require(), 'paused', at);
  game.played.update(paused);
  await game.stored.trySaveSnapshot(paused);
}

/**
 * Locks first, then reads the last shots, then keeps the rest. A board armed with 14 that fired 3
 * meanwhile has 11 for the next resume.
 */
async function takeLimitsBack(game: GameRuntime): Promise<void> {
  try {
    await game.boards.ensureLocked();
    await game.intake.finish();
    await game.remainders.keepFired();
  } catch (error) {
    // A pending recovery makes resumeNow and resumeBlockedReason refuse, so the game does not go
    // on with a rest that is out of date.
    game.recovery.wait('resume_rollback_pending');
    throw error;
  }
}

/** Why the game cannot go on now, for the operator. */
export function resumeBlockedReason(game: GameRuntime): string | undefined {
  const { phase, detail, draft } = game.played;
  if (phase !== 'paused' || detail?.game.status !== 'paused') return notPaused;
  if (game.recovery.isPending) return 'Дождитесь безопасной блокировки платы и чтения RAM-буфера.';
  if (!draft) return 'Не сохранились параметры этой игры. Её можно только завершить.';
  try {
    // The result is dropped; what counts is whether the resume would be refused. The operator thus
    // reads the same text beforehand that the command would give him.
    resumeLaunchConfiguration(game, detail, draft);
    return undefined;
  } catch (error) {
    if (error instanceof RangeApiException) return error.message;
    return 'Продолжение пока недоступно. Проверьте подключение платы.';
  }
}

function resumeLaunchConfiguration(
  game: GameRuntime,
  detail: RangeGameDetail,
  draft: RangeGameDraft,
): LaunchConfiguration {
  if (game.isEnding) throw conflict('game_is_ending', 'Завершение этой игры уже начато. Её можно только завершить.');
  const { lanes, bleIdsByDevice } = preflight(game, draft, {
    allowSoleDeviceBusy: true,
    allowOfflineAuthorized: game.records.isLocal(detail.game.id),
  });
  const left = game.remainders.stored;
  const launch = {
    bleIdsByDevice,
    lanes: [...bleIdsByDevice].map(([serverDeviceId, bleId]) => {
      // The remainders are kept by server device id and the lanes by BLE id, so the map from
      // preflight joins the two.
      const lane = lanes.find((candidate) => candidate.bleId === bleId);
      if (!lane) throw new StateError('Не найдена конфигурация платы для продолжения.');
      return withRemainders(lane, left?.get(serverDeviceId));
    }),
  };
  // One lane that may fire is enough: a duel with 0 and 3 shots left goes on, one with 0 and 0
  // does not.
  if (launch.lanes.some(mayFire)) return launch;
  throw conflict('resume_limit_exhausted', 'Один из лимитов уже закончился. Игру можно только завершить.');
}

function withRemainders(lane: HardwareLane, left: RangeActiveGameDeviceRuntimeState | undefined): HardwareLane {
  // There is no falling back on the limits of the draft: with 6 of 20 fired, that would give the 6
  // shots back.
  if (!left) {
    throw conflict(
      'resume_limits_unavailable',
      'Не удалось восстановить остаток лимитов. Игру можно только завершить.',
    );
  }
  const { remainingShots: shots, remainingTimeSeconds: timeSeconds } = left;
  // One unlimited value is fine, as the other still ends the game.
  if (shots === unlimited && timeSeconds === unlimited) {
    throw conflict('invalid_unlimited_limits', 'Нельзя продолжить игру с двумя бесконечными лимитами. Завершите её.');
  }
  return { ...lane, shots, timeSeconds };
}
