import { serialKey } from '@/features/devices/domain';
import { laneErrorText } from './lane-errors';
import type { LanesContext } from './lanes-context';

/** Takes back the game that ran on the lane before a restart. A failure shows on the lane's board. */
export function restoreLane(lanes: LanesContext, serverDeviceId: string): Promise<void> {
  const restore = restoreNow(lanes, serverDeviceId).finally(() => {
    if (lanes.restores.get(serverDeviceId) === restore) lanes.restores.delete(serverDeviceId);
  });
  lanes.restores.set(serverDeviceId, restore);
  return restore;
}

async function restoreNow(lanes: LanesContext, serverDeviceId: string): Promise<void> {
  const game = lanes.games.get(serverDeviceId);
  if (!game || !lanes.collaborators.operations.canOperateGames) return;
  try {
    await game.restoreActiveGame();
    clearRestoreError(lanes, serverDeviceId);
  } catch (error) {
    recordRestoreError(lanes, serverDeviceId, laneErrorText(error));
  }
}

export async function restoreLanes(lanes: LanesContext): Promise<void> {
  await Promise.all([...lanes.games.keys()].map((id) => restoreLane(lanes, id)));
}

function recordRestoreError(lanes: LanesContext, serverDeviceId: string, text: string): void {
  lanes.restoreErrors.set(serverDeviceId, text);
  for (const boardId of boardsOf(lanes, serverDeviceId)) lanes.boardErrors.set(boardId, text);
  lanes.audience.notifySoon();
}

/** A newer failure of a command stays. */
function clearRestoreError(lanes: LanesContext, serverDeviceId: string): void {
  const text = lanes.restoreErrors.get(serverDeviceId);
  if (text === undefined) return;
  lanes.restoreErrors.delete(serverDeviceId);
  for (const boardId of boardsOf(lanes, serverDeviceId)) {
    if (lanes.boardErrors.get(boardId) === text) lanes.boardErrors.delete(boardId);
  }
  lanes.audience.notifySoon();
}

function boardsOf(lanes: LanesContext, serverDeviceId: string): readonly string[] {
  const serials = [...lanes.devicesBySerial].filter(([, { id }]) => id === serverDeviceId).map(([serial]) => serial);
  return lanes.boards.filter(({ serialNumber }) => serials.includes(serialKey(serialNumber) ?? '')).map(({ id }) => id);
}
