import type { FinishRule, Limits } from './game-records';

interface Rules extends Limits {
  readonly finishRule?: FinishRule;
  readonly countdownMs?: number;
}

const defaultCountdownMs = 3000;

/** The lane's own limits come first, then the game's, then those of its mode. */
export function laneLimits(lane: Limits, game: Limits, mode: Limits | undefined): Limits {
  return {
    shotLimit: lane.shotLimit ?? game.shotLimit ?? mode?.shotLimit,
    timeLimitMs: lane.timeLimitMs ?? game.timeLimitMs ?? mode?.timeLimitMs,
  };
}

export function finishRules(game: Rules, mode: Rules | undefined): { finishRule: FinishRule; countdownMs: number } {
  return {
    finishRule: game.finishRule ?? mode?.finishRule ?? 'first_limit',
    countdownMs: game.countdownMs ?? mode?.countdownMs ?? defaultCountdownMs,
  };
}

/** A game that its limits end needs one; only a manual game may go without. */
export function canEnd(rule: FinishRule, limits: Limits): boolean {
  return rule === 'manual' || limits.shotLimit !== undefined || limits.timeLimitMs !== undefined;
}

interface UnnumberedLane {
  readonly askedNumber?: number;
  readonly device: { readonly laneNumber?: number };
}

/** Asked numbers stay; the others get their board's number when it is free in this game, else the lowest free one. */
export function numbered<T extends UnnumberedLane>(lanes: readonly T[]): (T & { readonly laneNumber: number })[] {
  const taken = new Set(lanes.map((lane) => lane.askedNumber));
  return lanes.map((lane) => {
    if (lane.askedNumber !== undefined) return { ...lane, laneNumber: lane.askedNumber };
    let laneNumber = lane.device.laneNumber ?? 1;
    if (taken.has(laneNumber)) laneNumber = 1;
    while (taken.has(laneNumber)) laneNumber += 1;
    taken.add(laneNumber);
    return { ...lane, laneNumber };
  });
}
