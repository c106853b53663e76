import { RangeAccessPolicy, type RangeUser } from '@/features/auth/domain';
import type { RangeOfflineStatisticsSource, RangeStatisticsGame } from '../domain';
import type { StatisticsWorkspace } from './visible-places';

interface RefusedGamesNeeds {
  readonly session: { readonly user: RangeUser | undefined };
  readonly workspace: StatisticsWorkspace;
  readonly offline: RangeOfflineStatisticsSource | undefined;
  readonly changed: () => Promise<void>;
}

/** Games of this tablet that the server has refused for good. */
export class RefusedGames {
  private readonly needs: RefusedGamesNeeds;

  constructor(needs: RefusedGamesNeeds) {
    this.needs = needs;
  }

  /** An owner or administrator may have put in order what the server did not like. */
  mayTryAgain({ refusal, locationId }: RangeStatisticsGame): boolean {
    const { session, workspace, offline } = this.needs;
    if (refusal === undefined || !offline || !session.user || !workspace.organization) return false;
    return new RangeAccessPolicy(session.user).may('settleGames', workspace.organization.id, locationId);
  }

  async tryAgain({ clientGameId }: RangeStatisticsGame): Promise<void> {
    if (clientGameId !== undefined) await this.needs.offline?.handOverAgain(clientGameId);
    await this.needs.changed();
  }
}
