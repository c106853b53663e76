import { ArgumentError } from '@/core/errors';
import type { Clock } from '@/platform/ports';
import type { GameStatus } from './game-status';

/** Whole milliseconds from any origin; never steps back, whatever happens to the wall clock. */
export interface MonotonicClock {
  nowMilliseconds(): number;
}

/** Runs from its making on, also while the tablet sleeps. */
export class StopwatchMonotonicClock implements MonotonicClock {
  private readonly clock: Pick<Clock, 'monotonicUs'>;
  private readonly startUs: number;

  constructor(clock: Pick<Clock, 'monotonicUs'>) {
    this.clock = clock;
    this.startUs = clock.monotonicUs();
  }

  nowMilliseconds(): number {
    return Math.floor((this.clock.monotonicUs() - this.startUs) / 1000);
  }
}

/** Shows a game's time smoothly between two words of the server. */
export class GameDisplayTimer {
  private readonly clock: MonotonicClock;
  private status: GameStatus;
  private serverElapsedMs = 0;
  private anchorMs = 0;

  constructor(clock: MonotonicClock, serverElapsedMs: number, status: GameStatus) {
    this.clock = clock;
    this.status = status;
    this.synchronize(serverElapsedMs, status);
  }

  synchronize(serverElapsedMs: number, status: GameStatus): void {
    requireNotNegative(serverElapsedMs, 'serverElapsedMs');
    this.status = status;
    this.serverElapsedMs = serverElapsedMs;
    this.anchorMs = this.clock.nowMilliseconds();
  }

  /** Only a running game's time goes on. */
  get elapsedMilliseconds(): number {
    if (this.status !== 'running') return this.serverElapsedMs;
    return this.serverElapsedMs + Math.max(0, this.clock.nowMilliseconds() - this.anchorMs);
  }

  /** The limit includes the time that was given on top. */
  remainingMilliseconds(timeLimitMs: number | undefined): number | undefined {
    if (timeLimitMs === undefined) return undefined;
    requireNotNegative(timeLimitMs, 'timeLimitMs');
    return Math.max(0, timeLimitMs - this.elapsedMilliseconds);
  }
}

function requireNotNegative(value: number, name: string): void {
  if (value < 0) throw new ArgumentError('must not be negative', name, value);
}
