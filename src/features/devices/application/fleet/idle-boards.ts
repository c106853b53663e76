import { StateError } from '@/core/errors';
import { logFailure } from '@/core/log';
import { blockedLimits, playedElsewhereText, sameLimits, serialKey, showsZero } from '@/features/devices/domain';
import type { BoardLink } from './board-link';
import type { Connector } from './connector';
import { becomes, type FleetContext, logPrefix } from './context';
import type { FleetBoard } from './fleet-board';
import { isNeeded, reasonFor } from './reasons';
import { sessionOf } from './shots/shot-journal';
import { readMemoryStatus } from './shots/shot-reading';
import { isAtHand, wasFree } from './shown';

const lookMs = 1000;
/** Another console may just be looking at it. */
const reachMs = 12_000;
/** A gun at the far end of a hall answers, but each of its answers takes a second. */
const slowMs = 30_000;

/** After its last use a gun keeps its link for the next customer. */
const keptUs = 10e6;
/** Others take it for gone when they do not hear it for longer, and somebody may choose it there. */
const aheadUs = 2.5e6;

export function keepAfterUse(fleet: FleetContext, board: FleetBoard): void {
  board.keptUntilUs = fleet.options.clock.monotonicUs() + keptUs;
}

/** Somebody may be about to choose the gun. If not, it soon rests again. */
export function reachAhead(fleet: FleetContext, connector: Connector, board: FleetBoard): void {
  if (!isAtHand(fleet, board)) return;
  board.keptUntilUs = Math.max(board.keptUntilUs, fleet.options.clock.monotonicUs() + aheadUs);
  connector.want(board);
}

/** Completes when the gun has a link. Fails when another console has been faster. */
export async function reach(fleet: FleetContext, connector: Connector, board: FleetBoard): Promise<void> {
  if (!isAtHand(fleet, board)) return;
  keepAfterUse(fleet, board);
  await board.reaching.run(async () => {
    connector.want(board);
    // Whoever has been faster has it by then.
    const isDecided = () => !isAtHand(fleet, board);
    await becomes(fleet, isDecided, reachMs);
    if (board.isLinked) await becomes(fleet, () => isDecided() || !board.isLinked, slowMs);
    if (board.readyLink) return;
    if (board.snapshot.playedElsewhere) throw new StateError(playedElsewhereText);
    throw new StateError('Плата выключена или на связи с другим планшетом');
  });
}

/**
 * Whether it still stands as this console has left it: then it is nobody else's, nothing more has to be read, and hardly
 * anybody notices the look.
 */
export async function isAsBefore(fleet: FleetContext, board: FleetBoard, link: BoardLink): Promise<boolean> {
  const { knownSession, snapshot: before } = board;
  const { shots } = link.connection;
  if (!wasFree(fleet, board) || link.connection.limitsAccess !== 'readWrite') return false;
  const limits = await link.run((connection) => connection.readLimits());
  if (shots) await readMemoryStatus(fleet, board, link, shots);
  const isSame =
    sameLimits(limits, before.limits ?? blockedLimits) &&
    (limits.initialShots ?? undefined) === before.initialShots.value &&
    board.knownSession === knownSession;
  if (!isSame || board.isSessionOpen) return false;
  board.readAtUs = fleet.options.clock.monotonicUs();
  board.presence.wasOnlyLookedAt(board.readAtUs);
  return true;
}

/** A blocked gun looks free to every console: as long as it is linked, this one says on the board whether it is. */
export async function lookAfterIdle(fleet: FleetContext, board: FleetBoard, link: BoardLink): Promise<void> {
  while (link.open) {
    await link.schedule.pause(lookMs);
    if (!link.open || !board.readyLink) continue;
    try {
      await settleOpening(fleet, board, link);
      await markPaused(fleet, board, link);
    } catch (error) {
      if (link.open) logFailure(`mark ${board.id} as free or taken`, error, logPrefix);
    }
    if (isNeeded(fleet, board)) keepAfterUse(fleet, board);
    if (!reasonFor(fleet, board) && link.isIdle) link.hangUp();
  }
}

/** Whoever has failed to open a session there must not take the next one, of another console, for his own. */
async function settleOpening({ options }: FleetContext, board: FleetBoard, link: BoardLink): Promise<void> {
  const { armedBoards } = options;
  const { shots } = link.connection;
  const isLeft = () => {
    const { isOpening, state } = armedBoards.of(board.snapshot) ?? {};
    return isOpening === true && state === 'blocked' && !board.busy && !board.journal.isOpen;
  };
  if (!shots || board.reading.pending > 0 || !isLeft()) return;
  await board.reading.run(async () => {
    const memory = await link.ask(() => shots.status());
    if (isLeft()) armedBoards.opened(board.snapshot, sessionOf(memory) ?? null);
  });
}

/**
 * The gun of a paused game stands blocked in a shot session that is open: that tells every console that somebody comes
 * back for it. Once nobody does the session is ended.
 */
async function markPaused(fleet: FleetContext, board: FleetBoard, link: BoardLink): Promise<void> {
  const { shots } = link.connection;
  if (!shots || !isMarkedWrongly(fleet, board)) return;
  await board.reading.run(async () => {
    // A game may have begun since.
    if (!isMarkedWrongly(fleet, board)) return;
    const isFree = board.isSessionOpen;
    if (isFree) await link.run((connection) => connection.writeLimits(blockedLimits, false));
    else {
      await board.opening();
      await link.ask(() => shots.openSession());
    }
    await readMemoryStatus(fleet, board, link, shots);
    if (!isFree) board.held();
  });
}

function isMarkedWrongly({ use }: FleetContext, board: FleetBoard): boolean {
  const { journal, snapshot, knownSession, isSessionOpen } = board;
  if (!use.inPlay || board.busy || journal.isOpen || snapshot.requiresSafetyStop || !showsZero(snapshot)) return false;
  const serial = serialKey(snapshot.serialNumber);
  if (isSessionOpen) return !use.inPlay.all.has(serial);
  // Never before the last shots are stored: a new session forgets them.
  return use.inPlay.paused.has(serial) && journal.isSettled(knownSession) && journal.pending.length === 0;
}
