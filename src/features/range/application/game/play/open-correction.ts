import { refusal } from '@/core/api';
import { StorageError } from '@/core/errors';
import { logFailure } from '@/core/log';
import { formatUtcMilliseconds } from '@/core/time/instant';
import { isBlocked, type KeloLimitsSnapshot, unlimited } from '@/features/devices/domain';
import type { RangeLimitAllowanceAdjustment } from '@/features/range/domain';
import type { GameRuntime } from '../game-runtime';

/*
 * Between the word to the board and the record of it the page may be killed, or the link lost. What the board shows, or
 * has fired, tells whether the player got his shots.
 */

/** The same correction again changes nothing. */
export async function recordCorrection(game: GameRuntime, correction: RangeLimitAllowanceAdjustment): Promise<void> {
  await record(game, correction);
  const detail = game.played.require();
  const isKnown = detail.limitAllowanceAdjustments.some(({ id }) => id === correction.id);
  if (!isKnown) game.played.update(detail.withLimitAllowanceAdjustment(correction));
  // A restart takes the game as it is stored, so that has to know of it first.
  if (await game.stored.trySaveSnapshot(game.played.require())) game.remainders.closeCorrection();
}

/** To be asked when the board's shots are stored. */
export async function settleCorrection(game: GameRuntime): Promise<void> {
  const { openCorrection: open, isCorrectionGiven } = game.stored.state ?? {};
  if (!open?.deviceId) return;
  if (!isCorrectionGiven) {
    const after = leftWith(game, open, open.deviceId);
    if (!after) return game.remainders.closeCorrection();
    const change = { shots: open.shotsAmount };
    await game.remainders.keepCorrected(open.deviceId, { change, after });
  }
  try {
    await recordCorrection(game, open);
  } catch (error) {
    if (error instanceof StorageError) throw error;
    // Mostly it is on record already, as the board had confirmed it. It must not keep the game from ending.
    logFailure('record a correction that was cut off', error);
    game.remainders.closeCorrection();
  }
}

/** What the lane has left with the correction; nothing when its board never got it. */
function leftWith(
  { boards, counters, stored }: GameRuntime,
  { shotsAmount, timeAmountMs }: RangeLimitAllowanceAdjustment,
  deviceId: string,
): KeloLimitsSnapshot | undefined {
  const known = stored.state?.devices.get(deviceId);
  const given = stored.state?.givenShots.get(deviceId) ?? unlimited;
  const limits = boards.of(deviceId)?.limits;
  const fired = counters.firedShots(deviceId);
  // An earlier correction may have given a shot back that fell just then.
  const before = Math.max(given, stored.state?.shotsBeforeCorrection ?? 0);
  if (!known) return undefined;
  if (!boards.areLocked && limits && !isBlocked(limits)) {
    const hasMoreShots = given !== unlimited && fired + limits.shots > before;
    return hasMoreShots || limits.timeSeconds > known.remainingTimeSeconds ? limits : undefined;
  }
  if (given === unlimited || fired <= before) return undefined;
  const timeSeconds = known.remainingTimeSeconds + timeAmountMs / 1000;
  return { shots: Math.max(0, given + shotsAmount - fired), timeSeconds: Math.min(timeSeconds, unlimited) };
}

async function record(game: GameRuntime, adjustment: RangeLimitAllowanceAdjustment): Promise<void> {
  const { offlineGameGateway, operations } = game.collaborators;
  const gameId = game.played.require().game.id;
  if (offlineGameGateway?.ownsGame(gameId)) {
    await offlineGameGateway.appendLimitAllowance({ adjustment, gameId });
    return;
  }
  const { outbox } = game.records;
  if (!outbox) {
    throw refusal('local_queue_unavailable', 'Локальная очередь статистики недоступна. Рубеж заблокирован.');
  }
  await outbox.enqueueRequest({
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
