import { Fields } from '@/core/json';
import type { TimeSpan } from '@/core/time/device-clock';
import { evidenceFamily } from './kept-shot';

/** How far this console has followed the hub. */
export interface HubHearing {
  readonly bootId: number | undefined;
  /** Of the last event that came here. */
  readonly lastNumber: number | undefined;
  /** Of the last target that moved, by the hub's clock. */
  readonly lastMovementUs: number | undefined;
  /** What happened by then was told here, or falls into a gap. By the console's running clock. */
  readonly untilUs: number;
  /** What the hub noted then may have been told to another console, or was forgotten. */
  readonly gaps: readonly TimeSpan[];
}

export function hubHearingIn(json: unknown): HubHearing {
  const f = new Fields(json, evidenceFamily, 'hearing');
  return {
    bootId: f.intOpt('bootId'),
    lastNumber: f.intOpt('lastNumber'),
    lastMovementUs: f.intOpt('lastMovementUs'),
    untilUs: f.real('untilUs'),
    gaps: f.list('gaps', (gap) => ({ earliestUs: gap.real('earliestUs'), latestUs: gap.real('latestUs') })),
  };
}
