import { cheapestAssignment } from './assignment';
import { type Candidate, findCandidates, neighbourhoods, type TimingRules } from './candidates';
import { pairsWithRivals } from './rivals';
import type { TimedShot, TimedTargetTransition } from './timed-events';

/** How the pairing is called in the records of the server. */
export const correlationAlgorithm = 'maximum_cardinality_minimum_cost_v1';

export interface ShotTargetMatch {
  readonly shot: TimedShot;
  readonly transition: TimedTargetTransition;
  /** From the shot to the fall of the target. */
  readonly delayUs: number;
  readonly correlationConfidence: number;
  /** Another pairing is almost as good. */
  readonly ambiguous: boolean;
}

export interface ShotTargetCorrelation {
  readonly matches: readonly ShotTargetMatch[];
  readonly unmatchedShots: readonly TimedShot[];
  readonly unmatchedTransitions: readonly TimedTargetTransition[];
  /** Their time is not known well enough for all that happened near them. */
  readonly uncertainShots: readonly TimedShot[];
  readonly uncertainTransitions: readonly TimedTargetTransition[];
}

export interface CorrelatorSettings extends TimingRules {
  readonly ambiguityMarginUs: number;
}

const maxExaminedPairs = 32;
const roundingUs = 0.000_001;

/** Finds out which shot made which target fall. */
export class ShotTargetCorrelator {
  private readonly settings: CorrelatorSettings;

  constructor(settings: CorrelatorSettings) {
    this.settings = settings;
  }

  correlate(shots: readonly TimedShot[], transitions: readonly TimedTargetTransition[]): ShotTargetCorrelation {
    const falls = transitions.filter(({ isHitEligible }) => isHitEligible);
    const { candidates, uncertainShots, uncertainFalls } = findCandidates(shots, falls, this.settings);
    const matches = neighbourhoods(candidates)
      .flatMap((neighbours) => this.matchesAmong(neighbours))
      .sort((a, b) => a.row - b.row);
    const matchedShots = new Set(matches.map(({ match }) => match.shot));
    const matchedFalls = new Set(matches.map(({ match }) => match.transition));
    return {
      matches: matches.map(({ match }) => match),
      unmatchedShots: shots.filter((shot) => !matchedShots.has(shot)),
      unmatchedTransitions: falls.filter((fall) => !matchedFalls.has(fall)),
      uncertainShots: shots.filter((shot) => uncertainShots.has(shot)),
      uncertainTransitions: falls.filter((fall) => uncertainFalls.has(fall)),
    };
  }

  private matchesAmong(candidates: readonly Candidate[]) {
    const { ambiguityMarginUs, maximumDelayUs } = this.settings;
    const margin = ambiguityMarginUs + roundingUs;
    const aloneCost = costAboveAll(candidates) + margin;
    const pairs = cheapestAssignment(candidates, aloneCost);
    const isExamined = pairs.length <= maxExaminedPairs;
    const ambiguousPairs = isExamined ? pairsWithRivals(candidates, pairs, { aloneCost, margin }) : new Set(pairs);
    return pairs.map((pair) => {
      const { row, shot, transition, delayUs, uncertaintyUs, cost } = pair;
      const ambiguous = ambiguousPairs.has(pair);
      const confidence = Math.max(0, 1 - cost / Math.max(1, uncertaintyUs + maximumDelayUs));
      const correlationConfidence = ambiguous ? confidence / 2 : confidence;
      return { row, match: { shot, transition, delayUs, correlationConfidence, ambiguous } };
    });
  }
}

/** More than any set of pairs can cost, so that one pair more always wins. */
function costAboveAll(candidates: readonly Candidate[]): number {
  const highest = candidates.reduce((most, { cost }) => Math.max(most, cost), 0);
  const shots = new Set(candidates.map(({ row }) => row)).size;
  const falls = new Set(candidates.map(({ column }) => column)).size;
  return (highest + 1) * (Math.min(shots, falls) + 1);
}
