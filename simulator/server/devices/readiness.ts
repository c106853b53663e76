import type { SimDevice } from '../records';
import type { ServerWorld } from '../world';

interface ReadinessReason {
  readonly code: 'device_in_maintenance' | 'device_disabled' | 'device_handover_pending' | 'device_busy';
  readonly message: string;
}

/** Why a board may not start a game, the weightiest reason first; none: it is ready. */
export function readinessReasons(world: ServerWorld, device: SimDevice): ReadinessReason[] {
  const reasons: ReadinessReason[] = [];
  if (device.status === 'maintenance')
    reasons.push({ code: 'device_in_maintenance', message: 'Привод на обслуживании.' });
  if (device.status === 'disabled') reasons.push({ code: 'device_disabled', message: 'Привод отключён.' });
  if (device.bindingState === 'handover_pending')
    reasons.push({ code: 'device_handover_pending', message: 'Привод ожидает передачи.' });
  if (world.switches.busy?.includes(device.id) || isInGame(world, device.id))
    reasons.push({ code: 'device_busy', message: 'Привод участвует в игре.' });
  return reasons;
}

/** A running or paused game holds the board; `exceptGameId` is not looked at. */
export function isInGame(world: ServerWorld, deviceId: string, exceptGameId?: string): boolean {
  for (const game of world.games.values()) {
    if (game.id === exceptGameId || (game.status !== 'running' && game.status !== 'paused')) continue;
    if (game.lanes.some((lane) => lane.deviceId === deviceId)) return true;
  }
  return false;
}
