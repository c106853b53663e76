import type { RangeRole, RangeRoleGrant } from './roles';
import type { RangeUser } from './user';

export type RangeStatisticsScope = 'organization' | 'assignedLocations' | 'location' | 'ownGames';

const everybody = ['owner', 'technician', 'administrator', 'operator'] as const;

/** Who may do what, everywhere in the console. */
const rights = {
  seeLocation: everybody,
  operateGames: ['owner', 'administrator', 'operator'],
  configureEquipment: ['owner', 'technician'],
  editGameModes: ['owner', 'administrator'],
  manageMaintenance: ['owner', 'technician', 'administrator'],
  /** Those that the server does not take, and those that others have left on a tablet. */
  settleGames: ['owner', 'administrator'],
  viewAudit: ['owner', 'administrator'],
  editLocation: ['owner', 'administrator'],
  manageLocations: ['owner'],
  handOverDevices: ['owner'],
} as const satisfies Readonly<Record<string, readonly RangeRole[]>>;

export type RangeRight = keyof typeof rights;

/** The roles that somebody with this one gives to others and takes away. */
export const staffRolesOf = {
  owner: ['operator', 'technician', 'administrator'],
  administrator: ['operator'],
} as const satisfies Partial<Readonly<Record<RangeRole, readonly RangeRole[]>>>;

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
    return this.grantsFor(organizationId, locationId).some((grant) => grant.role === role);
  }

  may(right: RangeRight, organizationId: string, locationId?: string): boolean {
    const roles: readonly RangeRole[] = rights[right];
    return this.grantsFor(organizationId, locationId).some((grant) => roles.includes(grant.role));
  }

  canOperateGames(organizationId: string, locationId?: string): boolean {
    return this.may('operateGames', organizationId, locationId);
  }

  canConfigureEquipment(organizationId: string, locationId?: string): boolean {
    return this.may('configureEquipment', organizationId, locationId);
  }

  canEditGameModes(organizationId: string, locationId?: string): boolean {
    return this.may('editGameModes', organizationId, locationId);
  }

  canSeeLocation(organizationId: string, locationId?: string): boolean {
    return this.may('seeLocation', organizationId, locationId);
  }

  canManageLocations(organizationId: string): boolean {
    return this.may('manageLocations', organizationId);
  }

  /** Only grants for the whole organisation count here. */
  statisticsScope(organizationId: string): RangeStatisticsScope | undefined {
    return statisticsScopes.find(([role]) => this.hasRole(role, organizationId))?.[1];
  }
}

const statisticsScopes: readonly (readonly [RangeRole, RangeStatisticsScope])[] = [
  ['owner', 'organization'],
  ['technician', 'assignedLocations'],
  ['administrator', 'location'],
  ['operator', 'ownGames'],
];
