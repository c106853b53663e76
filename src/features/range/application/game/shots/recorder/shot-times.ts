import { floorToMs, type Instant, toMs } from '@/core/time/instant';
import type { RangeGameDetail } from '@/features/range/domain';

const dayMs = 86_400_000;

/** Of a shot: 0 ms to a day, whatever clocks that were set meanwhile say. */
export function shotDuration(ms: number): number {
  return Math.min(Math.max(ms, 0), dayMs);
}

/** None without an earlier instant. */
export function durationSince(earlier: Instant | undefined, later: Instant): number | undefined {
  return earlier === undefined ? undefined : shotDuration(toMs(later) - toMs(earlier));
}

export function startOfLane({ game, lanes }: RangeGameDetail, laneId: string): Instant | undefined {
  return lanes.find(({ id }) => id === laneId)?.startedAt ?? game.startedAt;
}

/** The server's clock may have been set back since the others: a game, and what is fired in it, never goes back. */
export function latest(instant: Instant, ...others: readonly (Instant | undefined)[]): Instant {
  return others.reduce<Instant>(
    (last, other) => (other !== undefined && other > last ? other : last),
    floorToMs(instant),
  );
}
