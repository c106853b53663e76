import type { Watchable } from '@/core/state';

/** What the location's shooters can hit now. */
export interface TargetsToHit extends Watchable {
  /** Nothing while nobody can tell, as without the hub. */
  readonly count: { readonly standing: number; readonly all: number } | undefined;
  /** A demonstration raises and lowers them. */
  readonly areInDemo: boolean;
  /** It was looked for in vain: another console may have it. */
  readonly isHubAway: boolean;
}
