import { isBlocked, type KeloLimitsSnapshot, unlimited } from '@/features/devices/domain';
import { type BoardConnection, BoardLinkError } from '@/platform/board-connection';
import type { BoardLink } from '../board-link';
import type { FleetBoard } from '../fleet-board';

/** The fastest board fires far fewer. */
const shotsPerSecond = 50;

/** What the board has left, for everybody who watches it. */
export async function readLimits(board: FleetBoard, connection: BoardConnection) {
  const { initialShots, shots, timeSeconds } = await connection.readLimits();
  const limits = { shots, timeSeconds };
  board.update({ limits });
  return { limits, initialShots };
}

/** How often it has fired, above all. */
export function refreshStatistics(board: FleetBoard, link: BoardLink): Promise<void> {
  return link.run(async (connection) => {
    const statistics = await connection.readStatistics();
    if (statistics) board.update({ statistics });
  });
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
  const { limits: read } = await readLimits(board, connection);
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
