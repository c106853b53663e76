/*
 * Creates organisations and locations on the server and adds the new record to the lists in the
 * shared context. createOrganization and createLocation then select it, while
 * createLocationWithoutSelecting leaves the current choice alone. A location whose answer was lost
 * leaves a note in `unansweredCreation`; the next attempt for that organisation reads the server's
 * list before it sends anything.
 */
import { isUnreachable } from '@/core/api';
import { StateError } from '@/core/errors';
import { unawaited } from '@/core/log';
import type { NewLocation, NewOrganization } from '../../data/workspace-repository';
import type { RangeLocation, RangeOrganization } from '../../domain';
import { requireNoChange } from './changes';
import type { WorkspaceContext } from './context';
import { visibleLocations } from './load';
import { selectLocation, selectOrganization } from './selection';

export type { NewLocation, NewOrganization };

export async function createOrganization(context: WorkspaceContext, init: NewOrganization): Promise<RangeOrganization> {
  // Asked before, since it is chosen afterwards: a refusal then would invite the person to create it once more.
  requireNoChange(context);
  const turn = context.begin();
  const organization = await context.server.createOrganization(init);
  // The organisation exists on the server by now. If the session has ended or the user has
  // changed, this throws, so that the record does not enter somebody else's list.
  context.requireLive(turn);
  context.reads.changed();
  context.organizations = withLast(context.organizations, organization);
  unawaited(turn.store.keepOrganizations(context.organizations), 'persist the organizations');
  // Brings the new owner's rights.
  await context.session.revalidate();
  await selectOrganization(context, organization.id);
  return organization;
}

export async function createLocation(context: WorkspaceContext, init: NewLocation): Promise<RangeLocation> {
  requireNoChange(context);
  const location = await createLocationWithoutSelecting(context, init);
  await selectLocation(context, location.id);
  return location;
}

export async function createLocationWithoutSelecting(
  context: WorkspaceContext,
  init: NewLocation,
): Promise<RangeLocation> {
  const { organization } = context;
  if (!organization) throw new StateError('Select an organization first.');
  const turn = context.begin();
  // A failed lookup rejects here, so nothing is created while it is unclear whether the first
  // attempt went through.
  const location = (await alreadyCreated(context, organization, init)) ?? (await create(context, organization, init));
  context.reads.changed();
  // Unlike createOrganization, this does not throw: the location exists and is returned, but the
  // list of another person or organisation stays untouched.
  if (turn.isLive() && context.organization?.id === organization.id) {
    context.locations = withLast(context.locations, location);
    unawaited(turn.store.keepLocations(organization.id, context.locations), 'persist the locations');
    context.notify();
  }
  return location;
}

async function create(
  context: WorkspaceContext,
  { id: organizationId }: RangeOrganization,
  init: NewLocation,
): Promise<RangeLocation> {
  const knownIds = new Set(context.locations.map(({ id }) => id));
  try {
    return await context.server.createLocation(organizationId, init);
  } catch (error) {
    // The ids were taken before the request: with a and b known, a later list of a, b and c yields
    // c if its name matches.
    if (isUnreachable(error)) context.unansweredCreation = { organizationId, knownIds };
    throw error;
  }
}

/**
 * The server may have created the location though its answer was lost, and it does not recognise a repeat: the list must
 * tell before anything is created again.
 */
async function alreadyCreated(
  context: WorkspaceContext,
  organization: RangeOrganization,
  { name }: NewLocation,
): Promise<RangeLocation | undefined> {
  const unanswered = context.unansweredCreation;
  if (unanswered?.organizationId !== organization.id) return undefined;
  const locations = await visibleLocations(context, organization);
  // Cleared only after the list was read, so a failed read keeps the note for the next attempt.
  context.unansweredCreation = undefined;
  return locations.find((location) => !unanswered.knownIds.has(location.id) && location.name === name.trim());
}

/** A load may have brought the new record already. */
function withLast<T extends { readonly id: string }>(list: readonly T[], item: T): readonly T[] {
  return Object.freeze([...list.filter(({ id }) => id !== item.id), item]);
}
