/*
 * Lists the states of a game and of a lane and the rules for finishing a game, each as a type and
 * a like-named value that maps it to and from its wire text. Code and wire names differ only for
 * finish rules, such as firstLimit and first_limit.
 */
import { wireEnum } from '@/core/json';

export type GameStatus = 'created' | 'countdown' | 'running' | 'paused' | 'finished' | 'cancelled';
export const GameStatus = {
  ...wireEnum<GameStatus>('Unknown game status: ', {
    created: 'created',
    countdown: 'countdown',
    running: 'running',
    paused: 'paused',
    finished: 'finished',
    cancelled: 'cancelled',
  }),
  /** Nobody has played it: it can only be cancelled. */
  isBeforeStart: (status: GameStatus) => status === 'created' || status === 'countdown',
  // A paused game is neither terminal nor before its start, so a false here does not mean that it
  // is running.
  isTerminal: (status: GameStatus) => status === 'finished' || status === 'cancelled',
};

export type FinishRule = 'firstLimit' | 'bothLimits' | 'manual';
export const FinishRule = wireEnum<FinishRule>('Unknown finish rule: ', {
  firstLimit: 'first_limit',
  bothLimits: 'both_limits',
  manual: 'manual',
});

export type RangeGameLaneStatus = 'ready' | 'running' | 'paused' | 'finished' | 'cancelled';
export const RangeGameLaneStatus = wireEnum<RangeGameLaneStatus>('Unknown lane status: ', {
  ready: 'ready',
  running: 'running',
  paused: 'paused',
  finished: 'finished',
  cancelled: 'cancelled',
});
