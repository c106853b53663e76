import { completeTally, type HitTally, type UncountedHits } from '@/features/range/domain';
import type { KeptShot, ShotTargetCorrelation, ShotTargetMatch, TimedShot, TimedTargetTransition } from '../../domain';

const leastConfidence = 0.7;
/** Of the falls after a shot that others have made so many come just when its own would. */
const shareInTime = 1 / 3;

/** The server is told of it. */
export function isCertain({ ambiguous, correlationConfidence }: ShotTargetMatch): boolean {
  return !ambiguous && correlationConfidence >= leastConfidence;
}

/** It would be certain, had nobody else fired at the same moment. */
function isContested({ ambiguous, correlationConfidence }: ShotTargetMatch): boolean {
  return ambiguous && 2 * correlationConfidence >= leastConfidence;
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
  const contested = pairing.matches.filter(isContested);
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
  const surelyHit = own(contested.filter(({ isSurelyHit }) => isSurelyHit).map(({ shot }) => shot));
  const lanes = new Set(maybe.flat().map(({ gameLaneId }) => gameLaneId));
  const uncounted = [...lanes].map((lane): [string, UncountedHits] => {
    const isOfLane = ({ gameLaneId }: KeptShot) => gameLaneId === lane;
    // A bullet makes one target fall.
    const most = Math.min(
      maybe.filter((claim) => claim.some(isOfLane)).length,
      new Set(maybe.flat().filter(isOfLane)).size,
    );
    return [lane, { least: surelyHit.filter(isOfLane).length, most }];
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
    const { least, most } = uncounted[lane] ?? { least: 0, most: 0 };
    uncounted[lane] = { least, most: most + 1 };
  }
  return { ...tally, unplaced: lanes.length, uncounted };
}
