import { cheapestAssignment, type Edge, neighbourhoods } from './assignment';
import { findCandidates, type TimingRules } from './candidates';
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

/** As the range's targets and clocks behave. */
export const correlatorSettings: CorrelatorSettings = {
  expectedDelayUs: 30_000,
  expectedDelayUsByAddress: new Map(),
  maximumDelayUs: 350_000,
  ambiguityMarginUs: 15_000,
  maximumClockUncertaintyUs: 75_000,
  ambiguousUncertaintyUs: 100_000,
};

const maxExaminedPairs = 32;
const roundingUs = 0.000_001;

/** Finds out which shot made which target fall. */
export class ShotTargetCorrelator {
  private readonly settings: CorrelatorSettings;

  constructor(settings = correlatorSettings) {
    this.settings = settings;
  }

  correlate(shots: readonly TimedShot[], transitions: readonly TimedTargetTransition[]): ShotTargetCorrelation {
    const falls = transitions.filter(({ isHitEligible }) => isHitEligible);
    const { candidates, uncertainShots, uncertainFalls } = findCandidates(shots, falls, this.settings);
    const margin = this.settings.ambiguityMarginUs + roundingUs;
    const aloneCost = costAboveAll(candidates) + margin;
    const pairs = cheapestAssignment(candidates, aloneCost);
    const contested = contestedAmong(pairs, candidates, { aloneCost, margin });
    const matches: ShotTargetMatch[] = [];
    for (const pair of pairs) {
      const [shot, transition] = [shots[pair.row], falls[pair.column]];
      if (shot && transition) matches.push(this.match(shot, transition, pair.cost, contested.has(pair)));
    }
    const matchedShots = new Set(matches.map(({ shot }) => shot));
    const matchedFalls = new Set(matches.map(({ transition }) => transition));
    return {
      matches,
      unmatchedShots: shots.filter((shot) => !matchedShots.has(shot)),
      unmatchedTransitions: falls.filter((fall) => !matchedFalls.has(fall)),
      uncertainShots: shots.filter((shot) => uncertainShots.has(shot)),
      uncertainTransitions: falls.filter((fall) => uncertainFalls.has(fall)),
    };
  }

  private match(shot: TimedShot, transition: TimedTargetTransition, cost: number, ambiguous: boolean): ShotTargetMatch {
    const delayUs = transition.timeUs - shot.timeUs;
    const spanUs = shot.uncertaintyUs + transition.uncertaintyUs + this.settings.maximumDelayUs;
    const confidence = Math.max(0, 1 - cost / Math.max(1, spanUs));
    return { shot, transition, delayUs, ambiguous, correlationConfidence: ambiguous ? confidence / 2 : confidence };
  }
}

/** More than any set of pairs can cost, so that one pair more always wins. */
function costAboveAll(candidates: readonly Edge[]): number {
  const highest = candidates.reduce((most, { cost }) => Math.max(most, cost), 0);
  const lastShot = candidates.at(-1)?.row ?? 0;
  return (highest + 1) * (lastShot + 2);
}

/** In a crowd too large to look at each pair all of them count as contested. */
function contestedAmong(
  pairs: readonly Edge[],
  candidates: readonly Edge[],
  costs: { readonly aloneCost: number; readonly margin: number },
): ReadonlySet<Edge> {
  const chosen = new Set(pairs);
  const contested = neighbourhoods(candidates).flatMap((neighbours) => {
    const own = neighbours.filter((candidate) => chosen.has(candidate));
    return own.length > maxExaminedPairs ? own : [...pairsWithRivals(neighbours, own, costs)];
  });
  return new Set(contested);
}
