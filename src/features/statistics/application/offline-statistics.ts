/*
 * Adapts the offline coordinator to the source that the statistics read from, turning each local
 * game into a snapshot. Listing skips a game that cannot be converted, while reading a single one
 * passes the failure on to its caller.
 */
import { logFailure, unawaited } from '@/core/log';
import type { RangeOfflineCoordinator } from '@/features/offline/application/offline-coordinator';
import type { RangeOfflineLocalGameDetail } from '@/features/offline/domain';
import { RangeOfflineStatisticsGameSnapshot, type RangeOfflineStatisticsSource } from '@/features/statistics/domain';
import type { RangeWorkspaceController } from '@/features/workspace/application/workspace-controller';

/** Lets the statistics see the games that this tablet has played without the server. */
export function offlineStatistics(
  offline: RangeOfflineCoordinator,
  workspace: Pick<RangeWorkspaceController, 'locations'>,
  handOver: () => Promise<unknown>,
): RangeOfflineStatisticsSource {
  // The location name is looked up at each conversion; an unknown id 7 becomes "Точка 7". A game
  // in state `needsAttention` also counts as pending, because anything but `imported` does.
  const snapshotOf = (local: RangeOfflineLocalGameDetail) => {
    const { clientGameId, clientRequestId, serverGameId, syncState, syncErrorCode, scope } = local.game;
    const { locationId } = scope;
    return new RangeOfflineStatisticsGameSnapshot({
      ...{ clientGameId, clientRequestId, serverGameId, locationId },
      locationName: workspace.locations.find(({ id }) => id === locationId)?.name ?? `Точка ${locationId}`,
      detail: offline.serverDetail(local),
      shotEvents: local.shotEvents,
      pendingUpload: syncState !== 'imported',
      needsAttention: syncState === 'needsAttention',
      refusal: syncErrorCode,
    });
  };
  /** A game whose stored values cannot be right must not hide the others. */
  const readable = (local: RangeOfflineLocalGameDetail) => {
    // Gives a list of one or none for `flatMap`: if one of three games fails, the other two
    // remain.
    try {
      return [snapshotOf(local)];
    } catch (error) {
      logFailure('read a local game for the statistics', error);
      return [];
    }
  };
  return {
    listTerminalGames: async (query) => (await offline.listLocalStatsDetails(query)).flatMap(readable),
    async loadGameDetails(game) {
      const local = await offline.loadLocalStatsDetailScoped(game);
      return local && snapshotOf(local);
    },
    async handOverAgain(clientGameId) {
      // The refusal is forgotten before the handover starts; if that fails, no handover is begun.
      await offline.forgetRefusal(clientGameId);
      unawaited(handOver(), 'hand a refused game over again');
    },
  };
}
