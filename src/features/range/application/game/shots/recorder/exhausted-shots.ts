/*
 * Adds the unrecorded shots of a lane, from its next index up to the confirmed limit, as events
 * with an estimated time. The checks come before the first `add`, so a refusal leaves the draft
 * without any of them.
 */
import { StateError } from '@/core/errors';
import type { Instant } from '@/core/time/instant';
import {
  ClientIdGenerator,
  maxPendingShots,
  type RangeGameDetail,
  type RangeServerGameLane,
  ShotEvent,
} from '@/features/range/domain';
import type { CheckpointJournal } from './checkpoint-journal';
import { durationSince, latest, startOfLane } from './shot-times';

const idNamespace = 'kelo.range.shot.exhausted-recovery.v1';

/**
 * The last shots of a lane that ran out, after its board forgot them: their number is known from the limit, their
 * times are estimated. Gives how many were added.
 */
export async function addExhaustedShots(
  journal: CheckpointJournal,
  {
    detail,
    observedAt,
    serverDeviceId,
  }: { readonly detail: RangeGameDetail; readonly observedAt: Instant; readonly serverDeviceId: string },
): Promise<number> {
  const draft = await journal.laneOf(detail, serverDeviceId);
  const { sourceCapture, lastRemainingShots, lastEventAt, nextShotIndex, gameId, gameLaneId, deviceId } = draft.next;
  if (!sourceCapture) throw new StateError('Нельзя восстановить хвост выстрелов без точной RAM-сессии.');
  // Zero left is the proof that the whole limit was fired. A count that was never read is refused
  // too.
  if (lastRemainingShots !== 0) throw new StateError('Остаток выстрелов не был надёжно зафиксирован как нулевой.');
  const limit = confirmedLimit(detail.lanes.find(({ id }) => id === gameLaneId));
  // Both ends count: limit 7 and next index 2 give 6. Afterwards the next index is 8, so a second
  // call finds 0 and adds nothing.
  const missing = limit - nextShotIndex + 1;
  if (missing < 0) throw new StateError('Журнал содержит больше выстрелов, чем подтверждённый лимит.');
  // The shots go into this one draft without asking for more room, so their number is bounded
  // here.
  if (missing > maxPendingShots) throw new StateError('Потерянный хвост выстрелов слишком велик.');

  const startedAt = startOfLane(detail, gameLaneId);
  // The lane's last event may be later than the observation; the estimate must not fall before it.
  const shotAt = latest(observedAt, startedAt, lastEventAt);
  for (let shotIndex = nextShotIndex; shotIndex <= limit; shotIndex += 1) {
    draft.add(
      new ShotEvent({
        clientEventId: ClientIdGenerator.stableEventId(idNamespace, [gameId, gameLaneId, shotIndex]),
        gameLaneId,
        deviceId,
        shotIndex,
        shotAt,
        elapsedMs: durationSince(startedAt, shotAt),
        payload: {
          source: 'palvex_exhausted_allowance_recovery',
          measurement_quality: 'aggregate_recovered',
          measurement_delta: missing,
          recovery_reason: 'ram_session_lost_after_exhaustion',
          timestamp_estimated: true,
          timestamp_basis: 'shot_limit_exhaustion_observed_at',
        },
      }),
    );
  }
  return missing;
}

function confirmedLimit(lane: RangeServerGameLane | undefined): number {
  // The effective limit wins where there is one; otherwise a limit of 5 with 2 extra shots gives
  // 7.
  const limit = lane?.effectiveShotLimit ?? (lane?.shotLimit && lane.shotLimit + lane.extraShotsGranted);
  if (limit === undefined) throw new StateError('Бесконечный лимит не даёт точного числа потерянных выстрелов.');
  return limit;
}
