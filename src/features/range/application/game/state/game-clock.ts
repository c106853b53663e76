import { addMs, type Instant, toMs } from '@/core/time/instant';
import { unlimited } from '@/features/devices/domain';
import {
  GameDisplayTimer,
  type GameStatus,
  RangeActiveGameDeviceRuntimeState,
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
  /** Several times a second while the game runs. Its time goes on without a notice: who shows it looks by himself. */
  readonly tick: () => void;
}

/** The time that a game has been played, as the screens show it. */
export class GameClock {
  private readonly sources: ClockSources;
  private timer: GameDisplayTimer | undefined;
  private ticker: ReturnType<typeof setInterval> | undefined;
  private closed = false;
  /** By the game's own time. Longer than its limit when the game stood still while nobody could reach its boards. */
  private boardsRunUntilMs = 0;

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

  /** The game's limits are watched. */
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
    this.boardsRunUntilMs = 0;
    this.timer = new GameDisplayTimer(new StopwatchMonotonicClock(this.sources.clock), elapsedMs, played.status);
  }

  /** Keeps the time, or that of the moment of the change, and goes on in the new status. */
  changeStatus(status: GameStatus, elapsedMs = this.elapsedMs): void {
    this.timer?.synchronize(elapsedMs, status);
  }

  /**
   * What the lanes' boards have left: nobody is stopped before the seconds that he was given are over. Of the players of
   * a duel, who has shot first knows how long it has lasted.
   */
  followBoards(secondsLeft: Iterable<number>): void {
    const limited = [...secondsLeft].filter((seconds) => seconds !== unlimited && seconds > 0);
    const seconds = this.isShared ? Math.min(...limited) : Math.max(...limited);
    this.boardsRunUntilMs = this.elapsedMs + (limited.length > 0 ? seconds * 1000 : 0);
  }

  /** Players of a duel have one clock: nobody has more seconds left than that. */
  share(left: RangeActiveGameDeviceRuntimeState): RangeActiveGameDeviceRuntimeState {
    const { remainingMs } = this;
    if (!this.isShared || remainingMs === undefined || left.remainingTimeSeconds === unlimited) return left;
    const remainingTimeSeconds = Math.min(left.remainingTimeSeconds, Math.ceil(remainingMs / 1000));
    if (remainingTimeSeconds === left.remainingTimeSeconds) return left;
    return new RangeActiveGameDeviceRuntimeState({ ...left, remainingTimeSeconds });
  }

  /** Of the players of a duel, who get so many seconds now. */
  sharedEndAfter(seconds: readonly number[]): Instant | undefined {
    const limited = seconds.filter((one) => one !== unlimited && one > 0);
    return this.isShared && limited.length > 0 ? addMs(this.sources.now(), Math.min(...limited) * 1000) : undefined;
  }

  secondsUntil(moment: Instant): number {
    return Math.max(0, Math.ceil(toMs((moment - this.sources.now()) as Instant) / 1000));
  }

  private get isShared(): boolean {
    return (this.sources.played.detail?.lanes.length ?? 0) > 1;
  }

  private get limitMs(): number | undefined {
    const played = this.sources.played.detail?.game;
    if (played?.timeLimitMs === undefined) return undefined;
    return Math.max(played.timeLimitMs + played.extraTimeGrantedMs, this.boardsRunUntilMs);
  }
}

function pausedMs(played: RangeServerGame): number {
  return Number(played.pauseAccumulatedMs ?? 0);
}
