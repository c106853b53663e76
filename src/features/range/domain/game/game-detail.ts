/*
 * Holds a game, its lanes and its allowances as one value that is replaced rather than changed.
 * The same allowances are kept as two lists, one of shots alone and one of shots and time, and the
 * constructor fills an empty one from the other. Adding an allowance builds a new detail through
 * that constructor, so game, lane and both lists move together.
 */
import type { RangeServerGame } from './game';
import type { RangeServerGameLane } from './game-lane';
import type { RangeLimitAllowanceAdjustment, RangeShotAllowanceAdjustment } from './limit-adjustment';

/** A game with its lanes and everything that operators gave on top. */
export class RangeGameDetail {
  readonly game: RangeServerGame;
  readonly lanes: readonly RangeServerGameLane[];
  readonly shotAllowanceAdjustments: readonly RangeShotAllowanceAdjustment[];
  readonly limitAllowanceAdjustments: readonly RangeLimitAllowanceAdjustment[];

  /** Servers send one list of adjustments or both; a missing one follows from the other. */
  constructor({
    game,
    lanes,
    shotAllowanceAdjustments: shots = [],
    limitAllowanceAdjustments: limits = [],
  }: {
    game: RangeServerGame;
    lanes: readonly RangeServerGameLane[];
    shotAllowanceAdjustments?: readonly RangeShotAllowanceAdjustment[];
    limitAllowanceAdjustments?: readonly RangeLimitAllowanceAdjustment[];
  }) {
    this.game = game;
    this.lanes = Object.freeze([...lanes]);
    // An empty list counts as a missing one. Limits of time alone have no counterpart here, so
    // this may stay empty although limits were given.
    this.shotAllowanceAdjustments = Object.freeze(shots.length > 0 ? [...shots] : shotsOf(limits));
    this.limitAllowanceAdjustments = Object.freeze(
      limits.length > 0 ? [...limits] : shots.map((adjustment) => adjustment.toLimitAllowanceAdjustment()),
    );
  }

  withLimitAllowanceAdjustment(adjustment: RangeLimitAllowanceAdjustment): RangeGameDetail {
    const { shotsAmount, timeAmountMs, gameLaneId } = adjustment;
    // Both lists have to be extended here: the constructor derives only an empty list, so a filled
    // shot list would otherwise lack the new allowance.
    return new RangeGameDetail({
      game: this.game.withLimitAllowanceAdded(shotsAmount, timeAmountMs),
      lanes: this.lanes.map((lane) =>
        lane.id === gameLaneId ? lane.withLimitAllowanceAdded(shotsAmount, timeAmountMs) : lane,
      ),
      shotAllowanceAdjustments: [...this.shotAllowanceAdjustments, ...shotsOf([adjustment])],
      limitAllowanceAdjustments: [...this.limitAllowanceAdjustments, adjustment],
    });
  }
}

/**
 * An adjustment that gives no shots converts to undefined and is dropped, so the result can be
 * shorter than the input.
 */
function shotsOf(limits: readonly RangeLimitAllowanceAdjustment[]): RangeShotAllowanceAdjustment[] {
  return limits.map((limit) => limit.toShotAllowanceAdjustment()).filter((shots) => shots !== undefined);
}
