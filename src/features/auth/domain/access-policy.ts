import type { RangeRole, RangeRoleGrant } from './roles';
import type { RangeUser } from './user';

export type RangeStatisticsScope = 'organization' | 'assignedLocations' | 'location' | 'ownGames';

/** Answers what a user may do. Built wherever a question is asked, over the user of that moment. */
export class RangeAccessPolicy {
  private readonly user: RangeUser;

  constructor(user: RangeUser) {
    this.user = user;
  }

  /** An owner's grant counts at every location; the others everywhere or at the one they name. */
  grantsFor(organizationId: string, locationId?: string): readonly RangeRoleGrant[] {
    return this.user.grants.filter(
      (grant) =>
        grant.organizationId === organizationId &&
        (grant.role === 'owner' || grant.locationId === undefined || grant.locationId === locationId),
    );
  }

  hasRole(role: RangeRole, organizationId: string, locationId?: string): boolean {
    return this.hasAnyRole([role], organizationId, locationId);
  }

  canOperateGames(organizationId: string, locationId?: string): boolean {
    return this.hasAnyRole(['owner', 'administrator', 'operator'], organizationId, locationId);
  }

  canConfigureEquipment(organizationId: string, locationId?: string): boolean {
    return this.hasAnyRole(['owner', 'technician'], organizationId, locationId);
  }

  canEditGameModes(organizationId: string, locationId?: string): boolean {
    return this.hasAnyRole(['owner', 'administrator'], organizationId, locationId);
  }

  canSeeLocation(organizationId: string, locationId?: string): boolean {
    return this.grantsFor(organizationId, locationId).length > 0;
  }

  canManageLocations(organizationId: string): boolean {
    return this.hasRole('owner', organizationId);
  }

  /** Only grants for the whole organisation count here. */
  statisticsScope(organizationId: string): RangeStatisticsScope | undefined {
    return statisticsScopes.find(([role]) => this.hasRole(role, organizationId))?.[1];
  }

  private hasAnyRole(roles: readonly RangeRole[], organizationId: string, locationId?: string): boolean {
    return this.grantsFor(organizationId, locationId).some((grant) => roles.includes(grant.role));
  }
}

const statisticsScopes: readonly (readonly [RangeRole, RangeStatisticsScope])[] = [
  ['owner', 'organization'],
  ['technician', 'assignedLocations'],
  ['administrator', 'location'],
  ['operator', 'ownGames'],
];
