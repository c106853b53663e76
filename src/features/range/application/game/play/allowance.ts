import { RangeApiException } from '@/core/api';
import { logFailure, logLine } from '@/core/log';
import { formatUtcMilliseconds } from '@/core/time/instant';
import {
  isBlocked,
  type KeloLimitAllowanceAdjustmentResult,
  type KeloLimitAllowanceChange,
  showsZero,
} from '@/features/devices/domain';
import { GameStatus, RangeLimitAllowanceAdjustment } from '@/features/range/domain';
import { lockBoards } from '../game-boards';
import type { GameContext } from '../game-runtime';
import { drainSourceShotCaptures, requireSourceShotEventsDurable } from '../shots/captures';
import { flushShotTelemetry } from '../shots/telemetry-flush';
import {
  persistKnownBoardLimits,
  rememberDeviceLimitsUnawaited,
  saveActiveGameSnapshot,
  setShotExhaustionProofInvalidated,
} from '../stored-game';
import { type AllowanceLane, laneForChange, limitAllowanceBlockedReason } from './allowance-rules';
import { draftLane } from './lane-completion';

const maxShotsAtOnce = 99;

/** What a lane was set up with. */
export interface RangeGameLimitMaximums {
  readonly shotLimit: number | undefined;
  readonly timeLimitSeconds: number | undefined;
}

/** Gives the lane of a running game more shots or seconds: on the board first, then on record. */
export async function addLimitAllowance(game: GameContext, change: KeloLimitAllowanceChange): Promise<void> {
  try {
    await game.operations.schedule(() => addNow(game, change));
  } finally {
    if (!game.disposed) game.background.checkLimits();
  }
}

async function addNow(game: GameContext, change: KeloLimitAllowanceChange): Promise<void> {
  game.requireCanOperateGames();
  if (change.shots > maxShotsAtOnce) {
    throw new RangeApiException({
      code: 'invalid_shot_allowance_amount',
      message: `Можно добавить от 1 до ${maxShotsAtOnce} выстрелов за одну корректировку.`,
      statusCode: 422,
    });
  }
  requireLane(game, change);
  await game.exclusive(async () => {
    await verifyShotJournal(game);
    await flushShotTelemetry(game);
    const found = requireLane(game, change);
    if (change.shots > 0) await setShotExhaustionProofInvalidated(game);
    const result = await raiseBoard(game, found, change);
    const adjustment = adjustmentOf(game, found, result);
    await recordOrBlock(game, adjustment);
    rememberDeviceLimitsUnawaited(game, found.lane.deviceId, result.after);
    game.activeGame = game.requireActiveGame().withLimitAllowanceAdjustment(adjustment);
    await saveActiveGameSnapshot(game, game.activeGame);
    await verifyShotJournal(game);
    await flushShotTelemetry(game);
  });
}

function requireLane(game: GameContext, change: KeloLimitAllowanceChange): AllowanceLane {
  const found = laneForChange(game, change);
  if (typeof found !== 'string') return found;
  throw new RangeApiException({
    code: change.timeSeconds === 0 ? 'shot_allowance_unavailable' : 'limit_allowance_unavailable',
    message: found,
    statusCode: 409,
  });
}

/** Shots fired so far must be counted by the old limit. */
async function verifyShotJournal(game: GameContext): Promise<void> {
  if (game.sourceShots.captureBoards.size === 0) return;
  try {
    await drainSourceShotCaptures(game);
    await requireSourceShotEventsDurable(game);
  } catch (error) {
    game.background.emergencyStop('shot_rpc_failure');
    throw error;
  }
}

async function raiseBoard(
  game: GameContext,
  { bleId, left }: AllowanceLane,
  change: KeloLimitAllowanceChange,
): Promise<KeloLimitAllowanceAdjustmentResult> {
  await persistKnownBoardLimits(game);
  try {
    return await game.collaborators.fleet.addLimitAllowance(bleId, change);
  } catch (error) {
    // The fleet blocks a board whose answer was lost. That must not pass for limits that ran out.
    const board = game.board(bleId);
    if ((board?.requiresSafetyStop || showsZero(board)) && !isBlocked(left)) game.boardsLocked = true;
    throw error;
  }
}

