import { type Instant, toMs } from '@/core/time/instant';
import {
  GameDisplayTimer,
  type GameStatus,
  type RangeServerGame,
  StopwatchMonotonicClock,
} from '@/features/range/domain';
import type { Clock } from '@/platform/ports';
import type { PlayedGame } from './played-game';

const tickMs = 200;
const maxElapsedMs = 2_147_483_647;

interface ClockSources {
  readonly played: PlayedGame;
  readonly clock: Pick<Clock, 'monotonicUs'>;
  readonly now: () => Instant;
  /** Several times a second while a game is on the screen. */
  readonly tick: () => void;
}

/** The time that a game has been played, as the screens show it. */
export class GameClock {
  private readonly sources: ClockSources;
  private timer: GameDisplayTimer | undefined;
  private ticker: ReturnType<typeof setInterval> | undefined;
  private closed = false;

  constructor(sources: ClockSources) {
    this.sources = sources;
  }

  get elapsedMs(): number {
    return this.timer?.elapsedMilliseconds ?? 0;
  }

  /** Undefined without a time limit. */
  get remainingMs(): number | undefined {
    return this.timer?.remainingMilliseconds(this.limitMs);
  }

  /** The screens follow the game's time, and its limits are watched. */
  start(): void {
    this.stop();
    if (this.closed) return;
    this.ticker = setInterval(this.sources.tick, tickMs);
  }

  stop(): void {
    clearInterval(this.ticker);
    this.ticker = undefined;
  }

  forget(): void {
    this.stop();
    this.timer = undefined;
  }

  /** Nobody looks at it any more. */
  dispose(): void {
    this.closed = true;
    this.stop();
  }

  /** Sets the time to what the server's instants say. */
  synchronize(played: RangeServerGame, startedAt: Instant | undefined = played.startedAt): void {
    const until = played.status === 'paused' && played.pausedAt !== undefined ? played.pausedAt : this.sources.now();
    const playedMs = startedAt === undefined ? 0 : toMs((until - startedAt) as Instant) - pausedMs(played);
    const elapsedMs = Math.min(Math.max(playedMs, 0), maxElapsedMs);
    this.timer = new GameDisplayTimer(new StopwatchMonotonicClock(this.sources.clock), elapsedMs, played.status);
  }

  /** Keeps the time, or that of the moment of the change, and goes on in the new status. */
  changeStatus(status: GameStatus, elapsedMs = this.elapsedMs): void {
    this.timer?.synchronize(elapsedMs, status);
  }

  /** The boards got so many seconds: what was lost while they could not be reached is not taken from the players. */
  runLeaving(seconds: number): void {
    const latestMs = (this.limitMs ?? Number.POSITIVE_INFINITY) - seconds * 1000;
    this.changeStatus('running', Math.max(0, Math.min(this.elapsedMs, latestMs)));
  }

  private get limitMs(): number | undefined {
    const played = this.sources.played.detail?.game;
    return played?.timeLimitMs === undefined ? undefined : played.timeLimitMs + played.extraTimeGrantedMs;
  }
}

function pausedMs(played: RangeServerGame): number {
  return Number(played.pauseAccumulatedMs ?? 0);
}
