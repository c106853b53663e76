import { isUpdating, serialKey } from '@/features/devices/domain';
import type { FleetContext } from './context';
import type { FleetBoard } from './fleet-board';

/*
 * A gun speaks with one console at a time. This console has a link to it only for a reason. Without one the gun rests:
 * every console of the hall hears it, and whoever wants to do something with it links it then.
 */

type Reason = 'stop' | 'game' | 'wanted' | 'firmware' | 'shots' | 'unwatched' | 'unknown';

export interface ReasonRule {
  readonly holds: (board: FleetBoard, fleet: FleetContext) => boolean;
  /** Somebody waits, or it may be live: it is called beside others, and again at once. */
  readonly isUrgent: boolean;
  /** Others may have it meanwhile: every console shows it as ready. */
  readonly isFree: boolean;
  /** What the card says while it is away; nothing where it may just as well be off. */
  readonly away?: string;
}

/** Its console has noticed by then that it has lost a gun, and links it again. */
const missedUs = 5e6;
/** Two consoles would look in turns for ever, each because the other one did: rarely enough for whoever wants the gun. */
const lookAgainUs = 30e6;

const lost = 'Соединение потеряно';
const shotsAwaited = 'Ждём плату с последними выстрелами';

/** The most urgent one first. */
const reasons: Readonly<Record<Reason, ReasonRule>> = {
  stop: { holds: ({ mayBeArmed }) => mayBeArmed, isUrgent: true, isFree: false, away: lost },
  game: { holds: isInPlay, isUrgent: true, isFree: false, away: lost },
  wanted: { holds: isWanted, isUrgent: true, isFree: true },
  firmware: { holds: ({ snapshot }) => isUpdating(snapshot), isUrgent: true, isFree: false, away: lost },
  shots: { holds: hasUnreadShots, isUrgent: false, isFree: false, away: shotsAwaited },
  unwatched: { holds: isUnwatched, isUrgent: false, isFree: false },
  unknown: { holds: isUnknown, isUrgent: false, isFree: true },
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

/** Nobody would notice here when somebody else takes it; nor is it known whether it is free before the games of before are. */
function isUnwatched(board: FleetBoard, fleet: FleetContext): boolean {
  const isWatched = fleet.use.inPlay && fleet.options.ble.hears && !board.presence.isAssumed;
  return !isWatched && isWelcome(board, fleet);
}

/** Nobody here knows what it does. */
function isUnknown(board: FleetBoard, fleet: FleetContext): boolean {
  const { isOutdated, link, presence, readAtUs, wasTouched } = board;
  if (!isOutdated || !isWelcome(board, fleet)) return false;
  const nowUs = fleet.options.clock.monotonicUs();
  const isDue = nowUs - presence.silentAtUs >= missedUs && (wasTouched || nowUs - readAtUs >= lookAgainUs);
  return link !== undefined || isDue;
}

const byUrgency = Object.values(reasons);

/** Why this console wants a link to the gun; nothing: it rests. */
export function reasonFor(fleet: FleetContext, board: FleetBoard): ReasonRule | undefined {
  return byUrgency.find(({ holds }) => holds(board, fleet));
}

export function urgencyOf(reason: ReasonRule): number {
  return byUrgency.indexOf(reason);
}

/** Nobody else may have it now. */
export function isNeeded(fleet: FleetContext, board: FleetBoard): boolean {
  return byUrgency.some(({ isFree, holds }) => !isFree && holds(board, fleet));
}
