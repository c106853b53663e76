/*
 * Raises the server's figures of games, lanes, summaries and shot lists by the shots and limit
 * grants held in a recovery. One calculation, overlayOf, serves both the whole game and each lane.
 * A game that gains nothing is returned as the same object, and the summary relies on that to pass
 * over unchanged rows. Without a recovery the game, detail and shots come back untouched.
 */
import type { RangeLocalGameStatisticsRecovery } from '@/features/offline/domain/local-game-recovery';
import {
  RangeGameDetail,
  type RangeLimitAllowanceAdjustment,
  type RangeServerGame,
  type ShotEvent,
  type StatisticsOverlay,
} from '@/features/range/domain';
import type { RangeStatisticsGame } from './game';
import { byShotTime, filledText, type RangeShotStatistic, shotOfEvent } from './shot';
import { accuracyOf, isAdjusted, type RangeStatisticsSummary } from './summary';

type Recovery = RangeLocalGameStatisticsRecovery | undefined;

/** What the server counts of a game or of a lane, raised by what it has refused to take. */
function overlayOf(
  counted: StatisticsOverlay,
  events: readonly ShotEvent[],
  { adjustments, shotLimit }: { adjustments: readonly RangeLimitAllowanceAdjustment[]; shotLimit?: number },
): StatisticsOverlay {
  // The events are added to the server's count, and the highest shot index is a floor: 5 counted
  // and 2 events make 7, but an event with index 9 makes 9. Without events the count stays.
  const shotsCount = Math.max(counted.shotsCount + events.length, ...events.map(({ shotIndex }) => shotIndex));
  const shots = total(adjustments.map(({ shotsAmount }) => shotsAmount));
  const timeMs = total(adjustments.map(({ timeAmountMs }) => timeAmountMs));
  // More shots than were sold: somebody must have given them.
  const excess = Math.min(1_000_000, Math.max(0, shotLimit === undefined ? 0 : shotsCount - shotLimit));
  // The number of grants is the largest of the server's count, the entries known here, and 1 if
  // the amounts prove a grant. With a limit of 20, 23 shots and no entries, the excess is 3, so 3
  // extra shots and at least one adjustment are shown.
  const atLeast = (count: number, given: readonly unknown[], isSure: boolean) =>
    Math.max(count, given.length, isSure ? 1 : 0);
  return {
    shotsCount,
    extraShotsGranted: Math.max(counted.extraShotsGranted, shots, excess),
    extraTimeGrantedMs: Math.max(counted.extraTimeGrantedMs, timeMs),
    shotAllowanceAdjustmentCount: atLeast(
      counted.shotAllowanceAdjustmentCount,
      adjustments.filter(({ shotsAmount }) => shotsAmount > 0),
      excess > 0,
    ),
    timeAllowanceAdjustmentCount: atLeast(
      counted.timeAllowanceAdjustmentCount,
      adjustments.filter(({ timeAmountMs }) => timeAmountMs > 0),
      timeMs > 0,
    ),
    limitAllowanceAdjustmentCount: atLeast(
      counted.limitAllowanceAdjustmentCount,
      adjustments,
      excess > 0 || timeMs > 0,
    ),
  };
}

function total(values: readonly number[]): number {
  return values.reduce((sum, value) => sum + value, 0);
}

/** One grant may be told of in both lists, under one id. */
function adjustmentsOf(recovery: Recovery): readonly RangeLimitAllowanceAdjustment[] {
  // Without a recovery both lists are empty, and so is the result.
  const { shotAllowanceAdjustments = [], limitAllowanceAdjustments = [] } = recovery ?? {};
  const given = [
    ...shotAllowanceAdjustments.map((adjustment) => adjustment.toLimitAllowanceAdjustment()),
    ...limitAllowanceAdjustments,
  ];
  // For a repeated id the later entry wins, which is the one from limitAllowanceAdjustments.
  return [...new Map(given.map((one) => [one.id, one])).values()].sort((a, b) => a.occurredAt - b.occurredAt);
}

