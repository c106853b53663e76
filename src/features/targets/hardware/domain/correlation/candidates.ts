import type { Edge } from './assignment';
import type { TimedShot, TimedTargetTransition } from './timed-events';

export interface TimingRules {
  /** From a shot to the fall of the target it hit. */
  readonly expectedDelayUs: number;
  readonly expectedDelayUsByAddress: ReadonlyMap<number, number>;
  readonly maximumDelayUs: number;
  readonly maximumClockUncertaintyUs: number;
  /** Of a shot and a transition together. */
  readonly ambiguousUncertaintyUs: number;
}

/** A shot that may have made a target fall. Rows are shots, columns are falls, both by their place in the input. */
export interface Candidate extends Edge {
  readonly shot: TimedShot;
  readonly transition: TimedTargetTransition;
  readonly delayUs: number;
  readonly uncertaintyUs: number;
}

export interface CandidateSearch {
  readonly candidates: readonly Candidate[];
  readonly uncertainShots: ReadonlySet<TimedShot>;
  readonly uncertainFalls: ReadonlySet<TimedTargetTransition>;
}

export function findCandidates(
  shots: readonly TimedShot[],
  falls: readonly TimedTargetTransition[],
  rules: TimingRules,
): CandidateSearch {
  const isTimed = (event: { readonly uncertaintyUs: number }) => event.uncertaintyUs <= rules.maximumClockUncertaintyUs;
  const uncertainShots = new Set(shots.filter((shot) => !isTimed(shot)));
  const hasTimedShot = uncertainShots.size < shots.length;
  const uncertainFalls = new Set(hasTimedShot ? falls.filter((fall) => !isTimed(fall)) : []);
  const timeline = falls
    .map((transition, column) => ({ transition, column }))
    .filter(({ transition }) => isTimed(transition))
    .sort((a, b) => a.transition.timeUs - b.transition.timeUs);
  const widest = timeline.reduce((most, { transition }) => Math.max(most, transition.uncertaintyUs), 0);

  const candidates: Candidate[] = [];
  shots.forEach((shot, row) => {
    if (!isTimed(shot)) return;
    const reach = shot.uncertaintyUs + widest;
    const last = shot.timeUs + reach + rules.maximumDelayUs;
    for (let index = firstSince(timeline, shot.timeUs - reach); index < timeline.length; index++) {
      const { transition, column } = timeline[index] as (typeof timeline)[number];
      if (transition.timeUs > last) break;
      const uncertaintyUs = shot.uncertaintyUs + transition.uncertaintyUs;
      const delayUs = transition.timeUs - shot.timeUs;
      if (delayUs < -uncertaintyUs || delayUs > uncertaintyUs + rules.maximumDelayUs) continue;
      if (uncertaintyUs > rules.ambiguousUncertaintyUs) {
        uncertainShots.add(shot);
        uncertainFalls.add(transition);
        continue;
      }
      const expected = rules.expectedDelayUsByAddress.get(transition.address) ?? rules.expectedDelayUs;
      const cost = Math.abs(delayUs - expected) + uncertaintyUs;
      candidates.push({ row, column, shot, transition, delayUs, uncertaintyUs, cost });
    }
  });
  return { candidates, uncertainShots, uncertainFalls };
}

function firstSince(timeline: readonly { readonly transition: TimedTargetTransition }[], timeUs: number): number {
  let first = 0;
  let end = timeline.length;
  while (first < end) {
    const middle = (first + end) >> 1;
    if ((timeline[middle]?.transition.timeUs ?? Infinity) < timeUs) first = middle + 1;
    else end = middle;
  }
  return first;
}

/** Groups the candidates so that no shot and no fall is in two groups: each can be solved by itself. */
export function neighbourhoods(candidates: readonly Candidate[]): readonly Candidate[][] {
  const groupOfRow = new Map<number, Candidate[]>();
  const groupOfColumn = new Map<number, Candidate[]>();
  for (const candidate of candidates) {
    const { row, column } = candidate;
    const ofRow = groupOfRow.get(row);
    const ofColumn = groupOfColumn.get(column);
    const group = ofRow && ofColumn && ofRow !== ofColumn ? join(ofRow, ofColumn) : (ofRow ?? ofColumn ?? []);
    group.push(candidate);
    groupOfRow.set(row, group);
    groupOfColumn.set(column, group);
  }
  return [...new Set(groupOfRow.values())];

  /** The smaller one moves, so that no candidate moves often. */
  function join(a: Candidate[], b: Candidate[]): Candidate[] {
    const [small, large] = a.length < b.length ? [a, b] : [b, a];
    for (const moved of small) {
      large.push(moved);
      groupOfRow.set(moved.row, large);
      groupOfColumn.set(moved.column, large);
    }
    return large;
  }
}
