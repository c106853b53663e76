import { addMs, type Instant } from '@/core/time/instant';
import type { RangeDeviceRecord } from '@/features/range/domain';
import { hasActiveGame } from './lane-state';
import type { LanesContext } from './lanes-context';

interface OfflinePermission {
  /** The location's grant allows this board to start a game now, with or without the server. */
  readonly isGranted: boolean;
  readonly reason: string | undefined;
}

export function offlinePermission({ collaborators }: LanesContext, device: RangeDeviceRecord): OfflinePermission {
  const { offlineGameGateway, serverClock } = collaborators;
  const reason = offlineGameGateway?.startBlockedReason({ device, at: serverClock.nowUtc() });
  return { isGranted: offlineGameGateway !== undefined && reason === undefined, reason };
}

const dayMs = 86_400_000;

/** The server is away, and from then on nothing starts without it; nothing while that is more than a day ahead. */
export function startsEndSoonAt(lanes: LanesContext): Instant | undefined {
  const { offlineGameGateway, serverClock } = lanes.collaborators;
  const endAt = isOnlineUsable(lanes) ? undefined : offlineGameGateway?.startsEndAt();
  if (endAt === undefined) return undefined;
  const now = serverClock.nowUtc();
  return now < endAt && endAt < addMs(now, dayMs) ? endAt : undefined;
}

/** The server can start a game now. */
export function isOnlineUsable({ collaborators: { operations } }: LanesContext): boolean {
  return operations.state === 'ready' && operations.session.state !== 'signedInOffline';
}

/**
 * The server holds the board busy, though this console knows of no game on it and nothing else speaks against a start:
 * the server may be asked once more.
 */
export function mayRecheckBusyDevice(lanes: LanesContext, device: RangeDeviceRecord): boolean {
  const { ready, reasons } = device.gameReadiness;
  if (ready || reasons.length === 0 || reasons.some(({ code }) => code !== 'device_busy')) return false;
  const game = lanes.games.gameOf(device);
  return !game?.isBusy && !hasActiveGame(game);
}
