/*
 * Moves a local game from prepared through armed, running, paused and stopping to its end. Nothing
 * is changed in place: a transition spreads the game into a new object, which
 * LocalGameStore.change writes, while the same object tells it to write nothing. Checks for a
 * repeated call therefore come before requireState, which would refuse it. resumed and ended both
 * close an open pause through withoutPause.
 */
import { floorToMs, type Instant, toMs } from '@/core/time/instant';
import { RangeOfflineGameError } from '@/features/range/domain';
import type { RangeOfflineGameState, RangeOfflineLocalGame } from './local-game';

type Game = RangeOfflineLocalGame;

/*
 * Each transition gives the game as it is afterwards, or the very same object when there is nothing to change: the
 * runtime repeats a call whose answer it did not get.
 */

export function armed(game: Game, at: Instant, monotonicUs: number): Game {
  // Cut to whole milliseconds before the comparison, so a repeat with the same instant in
  // microseconds matches what was stored: 1,000,000,400 becomes 1,000,000,000.
  const startedAt = floorToMs(at);
  if (game.state === 'armed' || game.state === 'running') {
    if (game.startedAt === startedAt) return game;
    throw new RangeOfflineGameError('transition_conflict', 'The game was armed at another instant.');
  }
  requireState(game, ['prepared']);
  return { ...game, state: 'armed', startedAt, armedMonotonicUs: monotonicUs };
}

export function running(game: Game): Game {
  if (game.state === 'running') return game;
  requireState(game, ['armed']);
  return { ...game, state: 'running' };
}

export function paused(game: Game, at: Instant): Game {
  // A pause that arrives after the stop changes nothing, so it cannot take the game out of
  // stopping.
  if (game.state === 'paused' || game.state === 'stopping') return game;
  requireState(game, ['running']);
  return { ...game, state: 'paused', pausedAt: floorToMs(at) };
}

export function resumed(game: Game, at: Instant): Game {
  if (game.state === 'running') return game;
  requireState(game, ['paused']);
  // Both sides are whole milliseconds: resuming within the millisecond of the pause is allowed and
  // adds nothing.
  if (game.pausedAt !== undefined && floorToMs(at) < game.pausedAt) {
    throw new RangeOfflineGameError('invalid_pause_interval', 'A pause cannot end before it began.');
  }
  return { ...withoutPause(game, at), state: 'running' };
}

/** A pause goes on until the game ends. */
export function stopping(game: Game): Game {
  if (game.state === 'stopping') return game;
  requireState(game, ['armed', 'running', 'paused']);
  return { ...game, state: 'stopping' };
}

export interface RecordedEnd {
  readonly status: 'finished' | 'cancelled';
  readonly at: Instant;
  readonly reason?: string;
}

export function ended(game: Game, { status, at, reason }: RecordedEnd): Game {
  const endedAt = floorToMs(at);
  // The only check of the state here: a game can end from every other one, even prepared. A repeat
  // must agree in status, instant and reason.
  if (hasEnded(game)) {
    if (game.state === status && game.endedAt === endedAt && game.endReason === reason) return game;
    throw new RangeOfflineGameError('terminal_conflict', 'The game has ended otherwise.');
  }
  return { ...withoutPause(game, at), state: status, endedAt, endReason: reason };
}

export function hasEnded(game: Game): boolean {
  return game.state === 'finished' || game.state === 'cancelled';
}

/** Also after its end, until the server has it: shots may be read from a board late. */
export function takesShots(game: Game): boolean {
  return game.state !== 'prepared' && game.syncState !== 'imported';
}

function withoutPause(game: Game, until: Instant): Game {
  if (game.pausedAt === undefined) return game;
  // ended does not refuse an instant before the pause, as resumed does. Such a pause counts as 0
  // and never shortens the sum.
  const pauseMs = Math.max(0, toMs(until) - toMs(game.pausedAt));
  return { ...game, pausedAt: undefined, pauseAccumulatedMs: game.pauseAccumulatedMs + pauseMs };
}

function requireState(game: Game, allowed: readonly RangeOfflineGameState[]): void {
  if (allowed.includes(game.state)) return;
  throw new RangeOfflineGameError('invalid_transition', `Cannot transition a ${game.state} game.`);
}
