/*
 * Rebuilds the last workspace from the copies in the store, not from the server. Organisations
 * come first, with roles taken from the user's grants; the chosen one then decides which locations
 * are read, and the access policy filters these. The context is only read here: the caller decides
 * what to do with the result.
 */
import { FormatError } from '@/core/errors';
import { RangeAccessPolicy } from '@/features/auth/domain';
import type { RangeWorkspaceStore } from '../../data/workspace-store';
import type { RangeLocation, RangeOrganization } from '../../domain';
import type { WorkspaceContext } from './context';
import { strongestGrant, strongestRoles } from './lists';

interface LastWorkspace {
  readonly organizations: readonly RangeOrganization[];
  readonly organization?: RangeOrganization;
  readonly locations?: readonly RangeLocation[];
  readonly locationId?: string;
}

/** What the person had before them the last time, as far as they may still see it. Copies that cannot be read are none. */
export async function lastWorkspace(
  context: WorkspaceContext,
  store: RangeWorkspaceStore,
): Promise<LastWorkspace | undefined> {
  try {
    return await readCopies(context, store);
  } catch (error) {
    if (!(error instanceof FormatError)) throw error;
    await store.forgetOrganizations();
    return undefined;
  }
}

async function readCopies(
  { user, organization: present }: WorkspaceContext,
  store: RangeWorkspaceStore,
): Promise<LastWorkspace | undefined> {
  const copies = await store.organizations();
  if (!copies || !user) return undefined;
  const organizations = strongestRoles(
    copies.flatMap((copy) => {
      // The role stored with a copy does not count: without a grant the organisation drops out,
      // and with operator and owner grants it comes back as owner.
      const role = strongestGrant(user, copy.id);
      return role ? [copy.withRole(role)] : [];
    }),
  );
  // An organisation already present wins over the stored choice, even when no copy of it exists.
  const organizationId = present?.id ?? (await store.chosenOrganizationId());
  const organization = organizations.find(({ id }) => id === organizationId);
  if (!organization) return { organizations };
  const access = new RangeAccessPolicy(user);
  const locations = await store.locations(organization.id);
  return {
    organizations,
    organization,
    locations: locations?.filter(({ id }) => access.canSeeLocation(organization.id, id)),
    locationId: await store.chosenLocationId(organization.id),
  };
}
