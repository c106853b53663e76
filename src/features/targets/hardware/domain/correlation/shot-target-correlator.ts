import { CheapestAssignment } from './assignment';
import { type Candidate, findCandidates, type TimingRules } from './candidates';
import { type Doubt, doubtsAbout } from './rivals';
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
  /** In such another pairing they have made the target fall. */
  readonly rivals: readonly TimedShot[];
  /** In each of them the shot has hit some target. */
  readonly isSurelyHit: boolean;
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
  /**
   * What it costs that a shot has hit nothing and a target fell by nobody's shot. A dearer pair would not count as a hit,
   * and would take its shot or its fall from one that does.
   */
  readonly apartCostUs: number;
}

/** For a range of which nothing is known yet. */
export const correlatorSettings: CorrelatorSettings = {
  delayOf: () => ({ leastUs: 30_000, mostUs: 30_000, beyondUs: 0 }),
  handicapOf: () => 0,
  maximumDelayUs: 350_000,
  ambiguityMarginUs: 15_000,
  apartCostUs: 120_000,
  maximumClockUncertaintyUs: 75_000,
  ambiguousUncertaintyUs: 100_000,
};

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
    const assignment = new CheapestAssignment(candidates, this.settings.apartCostUs);
    const possible = candidates.filter(({ cost }) => cost < this.settings.apartCostUs);
    const doubts = new Map([...doubtsAbout(assignment, margin), ...doubtsByPoorTimes(assignment.pairs, possible)]);
    const matches = assignment.pairs.flatMap((pair) => {
      const [shot, transition] = [shots[pair.row], falls[pair.column]];
      const doubt = doubts.get(pair);
      if (!shot || !transition) return [];
      const cost = pair.cost + (pair.isPoor ? 0 : shot.uncertaintyUs);
      return this.match({ shot, transition, cost, doubt, shots });
    });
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

  private match({ shot, transition, cost, doubt, shots }: Pair): ShotTargetMatch {
    const delayUs = transition.timeUs - shot.timeUs;
    const uncertaintyUs = shot.uncertaintyUs + transition.uncertaintyUs;
    const confidence = Math.max(0, 1 - cost / Math.max(1, uncertaintyUs + this.settings.maximumDelayUs));
    return {
      shot,
      transition,
      delayUs,
      ambiguous: doubt !== undefined,
      correlationConfidence: doubt ? confidence / 2 : confidence,
      rivals: doubt?.rivals.flatMap((row) => shots[row] ?? []) ?? [],
      isSurelyHit: !doubt?.mayBeAlone,
    };
  }
}

interface Pair extends Pick<ShotTargetMatch, 'shot' | 'transition'> {
  readonly cost: number;
  readonly doubt: Doubt | undefined;
  readonly shots: readonly TimedShot[];
}

/** A pair is in doubt where it or one that shares its fall is timed poorly. */
function doubtsByPoorTimes(
  pairs: readonly Candidate[],
  candidates: readonly Candidate[],
): ReadonlyMap<Candidate, Doubt> {
  const poor = new Set(candidates.filter(({ isPoor }) => isPoor).map(({ column }) => column));
  return new Map(
    pairs
      .filter(({ column }) => poor.has(column))
      .flatMap((pair) => {
        const rivals = candidates.filter((one) => one !== pair && one.column === pair.column).map(({ row }) => row);
        return rivals.length > 0 ? [[pair, { rivals, mayBeAlone: true }] as const] : [];
      }),
  );
}
