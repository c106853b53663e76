import { unawaited } from '@/core/log';
import { followDevices, restoreGames } from './lane-restore';
import type { LanesContext } from './lanes-context';
import { tellRefusedEnds } from './refused-ends';

/** Once. Games of known boards come back before the server has answered. */
export async function initialize(lanes: LanesContext): Promise<void> {
  if (lanes.initialized) return;
  lanes.initialized = true;
  followDevices(lanes);
  if (lanes.collaborators.operations.devices.length === 0) {
    await refreshAndRestore(lanes);
    return;
  }
  await restoreGames(lanes);
  lanes.notify();
  unawaited(refreshAndRestore(lanes), 'refresh the lanes');
}

export function refreshAndRestore(lanes: LanesContext): Promise<void> {
  return lanes.refreshes.run(async () => {
    lanes.initialized = true;
    const { operations, serverGate } = lanes.collaborators;
    await serverGate.run(() => operations.refresh());
    if (lanes.disposed) return;
    followDevices(lanes);
    await restoreGames(lanes);
    lanes.notify();
    await tellRefusedEnds(lanes);
  });
}
