import { StateError } from '@/core/errors';
import { logFailure } from '@/core/log';
import { blockedLimits, isBlocked, playedElsewhereText, serialKey, showsZero } from '@/features/devices/domain';
import type { BoardLink } from './board-link';
import type { BoardSession } from './board-session';
import type { Connector } from './connector';
import { becomes, type FleetContext, logPrefix } from './context';
import { isAtHand, isNeeded, reasonFor } from './reasons';
import { readMemoryStatus, sessionOf } from './shots/shot-reading';

const lookMs = 1000;
/** Another console may just be looking at it. */
const reachMs = 12_000;

/** Completes when the gun has a link. Fails when another console has been faster. */
export async function reach(fleet: FleetContext, connector: Connector, link: BoardLink): Promise<void> {
  if (!isAtHand(fleet, link)) return;
  link.usedAtUs = fleet.options.clock.monotonicUs();
  await link.reaching.run(async () => {
    connector.want(link);
    await becomes(fleet, () => link.readySession !== undefined || !link.snapshot.limits, reachMs);
    if (link.readySession) return;
    link.update({ limits: undefined });
    const isPlayed = link.snapshot.playedElsewhere;
    throw new StateError(isPlayed ? playedElsewhereText : 'Плата выключена или на связи с другим планшетом');
  });
}

/**
 * Whether it still stands as this console has left it: then it is nobody else's, nothing more has to be read, and hardly
 * anybody notices the look.
 */
export async function isAsBefore(fleet: FleetContext, link: BoardLink, session: BoardSession): Promise<boolean> {
  const { knownSession } = link;
  const { shots } = session.connection;
  if (!isAtHand(fleet, link)) return false;
  const { limits } = await session.run((board) => link.limits.read(board));
  if (shots) await readMemoryStatus(fleet, link, session, shots);
  if (!isBlocked(limits) || link.isSessionOpen || link.knownSession !== knownSession) return false;
  link.readAtUs = fleet.options.clock.monotonicUs();
  link.vainLooks += 1;
  return true;
}

/** Nobody can say any more what a gun does that somebody else may have armed since it was looked at. */
export function doubtResting(fleet: FleetContext): void {
  const nowUs = fleet.options.clock.monotonicUs();
  for (const link of fleet.links.values()) {
    if (!isAtHand(fleet, link) || link.session) continue;
    if (link.presence.isTouched(nowUs) || link.mayHaveBeenArmed) link.update({ limits: undefined });
  }
}

/** A blocked gun looks free to every console: as long as it is linked, this one says on the board whether it is. */
export async function lookAfterIdle(fleet: FleetContext, link: BoardLink, session: BoardSession): Promise<void> {
  while (session.open) {
    await session.schedule.pause(lookMs);
    if (!session.open || !link.readySession) continue;
    try {
      await settleOpening(fleet, link, session);
      await markPaused(fleet, link, session);
    } catch (error) {
      if (session.open) logFailure(`mark ${link.id} as free or taken`, error, logPrefix);
    }
    if (isNeeded(fleet, link)) link.usedAtUs = fleet.options.clock.monotonicUs();
    if (!reasonFor(fleet, link) && session.isAcquainted && session.isIdle) session.hangUp();
  }
}

/** Whoever has failed to open a session there must not take the next one, of another console, for his own. */
async function settleOpening({ options }: FleetContext, link: BoardLink, session: BoardSession): Promise<void> {
  const { armedBoards } = options;
  const { shots } = session.connection;
  const isLeft = () => {
    const { isOpening, state } = armedBoards.of(link.snapshot) ?? {};
    return isOpening === true && state === 'blocked' && !link.busy && !link.journal.isOpen;
  };
  if (!shots || link.reading.pending > 0 || !isLeft()) return;
  await link.reading.run(async () => {
    const memory = await session.ask(() => shots.status());
    if (isLeft()) armedBoards.opened(link.snapshot, sessionOf(memory) ?? null);
  });
}

/**
 * The gun of a paused game stands blocked in a shot session that is open: that tells every console that somebody comes
 * back for it. Once nobody does the session is ended.
 */
async function markPaused(fleet: FleetContext, link: BoardLink, session: BoardSession): Promise<void> {
  const { shots } = session.connection;
  if (!shots || !isMarkedWrongly(fleet, link)) return;
  await link.reading.run(async () => {
    // A game may have begun since.
    if (!isMarkedWrongly(fleet, link)) return;
    const isFree = link.isSessionOpen;
    if (isFree) await session.run((board) => board.writeLimits(blockedLimits, false));
    else {
      await link.opening();
      await session.ask(() => shots.openSession());
    }
    await readMemoryStatus(fleet, link, session, shots);
    if (!isFree) link.held();
  });
}

function isMarkedWrongly({ use }: FleetContext, link: BoardLink): boolean {
  const { journal, snapshot, knownSession, isSessionOpen } = link;
  if (!use.inPlay || link.busy || journal.isOpen || snapshot.requiresSafetyStop || !showsZero(snapshot)) return false;
  const serial = serialKey(snapshot.serialNumber);
  if (isSessionOpen) return !use.inPlay.all.has(serial);
  // Never before the last shots are stored: a new session forgets them.
  const { settledSession, pending } = journal;
  const isStored = knownSession === undefined || (settledSession && sessionOf(settledSession)) === knownSession;
  return use.inPlay.paused.has(serial) && isStored && pending.length === 0;
}
