import { logFailure, unawaited } from '@/core/log';
import { blockedLimits, isBlocked, isConnected, serialKey } from '@/features/devices/domain';
import { type BoardConnection, BoardLinkError } from '@/platform/board-connection';
import type { BoardLink } from '../board-link';
import { type BoardSession, isLinkLost } from '../board-session';
import { type FleetContext, logPrefix, nextLinkMs } from '../context';
import { refreshStatistics } from '../statistics';
import { UnconfirmedLimitsError, writeLimits } from './limits-write';

const retryMs = 2000;

/** Writes 0/0 and has it confirmed. Whoever asks meanwhile shares the attempt. */
export function blockBoard(link: BoardLink, session: BoardSession): Promise<void> {
  return link.blocking.run(async () => {
    unawaited(session.hurry(), `hurry for the stop of ${link.id}`, logPrefix);
    const limits = await writeLimits(link, session, { limits: blockedLimits });
    link.update({ limits });
    if (!isBlocked(limits)) {
      throw new UnconfirmedLimitsError(new BoardLinkError('rejected', 'The board is not blocked.'), true);
    }
    if (!session.connection.shots) await countLastShots(link, session);
    link.blocked();
  });
}

/** A board without a shot memory tells its last shots only in the statistics. */
async function countLastShots(link: BoardLink, session: BoardSession): Promise<void> {
  try {
    await refreshStatistics(link, session);
  } catch (error) {
    logFailure(`read the statistics of ${link.id} after its stop`, error, logPrefix);
  }
}

/** Asks the board itself. One that cannot answer may be armed. */
export async function standsBlocked({ limits, readySession, snapshot }: BoardLink): Promise<boolean> {
  if (!readySession || snapshot.requiresSafetyStop) return false;
  try {
    return isBlocked((await readySession.run((board) => limits.read(board))).limits);
  } catch (error) {
    if (!isLinkLost(error)) logFailure(`read whether ${readySession.connection.id} is blocked`, error, logPrefix);
    return false;
  }
}

/** The board may be armed without anybody wanting it: the fleet blocks it, over lost links too. */
export function requireSafetyStop(link: BoardLink): void {
  link.update({ requiresSafetyStop: true });
  recoverSafety(link);
}

/** Whoever starts the console next finds no game, and blocks the board all the same. */
export async function blockAfterRestart({ options, links }: FleetContext, serialNumber: string): Promise<void> {
  const isMeant = ({ snapshot }: BoardLink) => serialKey(snapshot.serialNumber) === serialKey(serialNumber);
  const link = [...links.values()].findLast(isMeant);
  if (link && !link.isWithOthers) link.abandon();
  else options.armedBoards.abandonUnheard(serialNumber);
  await options.armedBoards.settled();
}

/**
 * Over a slow link all that is asked of a board takes seconds, with a gun that fires. One that was ours until just now needs
 * no question before its stop: nobody else can have begun a game on it since, and what its player has left is known.
 */
export async function stopFirst(link: BoardLink, connection: BoardConnection): Promise<void> {
  const { snapshot, isStopOwed } = link;
  if (!isStillOurs(link) || !(snapshot.requiresSafetyStop || isStopOwed)) return;
  link.update({ requiresSafetyStop: true });
  try {
    await connection.writeLimits(blockedLimits, false);
    // One without a memory has still to tell its last shots: it is stopped once more as ever.
    if (!connection.shots || snapshot.sourceShotCapability !== 'available') return;
    const { limits } = await link.limits.read(connection);
    link.update({ limits });
    if (!isBlocked(limits)) return;
    link.isStoppedFirst = true;
    link.blocked();
  } catch (error) {
    // Until it is paired.
    if (!(error instanceof BoardLinkError) || error.kind !== 'rejected') throw error;
  }
}

/** By the time that has passed between its links. */
export function isStillOurs({ oursUntilUs, linkedSinceUs = Number.POSITIVE_INFINITY }: BoardLink): boolean {
  return linkedSinceUs - oursUntilUs <= nextLinkMs * 1000;
}

/** Carries out a safety stop that is still due. Called for each new link, once it is known that nobody else plays there. */
export function recoverSafety(link: BoardLink): void {
  const { session, snapshot } = link;
  if (!isConnected(snapshot) || session?.connection.limitsAccess !== 'readWrite' || session.recovering) return;
  unawaited(blockUntilSafe(link, session), `block ${link.id}`);
}

async function blockUntilSafe(link: BoardLink, session: BoardSession): Promise<void> {
  session.recovering = true;
  while (session.open && link.snapshot.requiresSafetyStop) {
    try {
      await blockBoard(link, session);
    } catch (error) {
      if (session.open) logFailure(`block ${link.id}`, error, logPrefix);
      await session.schedule.pause(retryMs);
    }
  }
  // In the same turn as the last look: a stop that becomes due now begins anew.
  session.recovering = false;
}
