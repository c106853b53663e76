import { BoundedMap } from '@/core/async';
import type { DelaySpan } from './candidates';
import { type CorrelatorSettings, correlatorSettings } from './shot-target-correlator';

/** One shot, one fall, and nobody else who may have made it. */
export interface ClearHit {
  /** The key of the fall. */
  readonly key: string;
  readonly targetUid: string;
  /** From the shot to the fall. */
  readonly delayUs: number;
}

export const mostClearHits = 1000;
/** A target may be replaced or hung elsewhere, and motors grow old: only the latest hits say how it is. */
const latest = { ofRange: 60, ofTarget: 24 };
/** With fewer of them nothing is sure yet. */
const enough = 5;
/** No target takes longer to fall: somebody else has hit it. */
const longestUs = 150_000;
/** What lies further from the others was hit by somebody of whom nobody here knows. */
const widestUs = 80_000;
/** Where it is known how long falls take, the clocks alone leave so much in doubt. */
const knownMarginUs = 1000;
const manyMisses = 20;
/** Against a gun that always misses whoever else may have hit has hit. */
const missingHandicapUs = 30_000;

/** How long this range's targets take to fall, and who shoots at something else, as the last shots have shown. */
export class RangeHabits {
  private readonly hits = new BoundedMap<string, ClearHit>(mostClearHits);
  /** Shots of each gun since it last made a target fall. */
  private readonly misses = new Map<string, number>();

  /** False: it teaches nothing new. */
  learn(hit: ClearHit): boolean {
    if (this.hits.has(hit.key) || hit.delayUs > longestUs) return false;
    this.hits.set(hit.key, hit);
    return true;
  }

  noteShot(gun: string, { hasHit }: { readonly hasHit: boolean }): void {
    this.misses.set(gun, hasHit ? 0 : (this.misses.get(gun) ?? 0) + 1);
  }

  /** What is specified holds until enough is known. */
  get settings(): CorrelatorSettings {
    const hits = [...this.hits.values()];
    const ofRange = hits.slice(-latest.ofRange);
    const usual = usualDelay(ofRange, correlatorSettings.delayOf(undefined));
    const ofTargets = new Map<string | undefined, DelaySpan>();
    const delayOf = (targetUid: string | undefined) => {
      const own = () => hits.filter((hit) => hit.targetUid === targetUid).slice(-latest.ofTarget);
      const delay = ofTargets.get(targetUid) ?? usualDelay(own(), usual);
      ofTargets.set(targetUid, delay);
      return delay;
    };
    return {
      ...correlatorSettings,
      delayOf,
      handicapOf: (gun) => ((this.misses.get(gun) ?? 0) < manyMisses ? 0 : missingHandicapUs),
      ...(closest(ofRange).length >= enough && { ambiguityMarginUs: knownMarginUs }),
    };
  }
}

function usualDelay(hits: readonly ClearHit[], otherwise: DelaySpan): DelaySpan {
  const near = closest(hits);
  if (near.length < enough) return spanOf([otherwise.leastUs, otherwise.mostUs, ...hits.map(({ delayUs }) => delayUs)]);
  const { leastUs, mostUs } = spanOf(near);
  // The next ones may lie outside: the fewer there are, the further.
  const unseenUs = (3 * (mostUs - leastUs)) / (near.length - 1);
  return { leastUs: leastUs - unseenUs, mostUs: mostUs + unseenUs };
}

/** The delays that lie close together of most hits, or of the latest: each counts for more than one before it. */
function closest(hits: readonly ClearHit[]): readonly number[] {
  const delays = hits.map(({ delayUs }, index) => ({ delayUs, weight: index * index }));
  const groups = delays.map((first) =>
    delays.filter(({ delayUs }) => delayUs >= first.delayUs && delayUs <= first.delayUs + widestUs),
  );
  const weightOf = (group: typeof delays) => group.reduce((sum, { weight }) => sum + weight, 0);
  const best = groups.reduce((most, group) => (weightOf(group) > weightOf(most) ? group : most), []);
  return best.map(({ delayUs }) => delayUs);
}

function spanOf(delays: readonly number[]): DelaySpan {
  return { leastUs: Math.min(...delays), mostUs: Math.max(...delays) };
}
