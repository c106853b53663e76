/*
 * Finds the first reason against a start on a board, or undefined when there is none. It asks
 * about the board itself, then its binding, then games that may come back, and last the server or
 * the offline permission. The order matters, because only the first reason found is shown.
 */
import { isConnected, type KeloDeviceSnapshot } from '@/features/devices/domain';
import type { RangeDeviceRecord } from '@/features/range/domain';
import { boardRefusal, cardText } from '../start/start-refusals';
import { isAwaitingHardwareRecovery } from './lane-state';
import type { LanesContext } from './lanes-context';
import { isOnlineUsable, mayRecheckBusyDevice, offlinePermission } from './start-permission';

/** Why no game can start on the board now, in the operator's words. */
export function gameStartBlockedReason(lanes: LanesContext, board: KeloDeviceSnapshot): string | undefined {
  if (isAwaitingHardwareRecovery(lanes, board)) return cardText(isConnected(board) ? 'recovering' : 'recoveringAway');
  const reason = boardRefusal(board, (asked) => asked !== 'foreignName');
  if (reason) return cardText(reason);
  const device = lanes.deviceOf(board);
  if (!device) return cardText('notBound');
  return isGameAwaited(lanes, device) ? cardText('locationLoading') : locationBlockedReason(lanes, device);
}

/** Somebody's game of before may come back to the lane in a moment. */
function isGameAwaited({ games, before }: LanesContext, device: RangeDeviceRecord): boolean {
  return [games.ofLane(device.id), games.duel].some((game) => before.isAwaited(game));
}

function locationBlockedReason(lanes: LanesContext, device: RangeDeviceRecord): string | undefined {
  const { operations, offlineGameGateway } = lanes.collaborators;
  const offline = offlinePermission(lanes, device);
  // While the server is usable it decides alone: a device it refuses stays blocked even with an
  // offline permission.
  if (isOnlineUsable(lanes)) return onlineBlockedReason(lanes, device, offline.isGranted);
  if (offline.isGranted) return undefined;
  // During loading a missing permission is no verdict yet, so the operator is told to wait.
  if (['idle', 'loading', 'refreshing'].includes(operations.state)) return cardText('locationLoading');
  return offlineGameGateway ? offline.reason : cardText('needsInternetOnce');
}

function onlineBlockedReason(
  lanes: LanesContext,
  device: RangeDeviceRecord,
  isGrantedOffline: boolean,
): string | undefined {
  // A missing outbox blocks only where there is no offline permission either.
  if (!isGrantedOffline && !lanes.games.outbox) return cardText('storageMissing');
  if (device.readyForGame || mayRecheckBusyDevice(lanes, device)) return undefined;
  return device.gameReadiness.firstMessage ?? cardText('serverRefuses');
}
