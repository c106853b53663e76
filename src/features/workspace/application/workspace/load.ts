import { RangeApiException } from '@/core/api';
import type { Work } from '@/core/async';
import { FormatError } from '@/core/errors';
import { unawaited } from '@/core/log';
import type { RangeLocation, RangeOrganization } from '../../domain';
import type { WorkspaceContext, WorkspaceTurn } from './context';
import { lastWorkspace } from './last-workspace';
import { sortedByName, strongestRoles } from './lists';

/**
 * Asks the server for what the person may see. A choice that is in use stands until the server has answered: games may
 * be running there.
 */
export async function loadWorkspace(context: WorkspaceContext): Promise<void> {
  const load = context.beginLoad();
  const wasChosen = context.isChosen;
  const wasOffline = context.state === 'offline';
  context.show('loading');
  if (!wasChosen) await restoreLastWorkspace(context, load);
  if (!load.isLive()) return;
  if (context.isChosen && (!wasChosen || wasOffline)) context.show('offline');

  await showingFailures(context, load.isLive, async () => {
    const [organizations, lastId] = await Promise.all([
      context.reads.read(() => context.server.organizations()),
      load.store.chosenOrganizationId(),
    ]);
    if (!load.isLive()) return;
    load.answered();
    showOrganizations(context, load, { organizations: strongestRoles(organizations), lastId });
    await loadLocations(context, load, { mayTakeFirst: () => !wasChosen && !context.isChangingLocation });
  });
}

/** Whatever the person has chosen while the copies were being read stands. */
async function restoreLastWorkspace(context: WorkspaceContext, load: WorkspaceTurn): Promise<void> {
  const last = await lastWorkspace(context, load.store);
  if (!last || !load.isLive() || context.isChosen || context.isChangingLocation) return;
  context.organizations = last.organizations;
  context.enter(last.organization);
  if (last.locations) {
    showLocations(context, load, { locations: last.locations, lastId: last.locationId, mayTakeFirst: true });
  }
}

/** The organisation in use stays, else the one of the last time; a single one needs no choice. */
function showOrganizations(
  context: WorkspaceContext,
  { store }: WorkspaceTurn,
  { organizations, lastId }: { organizations: readonly RangeOrganization[]; lastId?: string },
): void {
  const knownId = context.organization?.id ?? lastId;
  const known = organizations.find(({ id }) => id === knownId);
  const organization = known ?? (organizations.length === 1 ? organizations[0] : undefined);
  context.organizations = organizations;
  context.enter(organization);
  unawaited(store.keepOrganizations(organizations), 'persist the organizations');
  if (organization && !known) unawaited(store.chooseOrganization(organization.id), 'save the chosen organization');
  if (!organization) context.show(organizations.length === 0 ? 'needsOrganization' : 'needsLocation');
}

/** Reads the locations of the present organisation. The answer is dropped when another one is present by then. */
export async function loadLocations(
  context: WorkspaceContext,
  turn: WorkspaceTurn,
  { mayTakeFirst }: { mayTakeFirst: () => boolean },
): Promise<void> {
  const { organization } = context;
  if (!organization) return;
  const isCurrent = () => turn.isLive() && context.organization?.id === organization.id;
  await showingFailures(context, isCurrent, async () => {
    const [locations, lastId] = await Promise.all([
      context.reads.read(() => visibleLocations(context, organization)),
      turn.store.chosenLocationId(organization.id),
    ]);
    if (!isCurrent()) return;
    unawaited(turn.store.keepLocations(organization.id, locations), 'persist the locations');
    showLocations(context, turn, { locations, lastId, mayTakeFirst: mayTakeFirst() });
    context.show(context.location ? 'ready' : 'needsLocation');
  });
}

/** One request for everything; who was given single locations may ask only for these. */
export async function visibleLocations(
  { server, user }: WorkspaceContext,
  organization: RangeOrganization,
): Promise<readonly RangeLocation[]> {
  const grants = user?.grants.filter((grant) => grant.organizationId === organization.id) ?? [];
  const seesAll = organization.role === 'owner' || grants.some((grant) => grant.role === 'owner' || !grant.locationId);
  if (seesAll) return sortedByName(await server.locations(organization.id));
  const locationIds = new Set(grants.map((grant) => grant.locationId));
  const answers = await Promise.all([...locationIds].map((id) => server.locations(organization.id, id)));
  return sortedByName(answers.flat());
}

/** The location in use stays, else the one of the last time, else the first where that may be taken. */
function showLocations(
  context: WorkspaceContext,
  { store }: WorkspaceTurn,
  { locations, lastId, mayTakeFirst }: { locations: readonly RangeLocation[]; lastId?: string; mayTakeFirst: boolean },
): void {
  const knownId = context.location?.id ?? lastId;
  const known = locations.find(({ id }) => id === knownId);
  const location = known ?? (mayTakeFirst ? locations[0] : undefined);
  context.locations = locations;
  context.location = location;
  if (context.organization && location && !known) {
    unawaited(store.chooseLocation(context.organization.id, location.id), 'save the chosen location');
  }
}

/** Tells the operator why something could not be read, unless it is no longer needed. */
async function showingFailures(context: WorkspaceContext, isNeeded: () => boolean, work: Work<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    if (!isNeeded()) return;
    if (error instanceof FormatError) {
      context.show('error', 'Сервер вернул неполный список точек.');
    } else if (error instanceof RangeApiException) {
      context.show(context.isChosen ? 'offline' : 'error', error.message);
    } else {
      throw error;
    }
  }
}
