import { type Instant, toMs } from '@/core/time/instant';
import {
  GameDisplayTimer,
  type GameStatus,
  type RangeServerGame,
  StopwatchMonotonicClock,
} from '@/features/range/domain';
import type { GameContext } from './game-runtime';

const tickMs = 200;
const maxElapsedMs = 2_147_483_647;

/** The screens follow the game's time, and its limits are watched. */
export function startTicker(game: GameContext): void {
  stopTicker(game);
  if (game.disposed) return;
  game.ticker = setInterval(() => {
    game.notify();
    game.background.checkLimits();
  }, tickMs);
}

export function stopTicker(game: GameContext): void {
  clearInterval(game.ticker);
  game.ticker = undefined;
}

/** Sets the shown time to what the server's instants say. */
export function synchronizeTimer(
  game: GameContext,
  played: RangeServerGame,
  authoritativeStartedAt: Instant | undefined = played.startedAt,
): void {
  const until = played.status === 'paused' && played.pausedAt !== undefined ? played.pausedAt : game.now();
  const elapsedMs =
    authoritativeStartedAt === undefined ? 0 : toMs((until - authoritativeStartedAt) as Instant) - pausedMs(played);
  showTime(game, Math.min(Math.max(elapsedMs, 0), maxElapsedMs), played.status);
}

/** Keeps the shown time, or that of the moment of the change, and goes on in the new status. */
export function changeTimerStatus(
  game: GameContext,
  status: GameStatus,
  elapsedMs = game.displayTimer?.elapsedMilliseconds ?? 0,
): void {
  game.displayTimer?.synchronize(elapsedMs, status);
}

/** The boards got so many seconds: what was lost while they could not be reached is not taken from the players. */
export function runLeaving(game: GameContext, seconds: number): void {
  const elapsedMs = game.displayTimer?.elapsedMilliseconds ?? 0;
  const latestMs = (timeLimitMs(game) ?? Number.POSITIVE_INFINITY) - seconds * 1000;
  changeTimerStatus(game, 'running', Math.max(0, Math.min(elapsedMs, latestMs)));
}

/** Undefined without a time limit. */
export function remainingMilliseconds(game: GameContext): number | undefined {
  return game.displayTimer?.remainingMilliseconds(timeLimitMs(game));
}

function timeLimitMs({ activeGame }: GameContext): number | undefined {
  const played = activeGame?.game;
  return played?.timeLimitMs === undefined ? undefined : played.timeLimitMs + played.extraTimeGrantedMs;
}

function pausedMs(played: RangeServerGame): number {
  return Number(played.pauseAccumulatedMs ?? 0);
}

function showTime(game: GameContext, elapsedMs: number, status: GameStatus): void {
  const clock = new StopwatchMonotonicClock(game.collaborators.clock);
  game.displayTimer = new GameDisplayTimer(clock, elapsedMs, status);
}
