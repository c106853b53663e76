import { unawaited } from '@/core/log';
import { synchronizeMappings } from './lane-map';
import { restoreLanes } from './lane-restore';
import type { LanesContext } from './lanes-context';

/** Once. Games of known boards come back before the server has answered. */
export async function initialize(lanes: LanesContext): Promise<void> {
  if (lanes.initialized) return;
  lanes.initialized = true;
  synchronizeMappings(lanes);
  if (lanes.collaborators.operations.devices.length === 0) {
    await refreshAndRestore(lanes);
    return;
  }
  await restoreLanes(lanes);
  lanes.notify();
  unawaited(refreshAndRestore(lanes), 'refresh the lanes');
}

export function refreshAndRestore(lanes: LanesContext): Promise<void> {
  return lanes.refreshes.run(async () => {
    lanes.initialized = true;
    const { operations, serverGate } = lanes.collaborators;
    await serverGate.run(() => operations.refresh());
    if (lanes.disposed) return;
    synchronizeMappings(lanes);
    await restoreLanes(lanes);
    lanes.notify();
  });
}
