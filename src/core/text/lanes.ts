import { compact } from './durations';
import { count, shotsWord } from './plural';

/** A lane as people call it: by its number, or by its board while it has none. */
export interface NamedLane {
  readonly laneNumber?: number | undefined;
  readonly name: string;
}

/** After all others. */
const noNumber = Number.MAX_SAFE_INTEGER;

const whereWords = ['на рубеже', 'на рубежах'] as const;
const whichWords = ['рубеж', 'рубежи'] as const;

/** на рубеже 2, на рубежах 2 и 3, на рубеже «Kelo 1» */
export function onLanes(lanes: readonly NamedLane[]): string {
  return named(whereWords, lanes);
}

/** рубеж 2, рубежи 2 и 3, рубеж «Kelo 1» */
export function lanesText(lanes: readonly NamedLane[]): string {
  return named(whichWords, lanes);
}

function named([one, many]: readonly [string, string], lanes: readonly NamedLane[]): string {
  if (lanes.length === 0) return '';
  const ordered = lanes.toSorted((a, b) => (a.laneNumber ?? noNumber) - (b.laneNumber ?? noNumber));
  const names = ordered.map(({ laneNumber, name }) => String(laneNumber ?? `«${name}»`));
  const last = names.slice(-2).join(' и ');
  return `${lanes.length === 1 ? one : many} ${[...names.slice(0, -2), last].join(', ')}`;
}

/** 5 выстрелов и 30 сек; a zero is left out, and nothing is left of two. */
export function shotsAndTime(
  { shots, timeSeconds }: { readonly shots: number; readonly timeSeconds: number },
  word: readonly [string, string, string] = shotsWord,
): string {
  const parts = [shots > 0 && count(shots, ...word), timeSeconds > 0 && compact(timeSeconds)];
  return parts.filter(Boolean).join(' и ');
}
