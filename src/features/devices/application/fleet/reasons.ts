import { isUpdating, serialKey } from '@/features/devices/domain';
import type { FleetContext } from './context';
import type { FleetBoard } from './fleet-board';

/*
 * A gun speaks with one console at a time. This console has a link to it only for a reason. Without one the gun rests:
 * every console of the hall hears it, and whoever wants to do something with it links it then.
 */

export interface ReasonRule {
  readonly holds: (board: FleetBoard, fleet: FleetContext) => boolean;
  /** Somebody waits, or it may be live: it is called beside others, and again at once. */
  readonly isUrgent: boolean;
  /** Nobody else may have it meanwhile: without a link its card is grey. Else every console shows it as ready. */
  readonly isNeeded: boolean;
  /** What the card says then. Without it: that the gun is looked for, is off, or on another console. */
  readonly away?: string;
}

/** Its console has noticed by then that it has lost a gun, and links it again. */
const missedUs = 5e6;
/** Others may only have looked at it: two consoles would look in turns for ever, each because the other one did. */
const lookAgainUs = 30e6;

const lost = 'Соединение потеряно';
const shotsAwaited = 'Ждём плату с последними выстрелами';

/** The most urgent one first. */
const reasons: Readonly<Record<string, ReasonRule>> = {
  armed: { holds: ({ mayBeArmed }) => mayBeArmed, isUrgent: true, isNeeded: true, away: lost },
  game: { holds: isInPlay, isUrgent: true, isNeeded: true, away: lost },
  wanted: { holds: isWanted, isUrgent: true, isNeeded: false },
  firmware: { holds: ({ snapshot }) => isUpdating(snapshot), isUrgent: true, isNeeded: true, away: lost },
  shots: { holds: hasUnreadShots, isUrgent: false, isNeeded: true, away: shotsAwaited },
  unwatched: { holds: isUnwatched, isUrgent: false, isNeeded: true },
  look: { holds: needsLook, isUrgent: false, isNeeded: false },
};

function serialOf({ snapshot }: FleetBoard): string | null {
  return serialKey(snapshot.serialNumber);
}

/** In a game of this console. */
function isInPlay(board: FleetBoard, { use }: FleetContext): boolean {
  return use.inPlay?.all.has(serialOf(board)) === true || board.busy;
}

/** Or was just now: the next customer may stand there. */
function isWanted({ reaching, keptUntilUs }: FleetBoard, { options }: FleetContext): boolean {
  return reaching.busy || options.clock.monotonicUs() < keptUntilUs;
}

/** Its game is over. */
function hasUnreadShots(board: FleetBoard, { use }: FleetContext): boolean {
  return use.inPlay?.unread.has(serialOf(board)) === true;
}

function isWelcome(board: FleetBoard, { use, options }: FleetContext): boolean {
  const serial = serialOf(board);
  // Nobody works with the guns here, but one of them may be live: which one, only its serial number tells.
  if (!use.isStaffed) return serial === null && options.armedBoards.hasArmed;
  return serial === null || use.welcome?.has(serial) !== false;
}

/** Nobody here would notice when somebody else takes it, or knows yet which guns the games of before need. */
function isUnwatched(board: FleetBoard, fleet: FleetContext): boolean {
  const isWatched = fleet.use.inPlay && fleet.options.ble.hears && !board.presence.isAssumed;
  return !isWatched && isWelcome(board, fleet);
}

/** Nobody here knows what it allows. If it was lost in a game just now, its own console comes first. */
function needsLook(board: FleetBoard, fleet: FleetContext): boolean {
  const { isOutdated, link, presence, readAtUs, wasTouched } = board;
  if (!isOutdated || !isWelcome(board, fleet)) return false;
  const nowUs = fleet.options.clock.monotonicUs();
  const isNew = presence.silentUntilUs === presence.metAtUs;
  const isDue = nowUs - presence.silentUntilUs >= missedUs && (wasTouched || nowUs - readAtUs >= lookAgainUs);
  return link !== undefined || isNew || isDue;
}

const byUrgency = Object.values(reasons);

/** Why this console wants a link to the gun; nothing: it rests. */
export function reasonFor(fleet: FleetContext, board: FleetBoard): ReasonRule | undefined {
  return byUrgency.find(({ holds }) => holds(board, fleet));
}

export function urgencyOf(reason: ReasonRule): number {
  return byUrgency.indexOf(reason);
}

export function isNeeded(fleet: FleetContext, board: FleetBoard): boolean {
  return byUrgency.some((reason) => reason.isNeeded && reason.holds(board, fleet));
}