export function gameWithRecovery(game: RangeServerGame, recovery: Recovery): RangeServerGame {
  if (!recovery) return game;
  // The total of several lanes is not measured against the game's limit; in the details each lane
  // is held against its own.
  const shotLimit = game.laneCount === 1 ? game.shotLimit : undefined;
  const overlay = overlayOf(game, recovery.shotEvents, { adjustments: adjustmentsOf(recovery), shotLimit });
  // Compares just the overlay's fields. Returning the same object when they are equal is what
  // summaryWithRecovery checks for.
  const isRaised = (Object.keys(overlay) as (keyof StatisticsOverlay)[]).some((key) => overlay[key] !== game[key]);
  return isRaised ? game.withStatisticsOverlay(overlay) : game;
}

export function detailWithRecovery(detail: RangeGameDetail, recovery: Recovery): RangeGameDetail {
  if (!recovery) return detail;
  const given = adjustmentsOf(recovery);
  // The recovery's grants come second, so they replace those of the detail that have the same id.
  const adjustments = new Map([...detail.limitAllowanceAdjustments, ...given].map((one) => [one.id, one]));
  return new RangeGameDetail({
    game: gameWithRecovery(detail.game, recovery),
    lanes: detail.lanes.map((lane) => {
      // Fits both events and grants, as each names its lane. A lane is raised only by its own.
      const isOwn = ({ gameLaneId }: { readonly gameLaneId: string }) => gameLaneId === lane.id;
      return lane.withStatisticsOverlay(
        overlayOf(lane, recovery.shotEvents.filter(isOwn), {
          adjustments: given.filter(isOwn),
          shotLimit: lane.shotLimit,
        }),
      );
    }),
    limitAllowanceAdjustments: [...adjustments.values()],
  });
}

/** Adds to the server's figures what the raised rows have more than its own. */
export function summaryWithRecovery(
  summary: RangeStatisticsSummary,
  {
    raised,
    server,
  }: { readonly raised: readonly RangeStatisticsGame[]; readonly server: readonly RangeStatisticsGame[] },
): RangeStatisticsSummary {
  const sum = { ...summary };
  for (const [index, { game }] of raised.entries()) {
    // Rows are paired by position, so both lists must have the same order. A raised row without a
    // partner adds nothing.
    const before = server[index]?.game;
    if (!before || before === game) continue;
    sum.shots += game.shotsCount - before.shotsCount;
    sum.extraShotsGranted += game.extraShotsGranted - before.extraShotsGranted;
    sum.extraTimeGrantedMs += game.extraTimeGrantedMs - before.extraTimeGrantedMs;
    sum.adjustedGames += isAdjusted(game) && !isAdjusted(before) ? 1 : 0;
  }
  // Hits are not raised here, so accuracy falls as shots are added: 10 hits of 20 shots are 50
  // percent, and with 5 more shots 40.
  return { ...sum, accuracyPercent: accuracyOf(sum) };
}

/** The server's shots of a game with those that it has refused. */
export function shotsWithRecovery(
  serverShots: readonly RangeShotStatistic[],
  recovery: Recovery,
  gameId: string,
): readonly RangeShotStatistic[] {
  // With nothing to add, the server's list is returned in its own order, unsorted.
  if (!recovery?.shotEvents.length) return serverShots;
  const shots = new Map(serverShots.map((shot) => [shot.clientEventId, shot]));
  let id = 0;
  for (const event of recovery.shotEvents) {
    // The server's version of a shot wins, and a repeated event is added once. Added shots get ids
    // from -1 downwards.
    if (shots.has(event.clientEventId)) continue;
    id -= 1;
    const serialNumber = filledText(event.payload.source_device_identity) ?? event.deviceId;
    shots.set(event.clientEventId, shotOfEvent(event, { id, gameId, serialNumber }));
  }
  return [...shots.values()].sort(byShotTime);
}
