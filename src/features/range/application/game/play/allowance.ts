import { conflict, RangeApiException, refusal } from '@/core/api';
import { tryAll } from '@/core/async';
import { StorageError } from '@/core/errors';
import { logFailure, logLine } from '@/core/log';
import {
  isBlocked,
  isConnected,
  type KeloLimitAllowanceAdjustmentResult,
  type KeloLimitAllowanceChange,
  type KeloLimitsSnapshot,
  showsZero,
} from '@/features/devices/domain';
import { GameStatus, maxShotsAtOnce, RangeLimitAllowanceAdjustment } from '@/features/range/domain';
import type { GameRuntime } from '../game-runtime';
import { flushShotTelemetry } from '../shots/shot-telemetry';
import { requireHardwareArming } from '../start/launch';
import { GunsInDoubt, gunsMayFire } from '../state/game-boards';
import { type AllowanceLane, laneForChange, limitAllowanceBlockedReason } from './allowance-rules';
import { draftLane } from './lane-completion';
import { recordCorrection } from './open-correction';

/** What a lane was set up with. */
export interface RangeGameLimitMaximums {
  readonly shotLimit: number | undefined;
  readonly timeLimitSeconds: number | undefined;
}

/** Gives the lane of a running game more shots or seconds: on the board first, then on record. */
export async function addLimitAllowance(game: GameRuntime, change: KeloLimitAllowanceChange): Promise<void> {
  try {
    await game.commands.schedule(() => game.played.arming(() => addNow(game, change)));
  } finally {
    if (!game.disposed) game.background.checkLimits();
  }
}

async function addNow(game: GameRuntime, change: KeloLimitAllowanceChange): Promise<void> {
  game.requireCanOperateGames();
  if (change.shots > maxShotsAtOnce) {
    throw refusal(
      'invalid_shot_allowance_amount',
      `Можно добавить от 1 до ${maxShotsAtOnce} выстрелов за одну корректировку.`,
      422,
    );
  }
  const { left } = requireLane(game, change);
  await game.exclusive(async () => {
    await verifyShotJournal(game, { isRunOut: isRunOut(left) });
    await flushShotTelemetry(game);
    const found = requireLane(game, change);
    if (change.shots > 0) await game.remainders.invalidateProof();
    const id = game.ids.nextEventId();
    const result = await raiseBoard(game, { id, found, change });
    await recordOrStop(game, found, adjustmentOf(game, { id, found, result }), result);
    game.clock.followBoards([result.after.timeSeconds]);
    await verifyShotJournal(game);
    await flushShotTelemetry(game);
  });
}

function requireLane(game: GameRuntime, change: KeloLimitAllowanceChange): AllowanceLane {
  const found = laneForChange(game, change);
  if (typeof found !== 'string') return found;
  throw conflict(change.timeSeconds === 0 ? 'shot_allowance_unavailable' : 'limit_allowance_unavailable', found);
}

/** Nothing can be fired, so nothing is urgent. */
function isRunOut({ shots, timeSeconds }: KeloLimitsSnapshot): boolean {
  return shots === 0 || timeSeconds === 0;
}

/** Shots fired so far must be counted by the old limit. */
async function verifyShotJournal(game: GameRuntime, { isRunOut = false } = {}): Promise<void> {
  if (game.captures.boards.size === 0) return;
  try {
    await game.intake.readBoards();
    await game.intake.requireStored();
  } catch (error) {
    if (!isRunOut) game.background.emergencyStop('shot_rpc_failure');
    throw error;
  }
}

async function raiseBoard(
  game: GameRuntime,
  {
    id,
    found,
    change,
  }: { readonly id: string; readonly found: AllowanceLane; readonly change: KeloLimitAllowanceChange },
): Promise<KeloLimitAllowanceAdjustmentResult> {
  const wanted = { before: found.left, change, after: raised(found.left, change) };
  const adjustment = adjustmentOf(game, { id, found, result: wanted });
  await game.remainders.openCorrection(adjustment, found.lane.deviceId);
  // Nothing may come between the leave to arm and the board: somebody may have stopped the game while it was stored.
  const { bleId, left } = requireLane(game, change);
  requireHardwareArming(game);
  try {
    return await game.collaborators.fleet.addLimitAllowance(bleId, change);
  } catch (error) {
    // The fleet blocks a board whose answer was lost. That must not pass for limits that ran out.
    const board = game.boards.board(bleId);
    const isStopped = !isConnected(board) || board?.requiresSafetyStop || showsZero(board);
    if (isStopped && !isBlocked(left)) {
      game.boards.countAsLocked();
      // Its time for corrections would be over with the game: the player goes on with what he was meant to get.
      if (isRunOut(left) && !isRunOut(wanted.after)) {
        await recordOrStop(game, found, adjustment, { ...wanted, isBoardBehind: true });
        game.correction.close();
      }
      game.background.emergencyStop('correction_failed');
    }
    throw error;
  }
}

