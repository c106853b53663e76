import {
  isConnected,
  type KeloDeviceSnapshot,
  type KeloDeviceSnapshotFields,
  showsZero,
} from '@/features/devices/domain';
import { boardsWith, type FleetContext } from './context';
import type { FleetBoard } from './fleet-board';
import { isNeeded, reasonFor } from './reasons';

/** When it was looked at last it was nobody's, and no game here needs it. */
export function wasFree(fleet: FleetContext, board: FleetBoard): boolean {
  const { phase, requiresSafetyStop, limitsSafetyCapability } = board.snapshot;
  // Nobody plays with one whose limits cannot be read.
  const isNobodys = showsZero(board.snapshot) || board.isLiveByItself || limitsSafetyCapability !== 'verifiedReadback';
  if (!board.isKnown || !isNobodys || phase === 'failed' || requiresSafetyStop) return false;
  // Whoever begins a game on it needs it, and has no link yet.
  return board.reaching.busy || !isNeeded(fleet, board);
}

/** It has no link, or gets one just now, and nobody can have armed it since: every card shows it as ready. */
export function isAtHand(fleet: FleetContext, board: FleetBoard): boolean {
  if (board.readyLink || board.wasGone || !wasFree(fleet, board)) return false;
  return board.isLinked || !board.presence.isGone(fleet.options.clock.monotonicUs());
}

/** What cards and games see of it: what was read last, and what that is worth by now. */
export function shown(fleet: FleetContext, board: FleetBoard): KeloDeviceSnapshot {
  const { snapshot, isLinked, isOutdated, presence } = board;
  if (isAtHand(fleet, board)) {
    const isSilent = isOutdated || (!isLinked && presence.isSilent(fleet.options.clock.monotonicUs()));
    return changed(snapshot, { phase: 'ready', statusText: undefined, isSilent });
  }
  return isConnected(snapshot) || snapshot.phase === 'failed' ? snapshot : changed(snapshot, withoutLink(fleet, board));
}

function withoutLink(fleet: FleetContext, board: FleetBoard): Partial<KeloDeviceSnapshotFields> {
  const { snapshot, calls, presence } = board;
  const nowUs = fleet.options.clock.monotonicUs();
  const isGone = presence.isGone(nowUs);
  const reason = reasonFor(fleet, board);
  const known = {
    // Whoever has it may have armed it, and nobody here can tell what becomes of his game.
    limits: isNeeded(fleet, board) ? snapshot.limits : undefined,
    playedElsewhere: snapshot.playedElsewhere && !isGone,
  };
  if (board.isLinked || calls.isUnderWay) return { ...known, phase: 'connecting' };
  if (reason && calls.mayReach(presence, nowUs)) {
    return { ...known, phase: 'waitingForSlot', statusText: 'Ожидает свободный слот' };
  }
  return {
    ...known,
    phase: reason || calls.isPaused(nowUs) ? 'reconnectWaiting' : 'discovered',
    statusText: snapshot.statusText ?? reason?.away ?? (isGone ? undefined : 'Ищем плату…'),
  };
}

const last = new WeakMap<KeloDeviceSnapshot, { readonly by: string; readonly shown: KeloDeviceSnapshot }>();

/** The same object as long as nothing changes: whoever follows a board compares it. */
function changed(snapshot: KeloDeviceSnapshot, changes: Partial<KeloDeviceSnapshotFields>): KeloDeviceSnapshot {
  const by = JSON.stringify(changes);
  const known = last.get(snapshot);
  if (known?.by === by) return known.shown;
  const shown = snapshot.copyWith(changes);
  last.set(snapshot, { by, shown });
  return shown;
}

/** As far as a console can know that which only hears it: it was free, and has fallen silent. */
export function isTaken(fleet: FleetContext, board: FleetBoard): boolean {
  const { isLinked, presence, snapshot } = board;
  if (presence.wentFromHere) return false;
  const isGone = !isLinked && presence.isGone(fleet.options.clock.monotonicUs());
  return isGone ? wasFree(fleet, board) : snapshot.playedElsewhere;
}

/**
 * Whether another console may play with a gun that has no link here: a silence does not tell that from a gun that was put
 * away.
 */
export function mayBeElsewhere(fleet: FleetContext, serialNumber: string): boolean {
  const { armedBoards } = fleet.options;
  return !armedBoards.areOursAlone && !boardsWith(fleet, serialNumber).some(({ presence }) => presence.wentFromHere);
}

/** Somebody else may have had it for a moment since it was looked at, or has it now, though a card may still show it as free. */
export function isInDoubt({ options }: FleetContext, { link, readAtUs, presence }: FleetBoard): boolean {
  return !link && (presence.silentUntilUs > readAtUs || presence.isSilent(options.clock.monotonicUs()));
}
