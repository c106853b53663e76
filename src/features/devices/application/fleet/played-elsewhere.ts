import { StateError } from '@/core/errors';
import { logFailure } from '@/core/log';
import {
  type BoardConnection,
  givenBackText,
  isBlocked,
  isConfirmedStopped,
  isConnected,
  isUpdating,
  unlimited,
} from '@/features/devices/domain';
import type { ShotMemoryState } from '@/platform/board-connection';
import type { BleId } from '@/platform/ports';
import type { ArmedBoard } from '../../data/armed-boards';
import type { BoardLink } from './board-link';
import { type BoardSession, isLinkLost, isUnfit } from './board-session';
import type { Connector } from './connector';
import { becomes, type FleetContext, knownBoard, logPrefix } from './context';
import { requireSafetyStop } from './limits/safety-stop';
import { sessionOf } from './shots/shot-reading';

const takeOverMs = 15_000;
const playedMs = 30_000;
const missedMs = 10_000;

/** Why a gun is left to another console for a while, which has lost its link just now. */
type Claim = 'played' | 'paused' | 'updated';

const leftAloneMs: Readonly<Record<Claim, number>> = { played: playedMs, paused: playedMs, updated: missedMs };

/** Whoever kept the board would cut off the game of another console. */
export async function belongsElsewhere(fleet: FleetContext, link: BoardLink, session: BoardSession): Promise<boolean> {
  if (session.connection.limitsAccess === 'readWrite' && !link.takingOver.busy) {
    const claim = await claimOfOthers(fleet, link, session);
    if (claim && !link.takingOver.busy) {
      leaveAlone(fleet, link, leftAloneMs[claim]);
      const playedElsewhere = claim !== 'updated';
      // A stop that nobody waits for any more is not due here.
      const isSettled = playedElsewhere && { requiresSafetyStop: false, limits: undefined };
      link.update({ playedElsewhere, pausedElsewhere: claim === 'paused', ...isSettled });
      return true;
    }
    if (fleet.options.armedBoards.isAbandoned(link.snapshot)) link.update({ requiresSafetyStop: true });
  }
  link.update({ playedElsewhere: false });
  return false;
}

function leaveAlone({ options }: FleetContext, link: BoardLink, forMs: number): void {
  link.notBeforeUs = options.clock.monotonicUs() + forMs * 1000;
}

/** Nothing when this console may have it. */
async function claimOfOthers(fleet: FleetContext, link: BoardLink, session: BoardSession): Promise<Claim | undefined> {
  const memory = await readMemory(session);
  // Somebody may have asked for its stop meanwhile.
  if (link.takingOver.busy) return undefined;
  const armed = fleet.options.armedBoards.of(link.snapshot);
  const player = playerOf(armed, memory, link.isArmedHere);
  if (player === 'here') return undefined;
  if (player === 'elsewhere') link.leaveToOthers();
  const limits = await session.run((board) => board.readLimits());
  if (player === 'nobody' && armed?.isOpening && isBlocked(limits)) return undefined;
  if (memory ? memory.active : isArmed(limits)) return isBlocked(limits) ? 'paused' : 'played';
  // It has restarted with the firmware that it got here, and is not to go by whoever had it before.
  if (isUpdating(link.snapshot)) return undefined;
  return (await isUpdatedElsewhere(fleet, link, session)) ? 'updated' : undefined;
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
  const isFromPowerOn = limits.timeSeconds === unlimited && limits.shots <= (limits.initialShots ?? 0);
  return !isBlocked(limits) && !isFromPowerOn;
}

/** Nothing where the board keeps no shots, or cannot tell: it is known by what this console remembers of it alone. */
async function readMemory(session: BoardSession): Promise<ShotMemoryState | undefined> {
  const { shots } = session.connection;
  try {
    return shots ? await session.ask(() => shots.status()) : undefined;
  } catch (error) {
    if (!session.open || isLinkLost(error) || isUnfit(error)) throw error;
    logFailure(`read the shot session of ${session.connection.id}`, error, logPrefix);
    return undefined;
  }
}

/** Its console waits for it, to see that the new firmware works. When nobody comes that is left to whoever is there. */
async function isUpdatedElsewhere(fleet: FleetContext, link: BoardLink, session: BoardSession): Promise<boolean> {
  if (hasWaited(fleet, link)) return false;
  try {
    return await session.run((board) => board.isFirmwareOnTrial());
  } catch (error) {
    if (!session.open || isLinkLost(error) || isUnfit(error)) throw error;
    logFailure(`read the firmware's state of ${link.id}`, error, logPrefix);
    return false;
  }
}

function hasWaited({ options }: FleetContext, link: BoardLink): boolean {
  const { notBeforeUs, presence } = link;
  return notBeforeUs > presence.freeSinceUs && options.clock.monotonicUs() - notBeforeUs < missedMs * 1000;
}

/**
 * The operator wants the board stopped though another console plays on it. Possible only while that one has no link.
 * Whoever asks meanwhile shares the attempt.
 */
export async function takeOver(fleet: FleetContext, connector: Connector, deviceId: BleId): Promise<boolean> {
  const link = knownBoard(fleet, deviceId);
  return link.takingOver.run(() => takeOverNow(fleet, connector, link));
}

async function takeOverNow(fleet: FleetContext, connector: Connector, link: BoardLink): Promise<boolean> {
  const wasDue = link.snapshot.requiresSafetyStop;
  requireSafetyStop(link);
  connector.want(link);
  if (await becomes(fleet, () => isConfirmedStopped(link.snapshot), takeOverMs)) return giveBack(fleet, link);
  // Later it would end a game that nobody wanted to end.
  if (link.session?.connection.limitsAccess !== 'readWrite') link.update({ requiresSafetyStop: wasDue });
  throw new StateError('Плата на связи с другим планшетом. Остановите игру на нём');
}

/**
 * Blocked, as it was to be: the console of its player comes first, for the shots that he has fired and those that are
 * left. Gives whether he has fired.
 */
async function giveBack(fleet: FleetContext, link: BoardLink): Promise<boolean> {
  const { session } = link;
  const memory = session && (await readMemory(session).catch(() => undefined));
  const found = memory && sessionOf(memory);
  const { armedBoards } = fleet.options;
  if (!session || found === undefined || found === armedBoards.of(link.snapshot)?.session) return false;
  armedBoards.leave(link.snapshot);
  leaveAlone(fleet, link, missedMs);
  session.hangUp();
  await becomes(fleet, () => !isConnected(link.snapshot), takeOverMs);
  link.update({ statusText: givenBackText });
  return memory !== undefined && memory.newestSequence > 0;
}
