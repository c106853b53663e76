/*
 * Answers statistics queries from the local store, for one interval or for one game. Both paths
 * first check the ids and the organisation against the current scope, so a forbidden query fails
 * before the store is read. That check needs a current location, because the organisation is taken
 * from it.
 */
import { ArgumentError, StateError } from '@/core/errors';
import type { Instant } from '@/core/time/instant';
import { hasEnded, type RangeOfflineLocalGameDetail, type RangeOfflineScope } from '@/features/offline/domain';
import type { LocalGameStore } from '../data/local-game-store';

export interface LocalStatisticsQuery {
  readonly organizationId: string;
  readonly locationIds: ReadonlySet<string>;
  /**
   * Must be earlier than toUtc; equal instants are refused, not answered with an empty list.
   */
  readonly fromUtc: Instant;
  readonly toUtc: Instant;
}

export interface LocalStatisticsGame {
  readonly clientGameId: string;
  readonly organizationId: string;
  readonly locationId: string;
}

/** Reads the ended games of the user's own organisation. */
export class LocalStatistics {
  private readonly store: LocalGameStore;
  private readonly scope: () => RangeOfflineScope;

  constructor(store: LocalGameStore, scope: () => RangeOfflineScope) {
    this.store = store;
    this.scope = scope;
  }

  async list(query: LocalStatisticsQuery): Promise<readonly RangeOfflineLocalGameDetail[]> {
    const { organizationId, locationIds, fromUtc, toUtc } = query;
    this.requireOwn(organizationId, [...locationIds]);
    if (fromUtc >= toUtc) throw new ArgumentError('fromUtc must be earlier than toUtc.');
    return this.store.ended({ organizationId, locationIds, from: fromUtc, to: toUtc });
  }

  async load(wanted: LocalStatisticsGame): Promise<RangeOfflineLocalGameDetail | undefined> {
    const { clientGameId, organizationId, locationId } = wanted;
    this.requireOwn(organizationId, [locationId]);
    const detail = await this.store.load(clientGameId);
    const { game } = detail ?? {};
    // The store finds a game by id alone, so its state, organisation and location are compared
    // here. A game that still runs or belongs elsewhere looks the same as a missing one.
    const isWanted =
      game && hasEnded(game) && game.scope.organizationId === organizationId && game.scope.locationId === locationId;
    return isWanted ? detail : undefined;
  }

  private requireOwn(organizationId: string, locationIds: readonly string[]): void {
    // Ids of nothing but spaces count as missing too. An empty set of locations passes.
    if ([organizationId, ...locationIds].some((id) => id.trim() === '')) {
      throw new ArgumentError('organizationId and locationId are required.');
    }
    // Only the organisation is compared, so other locations of the same organisation may be
    // queried.
    if (organizationId !== this.scope().organizationId) {
      throw new StateError('Statistics from another organization are forbidden.');
    }
  }
}
