import { headStart } from '@/core/async';
import { StateError } from '@/core/errors';
import { lanesText, type NamedLane } from '@/core/text';
import {
  isConfirmedZero,
  isConnected,
  type KeloDeviceSnapshot,
  mayBeArmed,
  needsStop,
  showsZero,
} from '@/features/devices/domain';
import type { BleId } from '@/platform/ports';
import { gunsOfOthers, stopGunsOfOthers } from '../elsewhere/games-of-others';
import type { StopReason } from '../recovery';
import { lanesEnded } from './lane-errors';
import { awaitsStop, hasActiveGame } from './lane-state';
import type { LanesContext } from './lanes-context';
import { laneOfBoard, lanesOutOfReach, outOfReachText, unknownLanesText } from './lanes-out-of-reach';

/**
 * Blocks every board that may still fire and stops every game. Lane commands stay halted afterwards, whatever came of
 * it, until `resumeCommands`.
 */
export async function emergencyStopAll(lanes: LanesContext, asked: StopReason): Promise<readonly NamedLane[]> {
  const mayEnd = lanes.collaborators.operations.canOperateGames;
  const reason = asked === 'operator_stop_all' && !mayEnd ? 'stopped_without_right' : asked;
  try {
    return await lanes.stopAll.run(() => {
      if (lanes.disposed) throw lanesEnded();
      lanes.halted = true;
      lanes.resumeDue = false;
      return stopEverything(lanes, reason, asked === 'operator_stop_all');
    });
  } finally {
    lanes.notify();
  }
}

/** `ofEverybody`: who leaves or changes the location does not stop what others play. */
async function stopEverything(
  lanes: LanesContext,
  reason: StopReason,
  ofEverybody: boolean,
): Promise<readonly NamedLane[]> {
  // Each game notes that its boards have not run out, and that a restart may not leave them armed.
  for (const game of lanes.games.all) game.blockGuns();
  const blocking = stopBoards(lanes, boardsToStop(lanes));
  await headStart(blocking);
  lanes.notify();
  const others = ofEverybody ? gunsOfOthers(lanes) : [];
  const stoppingOthers = ofEverybody ? stopGunsOfOthers(lanes, others) : [];
  await blocking;
  // Their games may wait for the tablet's storage.
  blockAbsentBoards(lanes);
  // A start that has not armed its board by now fails, and takes its game back.
  await Promise.all(lanes.starts);
  const games = lanes.games.all.filter((game) => hasActiveGame(game) || game.isBusy);
  const stops = await Promise.allSettled(games.map((game) => game.emergencyStop(reason)));
  blockAbsentBoards(lanes);
  await requireEverythingBlocked(lanes, new Set(others.map(({ id }) => id)));
  const unknown = await stoppingOthers;
  requireEverybodyReached(lanes, unknown);
  const taken = lanes.boards.filter((board) => board.takenElsewhere && !isConnected(board));
  // A game waits for its gun there, and ends when that is back.
  const waiting = new Set(taken.map((board) => lanes.gameOf(board)));
  const failed = games.filter((game, index) => stops[index]?.status === 'rejected' && !waiting.has(game));
  // Its gun may have been away for a moment, and is blocked by now.
  await Promise.all(failed.map((game) => game.emergencyStop(reason)));
  return unknown;
}

/** A game stops its own board when that is back. */
function blockAbsentBoards(lanes: LanesContext): void {
  const isLeftAlone = (board: KeloDeviceSnapshot) =>
    !isConnected(board) && board.limits !== undefined && !showsZero(board) && !hasActiveGame(lanes.gameOf(board));
  for (const { id } of lanes.boards.filter(isLeftAlone)) lanes.collaborators.fleet.blockWhenReached(id);
}

/** `others`: they are stopped beside, and go back to their consoles. */
async function requireEverythingBlocked(lanes: LanesContext, others: ReadonlySet<BleId>): Promise<void> {
  const boards = boardsToStop(lanes).filter(({ id }) => !others.has(id));
  const answered = await stopBoards(lanes, boards);
  const silent = boards.filter((board) => !answered.has(board) || !isConfirmedZero(lanes.board(board.id)));
  if (silent.length === 0) return;
  const { fleet, operations } = lanes.collaborators;
  // Also one that was only busy with another command: nobody may have to ask twice for a stop.
  for (const { id } of silent) fleet.blockWhenReached(id);
  const names = lanesText(silent.map((board) => laneOfBoard(board, operations.devices)));
  throw new StateError(`Не все платы подтвердили нулевые лимиты: ${names}. Повторите остановку.`);
}

function requireEverybodyReached(lanes: LanesContext, unknown: readonly NamedLane[]): void {
  const beyondReach = gunsBeyondReach(lanes);
  if (beyondReach.length === 0) return;
  const texts = [outOfReachText(beyondReach), ...(unknown.length > 0 ? [unknownLanesText(unknown)] : [])];
  throw new StateError(texts.join(' '));
}

/** Also without a game: it has ended without the gun, or never began, and the gun may have been armed all the same. */
export function gunsBeyondReach(lanes: LanesContext): readonly NamedLane[] {
  const { devices } = lanes.collaborators.operations;
  const waiting = lanes.boards.filter((board) => awaitsStop(lanes, board)).map((board) => laneOfBoard(board, devices));
  const named = [...waiting, ...lanesBeyondReach(lanes)].map((lane) => [lane.laneNumber ?? lane.name, lane] as const);
  return [...new Map(named).values()];
}

export function lanesBeyondReach(lanes: LanesContext): readonly NamedLane[] {
  const { devices } = lanes.collaborators.operations;
  return lanes.games.all.flatMap((game) => lanesOutOfReach(game, devices, lanes.boards));
}

/** Without those whose limits cannot be read: this console has never armed them, and they never confirm anything. */
function boardsToStop(lanes: LanesContext): readonly KeloDeviceSnapshot[] {
  return lanes.boards.filter((board) => needsStop(board) && tellsLimits(board));
}

function tellsLimits({ limitsSafetyCapability }: KeloDeviceSnapshot): boolean {
  return limitsSafetyCapability !== 'firmwareUpdateRequired' && limitsSafetyCapability !== 'unavailable';
}

/** All at once: a board that does not answer must not keep the next one armed. Gives those that did. */
async function stopBoards(
  { collaborators }: LanesContext,
  boards: readonly KeloDeviceSnapshot[],
): Promise<ReadonlySet<KeloDeviceSnapshot>> {
  const stops = await Promise.allSettled(boards.map(({ id }) => collaborators.fleet.stopGame(id)));
  return new Set(boards.filter((_, index) => stops[index]?.status === 'fulfilled'));
}

/** Lifts the halt; when something in reach may still fire, that is refused now and done as soon as it is blocked. */
export function resumeCommands(lanes: LanesContext): void {
  lanes.resumeDue = lanes.halted;
  resumeWhenBlocked(lanes);
  if (lanes.halted) throw new StateError('Сначала остановите все рубежи и дождитесь завершения команд.');
}

/** A game whose board is away keeps its own lane alone. */
export function resumeWhenBlocked(lanes: LanesContext): void {
  if (!lanes.resumeDue || lanes.disposed || lanes.stopAll.busy) return;
  if (lanes.starts.size > 0 || lanes.commands.size > 0 || lanes.boards.some(mayBeArmed)) return;
  lanes.resumeDue = false;
  lanes.halted = false;
  lanes.notify();
}
