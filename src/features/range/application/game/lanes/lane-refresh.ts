import { RangeApiException } from '@/core/api';
import { logFailure, unawaited } from '@/core/log';
import { GameStatus, type RangeGameDetail } from '@/features/range/domain';
import { followDevices, restoreGames } from './lane-restore';
import type { LanesContext } from './lanes-context';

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

/**
 * Ends count as soon as they are on disk. Somebody has to know when the server refuses one later: there the game goes
 * on, and its lanes stay busy. Where only a right was missing it is sent until it is taken: rights come back.
 */
async function tellRefusedEnds(lanes: LanesContext): Promise<void> {
  const { operations } = lanes.collaborators;
  const { outbox } = lanes.games;
  if (!outbox || !operations.canPerformServerMutations) return;
  try {
    for (const { id, gameId, lacksRight } of await outbox.refusedEnds(operations.scope)) {
      // It can still be ended from its lane, where the reason stands.
      if (lanes.games.all.some((game) => game.hasActiveGame && game.activeGame?.game.id === gameId)) continue;
      const detail = await findGame(lanes, gameId);
      const goesOn = detail !== undefined && !GameStatus.isTerminal(detail.game.status);
      await (goesOn && lacksRight ? outbox.sendAgain([id]) : outbox.discardNeedsAttention([id]));
      if (!goesOn || lanes.toldEnds.has(gameId)) continue;
      lanes.toldEnds.add(gameId);
      lanes.refusedEnds.emit(detail.game);
    }
  } catch (error) {
    logFailure('look for ends that the server has refused', error);
  }
}

async function findGame({ collaborators }: LanesContext, gameId: string): Promise<RangeGameDetail | undefined> {
  try {
    return await collaborators.serverGate.run(() => collaborators.operations.loadGameDetailInBackground(gameId));
  } catch (error) {
    if (error instanceof RangeApiException && error.code === 'game_not_found') return undefined;
    throw error;
  }
}
