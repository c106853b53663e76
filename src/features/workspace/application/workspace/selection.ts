import { changingLocation } from './changes';
import type { WorkspaceContext, WorkspaceTurn } from './context';
import { listed } from './lists';
import { loadLocations, visibleLocations } from './load';

/** Shows another organisation and its locations. Choosing the present one again only reads them anew. */
export async function selectOrganization(context: WorkspaceContext, organizationId: string): Promise<void> {
  listed(context.organizations, organizationId, 'organizationId');
  const turn = context.begin();
  await changingLocation(context, async () => {
    const isAnother = context.organization?.id !== organizationId;
    if (isAnother && context.location) await leaveOrganization(context, turn, organizationId);
    await turn.store.chooseOrganization(organizationId);
    context.requireLive(turn);
    // The list may have been read anew while the boards of the old location were being stopped.
    context.enter(listed(context.organizations, organizationId, 'organizationId'));
    context.show('loading');
    await loadLocations(context, turn, { mayTakeFirst: () => true });
  });
}

/** The other organisation's locations are read before this one is left: without them nobody could work anywhere. */
async function leaveOrganization(context: WorkspaceContext, { store }: WorkspaceTurn, nextId: string): Promise<void> {
  const locations = await visibleLocations(context, listed(context.organizations, nextId, 'organizationId'));
  const lastId = await store.chosenLocationId(nextId);
  const next = locations.find(({ id }) => id === lastId) ?? locations[0];
  await context.locationChangeGuard?.(next && { organizationId: nextId, locationId: next.id });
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
