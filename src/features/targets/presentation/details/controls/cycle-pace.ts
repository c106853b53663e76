import { roundHalfAway } from '@/core/text';

interface CycleCounts {
  readonly completed: number;
  readonly requested: number;
}

/** How long a cycle of the running series takes, as seen from here. */
export interface CyclePace extends CycleCounts {
  /** When the latest cycle ended; not known of a series that was found running. */
  readonly progressAt?: number;
  readonly measuredMs?: number;
}

/** What a new report of the counts, heard at `now` milliseconds, tells of the pace. */
export function observeCycles(last: CyclePace | undefined, counts: CycleCounts, now: number): CyclePace {
  const { completed, requested } = counts;
  if (!last) return completed > 0 ? counts : { ...counts, progressAt: now };
  if (requested !== last.requested || completed < last.completed) return { ...counts, progressAt: now };
  if (completed === last.completed) return last;
  const { progressAt, measuredMs } = last;
  const elapsed = progressAt === undefined ? 0 : Math.floor(now - progressAt);
  const sample = Math.floor(elapsed / (completed - last.completed));
  return { ...counts, progressAt: now, measuredMs: sample > 0 ? smoothed(measuredMs, sample) : measuredMs };
}

function smoothed(measuredMs: number | undefined, sample: number): number {
  return measuredMs === undefined ? sample : roundHalfAway((sample + 2 * measuredMs) / 3);
}
