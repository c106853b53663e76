import type { RangeServerGameLane } from './game-lane';

/** What is known of a game's hits beside the score that the server has of it. */
export interface HitTally {
  /** Nothing stood that could have been hit. */
  readonly nothingToHit: boolean;
  /** Shots of which nobody could tell whether a target fell: the hub was away. */
  readonly untold: number;
  /** It may still tell that when it is back: the hits count then. */
  readonly isHubAwaited: boolean;
  /** Shots that may still be on a gun that was away. */
  readonly unread: number;
  /** At targets whose place the server does not know: they count as soon as it does. */
  readonly unplaced: number;
  /** The lanes of hits that the server will never take; one that has made several comes as often. */
  readonly refused: readonly string[];
  /** Several shots may have made them. They never count. */
  readonly inDoubt: number;
  /** Targets fell that nobody here had shot at: so many hits of each lane may be those of others. */
  readonly byOthers: number;
  /** So many hits each lane may have that are not in its score, by its id. */
  readonly uncounted: Readonly<Record<string, number>>;
}

export const completeTally: HitTally = {
  nothingToHit: false,
  untold: 0,
  unread: 0,
  isHubAwaited: false,
  unplaced: 0,
  refused: [],
  inDoubt: 0,
  byOthers: 0,
  uncounted: {},
};

/**
 * `open`: whoever was named might not have won. `elsewhere`: another console has counted the hits, and that one alone knows
 * whether the score lacks any.
 */
export type DuelResult =
  | { readonly kind: 'counting' | 'drawn' | 'open' | 'elsewhere' | 'cancelled' }
  | { readonly kind: 'won'; readonly winner: RangeServerGameLane };

/**
 * When the result of a duel is final, and what it says. It names only what no hit can change that is missing in the score.
 * `isCounting`: hits are still being found or told, or the score was not read since.
 */
export function duelResult(
  lanes: readonly RangeServerGameLane[],
  { isCounting, tally }: { readonly isCounting: boolean; readonly tally: HitTally | undefined },
): DuelResult {
  if (isCounting) return { kind: 'counting' };
  if (!tally) return { kind: 'elsewhere' };
  if (tally.nothingToHit) return { kind: 'open' };
  const ranges = lanes.map((lane) => ({
    lane,
    least: Math.max(0, lane.scoreTotal - tally.byOthers),
    most: lane.scoreTotal + uncountedOf(lane, lanes, tally),
  }));
  const winner = ranges.find(
    (one) => one.least > 0 && ranges.every((other) => other === one || one.least > other.most),
  );
  if (winner) return { kind: 'won', winner: winner.lane };
  const [first] = ranges;
  const isDrawn = ranges.every(({ least, most }) => least === first?.most && most === first.least);
  return { kind: isDrawn ? 'drawn' : 'open' };
}

/** A game that was played without the server has got other lanes there. Then each of them may have all the hits. */
function uncountedOf(
  lane: RangeServerGameLane,
  lanes: readonly RangeServerGameLane[],
  { uncounted, unplaced, refused, inDoubt, untold, unread }: HitTally,
): number {
  const areKnown = [...Object.keys(uncounted), ...refused].every((id) => lanes.some((one) => one.id === id));
  if (!areKnown) return unplaced + refused.length + inDoubt + untold + unread;
  return (uncounted[lane.id] ?? 0) + refused.filter((id) => id === lane.id).length;
}
