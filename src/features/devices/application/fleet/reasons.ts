import { delayAt } from '@/core/async';
import { isBlocked, isUpdating, type KeloDeviceSnapshot, serialKey } from '@/features/devices/domain';
import type { FleetContext } from './context';
import type { FleetBoard } from './fleet-board';

/*
 * A gun speaks with one console at a time. This console has a link to it only for a reason. Without one the gun rests:
 * every console of the hall hears it, and whoever wants to do something with it links it then.
 */

export interface Reason {
  readonly name: string;
  readonly holds: (board: FleetBoard, fleet: FleetContext) => boolean;
  /** Somebody waits, or the gun may be live: it goes first, and is tried again at once. */
  readonly isUrgent: boolean;
  /** It is free all the same: every console shows it as ready. */
  readonly isFree?: boolean;
}

/** Its console has noticed by then that it has lost a gun, and links it again. */
const missedUs = 5e6;
const lookPausesMs = [5000, 10_000, 20_000, 40_000, 80_000, 160_000, 320_000, 640_000];

/** The most urgent one first. */
const reasons: readonly Reason[] = [
  {
    name: 'a stop is due',
    isUrgent: true,
    holds: ({ takingOver, isArmedHere, mayBeArmed }) => takingOver.busy || isArmedHere || mayBeArmed,
  },
  {
    name: 'a game of ours stands on it',
    isUrgent: true,
    holds: (board, { use }) => use.inPlay?.all.has(serialOf(board)) === true || board.journal.isOpen || board.busy,
  },
  {
    name: 'somebody waits for it, or had it just now',
    isUrgent: true,
    isFree: true,
    holds: ({ reaching, keptUntilUs }, { options }) => reaching.busy || options.clock.monotonicUs() < keptUntilUs,
  },
  {
    name: 'nobody has read the last shots of its game',
    isUrgent: false,
    holds: (board, { use }) => use.inPlay?.unread.has(serialOf(board)) === true,
  },
  { name: 'it gets firmware', isUrgent: true, holds: ({ snapshot }) => isUpdating(snapshot) },
  { name: 'nobody would notice when somebody else takes it', isUrgent: false, holds: isUnwatched },
  { name: 'nobody here knows what it does', isUrgent: false, isFree: true, holds: isUnknown },
];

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
  const { presence, snapshot, readAtUs, vainLooks } = board;
  if (!isWelcome(board, fleet)) return false;
  const nowUs = fleet.options.clock.monotonicUs();
  // One that unlocks itself when it is switched on may be live.
  if (snapshot.initialShots.value && board.mayHaveBeenArmed) return true;
  if (!snapshot.limits) return board.link !== undefined || nowUs - presence.freeSinceUs >= missedUs;
  if (!board.mayHaveBeenArmed) return false;
  const freeForUs = nowUs - Math.max(presence.freeSinceUs, presence.touchedAtUs);
  return freeForUs >= missedUs && nowUs - readAtUs >= delayAt(lookPausesMs, vainLooks) * 1000;
}

/** Why this console wants a link to the gun; nothing: it rests. */
export function reasonFor(fleet: FleetContext, board: FleetBoard): Reason | undefined {
  return reasons.find(({ holds }) => holds(board, fleet));
}

export function urgencyOf(reason: Reason): number {
  return reasons.indexOf(reason);
}

/** Nobody else may have it now. */
export function isNeeded(fleet: FleetContext, board: FleetBoard): boolean {
  return reasons.some(({ isFree, holds }) => !isFree && holds(board, fleet));
}

/** It has no link, or gets one just now, and stood blocked when it was looked at last: every card shows it as ready. */
export function isAtHand(fleet: FleetContext, board: FleetBoard): boolean {
  const { limits, phase, requiresSafetyStop } = board.snapshot;
  if (board.readyLink || !board.isKnown || phase === 'failed' || requiresSafetyStop) return false;
  // Whoever begins a game on it needs it, and has no link yet.
  return limits !== undefined && isBlocked(limits) && (board.reaching.busy || !isNeeded(fleet, board));
}

export function shown(fleet: FleetContext, board: FleetBoard): KeloDeviceSnapshot {
  return isAtHand(fleet, board) ? board.snapshot.copyWith({ phase: 'ready', statusText: undefined }) : board.snapshot;
}
