import { StateError } from '@/core/errors';
import { logFailure } from '@/core/log';
import {
  type BoardConnection,
  givenBackText,
  isBlocked,
  isConfirmedStopped,
  isConnected,
  isFromPowerOn,
  isUpdating,
} from '@/features/devices/domain';
import type { ShotMemoryState } from '@/platform/board-connection';
import type { ArmedBoard } from '../../data/armed-boards';
import { type BoardLink, isLinkLost, isUnfit, whereOffered } from './board-link';
import type { Connector } from './connector';
import { becomes, type FleetContext, logPrefix } from './context';
import type { FleetBoard } from './fleet-board';
import { requireSafetyStop } from './limits/safety-stop';
import { sessionOf } from './shots/shot-journal';

const stopElsewhereMs = 15_000;
/** So long a gun is left to another console that has lost its link just now. */
const leftAloneMs = 10_000;

type Claim = 'played' | 'paused' | 'updated';

/** Whoever kept the board would cut off the game of another console. */
export async function belongsElsewhere(fleet: FleetContext, board: FleetBoard, link: BoardLink): Promise<boolean> {
  if (link.connection.limitsAccess === 'readWrite' && !board.stoppingElsewhere.busy) {
    const claim = await claimOfOthers(fleet, board, link);
    if (claim && !board.stoppingElsewhere.busy) {
      leaveAlone(fleet, board);
      const playedElsewhere = claim !== 'updated';
      // A stop that nobody waits for any more is not due here.
      const isSettled = playedElsewhere && { requiresSafetyStop: false, limits: undefined };
      board.update({ playedElsewhere, pausedElsewhere: claim === 'paused', ...isSettled });
      return true;
    }
    if (fleet.options.armedBoards.isAbandoned(board.snapshot)) board.update({ requiresSafetyStop: true });
  }
  board.update({ playedElsewhere: false });
  return false;
}

function leaveAlone({ options }: FleetContext, board: FleetBoard): void {
  board.calls.pause(options.clock.monotonicUs(), leftAloneMs);
}

/** Nothing when this console may have it. */
async function claimOfOthers(fleet: FleetContext, board: FleetBoard, link: BoardLink): Promise<Claim | undefined> {
  const memory = await readMemory(link);
  // Somebody may have asked for its stop meanwhile.
  if (board.stoppingElsewhere.busy) return undefined;
  const armed = fleet.options.armedBoards.of(board.snapshot);
  const player = playerOf(armed, memory, board.isArmedHere);
  if (player === 'here') return undefined;
  if (player === 'elsewhere') board.leaveToOthers();
  const limits = await link.run((connection) => connection.readLimits());
  if (player === 'nobody' && armed?.isOpening && isBlocked(limits)) return undefined;
  if (memory ? memory.active : isArmed(limits)) return isBlocked(limits) ? 'paused' : 'played';
  // It has restarted with the firmware that it got here, and is not to go by whoever had it before.
  if (isUpdating(board.snapshot)) return undefined;
  return (await isUpdatedElsewhere(fleet, board, link)) ? 'updated' : undefined;
}

/** By the shot session in which the gun stands: that of the console that has opened it. */
function playerOf(
  armed: ArmedBoard | undefined,
  memory: ShotMemoryState | undefined,
  isArmedHere: boolean,
): 'here' | 'elsewhere' | 'nobody' {
  const found = memory && sessionOf(memory);
  // Where nothing can be compared, what this console remembers counts alone.
  if (found === undefined || (armed && armed.session === undefined)) return isArmedHere ? 'here' : 'nobody';
  if (armed?.session === found) return 'here';
  // The page died right after it had opened this session.
  return armed?.isOpening && memory?.newestSequence === 0 ? 'nobody' : 'elsewhere';
}

/** One without a shot memory. It may unlock itself with some shots when it is switched on. */
function isArmed(limits: Awaited<ReturnType<BoardConnection['readLimits']>>): boolean {
  return !isBlocked(limits) && !isFromPowerOn(limits, limits.initialShots);
}

/** Nothing where the board keeps no shots, or cannot tell: it is known by what this console remembers of it alone. */
async function readMemory(link: BoardLink): Promise<ShotMemoryState | undefined> {
  const { shots } = link.connection;
  try {
    return shots ? await link.ask(() => shots.status()) : undefined;
  } catch (error) {
    if (!link.open || isLinkLost(error) || isUnfit(error)) throw error;
    logFailure(`read the shot session of ${link.connection.id}`, error, logPrefix);
    return undefined;
  }
}

/** Its console waits for it, to see that the new firmware works. When nobody comes that is left to whoever is there. */
async function isUpdatedElsewhere(fleet: FleetContext, board: FleetBoard, link: BoardLink): Promise<boolean> {
  if (fleet.options.clock.monotonicUs() - board.presence.goneUntilUs >= leftAloneMs * 1000) return false;
  return (await whereOffered(link.run((connection) => connection.isFirmwareOnTrial()))) ?? false;
}

/**
 * The operator wants the board stopped though another console plays on it. Possible only while that one has no link.
 * Whoever asks meanwhile shares the attempt.
 */
export function stopElsewhere(fleet: FleetContext, connector: Connector, board: FleetBoard): Promise<boolean> {
  return board.stoppingElsewhere.run(async () => {
    const wasDue = board.snapshot.requiresSafetyStop;
    requireSafetyStop(board);
    connector.want(board);
    if (await becomes(fleet, () => isConfirmedStopped(board.snapshot), stopElsewhereMs)) return giveBack(fleet, board);
    // Later it would end a game that nobody wanted to end.
    if (board.link?.connection.limitsAccess !== 'readWrite') board.update({ requiresSafetyStop: wasDue });
    throw new StateError('Плата на связи с другим планшетом. Остановите игру на нём');
  });
}

/**
 * Blocked, as it was to be: the console of its player comes first, for the shots that he has fired and those that are
 * left. Gives whether he has fired.
 */
async function giveBack(fleet: FleetContext, board: FleetBoard): Promise<boolean> {
  const { link } = board;
  const memory = link && (await readMemory(link).catch(() => undefined));
  const found = memory && sessionOf(memory);
  const { armedBoards } = fleet.options;
  if (!link || found === undefined || found === armedBoards.of(board.snapshot)?.session) return false;
  armedBoards.leave(board.snapshot);
  leaveAlone(fleet, board);
  link.hangUp();
  await becomes(fleet, () => !isConnected(board.snapshot), stopElsewhereMs);
  board.update({ statusText: givenBackText });
  return memory !== undefined && memory.newestSequence > 0;
}
