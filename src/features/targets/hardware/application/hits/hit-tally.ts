import { completeTally, type HitTally } from '@/features/range/domain';
import type { KeptShot, ShotTargetCorrelation, ShotTargetMatch, TimedShot, TimedTargetTransition } from '../../domain';

const leastConfidence = 0.7;
/** Of the falls after a shot that others have made so many come just when its own would. */
const shareInTime = 1 / 3;

/**
 * The server is told of it. Where two have hit at the same moment it may have been each other's targets, and both have
 * their hit.
 */
export function isCertain({ ambiguous, correlationConfidence, isSurelyHit }: ShotTargetMatch): boolean {
  // What is in doubt has half of it.
  const confidence = ambiguous ? 2 * correlationConfidence : correlationConfidence;
  return confidence >= leastConfidence && (!ambiguous || isSurelyHit);
}

/**
 * What the score of a game will lack: hits that its shots, given by their keys, may have made as well as others. Of the
 * `untold` ones nobody knows whether a target fell.
 */
export function tallyOf(
  shots: ReadonlyMap<string, KeptShot>,
  pairing: ShotTargetCorrelation,
  untold: readonly KeptShot[] = [],
): HitTally {
  const contested = pairing.matches.filter((match) => !isCertain(match));
  const own = (fired: readonly TimedShot[]) => fired.flatMap(({ captureKey }) => shots.get(captureKey) ?? []);
  const missed = pairing.unmatchedShots;
  const untimed = own(missed.filter((shot) => pairing.uncertainShots.includes(shot)));
  const isUntimed = (fall: TimedTargetTransition) => pairing.uncertainTransitions.includes(fall);
  const untimedFalls = pairing.unmatchedTransitions.filter(isUntimed);
  const strangeFalls = pairing.unmatchedTransitions.filter((fall) => !isUntimed(fall));
  const claims = [
    ...contested.map(({ shot, rivals }) => own([shot, ...rivals])),
    // Where the time of either is not known well, any of them may belong together.
    ...untimedFalls.map(() => own(missed)),
    ...strangeFalls.slice(0, untimed.length).map(() => untimed),
  ].filter((claim) => claim.length > 0);
  const maybe = [...claims, ...untold.map((shot) => [shot])];
  const lanes = new Set(maybe.flat().map(({ gameLaneId }) => gameLaneId));
  const uncounted = [...lanes].map((lane): [string, number] => {
    const isOfLane = ({ gameLaneId }: KeptShot) => gameLaneId === lane;
    // A bullet makes one target fall.
    const hits = Math.min(
      maybe.filter((claim) => claim.some(isOfLane)).length,
      new Set(maybe.flat().filter(isOfLane)).size,
    );
    return [lane, hits];
  });
  const byOthers = Math.round(strangeFalls.length * shareInTime);
  return {
    ...completeTally,
    inDoubt: claims.length,
    untold: untold.length,
    byOthers,
    uncounted: Object.fromEntries(uncounted),
  };
}

/** Hits are found, and wait until the server knows their targets. */
export function withUnplaced(tally: HitTally, lanes: readonly string[]): HitTally {
  const uncounted = { ...tally.uncounted };
  for (const lane of lanes) {
    uncounted[lane] = (uncounted[lane] ?? 0) + 1;
  }
  return { ...tally, unplaced: lanes.length, uncounted };
}

/** `unread`: shots by lane of which nobody has heard yet. Each may have hit. */
export function withUnread(tally: HitTally, unread: Readonly<Record<string, number>>): HitTally {
  const uncounted = { ...tally.uncounted };
  const all = Object.values(unread).reduce((sum, shots) => sum + shots, 0);
  for (const [laneId, shots] of Object.entries(unread)) uncounted[laneId] = (uncounted[laneId] ?? 0) + shots;
  return { ...tally, unread: all, uncounted };
}
