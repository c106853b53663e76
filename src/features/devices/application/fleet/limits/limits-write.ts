import { messageOf, StateError } from '@/core/errors';
import { logFailure } from '@/core/log';
import { isBlocked, type KeloLimitsSnapshot } from '@/features/devices/domain';
import { type BoardConnection, BoardLinkError } from '@/platform/board-connection';
import { type BoardLink, isLinkLost, isUnanswered } from '../board-link';
import { logPrefix } from '../context';
import type { FleetBoard } from '../fleet-board';

/** Written limits that the board did not confirm. */
export class UnconfirmedLimitsError extends Error {
  override readonly name = 'UnconfirmedLimitsError';
  override readonly cause: unknown;
  /** The board may act on them all the same. */
  readonly mayHaveArrived: boolean;

  constructor(cause: unknown, mayHaveArrived: boolean) {
    super(`The board did not confirm its limits: ${messageOf(cause)}`);
    this.cause = cause;
    this.mayHaveArrived = mayHaveArrived;
  }
}

interface LimitsWrite {
  readonly limits: KeloLimitsSnapshot;
  readonly semiAutomaticOnly?: boolean;
}

/**
 * Writes limits and gives what the board then reads. `plan` gets the present ones, when it asks for them, in
 * the same turn as the write, so that nothing comes in between.
 */
export async function writeLimits(
  board: FleetBoard,
  link: BoardLink,
  plan: LimitsWrite | ((present: KeloLimitsSnapshot) => LimitsWrite),
): Promise<KeloLimitsSnapshot> {
  const progress = { arming: false, sent: false, answered: false };
  try {
    return await link.run(async (connection) => {
      board.limits.writing = true;
      const { limits, semiAutomaticOnly = false } =
        typeof plan === 'function' ? plan((await board.limits.read(connection)).limits) : plan;
      progress.arming = !isBlocked(limits);
      requireNobodyStops(board, progress);
      if (!progress.arming) await noteUnheard(board, connection);
      progress.sent = true;
      await connection.writeLimits(limits, semiAutomaticOnly);
      progress.answered = true;
      // The stop waits for this turn to end, with a gun that may shoot.
      requireNobodyStops(board, progress);
      const read = await board.limits.read(connection, 2 * connection.patienceMs);
      requireNobodyStops(board, progress);
      return read.limits;
    });
  } catch (error) {
    if (error instanceof StateError) throw error;
    const { sent, answered } = progress;
    const refused = error instanceof BoardLinkError && error.kind === 'rejected';
    throw new UnconfirmedLimitsError(error, answered || (sent && !refused));
  } finally {
    board.limits.writing = false;
  }
}

/** Its player has so much left when he goes on. Without an answer the stop is sent all the same. */
async function noteUnheard(board: FleetBoard, connection: BoardConnection): Promise<void> {
  try {
    const limits = await board.limits.readUnheard(connection);
    if (!limits) return;
    board.update({ limits });
    // Nobody is in danger, whatever becomes of the command. One without a memory has still to tell its last shots.
    if (isBlocked(limits) && connection.shots) board.blocked();
  } catch (error) {
    logFailure(`read what ${board.id} has left`, error, logPrefix);
  }
}

function requireNobodyStops(board: FleetBoard, { arming }: { readonly arming: boolean }): void {
  if (arming && board.blocking.busy) throw new BoardLinkError('rejected', 'The board is being stopped.');
}

interface FailureTexts {
  readonly linkLost: string;
  readonly noAnswer: string;
  readonly otherwise: string;
}

/** Whatever gets no answer ends its link. */
export function endsLink(error: unknown): boolean {
  const cause = causeOf(error);
  return isLinkLost(cause) || isUnanswered(cause);
}

function causeOf(error: unknown): unknown {
  return error instanceof UnconfirmedLimitsError ? error.cause : error;
}

/** The failure in the operator's words. Refusals already are. */
export function limitsFailure(error: unknown, texts: FailureTexts): StateError {
  if (error instanceof StateError) return error;
  const cause = causeOf(error);
  if (isLinkLost(cause)) return new StateError(texts.linkLost);
  return new StateError(isUnanswered(cause) ? texts.noAnswer : texts.otherwise);
}
