import { ArgumentError } from '@/core/errors';
import type { RangeRole, RangeUser } from '@/features/auth/domain';
import type { RangeOrganization } from '../../domain';

interface Listed {
  readonly id: string;
  readonly name: string;
}

export function listed<T extends Listed>(list: readonly T[], id: string, name: string): T {
  const item = list.find((candidate) => candidate.id === id);
  if (!item) throw new ArgumentError(`Unknown ${name.replace(/Id$/, '')}.`, name, id);
  return item;
}

/** One record for each id, the later one; in the order of their names. */
export function sortedByName<T extends Listed>(list: readonly T[]): readonly T[] {
  const distinct = new Map(list.map((item) => [item.id, item]));
  return Object.freeze([...distinct.values()].sort((a, b) => Number(a.name > b.name) - Number(a.name < b.name)));
}

/** An organisation may be listed once for each role: the first with the strongest one counts. */
export function strongestRoles(organizations: readonly RangeOrganization[]): readonly RangeOrganization[] {
  return sortedByName([...organizations].reverse().sort((a, b) => priorityOf(a.role) - priorityOf(b.role)));
}

/** The user's strongest role in an organisation. Not the order in which the roles are declared. */
export function strongestGrant(user: RangeUser, organizationId: string): RangeRole | undefined {
  return user.grants
    .filter((grant) => grant.organizationId === organizationId)
    .map((grant) => grant.role)
    .sort((a, b) => priorityOf(b) - priorityOf(a))[0];
}

const strongestLast: readonly RangeRole[] = ['operator', 'administrator', 'technician', 'owner'];

function priorityOf(role: RangeRole | undefined): number {
  return role ? strongestLast.indexOf(role) : -1;
}
