import { sha256Hex } from '@/core/crypto';
import { canonicalJson } from '@/core/json';
import { deviceJson } from '../devices/device-records';
import { gameModeJson } from '../games/game-answers';
import { gameModes } from '../games/game-modes';
import { type Actions, audit, type Call, requireRight, type Scope, stamp } from '../kernel';
import { type GrantHolder, grantHolder, grantValidity, newGrantId, signedGrant } from './offline-grants';
import { importGame } from './offline-import';

export const offlineActions: Actions = {
  health: () => ({}),
  'offline.bootstrap': bootstrap,
  'offline.game.import': importGame,
};

const auditEveryMs = 3_600_000;

/** What a location needs to run without the server: its boards and modes, under a signed grant. */
function bootstrap(call: Call): object {
  const scope = requireRight(call, 'view');
  const holder = grantHolder(call, scope);
  // The digest is taken of what the client will read, without the values that JSON leaves out.
  const snapshot = JSON.parse(JSON.stringify(snapshotOf(call, scope)));
  const grantId = newGrantId(holder, call.now);
  auditNow(call, holder, grantId, snapshot.devices.length);
  return { grant: signedGrant(grantId, holder, sha256Hex(canonicalJson(snapshot)), call.now), snapshot };
}

function snapshotOf({ world, now }: Call, { organizationId, locationId }: Scope): object {
  const devices = [...world.devices.values()].filter(
    (device) =>
      device.organizationId === organizationId && device.locationId === locationId && device.bindingState === 'bound',
  );
  return {
    schema_version: 1,
    organization_id: organizationId,
    location_id: locationId,
    generated_at: stamp(now),
    devices: devices.map((device) => ({
      ...deviceJson(world, device),
      // Also while it is busy: the game that holds it now will have ended.
      offline_start_allowed: device.status === 'active',
    })),
    game_modes: gameModes.map(gameModeJson),
  };
}

/** Consoles fetch a grant after every game; the log only tells when somebody begins to work. */
function auditNow(call: Call, holder: GrantHolder, grantId: string, devices: number): void {
  const { organizationId, locationId } = holder;
  const key = JSON.stringify(holder);
  const last = call.world.lastGrants.get(key);
  call.world.lastGrants.set(key, call.now);
  if (last !== undefined && call.now - last < auditEveryMs) return;
  const expires = grantValidity(grantId, holder)?.expires;
  audit(call, {
    action: 'offline.bootstrap',
    organizationId,
    locationId,
    entity: { type: 'offline_snapshot', id: grantId },
    payload: { devices, expires_at: stamp(expires) },
  });
}
