import { StateError } from '@/core/errors';
import { type BoardConnection, isBlocked, isConfirmedStopped, unlimited } from '@/features/devices/domain';
import type { BleId } from '@/platform/ports';
import type { BoardLink } from './board-link';
import type { BoardSession } from './board-session';
import type { Connector } from './connector';
import { becomes, type FleetContext, knownBoard } from './context';
import { requireSafetyStop } from './safety-stop';
import { sessionOf } from './shot-reading';

const takeOverMs = 15_000;
const playedMs = 30_000;
const missedMs = 10_000;
/** Some machines name every board that they know, also those that are linked to somebody else. */
const failuresOfTaken = 2;

/**
 * Another console has lost its link just now: whoever kept the board would cut off its game. Then it is left alone for a
 * while.
 */
export async function belongsElsewhere(fleet: FleetContext, link: BoardLink, session: BoardSession): Promise<boolean> {
  const { connection } = session;
  link.leftAloneMs = undefined;
  const isOurs = fleet.options.armedBoards.isArmed(link.id) || link.snapshot.requiresSafetyStop;
  if (!isOurs && connection.limitsAccess === 'readWrite') {
    const limits = await session.run((board) => board.readLimits());
    if (!isBlocked(limits)) link.leftAloneMs = (await isPlayed(session, limits)) ? playedMs : undefined;
    else if (await mayBeMissed(fleet, link, session)) link.leftAloneMs = missedMs;
  }
  link.update({ playedElsewhere: link.leftAloneMs === playedMs });
  return link.leftAloneMs !== undefined;
}

/** A board that allows shots because it was switched on with some is played nowhere. */
async function isPlayed(
  session: BoardSession,
  { shots, timeSeconds, initialShots }: Awaited<ReturnType<BoardConnection['readLimits']>>,
): Promise<boolean> {
  const memory = session.connection.shots;
  if (memory) return (await session.ask(() => memory.status())).active;
  const isFromPowerOn = timeSeconds === unlimited && shots <= (initialShots ?? 0);
  return !isFromPowerOn;
}

/**
 * A paused game goes on with its blocked board. It looks like a free one, but for the session that somebody else has
 * opened on it; when nobody has come for it after a while it is free.
 */
async function mayBeMissed(fleet: FleetContext, link: BoardLink, session: BoardSession): Promise<boolean> {
  const memory = session.connection.shots;
  const wasTaken = link.knownSession !== undefined || link.isNewcomer || link.connectFailures > failuresOfTaken;
  const leftForMs = (fleet.options.clock.monotonicUs() - link.leftAloneAtUs) / 1000;
  if (!memory || !wasTaken || leftForMs < 2 * missedMs) return false;
  const found = sessionOf(await session.ask(() => memory.status()));
  return found !== undefined && found !== link.knownSession;
}

/** The operator wants the board stopped though another console plays on it. Possible only while that one has no link. */
export async function takeOver(fleet: FleetContext, connector: Connector, deviceId: BleId): Promise<void> {
  const link = knownBoard(fleet, deviceId);
  requireSafetyStop(link);
  connector.request(link, true);
  if (await becomes(fleet, () => isConfirmedStopped(link.snapshot), takeOverMs)) return;
  // Later it would end a game that nobody wanted to end.
  if (!link.session) link.update({ requiresSafetyStop: false });
  throw new StateError('Плата на связи с другим планшетом. Остановите игру на нём');
}
