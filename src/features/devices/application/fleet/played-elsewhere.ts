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
import type { BoardLink } from './board-link';
import { type BoardSession, isLinkLost, isUnfit } from './board-session';
import type { Connector } from './connector';
import { becomes, type FleetContext, knownBoard, logPrefix } from './context';
import { requireSafetyStop } from './limits/safety-stop';
import { sessionOf } from './shots/shot-reading';

const takeOverMs = 15_000;
const playedMs = 30_000;
const missedMs = 10_000;
/** A new firmware is confirmed so soon after its first start, or nobody looks after it. */
const restartedUs = 120e6;

/**
 * A gun is ours while it stands in the shot session that we have opened, or in none since. One that stands in another
 * console's session is left alone for a while: that console has lost its link just now, and whoever kept the board would
 * cut off its game.
 */
export async function belongsElsewhere(fleet: FleetContext, link: BoardLink, session: BoardSession): Promise<boolean> {
  if (session.connection.limitsAccess === 'readWrite' && !link.isWantedStopped) {
    const memory = await readMemory(session);
    if (!isOurs(fleet, link, memory)) {
      const forMs = await leftAloneMs(fleet, link, session, memory);
      // Somebody may have asked for its stop meanwhile.
      if (!link.takingOver.busy) link.leftAloneMs = forMs;
    }
    const isLeft = link.leftAloneMs !== undefined;
    if (!isLeft && fleet.options.armedBoards.isAbandoned(link.snapshot)) link.update({ requiresSafetyStop: true });
  }
  const playedElsewhere = link.leftAloneMs === playedMs;
  if (playedElsewhere) link.rest(false);
  // A stop that nobody waits for any more is not due here.
  link.update({ playedElsewhere, ...(playedElsewhere && { requiresSafetyStop: false }) });
  return link.leftAloneMs !== undefined;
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

function isOurs(fleet: FleetContext, link: BoardLink, memory: ShotMemoryState | undefined): boolean {
  const { armedBoards } = fleet.options;
  const armed = armedBoards.of(link.snapshot);
  const found = memory && sessionOf(memory);
  if (!armed) {
    if (found !== undefined) armedBoards.leave(link.snapshot);
    return found === undefined && link.snapshot.requiresSafetyStop;
  }
  if (found === undefined || armed.session === undefined) {
    return armedBoards.isArmed(link.snapshot) || link.snapshot.requiresSafetyStop;
  }
  const isNew = armed.isOpening && memory?.newestSequence === 0;
  if (armed.session !== found && !isNew) link.leaveToOthers();
  return armed.session === found;
}

async function leftAloneMs(
  fleet: FleetContext,
  link: BoardLink,
  session: BoardSession,
  memory: ShotMemoryState | undefined,
): Promise<number | undefined> {
  const limits = await session.run((board) => board.readLimits());
  // The page died right after it had opened this session.
  if (isBlocked(limits) && fleet.options.armedBoards.of(link.snapshot)?.isOpening) return undefined;
  if ((!isBlocked(limits) || memory?.active) && isPlayed(limits, memory)) {
    link.update({ pausedElsewhere: isBlocked(limits) });
    return playedMs;
  }
  // It has restarted with the firmware that it got here, and is not to go by whoever had it before.
  if (isUpdating(link.snapshot)) return undefined;
  return (await isUpdatedElsewhere(fleet, link, session, memory)) ? missedMs : undefined;
}

/** Its console waits for it, to see that the new firmware works. When nobody comes that is left to whoever is there. */
async function isUpdatedElsewhere(
  fleet: FleetContext,
  link: BoardLink,
  session: BoardSession,
  memory: ShotMemoryState | undefined,
): Promise<boolean> {
  const isFresh = !memory || onForUs(memory) < restartedUs;
  if (!isFresh || hasWaited(fleet, link)) return false;
  try {
    return await session.run((board) => board.isFirmwareOnTrial());
  } catch (error) {
    if (!session.open || isLinkLost(error) || isUnfit(error)) throw error;
    logFailure(`read the firmware's state of ${link.id}`, error, logPrefix);
    return false;
  }
}

function hasWaited({ options }: FleetContext, link: BoardLink): boolean {
  const leftForMs = (options.clock.monotonicUs() - link.leftAloneAtUs) / 1000;
  return link.leftAloneAtUs > link.advertisesSinceUs && leftForMs < 2 * missedMs;
}

function onForUs({ ticks, tickHz }: ShotMemoryState): number {
  return (Number(ticks) / tickHz) * 1e6;
}

/**
 * A board that allows shots because it was switched on with some is played nowhere. One that stands blocked in an open
 * session waits for its game: that begins just now, or is paused.
 */
function isPlayed(
  { shots, timeSeconds, initialShots }: Awaited<ReturnType<BoardConnection['readLimits']>>,
  memory: ShotMemoryState | undefined,
): boolean {
  const isFromPowerOn = timeSeconds === unlimited && shots <= (initialShots ?? 0);
  return memory ? memory.active : !isFromPowerOn;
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
  link.isWantedStopped = true;
  requireSafetyStop(link);
  connector.request(link, true);
  if (await becomes(fleet, () => isConfirmedStopped(link.snapshot), takeOverMs)) return giveBack(fleet, link);
  // Later it would end a game that nobody wanted to end.
  link.isWantedStopped = false;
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
  link.leftAloneMs = missedMs;
  session.hangUp();
  await becomes(fleet, () => !isConnected(link.snapshot), takeOverMs);
  link.update({ statusText: givenBackText });
  return memory !== undefined && memory.newestSequence > 0;
}
