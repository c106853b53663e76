/*
 * Turns the difference between two counter readings of a lane's board into shot events. The
 * checkpoint in `journal` holds the last counters seen; `shotsBetween` compares them with the new
 * reading, `addShots` gives the shots consecutive indexes, and `follow` then moves the checkpoint
 * to the new counters. That order matters: once the counters are moved, the difference is gone. A
 * lane outside `legacyOdo` mode has its counters followed too, but yields no events here.
 */
import type { Instant } from '@/core/time/instant';
import { type KeloStatsSnapshot, unlimited } from '@/features/devices/domain';
import {
  ClientIdGenerator,
  maxShotIndex,
  type RangeGameDetail,
  type RangeShotCheckpoint,
  ShotEvent,
} from '@/features/range/domain';
import type { CheckpointJournal } from './checkpoint-journal';
import type { RangeShotTelemetryReading, ShotReadings } from './counter-reading';
import type { LaneDraft } from './drafted-lane';
import { durationSince, latest, shotDuration, startOfLane } from './shot-times';

const idNamespace = 'kelo.range.shot.v1';
/** More at once is a counter that was reset, not a gun. */
const maxShotsAtOnce = 10_000;

export interface ShotObservation {
  readonly detail: RangeGameDetail;
  /** Game time. */
  readonly elapsedMs: number;
  readonly readings: ShotReadings;
}

/**
 * Follows the counters of the boards. Where only they tell of shots, each one they lost becomes an event. `isFirst`:
 * nobody has followed them for a while, and somebody else may have played on them.
 */
export async function recordObservation(
  journal: CheckpointJournal,
  { detail, elapsedMs, readings }: ShotObservation,
  { isFirst }: { readonly isFirst: boolean },
): Promise<void> {
  await journal.open(detail, readings);
  for (const { id, deviceId } of detail.lanes) {
    const reading = readings.get(deviceId);
    const known = reading && (await journal.draft(id));
    // Without a reading or a draft the lane keeps its old counters, which stay the base for a
    // later reading.
    if (!known) continue;
    // `follow` below still runs when this is false, so what was fired in somebody else's game is
    // not counted later.
    const tellsShots = known.next.telemetryMode === 'legacyOdo' && !reading.isOthers;
    const counted = tellsShots ? shotsBetween(known.next, reading) : 0;
    // With 12 left and the odometer gone from 1208 to 1250, the 42 counted shots become 12.
    const shots = isFirst ? Math.min(counted, mostOf(known.next)) : counted;
    const lane = await journal.withRoom(known, shots);
    if (shots > 0) addShots(lane, { reading, shots, elapsedMs, startedAt: startOfLane(detail, id) });
    follow(lane, reading);
  }
}

/** Shots that a board fired between two readings. */
export function shotsBetween(before: RangeShotCheckpoint, now: RangeShotTelemetryReading): number {
  if (before.lastTotalShots !== undefined && now.odometer !== undefined) {
    // `>>> 0` subtracts modulo 2^32, so 4294967294 to 1 gives 3. A fall from 1200 to 1100 gives
    // 4294967196, which is over the maximum and becomes 0.
    const shots = (now.odometer - before.lastTotalShots) >>> 0;
    return shots > maxShotsAtOnce ? 0 : shots;
  }
  // With an odometer on one side only nothing is counted, even if the limit fell. If the new
  // reading lacks it, `follow` keeps the old number, and the next odometer reading still covers
  // these shots.
  if (before.lastTotalShots !== undefined || now.odometer !== undefined) return 0;
  const { lastRemainingShots: had } = before;
  const { remainingShots: has, remainingTimeSeconds } = now;
  // Only a fall from a finite number tells shots: 9 to 12 is an addition.
  if (had === undefined || has === undefined || has >= had || had === unlimited) return 0;
  // 12 to 0 with 30 seconds left is 12 shots; with no time left either, it is none.
  const isBlockedByConsole = has === 0 && remainingTimeSeconds === 0;
  return isBlockedByConsole ? 0 : Math.min(had - has, maxShotsAtOnce);
}

interface NewShots {
  readonly reading: RangeShotTelemetryReading;
  readonly shots: number;
  readonly elapsedMs: number;
  readonly startedAt: Instant | undefined;
}

