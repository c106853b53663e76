import { logFailure, unawaited } from '@/core/log';
import { blockedLimits, isBlocked, isConnected } from '@/features/devices/domain';
import { type BoardConnection, BoardLinkError } from '@/platform/board-connection';
import { type BoardLink, isLinkLost } from '../board-link';
import { boardsWith, type FleetContext, logPrefix } from '../context';
import type { FleetBoard } from '../fleet-board';
import { readLimits, refreshStatistics, writeLimits } from './limits-write';

const retryMs = 2000;
const lookMs = 100;

/**
 * While somebody wants the gun stopped, an answer that does not come may not keep that back, also where the link is just
 * being secured or read: it is given up for the next one. That has more time, or it would never get over what is slow.
 */
export async function hurryForStops(board: FleetBoard, link: BoardLink): Promise<void> {
  let isOverdue = false;
  while (link.open) {
    const leftMs = link.connection.patienceMs * (1 + board.calls.failures) - link.silentForMs;
    // A tablet that was busy itself may not have heard the answer yet: it looks twice.
    if (leftMs <= 0 && isOverdue && board.isStopWanted) link.hangUp();
    isOverdue = leftMs <= 0;
    await link.schedule.pause(Math.max(leftMs, lookMs));
  }
}

/** Writes 0/0 and has it confirmed. Whoever asks meanwhile shares the attempt. */
export function blockBoard(board: FleetBoard, link: BoardLink): Promise<void> {
  return board.blocking.run(async () => {
    await link.run((connection) => writeLimits(board, connection, blockedLimits));
    if (!link.connection.shots) await countLastShots(board, link);
    board.blocked();
  });
}

/** A board without a shot memory tells its last shots only in the statistics. */
async function countLastShots(board: FleetBoard, link: BoardLink): Promise<void> {
  try {
    await refreshStatistics(board, link);
  } catch (error) {
    logFailure(`read the statistics of ${board.id} after its stop`, error, logPrefix);
  }
}

/** Asks the board itself. One that cannot answer may be armed. */
export async function standsBlocked(board: FleetBoard): Promise<boolean> {
  const { readyLink, snapshot } = board;
  if (!readyLink || snapshot.requiresSafetyStop) return false;
  try {
    return isBlocked(await readyLink.run((connection) => connection.readLimits()));
  } catch (error) {
    if (!isLinkLost(error)) logFailure(`read whether ${readyLink.connection.id} is blocked`, error, logPrefix);
    return false;
  }
}

/** The board may be armed without anybody wanting it: the fleet blocks it, over lost links too. */
export function requireSafetyStop(board: FleetBoard): void {
  board.update({ requiresSafetyStop: true });
  recoverSafety(board);
}

/** Whoever starts the console next finds no game, and blocks the board all the same. */
export async function blockAfterRestart(fleet: FleetContext, serialNumber: string): Promise<void> {
  const { armedBoards } = fleet.options;
  const board = boardsWith(fleet, serialNumber).at(-1);
  if (board && !board.isWithOthers) board.abandon();
  else armedBoards.abandonUnheard(serialNumber);
  await armedBoards.settled();
}

/**
 * Over a slow link all that is asked of a board takes seconds, with a gun that fires. One that was ours until just now needs
 * no question before its stop: nobody else can have begun a game on it since, and what its player has left is known.
 */
export async function stopFirst(board: FleetBoard, connection: BoardConnection): Promise<void> {
  const { snapshot, presence, wasGone } = board;
  if (!snapshot.requiresSafetyStop || wasGone || presence.isAssumed) return;
  try {
    await connection.writeLimits(blockedLimits, false);
    // One without a memory has still to tell its last shots: it is stopped once more as ever.
    if (!connection.shots || snapshot.sourceShotCapability !== 'available') return;
    const { limits } = await readLimits(board, connection);
    if (!isBlocked(limits)) return;
    board.contact = 'blocked';
    board.blocked();
  } catch (error) {
    // Until it is paired.
    if (!(error instanceof BoardLinkError) || error.kind !== 'rejected') throw error;
  }
}

/** Carries out a safety stop that is still due. Called for each new link, once it is known that nobody else plays there. */
export function recoverSafety(board: FleetBoard): void {
  const { link, snapshot } = board;
  if (!isConnected(snapshot) || link?.connection.limitsAccess !== 'readWrite' || link.recovering) return;
  unawaited(blockUntilSafe(board, link), `block ${board.id}`);
}

async function blockUntilSafe(board: FleetBoard, link: BoardLink): Promise<void> {
  link.recovering = true;
  while (link.open && board.snapshot.requiresSafetyStop) {
    try {
      await blockBoard(board, link);
    } catch (error) {
      if (link.open) logFailure(`block ${board.id}`, error, logPrefix);
      await link.schedule.pause(retryMs);
    }
  }
  // In the same turn as the last look: a stop that becomes due now begins anew.
  link.recovering = false;
}