function raised({ shots, timeSeconds }: KeloLimitsSnapshot, change: KeloLimitAllowanceChange): KeloLimitsSnapshot {
  return { shots: shots + change.shots, timeSeconds: timeSeconds + change.timeSeconds };
}

function adjustmentOf(
  game: GameRuntime,
  {
    id,
    found: { lane },
    result: { before, change, after },
  }: { readonly id: string; readonly found: AllowanceLane; readonly result: KeloLimitAllowanceAdjustmentResult },
): RangeLimitAllowanceAdjustment {
  return new RangeLimitAllowanceAdjustment({
    id,
    gameId: game.played.require().game.id,
    gameLaneId: lane.id,
    deviceId: lane.deviceId,
    reason: 'operator_correction',
    occurredAt: game.now(),
    shotsAmount: change.shots,
    timeAmountMs: change.timeSeconds * 1000,
    ...(change.shots > 0 && { remainingShotsBefore: before.shots, remainingShotsAfter: after.shots }),
    ...(change.timeSeconds > 0 && {
      remainingTimeBeforeMs: before.timeSeconds * 1000,
      remainingTimeAfterMs: after.timeSeconds * 1000,
    }),
  });
}

/** No shot may be fired that the records do not cover: the game is paused with what it had before. */
async function recordOrStop(
  game: GameRuntime,
  found: AllowanceLane,
  adjustment: RangeLimitAllowanceAdjustment,
  result: KeloLimitAllowanceAdjustmentResult & { readonly isBoardBehind?: boolean },
): Promise<void> {
  const { boards, remainders } = game;
  const { deviceId } = found.lane;
  try {
    // First what the player has now: a restart must not find him given something that he has not got.
    await remainders.keepCorrected(deviceId, { ...result, recordedAs: adjustment });
    await recordCorrection(game, adjustment);
  } catch (error) {
    logLine(`Could not persist limit allowance adjustment: ${error}`, error instanceof Error ? error.stack : '');
    const takeBack = async () => {
      // Its time for corrections would be over with the game: that is recorded as soon as there is room.
      if (isRunOut(found.left) && !isRunOut(result.after)) game.correction.close();
      else await remainders.withdraw(deviceId, result.change);
    };
    const [failure] = await tryAll([() => boards.lock(), takeBack], 'series');
    if (failure) logFailure('take back a failed correction', failure);
    game.background.emergencyStop('correction_failed');
    if (!boards.areConfirmedStopped) {
      throw new GunsInDoubt(`Не удалось сохранить корректировку. ${gunsMayFire}`);
    }
    if (error instanceof RangeApiException || error instanceof StorageError) throw error;
    throw refusal(
      'local_statistics_write_failed',
      'Не удалось сохранить корректировку. Рубеж заблокирован; проверьте память устройства.',
    );
  }
}

/** Nothing for a game that has ended. */
export function limitMaximumsForServerDevice(
  game: GameRuntime,
  serverDeviceId: string,
): RangeGameLimitMaximums | undefined {
  const { detail, draft } = game.played;
  const lane = detail?.lanes.find(({ deviceId }) => deviceId === serverDeviceId);
  if (!detail || !lane || GameStatus.isTerminal(detail.game.status)) return undefined;
  const drafted = draftLane(game, serverDeviceId)?.limits;
  const limitOf = (limit: 'shotLimit' | 'timeLimitMs') =>
    lane[limit] ?? drafted?.[limit] ?? detail.game[limit] ?? draft?.rules[limit];
  const timeLimitMs = limitOf('timeLimitMs');
  return {
    shotLimit: limitOf('shotLimit'),
    timeLimitSeconds: timeLimitMs === undefined ? undefined : Math.ceil(timeLimitMs / 1000),
  };
}

/** False when nothing can be added now. An edit that was begun must be ended. */
export function beginLimitAllowanceEdit(game: GameRuntime): boolean {
  if (limitAllowanceBlockedReason(game)) return false;
  game.correction.beginEdit();
  return true;
}
