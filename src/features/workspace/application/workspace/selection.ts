import { changingLocation } from './changes';
import type { WorkspaceContext } from './context';
import { listed } from './lists';
import { loadLocations } from './load';

/** Shows another organisation and its locations. Choosing the present one again only reads them anew. */
export async function selectOrganization(context: WorkspaceContext, organizationId: string): Promise<void> {
  listed(context.organizations, organizationId, 'organizationId');
  const turn = context.begin();
  await changingLocation(context, async () => {
    const isAnother = context.organization?.id !== organizationId;
    if (isAnother && context.location) await context.locationChangeGuard?.();
    await turn.store.chooseOrganization(organizationId);
    context.requireLive(turn);
    // The list may have been read anew while the boards of the old location were being stopped.
    context.enter(listed(context.organizations, organizationId, 'organizationId'));
    context.show('loading');
    await loadLocations(context, turn, { mayTakeFirst: () => true });
  });
}

export async function selectLocation(context: WorkspaceContext, locationId: string): Promise<void> {
  listed(context.locations, locationId, 'locationId');
  const { organization } = context;
  if (!organization || context.location?.id === locationId) return;
  const turn = context.begin();
  await changingLocation(context, async () => {
    if (context.location) await context.locationChangeGuard?.({ organizationId: organization.id, locationId });
    await turn.store.chooseLocation(organization.id, locationId);
    context.requireLive(turn);
    context.location = listed(context.locations, locationId, 'locationId');
    context.state = 'ready';
  });
}