function adjustmentOf(
  game: GameContext,
  { lane }: AllowanceLane,
  { before, change, after }: KeloLimitAllowanceAdjustmentResult,
): RangeLimitAllowanceAdjustment {
  return new RangeLimitAllowanceAdjustment({
    id: game.ids.nextEventId(),
    gameId: game.requireActiveGame().game.id,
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

/** No shot may be fired that the records do not cover. */
async function recordOrBlock(game: GameContext, adjustment: RangeLimitAllowanceAdjustment): Promise<void> {
  try {
    await record(game, adjustment);
  } catch (error) {
    logLine(`Could not persist limit allowance adjustment: ${error}`, error instanceof Error ? error.stack : '');
    await lockBoards(game).catch((failure) => logFailure('block a board after a failed correction', failure));
    if (error instanceof RangeApiException) throw error;
    throw new RangeApiException({
      code: 'local_statistics_write_failed',
      message: 'Не удалось сохранить корректировку. Рубеж заблокирован; проверьте память устройства.',
    });
  }
}

async function record(game: GameContext, adjustment: RangeLimitAllowanceAdjustment): Promise<void> {
  const { offlineGameGateway, operations } = game.collaborators;
  const gameId = game.requireActiveGame().game.id;
  if (offlineGameGateway?.ownsGame(gameId)) {
    await offlineGameGateway.appendLimitAllowance({ adjustment, gameId });
    return;
  }
  if (!game.outbox) {
    throw new RangeApiException({
      code: 'local_queue_unavailable',
      message: 'Локальная очередь статистики недоступна. Рубеж заблокирован.',
    });
  }
  await game.outbox.enqueueRequest({
    action: 'game.limitAllowance.add',
    clientId: adjustment.id,
    eventAt: adjustment.occurredAt,
    body: {
      ...operations.scope.toParameters(),
      game_id: gameId,
      game_lane_id: adjustment.gameLaneId,
      client_event_id: adjustment.id,
      shots_amount: adjustment.shotsAmount,
      time_amount_ms: adjustment.timeAmountMs,
      remaining_shots_before: adjustment.remainingShotsBefore ?? null,
      remaining_shots_after: adjustment.remainingShotsAfter ?? null,
      remaining_time_before_ms: adjustment.remainingTimeBeforeMs ?? null,
      remaining_time_after_ms: adjustment.remainingTimeAfterMs ?? null,
      reason: adjustment.reason,
      event_at: formatUtcMilliseconds(adjustment.occurredAt),
    },
  });
}

/** Nothing for a game that has ended. */
export function limitMaximumsForServerDevice(
  game: GameContext,
  serverDeviceId: string,
): RangeGameLimitMaximums | undefined {
  const { activeGame, activeDraft } = game;
  const lane = activeGame?.lanes.find(({ deviceId }) => deviceId === serverDeviceId);
  if (!activeGame || !lane || GameStatus.isTerminal(activeGame.game.status)) return undefined;
  const drafted = draftLane(game, serverDeviceId)?.limits;
  const limitOf = (limit: 'shotLimit' | 'timeLimitMs') =>
    lane[limit] ?? drafted?.[limit] ?? activeGame.game[limit] ?? activeDraft?.rules[limit];
  const timeLimitMs = limitOf('timeLimitMs');
  return {
    shotLimit: limitOf('shotLimit'),
    timeLimitSeconds: timeLimitMs === undefined ? undefined : Math.ceil(timeLimitMs / 1000),
  };
}

/** False when nothing can be added now. An edit that was begun must be ended. */
export function beginLimitAllowanceEdit(game: GameContext): boolean {
  if (limitAllowanceBlockedReason(game)) return false;
  game.openAllowanceEdits += 1;
  game.notify();
  return true;
}

export function endShotAllowanceEdit(game: GameContext): void {
  if (game.openAllowanceEdits === 0) return;
  game.openAllowanceEdits -= 1;
  if (game.openAllowanceEdits === 0 && !game.disposed) game.background.checkLimits();
  game.notify();
}
