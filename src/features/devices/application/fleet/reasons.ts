import { isUpdating, serialKey, showsZero } from '@/features/devices/domain';
import type { FleetContext } from './context';
import type { FleetBoard } from './fleet-board';

/*
 * A gun speaks with one console at a time. This console has a link to it only for a reason. Without one the gun rests:
 * every console of the hall hears it, and whoever wants to do something with it links it then.
 */

type Reason = 'stop' | 'game' | 'wanted' | 'firmware' | 'shots' | 'unwatched' | 'unknown';

export interface ReasonRule {
  readonly holds: (board: FleetBoard, fleet: FleetContext) => boolean;
  /** Others may have it meanwhile: every console shows it as ready. */
  readonly isFree: boolean;
  /** Somebody waits, or it may be live: it is called beside others, and at once when a call has failed. */
  readonly isUrgent: boolean;
  /** What the card says while it is away. */
  readonly away?: string;
}

/** Its console has noticed by then that it has lost a gun, and links it again. */
const missedUs = 5e6;

const lost = 'Соединение потеряно';

/** The first one that holds says when and how it is called. */
const reasons: Readonly<Record<Reason, ReasonRule>> = {
  stop: {
    holds: ({ stoppingElsewhere, isArmedHere, mayBeArmed }) => stoppingElsewhere.busy || isArmedHere || mayBeArmed,
    isFree: false,
    isUrgent: true,
    away: lost,
  },
  game: {
    holds: (board, { use }) => use.inPlay?.all.has(serialOf(board)) === true || board.journal.isOpen || board.busy,
    isFree: false,
    isUrgent: true,
    away: lost,
  },
  /** Or was just now: the next customer may stand there. */
  wanted: {
    holds: ({ reaching, keptUntilUs }, { options }) => reaching.busy || options.clock.monotonicUs() < keptUntilUs,
    isFree: true,
    isUrgent: true,
  },
  firmware: { holds: ({ snapshot }) => isUpdating(snapshot), isFree: false, isUrgent: true, away: lost },
  /** Nobody has read the last ones of its game. */
  shots: {
    holds: (board, { use }) => use.inPlay?.unread.has(serialOf(board)) === true,
    isFree: false,
    isUrgent: false,
    away: 'Ждём плату с последними выстрелами',
  },
  /** Nobody would notice here when somebody else takes it. */
  unwatched: { holds: isUnwatched, isFree: false, isUrgent: false },
  /** Nobody here knows what it does. */
  unknown: { holds: isUnknown, isFree: true, isUrgent: false },
};

function serialOf({ snapshot }: FleetBoard): string | null {
  return serialKey(snapshot.serialNumber);
}

function isWelcome(board: FleetBoard, { use, options }: FleetContext): boolean {
  const serial = serialOf(board);
  // Nobody works with the guns here, but one of them may be live: which one, only its serial number tells.
  if (!use.isWanted) return serial === null && options.armedBoards.hasArmed;
  return serial === null || use.welcome?.has(serial) !== false;
}

/** Nor does anybody know whether it is free before the games of before are known. */
function isUnwatched(board: FleetBoard, fleet: FleetContext): boolean {
  const isWatched = fleet.use.inPlay && fleet.options.ble.hears && !board.presence.isAssumed;
  return !isWatched && isWelcome(board, fleet);
}

function isUnknown(board: FleetBoard, fleet: FleetContext): boolean {
  const { presence, snapshot } = board;
  if (!board.mayHaveBeenArmed && !(showsZero(snapshot) && board.wasTouched)) return false;
  if (!isWelcome(board, fleet)) return false;
  // One that unlocks itself when it is switched on may be live, and nobody comes back for it.
  if (board.link || snapshot.initialShots.value) return true;
  return fleet.options.clock.monotonicUs() - presence.touchedAtUs >= missedUs;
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
