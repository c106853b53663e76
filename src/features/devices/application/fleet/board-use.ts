import { logFailure } from '@/core/log';
import { blockedLimits, isUpdating, serialKey, showsZero } from '@/features/devices/domain';
import type { BoardLink } from './board-link';
import type { BoardSession } from './board-session';
import { type FleetContext, logPrefix } from './context';
import { mayRest } from './resting';
import { readMemoryStatus, sessionOf } from './shots/shot-reading';

const lookMs = 1000;

/** Boards whose game stands on a card of this console, by serial number. */
export interface BoardsInPlay {
  readonly all: ReadonlySet<string | null>;
  readonly paused: ReadonlySet<string | null>;
  /** Their games are over, and nobody has read their last shots. */
  readonly unread: ReadonlySet<string | null>;
}

/** For what this console needs its boards. One that it does not need is free for the other consoles of the hall. */
export class BoardUse {
  /** Nothing until the games of before are known. */
  inPlay: BoardsInPlay | undefined;
  /** By serial number; a board that is none of them is left to whoever may add it. Nothing: any board is welcome. */
  welcome: ReadonlySet<string | null> | undefined;
  /** Somebody works with the boards here. */
  isWanted = true;
  /** When another console has last looked at a gun at rest. */
  othersSeenAtUs = Number.NEGATIVE_INFINITY;

  /** Whether the board may have a link to this console. */
  serves(link: BoardLink): boolean {
    return (this.isWanted && this.isWelcome(link)) || this.needs(link);
  }

  isWelcome({ snapshot }: BoardLink): boolean {
    const serial = serialKey(snapshot.serialNumber);
    return serial === null || this.welcome?.has(serial) !== false;
  }

  /** A game of this console holds it, or a stop that is due, or its firmware. */
  needs(link: BoardLink): boolean {
    const { snapshot, journal, isWantedStopped, reaching } = link;
    const serial = serialKey(snapshot.serialNumber);
    const isInPlay = this.inPlay?.all.has(serial) || this.inPlay?.unread.has(serial);
    const isCommanded = isWantedStopped || link.busy || reaching.busy;
    return isInPlay || link.isArmedHere || journal.isOpen || isCommanded || isUpdating(snapshot);
  }
}

export function keepForGames(fleet: FleetContext, inPlay: BoardsInPlay): void {
  const { use, links } = fleet;
  use.inPlay = inPlay;
  // A game of before may have been found on a gun that seemed free.
  for (const link of links.values()) if (use.needs(link) && !link.reaching.busy) link.rest(false);
  if (!use.isWanted) letGo(fleet, (link) => !use.serves(link));
}

/** For the other consoles. */
export function letGo({ links }: FleetContext, isFree: (link: BoardLink) => boolean): void {
  for (const link of links.values()) {
    if (!link.session?.open || !isFree(link)) continue;
    link.isHeld = false;
    link.session.hangUp();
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
    if (!mayRest(fleet, link, session)) continue;
    link.isHeld = false;
    link.rest(true);
    session.hangUp();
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
