import type { BoardLink } from './board-link';
import type { FleetBoard } from './fleet-board';

/**
 * Reads the counters once more. A report may overtake the answer: an odometer that seems to step back would
 * be counted as shots again.
 */
export function refreshStatistics(board: FleetBoard, link: BoardLink): Promise<void> {
  return link.run(async (connection) => {
    const before = board.snapshot.statistics;
    const answer = await connection.readStatistics();
    const shown = board.snapshot.statistics;
    const overtaken = shown !== before && shown !== undefined;
    if (answer && !(overtaken && isBehind(answer.totalShots, shown.totalShots))) board.update({ statistics: answer });
  });
}

/** The odometer wraps at 2^32. */
function isBehind(odometer: number, other: number): boolean {
  return ((odometer - other) | 0) < 0;
}
