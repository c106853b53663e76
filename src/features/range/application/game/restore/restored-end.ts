import { messageOf, StateError } from '@/core/errors';
import { logFailure } from '@/core/log';
import { isHalfExhausted } from '@/features/devices/domain';
import type { RangeGameDetail } from '@/features/range/domain';
import { endGame } from '../end/finish';
import { leaveGame } from '../end/leave-game';
import { boardsAreConfirmedStopped, ensureBoardsLocked, matchBleDevices } from '../game-boards';
import { startTicker, stopTicker } from '../game-clock';
import type { GameContext, RestoredTerminalAction } from '../game-runtime';
import { finishSourceShotCaptures, hasFrozenSourceShotLane } from '../shots/captures';
import { isForgotten, recoveringTail } from '../shots/close-source-shots';
import { sourceShotExhaustionProven } from '../shots/exhausted-tail';
import { observeShotTelemetry } from '../shots/shot-telemetry';
import { flushShotTelemetry } from '../shots/telemetry-flush';
import { dropGame } from '../start/launch';
import {
  persistKnownBoardLimits,
  runtimeStateFor,
  saveActiveGameSnapshot,
  trySaveActiveGameSnapshot,
} from '../stored-game';
import { loadRestoredSourceShotState, prepareRestoredSourceShotCaptures } from './restored-captures';
import { boardIsAway, RestoredHardwareUnavailable, requireExactRestoredHardware } from './restored-hardware';

export interface RestoredEnd {
  /** `pause`: block the boards again. `finish`: the game ran out. `cleanup`: it has ended elsewhere. */
  readonly action: RestoredTerminalAction;
  /** Nothing of the game stays on the screen. */
  readonly forgetToIdle?: boolean;
}

/** Brings the boards of a restored game in line with what is known of it, now or when they are ready. */
export async function settleOrRecord(game: GameContext, detail: RangeGameDetail, end: RestoredEnd): Promise<void> {
  try {
    await settle(game, detail, end);
  } catch (error) {
    showSettlingFailure(game, error, { ...end, retryArmed: true });
    await trySaveActiveGameSnapshot(game, detail);
  }
}

export function showSettlingFailure(
  game: GameContext,
  error: unknown,
  { action, forgetToIdle = false, retryArmed }: RestoredEnd & { readonly retryArmed: boolean },
): void {
  logFailure(`${action} a restored game`, error);
  game.recoveryPending('restored_terminal_recovery_pending', { retryArmed });
  game.recovery.restoredAction = action;
  game.recovery.forgetToIdle = forgetToIdle;
  game.phase = 'error';
  stopTicker(game);
  game.errorMessage =
    error instanceof RestoredHardwareUnavailable
      ? boardIsAway
      : `Безопасное завершение восстановленной игры ожидает точную проверку платы и RAM-буфера: ${messageOf(error)}`;
  game.notify();
}

export async function settle(game: GameContext, detail: RangeGameDetail, end: RestoredEnd): Promise<void> {
  game.bleIdsByDevice = matchBleDevices(game, detail.lanes);
  await loadRestoredSourceShotState(game, detail, { exact: false });
  const boards = boardIds(game, detail);
  const proven = sourceShotExhaustionProven(game, detail);
  const hasHalfExhaustedBoard = boards.some((bleId) => isHalfExhausted(game.board(bleId)));
  const ranOut = end.action === 'pause' && (pausedGameRanOut(game, detail) || hasHalfExhaustedBoard);
  const action = ranOut ? 'finish' : end.action;
  if (action !== 'pause' || !boardsAreConfirmedStopped(game)) {
    await closeBoards(game, detail, { action, proven, boards });
  }
  game.recoveryDone();
  game.automaticFinish.failed = false;
  if (action === 'finish') await endGame(game, { status: 'finished', reason: 'restored_terminal_recovery' }, 'restore');
  else if (action === 'pause') await stayPaused(game, detail);
  else await cleanUp(game, detail, end);
}

/** Stored zeros: the game was paused in the moment in which it ran out. */
function pausedGameRanOut(game: GameContext, detail: RangeGameDetail): boolean {
  const stored = runtimeStateFor(game, detail)?.devices;
  for (const { deviceId } of detail.lanes) {
    const left = stored?.get(deviceId);
    if (!left) return false;
    if (left.remainingShots === 0 || left.remainingTimeSeconds === 0) return true;
  }
  return false;
}

interface BoardWork {
  readonly action: RestoredTerminalAction;
  readonly proven: boolean;
  /** Bluetooth ids of the boards that are beyond doubt those of the game. */
  readonly boards: readonly string[];
}

/** None of these games may be shot on, so the boards are blocked even when their last shots cannot be read. */
async function closeBoards(game: GameContext, detail: RangeGameDetail, work: BoardWork): Promise<void> {
  try {
    await recoveringTail(game, work.proven, () => readAndBlock(game, detail, work));
  } catch (error) {
    requireSameBoards(game, detail, work.boards);
    await ensureBoardsLocked(game);
    if (work.action !== 'pause' || !isForgotten(error)) throw error;
    // The shots of a paused game were read when it was paused.
    await finishSourceShotCaptures(game);
    await flushShotTelemetry(game);
  }
}

async function readAndBlock(game: GameContext, detail: RangeGameDetail, { action, boards }: BoardWork): Promise<void> {
  if (hasFrozenSourceShotLane(game)) {
    await loadRestoredSourceShotState(game, detail, { exact: true });
    await prepareRestoredSourceShotCaptures(game);
  }
  await saveActiveGameSnapshot(game, detail);
  await persistKnownBoardLimits(game, { blockedByConsole: action === 'pause' });
  await flushShotTelemetry(game);
  requireSameBoards(game, detail, boards);
  await ensureBoardsLocked(game);
  await finishSourceShotCaptures(game);
  await flushShotTelemetry(game);
}

function requireSameBoards(game: GameContext, detail: RangeGameDetail, boards: readonly string[]): void {
  if (boardIds(game, detail).join() === boards.join()) return;
  throw new StateError('Физическая плата изменилась во время восстановления игры.');
}

function boardIds(game: GameContext, detail: RangeGameDetail): string[] {
  return [...requireExactRestoredHardware(game, detail).values()].map(({ id }) => id);
}

async function stayPaused(game: GameContext, detail: RangeGameDetail): Promise<void> {
  game.phase = 'paused';
  game.boardsLocked = true;
  // A pause is recorded when all shots are stored.
  game.sourceShots.isLeftUnread = false;
  game.errorMessage = undefined;
  await saveActiveGameSnapshot(game, detail);
  startTicker(game);
  observeShotTelemetry(game);
  game.notify();
}

async function cleanUp(game: GameContext, detail: RangeGameDetail, { forgetToIdle }: RestoredEnd): Promise<void> {
  game.errorMessage = undefined;
  game.activeDraft = undefined;
  await leaveGame(game, detail);
  if (!forgetToIdle) return;
  dropGame(game);
  game.phase = 'idle';
  game.notify();
}
