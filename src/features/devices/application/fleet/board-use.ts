import { delayAt } from '@/core/async';
import { logFailure } from '@/core/log';
import { blockedLimits, isUpdating, serialKey, showsZero } from '@/features/devices/domain';
import type { BoardLink } from './board-link';
import type { BoardSession } from './board-session';
import { type FleetContext, logPrefix } from './context';
import { readMemoryStatus, sessionOf } from './shots/shot-reading';

const lookMs = 1000;
const offeredMs = 5000;
const offerPausesMs = [20_000, 40_000, 60_000, 120_000, 300_000, 600_000, 1_800_000];
/** For one that nobody else had when this console came: whoever has played with it is most likely gone. */
const unmissedPausesMs = offerPausesMs.slice(4);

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
    const { snapshot, journal, isWantedStopped } = link;
    const serial = serialKey(snapshot.serialNumber);
    const isInPlay = this.inPlay?.all.has(serial) || this.inPlay?.unread.has(serial);
    return isInPlay || link.isArmedHere || journal.isOpen || isWantedStopped || link.busy || isUpdating(snapshot);
  }
}

/** A blocked gun looks free to every console: as long as it is linked, this one says on the board whether it is. */
export async function lookAfterIdle(fleet: FleetContext, link: BoardLink, session: BoardSession): Promise<void> {
  let freeMs = 0;
  while (session.open) {
    await session.schedule.pause(lookMs);
    if (!session.open || !link.readySession) continue;
    try {
      await settleOpening(fleet, link, session);
      await markPaused(fleet, link, session);
    } catch (error) {
      if (session.open) logFailure(`mark ${link.id} as free or taken`, error, logPrefix);
    }
    freeMs = isGuest(fleet, link) ? freeMs + lookMs : 0;
    const pausesMs = fleet.options.armedBoards.isMissed(link.snapshot) ? offerPausesMs : unmissedPausesMs;
    if (freeMs >= delayAt(pausesMs, link.offers)) offer(link, session);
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

/** Another console has played with it last, and may come back for it. */
function isGuest({ use, options }: FleetContext, link: BoardLink): boolean {
  return options.armedBoards.isElsewhere(link.snapshot) && !use.needs(link);
}

function offer(link: BoardLink, session: BoardSession): void {
  link.offers += 1;
  link.leftAloneMs = offeredMs;
  link.isHeld = false;
  session.hangUp();
}
