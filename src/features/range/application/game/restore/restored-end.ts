import { sleep } from '@/core/async';
import { messageOf } from '@/core/errors';
import { logFailure, unawaited } from '@/core/log';
import { isHalfExhausted } from '@/features/devices/domain';
import type { RangeGameDetail } from '@/features/range/domain';
import { closeWithoutBoards, endGame } from '../end/finish';
import { leaveGame } from '../end/leave-game';
import type { GameRuntime } from '../game-runtime';
import { settleCorrection } from '../play/open-correction';
import type { RestoredEnd } from '../recovery';
import { recoveringTail } from '../shots/close-source-shots';
import { sourceShotExhaustionProven } from '../shots/exhausted-tail';
import { isForgotten } from '../shots/shot-captures';
import { flushShotTelemetry, observeShotTelemetry } from '../shots/shot-telemetry';
import { dropGame } from '../start/launch';
import { loadRestoredSourceShotState, prepareRestoredSourceShotCaptures } from './restored-captures';
import { boardIsAway, RestoredHardwareUnavailable, requireExactRestoredHardware } from './restored-hardware';

/** As long as whoever has stopped its guns elsewhere gives them back. */
const boardsReturnWithinMs = 60_000;

/** Brings the boards of a restored game in line with what is known of it, now or when they are ready. */
export async function settleOrRecord(game: GameRuntime, detail: RangeGameDetail, end: RestoredEnd): Promise<void> {
  try {
    await settle(game, detail, end);
  } catch (error) {
    showSettlingFailure(game, error, end);
    await game.stored.trySaveSnapshot(game.played.detail ?? detail);
  }
}

export function showSettlingFailure(game: GameRuntime, error: unknown, restoredEnd: RestoredEnd): void {
  logFailure(`${restoredEnd.action} a restored game`, error);
  if (restoredEnd.action === 'cleanup' && game.recovery.restoredEnd?.action !== 'cleanup') {
    unawaited(leaveWithoutBoards(game), 'leave a game that has ended elsewhere');
  }
  game.recovery.wait('restored_terminal_recovery_pending', restoredEnd);
  game.clock.stop();
  game.played.fail(
    error instanceof RestoredHardwareUnavailable
      ? boardIsAway
      : `Безопасное завершение восстановленной игры ожидает точную проверку платы и RAM-буфера: ${messageOf(error)}`,
  );
}

/**
 * Somebody else plays with its board by now, which may never come back here. What it has told counts. Tried until the
 * lanes are free: the tablet may be full just now.
 */
async function leaveWithoutBoards(game: GameRuntime): Promise<void> {
  const { played, recovery, boards } = game;
  const gameId = played.detail?.game.id;
  const leave = async () => {
    const { detail } = played;
    const { restoredEnd } = recovery;
    const isWaiting = detail?.game.id === gameId && restoredEnd?.action === 'cleanup';
    if (!detail || !isWaiting) return true;
    if (boards.absent.length === 0) return false;
    await closeWithoutBoards(game, detail);
    await cleanUp(game, detail, restoredEnd);
    return true;
  };
  for (let isLeft = false; !isLeft; ) {
    await sleep(boardsReturnWithinMs);
    if (game.disposed) return;
    try {
      isLeft = await game.commands.schedule(leave, { waits: true });
    } catch (error) {
      logFailure('leave a game that has ended elsewhere', error);
    }
  }
}

export async function settle(game: GameRuntime, detail: RangeGameDetail, end: RestoredEnd): Promise<void> {
  game.boards.follow();
  await loadRestoredSourceShotState(game, detail, { exact: false });
  const boards = [...requireExactRestoredHardware(game, detail).values()];
  const proven = sourceShotExhaustionProven(game, detail);
  const ranOut = end.action === 'pause' && boards.every(isHalfExhausted);
  const wanted = ranOut ? 'finish' : end.action;
  if (wanted !== 'pause' || !game.boards.areConfirmedStopped) {
    await closeBoards(game, detail, { action: wanted, proven });
  }
  await settleCorrection(game);
  // To be asked now: a correction that was cut off may have given a lane that had run out some more.
  const action = wanted === 'pause' && pausedGameRanOut(game, detail) ? 'finish' : wanted;
  game.recovery.done();
  game.ends.allowAutomatic();
  if (action === 'finish') await endGame(game, { status: 'finished', reason: 'restored_terminal_recovery' }, 'restore');
  else if (action === 'pause') await stayPaused(game);
  else await cleanUp(game, detail, end);
}

/** Stored zeros on every lane: the game was paused in the moment in which it ran out. */
function pausedGameRanOut({ remainders: { stored } }: GameRuntime, { lanes }: RangeGameDetail): boolean {
  return lanes.every(({ deviceId }) => {
    const left = stored?.get(deviceId);
    return left?.remainingShots === 0 || left?.remainingTimeSeconds === 0;
  });
}

interface BoardWork {
  readonly action: RestoredEnd['action'];
  readonly proven: boolean;
}

/** None of these games may be shot on, so the boards are blocked even when their last shots cannot be read. */
async function closeBoards(game: GameRuntime, detail: RangeGameDetail, work: BoardWork): Promise<void> {
  try {
    await recoveringTail(game, work.proven, () => readAndBlock(game, detail));
  } catch (error) {
    await game.boards.ensureLocked();
    if (!isForgotten(error)) throw error;
    // The shots of a paused game were read when it was paused. One that has ended elsewhere gets no more of them. Those
    // of one that was to end never come back: its lane does not wait for them.
    if (work.action === 'finish') game.played.loseShots(game.counters.forgottenShots, 'power');
    await game.intake.finish();
    await flushShotTelemetry(game);
  }
}

async function readAndBlock(game: GameRuntime, detail: RangeGameDetail): Promise<void> {
  if (game.captures.readMemory) {
    await loadRestoredSourceShotState(game, detail, { exact: true });
    await prepareRestoredSourceShotCaptures(game);
  }
  await game.stored.saveSnapshot(detail);
  await flushShotTelemetry(game);
  await game.boards.ensureLocked();
  await game.intake.finish();
  await flushShotTelemetry(game);
}

async function stayPaused(game: GameRuntime): Promise<void> {
  game.boards.countAsLocked();
  // A pause is recorded when all shots are stored.
  game.captures.haveBeenRead();
  game.played.pause();
  await game.stored.saveSnapshot(game.played.require());
  game.clock.start();
  observeShotTelemetry(game);
}

async function cleanUp(game: GameRuntime, detail: RangeGameDetail, { forgetToIdle }: RestoredEnd): Promise<void> {
  game.played.say(undefined);
  game.played.take(detail, undefined);
  await leaveGame(game, detail);
  if (forgetToIdle) dropGame(game);
}
