/*
 * Keeps a map from serial key to device record and sees that each mapped device has a game.
 * `synchronizeMappings` fills the map and calls `ensureGame`, which reuses a game or creates one
 * under an ownership key built with `normalizeOwnershipPrefix`. The results stay on the shared
 * `LanesContext`.
 */
import { ArgumentError } from '@/core/errors';
import { unawaited } from '@/core/log';
import { serialKey } from '@/features/devices/domain';
import type { RangeDeviceRecord } from '@/features/range/domain';
import { RangeGameOrchestrator } from '../game-orchestrator';
import { requireArming } from './board-command';
import { restoreLane } from './lane-restore';
import type { LanesContext } from './lanes-context';

const maxPrefixLength = 130;

/** Follows the location's list of devices: every one that a board can be recognised by has its game. */
export function synchronizeMappings(lanes: LanesContext): void {
  if (lanes.disposed) return;
  const { operations } = lanes.collaborators;
  const devices = new Map<string, RangeDeviceRecord>();
  for (const device of operations.devices) {
    // Devices without a serial key are skipped, and of two with the same key the first wins.
    const serial = serialKey(device.serialNumber);
    if (serial !== null && !devices.has(serial)) devices.set(serial, device);
  }
  lanes.devicesBySerial = devices;
  for (const { id } of devices.values()) {
    // Known games stay as they are; those of devices gone from the list are not removed here.
    if (lanes.games.has(id)) continue;
    ensureGame(lanes, id);
    if (lanes.initialized && operations.state === 'ready') unawaited(restoreLane(lanes, id), 'restore a lane');
  }
}

export function ensureGame(lanes: LanesContext, serverDeviceId: string): RangeGameOrchestrator {
  const known = lanes.games.get(serverDeviceId);
  if (known) return known;
  const { ownershipKeyPrefix, ...collaborators } = lanes.collaborators;
  // Prefix 'a' and device 'dev_1' give 'a:dev_1'; without a prefix the key is undefined.
  const prefix = normalizeOwnershipPrefix(ownershipKeyPrefix);
  const game = new RangeGameOrchestrator({
    ...collaborators,
    outbox: lanes.outbox,
    ownershipKey: prefix && `${prefix}:${serverDeviceId}`,
    idGenerator: lanes.ids,
    hardwareArmGuard: () => requireArming(lanes),
  });
  game.listen(() => lanes.audience.notifySoon());
  lanes.games.set(serverDeviceId, game);
  return game;
}

export function normalizeOwnershipPrefix(prefix: string | undefined): string | undefined {
  const trimmed = prefix?.trim();
  // Measured after trimming: 130 characters pass, 131 throw.
  if (trimmed && trimmed.length > maxPrefixLength) {
    throw new ArgumentError(`must contain at most ${maxPrefixLength} characters`, 'ownershipKeyPrefix', prefix);
  }
  return trimmed || undefined;
}
