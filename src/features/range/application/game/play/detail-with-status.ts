/*
 * Builds a copy of a game in another status and keeps its pause times in step, leaving the given
 * detail as it was.
 */
import { type Instant, toMs } from '@/core/time/instant';
import { type GameStatus, RangeGameDetail, RangeServerGame } from '@/features/range/domain';

const maxPauseMs = 2_147_483_647;

/** The game and its lanes in another status, from `at` on. */
export function detailWithStatus(detail: RangeGameDetail, status: GameStatus, at?: Instant): RangeGameDetail {
  return new RangeGameDetail({
    ...detail,
    game: new RangeServerGame({ ...detail.game, status, ...pauseTimes(detail.game, status, at) }),
    lanes: detail.lanes.map((lane) => lane.withGameStatus(status)),
  });
}

function pauseTimes(game: RangeServerGame, status: GameStatus, at: Instant | undefined) {
  if (status === 'paused') return { pausedAt: at ?? game.pausedAt };
  // Other statuses keep the pause times they had.
  if (status !== 'running') return {};
  return { pausedAt: undefined, pauseAccumulatedMs: pausedMsUntil(game, at) };
}

function pausedMsUntil({ status, pausedAt, pauseAccumulatedMs }: RangeServerGame, at: Instant | undefined) {
  // Without both ends of the pause its length is unknown, so nothing is added.
  if (status !== 'paused' || pausedAt === undefined || at === undefined) return pauseAccumulatedMs;
  const pauseMs = toMs((at - pausedAt) as Instant);
  // A pause of 5000 ms after an earlier 2000 gives 7000. A clock that went backwards adds zero,
  // and the cap holds for one pause, not the sum.
  return (pauseAccumulatedMs ?? 0) + Math.min(Math.max(pauseMs, 0), maxPauseMs);
}
