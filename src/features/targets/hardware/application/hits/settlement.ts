import type { HitTally } from '@/features/range/domain';
import type { KeptShot, ShotTargetCorrelation, ShotTargetMatch } from '../../domain';
import { isCertain, tallyOf } from './hit-tally';

interface Knowledge {
  /** What the game's score was known to lack before. */
  readonly known: HitTally;
  readonly hub: { readonly mayStillTell: boolean; readonly hasToldOf: (shot: KeptShot) => boolean };
}

interface Settlement {
  readonly hits: readonly ShotTargetMatch[];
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
  const tally = { ...tallyOf(shots, pairing, untold), nothingToHit: known.nothingToHit };
  return { hits, settled: isHubAwaited ? open.filter(({ key }) => hitting.has(key)) : open, tally };
}
