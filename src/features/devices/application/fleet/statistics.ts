import type { BoardLink } from './board-link';
import type { BoardSession } from './board-session';

/**
 * Reads the counters once more. A report may overtake the answer: an odometer that seems to step back would
 * be counted as shots again.
 */
export function refreshStatistics(link: BoardLink, session: BoardSession): Promise<void> {
  return session.run(async (connection) => {
    const reportsBefore = link.statisticsReports;
    const answer = await connection.readStatistics();
    const shown = link.snapshot.statistics;
    const overtaken = link.statisticsReports !== reportsBefore && shown !== undefined;
    if (answer && !(overtaken && isBehind(answer.totalShots, shown.totalShots))) link.update({ statistics: answer });
  });
}

/** The odometer wraps at 2^32. */
function isBehind(odometer: number, other: number): boolean {
  return ((odometer - other) | 0) < 0;
}
