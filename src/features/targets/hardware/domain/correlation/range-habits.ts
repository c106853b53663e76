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
/** No target takes longer to fall: somebody else has hit it. */
export const longestDelayUs = 150_000;
/** A target may be replaced or hung elsewhere, and motors grow old: only the latest hits say how it is. */
const latest = 48;
/** With fewer of them nothing is sure yet. */
const enough = 5;
/** What lies further from the others was hit by somebody of whom nobody here knows. */
const widestUs = 80_000;
/** The clocks of two guns differ by so much. */
const clocksUs = 1000;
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
    if (this.hits.has(hit.key)) return false;
    this.hits.set(hit.key, hit);
    return true;
  }

  noteShot(gun: string, { hasHit }: { readonly hasHit: boolean }): void {
    this.misses.set(gun, hasHit ? 0 : (this.misses.get(gun) ?? 0) + 1);
  }

  get settings(): CorrelatorSettings {
    const hits = [...this.hits.values()];
    const unknown = delayOfUnknown(closest(hits.slice(-latest)));
    const known = new Map<string | undefined, DelaySpan>();
    const delayOf = (targetUid: string | undefined) => {
      const own = () => closest(hits.filter((hit) => hit.targetUid === targetUid).slice(-latest));
      const delay = known.get(targetUid) ?? usualDelay(own()) ?? unknown;
      known.set(targetUid, delay);
      return delay;
    };
    const handicapOf = (gun: string) => ((this.misses.get(gun) ?? 0) < manyMisses ? 0 : missingHandicapUs);
    return { ...correlatorSettings, delayOf, handicapOf };
  }
}

/** No two targets are alike: what others take proves nothing, it only leaves more in doubt than is specified. */
function delayOfUnknown(ofOthers: readonly number[]): DelaySpan {
  const { leastUs, mostUs, beyondUs } = correlatorSettings.delayOf(undefined);
  return { leastUs: Math.min(leastUs, ...ofOthers), mostUs: Math.max(mostUs, ...ofOthers), beyondUs };
}

function usualDelay(delays: readonly number[]): DelaySpan | undefined {
  if (delays.length < enough) return undefined;
  const [leastUs, mostUs] = [Math.min(...delays), Math.max(...delays)];
  // The next ones may lie outside: the fewer there are, the further.
  const unseenUs = (3 * (mostUs - leastUs)) / (delays.length - 1) + clocksUs;
  return { leastUs: leastUs - unseenUs, mostUs: mostUs + unseenUs, beyondUs: correlatorSettings.ambiguityMarginUs };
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
