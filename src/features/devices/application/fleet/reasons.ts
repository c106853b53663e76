import { delayAt } from '@/core/async';
import { isBlocked, isUpdating, type KeloDeviceSnapshot, serialKey } from '@/features/devices/domain';
import type { BoardLink } from './board-link';
import type { FleetContext } from './context';

/*
 * A gun speaks with one console at a time. This console has a link to it only for a reason. Without one the gun rests:
 * every console of the hall hears it, and whoever wants to do something with it links it then.
 */

export interface Reason {
  readonly name: string;
  readonly holds: (link: BoardLink, fleet: FleetContext) => boolean;
  /** Somebody waits, or the gun may be live: it goes first, and is tried again at once. */
  readonly isUrgent: boolean;
  /** It is free all the same: every console shows it as ready. */
  readonly isFree?: boolean;
}

/** After its last use a gun keeps its link for the next customer. */
const keptUs = 10e6;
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
    holds: (link, { use }) => use.inPlay?.all.has(serialOf(link)) === true || link.journal.isOpen || link.busy,
  },
  {
    name: 'somebody waits for it, or had it just now',
    isUrgent: true,
    isFree: true,
    holds: ({ reaching, usedAtUs }, { options }) => reaching.busy || options.clock.monotonicUs() - usedAtUs < keptUs,
  },
  {
    name: 'nobody has read the last shots of its game',
    isUrgent: false,
    holds: (link, { use }) => use.inPlay?.unread.has(serialOf(link)) === true,
  },
  { name: 'it gets firmware', isUrgent: true, holds: ({ snapshot }) => isUpdating(snapshot) },
  { name: 'nobody would notice when somebody else takes it', isUrgent: false, holds: isUnwatched },
  { name: 'nobody here knows what it does', isUrgent: false, isFree: true, holds: isUnknown },
];

function serialOf({ snapshot }: BoardLink): string | null {
  return serialKey(snapshot.serialNumber);
}

function isWelcome(link: BoardLink, { use, options }: FleetContext): boolean {
  const serial = serialOf(link);
  if (options.isGuarding) return serial === null;
  return use.isWanted && (serial === null || use.welcome?.has(serial) !== false);
}

/** Nor does anybody know whether it is free before the games of before are known. */
function isUnwatched(link: BoardLink, fleet: FleetContext): boolean {
  const isWatched = fleet.use.inPlay && fleet.options.ble.hears && !link.presence.isAssumed;
  return !isWatched && isWelcome(link, fleet);
}

function isUnknown(link: BoardLink, fleet: FleetContext): boolean {
  const { presence, snapshot, readAtUs, vainLooks } = link;
  if (!isWelcome(link, fleet)) return false;
  const nowUs = fleet.options.clock.monotonicUs();
  // One that unlocks itself when it is switched on may be live.
  if (snapshot.initialShots.value && link.mayHaveBeenArmed) return true;
  if (!snapshot.limits) return link.session !== undefined || nowUs - presence.freeSinceUs >= missedUs;
  if (!link.mayHaveBeenArmed) return false;
  const freeForUs = nowUs - Math.max(presence.freeSinceUs, presence.touchedAtUs);
  return freeForUs >= missedUs && nowUs - readAtUs >= delayAt(lookPausesMs, vainLooks) * 1000;
}

/** Why this console wants a link to the gun; nothing: it rests. */
export function reasonFor(fleet: FleetContext, link: BoardLink): Reason | undefined {
  return reasons.find(({ holds }) => holds(link, fleet));
}

export function urgencyOf(reason: Reason): number {
  return reasons.indexOf(reason);
}

/** Nobody else may have it now. */
export function isNeeded(fleet: FleetContext, link: BoardLink): boolean {
  return reasons.some(({ isFree, holds }) => !isFree && holds(link, fleet));
}

/** It has no link, or gets one just now, and stood blocked when it was looked at last: every card shows it as ready. */
export function isAtHand(fleet: FleetContext, link: BoardLink): boolean {
  const { limits, phase, requiresSafetyStop } = link.snapshot;
  if (link.readySession || !link.isKnown || phase === 'failed' || requiresSafetyStop) return false;
  // Whoever begins a game on it needs it, and has no link yet.
  return limits !== undefined && isBlocked(limits) && (link.reaching.busy || !isNeeded(fleet, link));
}

export function shown(fleet: FleetContext, link: BoardLink): KeloDeviceSnapshot {
  return isAtHand(fleet, link) ? link.snapshot.copyWith({ phase: 'ready', statusText: undefined }) : link.snapshot;
}
