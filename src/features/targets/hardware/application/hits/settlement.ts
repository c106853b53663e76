import type { HitTally } from '@/features/range/domain';
import type { KeptShot, ShotTargetCorrelation, ShotTargetMatch, TimedShot } from '../../domain';
import { isCertain, tallyOf } from './hit-tally';

interface Knowledge {
  /** What the game's score was known to lack before. */
  readonly known: HitTally;
  readonly hub: { readonly mayStillTell: boolean; readonly hasToldOf: (shot: KeptShot) => boolean };
}

export interface Settlement {
  readonly hits: readonly ShotTargetMatch[];
  /** Nobody doubts that they have hit nothing. */
  readonly misses: readonly KeptShot[];
  /** The others go on waiting. */
  readonly settled: readonly KeptShot[];
  readonly tally: HitTally;
}

/** Nobody else is expected soon. Whatever has hit nothing yet waits for a hub that may still tell of its target. */
export function settlementOf(
  open: readonly KeptShot[],
  pairing: ShotTargetCorrelation,
  { known, hub }: Knowledge,
): Settlement {
  const shots = new Map(open.map((shot) => [shot.key, shot]));
  const hits = pairing.matches.filter((match) => shots.has(match.shot.captureKey) && isCertain(match));
  const hitting = new Set(hits.map(({ shot }) => shot.captureKey));
  const others = open.filter(({ key }) => !hitting.has(key));
  const untold = others.filter((shot) => !hub.hasToldOf(shot));
  const isHubAwaited = hub.mayStillTell && untold.length > 0;
  const settled = isHubAwaited ? open.filter(({ key }) => hitting.has(key)) : open;
  const perhapsHitting = new Set(pairing.matches.flatMap(({ shot, rivals }) => [shot, ...rivals].map(keyOf)));
  const misses = settled.filter((shot) => !perhapsHitting.has(shot.key) && !untold.includes(shot));
  const tally = { ...tallyOf(shots, pairing, untold), nothingToHit: known.nothingToHit, refused: known.refused };
  return { hits, misses, settled, tally };
}

const keyOf = ({ captureKey }: TimedShot) => captureKey;
