import { ArgumentError, requireInRange } from '@/core/errors';
import type { Instant } from '@/core/time/instant';
import { TargetPlacement } from './target-models';

/** The shelf whose targets get their positions. */
export class TargetAutoNumberingPlan {
  readonly cabinet: number;
  readonly shelf: number;

  constructor(shelf: { readonly cabinet: number; readonly shelf: number }) {
    this.cabinet = requireInRange(shelf.cabinet, 1, 255, 'cabinet');
    this.shelf = requireInRange(shelf.shelf, 1, 255, 'shelf');
  }
}

/** A target that was seen lowered. */
export interface TargetAutoNumberingCapture {
  readonly address: number;
  readonly uid: string;
  readonly capturedAt: Instant;
  /** How many were captured before. */
  readonly order: number;
}

/** Positions from 1 in the order in which the targets were lowered, by the address of the target. */
export function targetAutoNumberingPlacements(
  { cabinet, shelf }: TargetAutoNumberingPlan,
  captures: readonly TargetAutoNumberingCapture[],
): ReadonlyMap<number, TargetPlacement> {
  const placements = new Map<number, TargetPlacement>();
  const uids = new Set<string>();
  for (const { address, uid } of [...captures].sort((a, b) => a.capturedAt - b.capturedAt || a.order - b.order)) {
    if (placements.has(address) || uids.has(uid)) throw new ArgumentError('A target was recorded more than once');
    uids.add(uid);
    placements.set(address, new TargetPlacement({ cabinet, shelf, position: placements.size + 1 }));
  }
  return placements;
}