/** What the lane could still fire when it was last seen. */
function mostOf({ lastRemainingShots = unlimited }: RangeShotCheckpoint): number {
  // A limit that was never read counts as unlimited.
  return lastRemainingShots === unlimited ? maxShotsAtOnce : lastRemainingShots;
}

function addShots(lane: LaneDraft, { reading, shots, elapsedMs, startedAt }: NewShots): void {
  const { gameId, gameLaneId, deviceId, nextShotIndex, lastEventAt } = lane.next;
  const shotAt = latest(reading.observedAt, startedAt);
  // Several shots found in one reading have no known spacing, so they get no interval.
  const intervalMs = shots === 1 ? durationSince(lastEventAt, shotAt) : undefined;
  const payload = payloadOf(reading, shots);
  // Shots beyond the last index are dropped: if it comes next and three were fired, one event is
  // added.
  const end = Math.min(nextShotIndex + shots, maxShotIndex + 1);
  for (let shotIndex = nextShotIndex; shotIndex < end; shotIndex += 1) {
    lane.add(
      new ShotEvent({
        clientEventId: ClientIdGenerator.stableEventId(idNamespace, [gameId, gameLaneId, shotIndex]),
        gameLaneId,
        deviceId,
        shotIndex,
        shotAt,
        elapsedMs: shotDuration(elapsedMs),
        intervalMs,
        batteryMv: reading.batteryMv,
        payload,
      }),
    );
  }
  // Also when no index was left for them.
  lane.move({ lastEventAt: shotAt });
}

/**
 * Each event of a group carries the size of the whole group, so two shots found together both say
 * 2; adding the deltas up would give 4.
 */
function payloadOf({ odometer, statistics }: RangeShotTelemetryReading, shots: number) {
  return {
    source: odometer === undefined ? 'limits_notify' : 'stats_odo_notify',
    measurement_delta: shots,
    measurement_quality: shots === 1 ? 'notification_time' : 'aggregate_recovered',
    ...(odometer === undefined ? undefined : { odo_total: odometer }),
    ...(statistics && { board_stats: statisticsOf(statistics) }),
  };
}

function statisticsOf(statistics: KeloStatsSnapshot) {
  return {
    total_shots: statistics.totalShots,
    counter_1_shots: statistics.counter1Shots,
    counter_2_shots: statistics.counter2Shots,
    jam_count: statistics.jams,
    short_circuit_count: statistics.shortCircuits,
    gear_count: statistics.gearCount,
    low_battery_count: statistics.lowBatteryCount,
    first_shot_delay: statistics.firstShotDelay,
    fire_rate: statistics.fireRate,
    semi_fire_rate: statistics.semiFireRate,
    battery_mv: statistics.batteryMv,
    magazine_limit: statistics.magazineLimit,
  };
}

function follow(lane: LaneDraft, reading: RangeShotTelemetryReading): void {
  const before = lane.next;
  // A counter missing from this reading keeps its old value, so a partial reading does not erase
  // the base.
  const lastTotalShots = reading.odometer ?? before.lastTotalShots;
  const lastRemainingShots = reading.remainingShots ?? before.lastRemainingShots;
  const lastRemainingTimeSeconds = reading.remainingTimeSeconds ?? before.lastRemainingTimeSeconds;
  const countsShots = lastTotalShots !== before.lastTotalShots;
  const countsLimit = lastRemainingShots !== before.lastRemainingShots;
  if (!countsShots && !countsLimit && lastRemainingTimeSeconds === before.lastRemainingTimeSeconds) return;

  // After a crash the next shots are counted from here, and a board that ran out may have lost its memory.
  const wasRaised = (lastRemainingShots ?? 0) > (before.lastRemainingShots ?? 0);
  // While an odometer is known, a falling limit is not what shots are counted from, and its write
  // can wait.
  const tellsShots = countsShots || (countsLimit && (lastTotalShots === undefined || wasRaised));
  const isBase = before.telemetryMode === 'legacyOdo' && tellsShots;
  const ranOut = countsLimit && lastRemainingShots === 0;
  lane.move({ lastTotalShots, lastRemainingShots, lastRemainingTimeSeconds }, { durable: isBase || ranOut });
}
