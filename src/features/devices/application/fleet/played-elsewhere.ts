import { StateError } from '@/core/errors';
import { isBlocked, isConfirmedStopped, unlimited } from '@/features/devices/domain';
import type { BoardLink } from './board-link';
import type { BoardSession } from './board-session';
import type { Connector } from './connector';
import { becomes, type FleetContext, knownBoard } from './context';
import { requireSafetyStop } from './safety-stop';

const takeOverMs = 15_000;

/**
 * Another console has armed the board and lost its link just now: whoever kept it would cut off a running game. A board
 * that allows shots because it was switched on with some is played nowhere.
 */
export async function isPlayedElsewhere(fleet: FleetContext, link: BoardLink, session: BoardSession): Promise<boolean> {
  const { connection } = session;
  const isOurs = fleet.options.armedBoards.isArmed(link.id) || link.snapshot.requiresSafetyStop;
  if (isOurs || connection.limitsAccess !== 'readWrite') return false;
  const limits = await session.run((board) => board.readLimits());
  if (isBlocked(limits)) return false;
  const { shots } = connection;
  if (shots) return (await session.run(() => shots.status())).active;
  const isFromPowerOn = limits.timeSeconds === unlimited && limits.shots <= (limits.initialShots ?? 0);
  return !isFromPowerOn;
}

/** The operator wants the board stopped though another console plays on it. Possible only while that one has no link. */
export async function takeOver(fleet: FleetContext, connector: Connector, deviceId: string): Promise<void> {
  const link = knownBoard(fleet, deviceId);
  requireSafetyStop(link);
  connector.request(link, true);
  if (await becomes(fleet, () => isConfirmedStopped(link.snapshot), takeOverMs)) return;
  // Later it would end a game that nobody wanted to end.
  if (!link.session) link.update({ requiresSafetyStop: false });
  throw new StateError('Плата на связи с другим планшетом. Остановите игру на нём');
}
