import { isBlocked, type KeloLimitsSnapshot, unlimited } from '@/features/devices/domain';
import { type BoardConnection, BoardLinkError } from '@/platform/board-connection';
import type { FleetBoard } from '../fleet-board';

/** The fastest board fires far fewer. */
const shotsPerSecond = 50;

/** What the board has left. A report that overtook the answer is the newer one, and between two writes counters only fall. */
export async function readLimits(board: FleetBoard, connection: BoardConnection, withinMs?: number) {
  const before = board.snapshot.limits;
  const { initialShots, shots, timeSeconds } = await connection.readLimits(withinMs);
  const { limits } = board.snapshot;
  const reported = limits !== before && limits ? limits : { shots, timeSeconds };
  return {
    initialShots,
    limits: { shots: Math.min(shots, reported.shots), timeSeconds: Math.min(timeSeconds, reported.timeSeconds) },
  };
}

/** Within the turn of a link. Completes when the board has read them back. */
export async function writeLimits(
  board: FleetBoard,
  connection: BoardConnection,
  limits: KeloLimitsSnapshot,
  semiAutomaticOnly = false,
): Promise<void> {
  // The stop waits for this turn to end, with a gun that may shoot.
  const requireNobodyStops = () => {
    if (!isBlocked(limits) && board.blocking.busy) throw new BoardLinkError('rejected', 'The board is being stopped.');
  };
  requireNobodyStops();
  const sentMs = performance.now();
  await connection.writeLimits(limits, semiAutomaticOnly);
  requireNobodyStops();
  const { limits: read } = await readLimits(board, connection, 2 * connection.patienceMs);
  board.update({ limits: read });
  requireConfirmed(limits, read, sentMs);
  requireNobodyStops();
}

/** So much may have run down since they were written. */
export function requireConfirmed(wanted: KeloLimitsSnapshot, read: KeloLimitsSnapshot, sentMs: number): void {
  const seconds = Math.ceil((performance.now() - sentMs) / 1000) + 1;
  const isConfirmed =
    isBlocked(read) === isBlocked(wanted) &&
    isRunDown(wanted.shots, read.shots, seconds * shotsPerSecond) &&
    isRunDown(wanted.timeSeconds, read.timeSeconds, seconds);
  if (!isConfirmed) throw new BoardLinkError('rejected', 'The board reads other limits.');
}

function isRunDown(wanted: number, read: number, atMost: number): boolean {
  if (wanted === unlimited) return read === unlimited;
  return read <= wanted && read >= wanted - atMost;
}
