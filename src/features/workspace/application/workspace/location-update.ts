/*
 * Saves edited details of one location and rereads single locations from the server.
 * updateLocation checks rights and running changes, marks the location in `updatingLocationId`,
 * fills in what the server requires, sends it and reads the record back. The fresh record then
 * replaces the old one both in the list and as the current location. The mark is removed however
 * the save ends, and listeners are told at both ends.
 */
import { RangeApiException, refusal } from '@/core/api';
import { ArgumentError, FormatError } from '@/core/errors';
import { unawaited } from '@/core/log';
import type { LocationUpdate } from '../../data/workspace-repository';
import type { RangeLocation, RangeOrganization } from '../../domain';
import { requireNoChange } from './changes';
import type { WorkspaceContext } from './context';
import { listed, sortedByName } from './lists';
import { canEditLocation } from './rights';

export interface RangeLocationUpdate extends Partial<LocationUpdate> {
  readonly locationId: string;
}

/** Saves the details of a location. What is not given stays as the server has it. */
export async function updateLocation(context: WorkspaceContext, change: RangeLocationUpdate): Promise<RangeLocation> {
  const { organization } = context;
  const location = listed(context.locations, change.locationId.trim(), 'locationId');
  if (!organization || !canEditLocation(context, location.id)) {
    throw refusal('forbidden', 'Недостаточно прав для изменения точки.', 403);
  }
  // Must come before `updatingLocationId` is set, or the save would refuse itself. Nothing is
  // awaited between the two, so a second call cannot slip in.
  requireNoChange(context);
  const update = trimmed(change);
  if (update.timezone === '') throw new ArgumentError('must not be empty', 'timezone', change.timezone);

  context.updatingLocationId = location.id;
  context.errorMessage = undefined;
  context.notify();
  try {
    if (update.name === '') throw refusal('invalid_name', 'Укажите название точки.', 422);
    // The outer `await` matters: without it the `finally` would clear the mark while the save
    // still runs, and the `catch` would miss its failure.
    return await save(context, organization, location, await completed(context, organization, location, update));
  } catch (error) {
    if (error instanceof RangeApiException) context.errorMessage = error.message;
    throw error;
  } finally {
    context.updatingLocationId = undefined;
    context.notify();
  }
}

/** Shows what somebody else has changed of a location. */
export async function reloadLocation(context: WorkspaceContext, locationId: string): Promise<void> {
  const { organization } = context;
  const location = context.locations.find(({ id }) => id === locationId);
  if (!organization || !location) return;
  const read = await context.reads.read(() => readBack(context, organization, location));
  // A failed read, or an organisation changed in the meantime, leaves the list as it is without an
  // error.
  if (!read || context.organization?.id !== organization.id) return;
  replace(context, read);
  context.notify();
}

/** The server wants name and address each time: somebody else may have changed the one that is not given. */
async function completed(
  context: WorkspaceContext,
  organization: RangeOrganization,
  location: RangeLocation,
  { name, address, ...rest }: Partial<LocationUpdate>,
): Promise<LocationUpdate> {
  if (name !== undefined && address !== undefined) return { name, address, ...rest };
  const known = (await readBack(context, organization, location)) ?? location;
  // Only undefined is filled in: an address of '' is sent as '' and clears the old one. With just
  // an address given, the name comes from the server, or from the local record if that read fails.
  return { name: name ?? known.name, address: address ?? known.address ?? '', ...rest };
}

async function save(
  context: WorkspaceContext,
  organization: RangeOrganization,
  location: RangeLocation,
  update: LocationUpdate,
): Promise<RangeLocation> {
  // Throws when nobody is signed in, before anything is sent.
  const { store } = context.begin();
  await send(context, organization, location, update);
  context.reads.changed();
  const edited = location.edited(update);
  replace(context, edited);
  // The save has succeeded by now, so a failed read must not make it look refused; the edited
  // record stays instead.
  const saved = (await readBack(context, organization, location)) ?? edited;
  replace(context, saved);
  // After a switch `context.locations` belongs to another organisation and must not be stored
  // under this one's id.
  if (context.organization?.id === organization.id) {
    unawaited(store.keepLocations(organization.id, context.locations), 'persist updated locations');
  }
  if (context.isChosen && context.state === 'offline') context.state = 'ready';
  return saved;
}

async function send(
  { server }: WorkspaceContext,
  organization: RangeOrganization,
  location: RangeLocation,
  update: LocationUpdate,
): Promise<void> {
  try {
    await server.updateLocation(organization.id, location.id, update);
  } catch (error) {
    throw error instanceof FormatError ? refusal('invalid_response', 'Сервер не подтвердил сохранение точки.') : error;
  }
}

/** The location as the server has it now. It is saved already: without an answer the edited record does. */
async function readBack(
  { server }: WorkspaceContext,
  organization: RangeOrganization,
  { id }: RangeLocation,
): Promise<RangeLocation | undefined> {
  try {
    return (await server.locations(organization.id, id)).find((location) => location.id === id);
  } catch (error) {
    // Failures of the request and unreadable answers count as no record; anything else is
    // unexpected and passes on.
    if (error instanceof RangeApiException || error instanceof FormatError) return undefined;
    throw error;
  }
}

function replace(context: WorkspaceContext, edited: RangeLocation): void {
  const swap = (location: RangeLocation) => (location.id === edited.id ? edited : location);
  // Sorted again because the name may have changed: B renamed to Z moves behind C. An id that is
  // not in the list changes nothing.
  context.locations = sortedByName(context.locations.map(swap));
  context.location = context.location && swap(context.location);
}

function trimmed({ name, address, city, timezone }: Partial<LocationUpdate>): Partial<LocationUpdate> {
  // What was not given stays undefined, while blanks become '', which updateLocation refuses for
  // name and timezone.
  return { name: name?.trim(), address: address?.trim(), city: city?.trim(), timezone: timezone?.trim() };
}
