import { addMs, type Instant } from '@/core/time/instant';
import type { GameContext } from './game-runtime';
import { changeRuntimeStateUnawaited, withKnownBoardLimits } from './stored-game';

export const correctionWindowMs = 30_000;

/** The time in which a one-lane game that ran out may still get more shots or seconds. */
export class RangeShotCorrectionWindow {
  readonly totalMs = correctionWindowMs;
  readonly remainingMs: number;

  constructor(remainingMs: number) {
    this.remainingMs = remainingMs;
  }

  get remainingSeconds(): number {
    return Math.ceil(this.remainingMs / 1000);
  }

  /** From 0 to 1. */
  get progress(): number {
    return Math.min(Math.max((this.totalMs - this.remainingMs) / this.totalMs, 0), 1);
  }
}

export function shotCorrectionWindow(game: GameContext): RangeShotCorrectionWindow | undefined {
  const { deadline } = game.correction;
  if (deadline === undefined) return undefined;
  return new RangeShotCorrectionWindow(Math.max(0, Math.floor((deadline - game.now()) / 1000)));
}

/** Opens the window or goes on with an open one. False: its time is over, or this game gets none. */
export function startOrResumeCorrectionWindow(game: GameContext): boolean {
  const { correction } = game;
  if (correction.closed || !game.activeGame) return false;
  const deadline = correction.deadline ?? openWindow(game);
  if (deadline <= game.now()) return false;
  if (correction.timer === undefined) {
    armTimer(game, deadline);
    game.notify();
  }
  return true;
}

/** The lane can be played again, or the game is over. The next time it runs out a new window opens. */
export function clearCorrectionWindow(game: GameContext): void {
  const wasOpen = game.correction.deadline !== undefined;
  resetCorrectionWindow(game);
  if (!wasOpen) return;
  changeRuntimeStateUnawaited(game, (state) => state.copyWith({ clearShotLimitCorrectionDeadline: true }));
}

/** In memory only: a restart still finds a window that was open. */
export function resetCorrectionWindow({ correction }: GameContext): void {
  clearTimeout(correction.timer);
  correction.timer = undefined;
  correction.deadline = undefined;
  correction.closed = false;
}

function openWindow(game: GameContext): Instant {
  const deadline = addMs(game.now(), correctionWindowMs);
  game.correction.deadline = deadline;
  // The boards' counters tell what ran out, until somebody stops the boards.
  changeRuntimeStateUnawaited(game, (state) => {
    const opened = state.copyWith({ shotLimitCorrectionDeadlineUtc: deadline, shotExhaustionProofInvalidated: false });
    return withKnownBoardLimits(game, opened, { blockedByConsole: false });
  });
  return deadline;
}

function armTimer(game: GameContext, deadline: Instant): void {
  game.correction.timer = setTimeout(
    () => {
      game.correction.timer = undefined;
      game.notify();
      game.background.checkLimits();
    },
    Math.ceil((deadline - game.now()) / 1000),
  );
}
