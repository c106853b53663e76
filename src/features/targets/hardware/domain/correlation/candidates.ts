import type { Edge } from './assignment';
import type { TimedShot, TimedTargetTransition } from './timed-events';

/** From a shot to the fall of the target it hit. */
export interface DelaySpan {
  readonly leastUs: number;
  readonly mostUs: number;
  /** So much dearer is whatever lies outside. */
  readonly beyondUs: number;
}

export interface TimingRules {
  readonly delayOf: (targetUid: string | undefined) => DelaySpan;
  /** So much dearer is each hit of the gun. */
  readonly handicapOf: (gun: string) => number;
  readonly maximumDelayUs: number;
  readonly maximumClockUncertaintyUs: number;
  /** Of a shot and a transition together. */
  readonly ambiguousUncertaintyUs: number;
}

/** Of a shot and a fall together, while the clocks of gun and hub are known well. */
export const clearClocksUs = 65_000;

/** A shot that may have made a target fall. Rows are shots, columns are falls, by their place in the input. */
export interface Candidate extends Edge {
  /** Its times are so poor that it is a hit only where nobody else can be meant. */
  readonly isPoor: boolean;
}

interface CandidateSearch {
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
    .map((fall, column) => ({ fall, column }))
    .filter(({ fall }) => isTimed(fall))
    .sort((a, b) => a.fall.timeUs - b.fall.timeUs);
  const widest = timeline.reduce((most, { fall }) => Math.max(most, fall.uncertaintyUs), 0);

  const candidates: Candidate[] = [];
  shots.forEach((shot, row) => {
    if (!isTimed(shot)) return;
    const reach = shot.uncertaintyUs + widest;
    const last = shot.timeUs + reach + rules.maximumDelayUs;
    for (let index = firstSince(timeline, shot.timeUs - reach); index < timeline.length; index++) {
      const { fall, column } = timeline[index] as (typeof timeline)[number];
      if (fall.timeUs > last) break;
      const uncertaintyUs = shot.uncertaintyUs + fall.uncertaintyUs;
      const delayUs = fall.timeUs - shot.timeUs;
      if (delayUs < -uncertaintyUs || delayUs > uncertaintyUs + rules.maximumDelayUs) continue;
      const { leastUs, mostUs, beyondUs } = rules.delayOf(fall.targetUid);
      const offUs = Math.max(0, leastUs - delayUs, delayUs - mostUs);
      const isPoor = uncertaintyUs > rules.ambiguousUncertaintyUs;
      if (isPoor) {
        uncertainShots.add(shot);
        uncertainFalls.add(fall);
        if (offUs > uncertaintyUs) continue;
      }
      const unusualUs = Math.max(0, offUs - Math.max(0, uncertaintyUs - clearClocksUs));
      const delayCost = unusualUs > 0 ? unusualUs + beyondUs : 0;
      // That the time of one shot is known better than that of another does not make it the one that has hit.
      const cost = isPoor
        ? rules.ambiguousUncertaintyUs
        : delayCost + fall.uncertaintyUs + rules.handicapOf(shot.deviceIdentity);
      candidates.push({ row, column, isPoor, cost });
    }
  });
  return { candidates, uncertainShots, uncertainFalls };
}

function firstSince(timeline: readonly { readonly fall: TimedTargetTransition }[], timeUs: number): number {
  let first = 0;
  let end = timeline.length;
  while (first < end) {
    const middle = (first + end) >> 1;
    if ((timeline[middle]?.fall.timeUs ?? Infinity) < timeUs) first = middle + 1;
    else end = middle;
  }
  return first;
}
