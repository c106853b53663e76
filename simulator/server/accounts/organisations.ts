/*
 * Lists, creates and changes organisations and their locations in the maps of the world. A handler
 * settles who is calling and what they may do, reads the fields, and only then writes, so a
 * refused field leaves the world as it was. Writes are followed by an audit entry. Roles and
 * counts in the answers are worked out from members, locations, cabinets and devices at that
 * moment, not stored.
 */
import type { Fields } from '../fields';
import {
  type Actions,
  audit,
  type Call,
  forbid,
  hasRight,
  organisationOf,
  refuse,
  requireRight,
  signedIn,
} from '../kernel';
import type { SimLocation, SimOrganisation } from '../records';
import type { ServerWorld } from '../world';

export const organisationsActions: Actions = {
  'organization.list': listOrganisations,
  'organization.create': createOrganisation,
  'location.list': listLocations,
  'location.create': createLocation,
  'location.update': updateLocation,
};

function listOrganisations(call: Call): object {
  // One person can hold several memberships in an organisation, one per role for instance; the set
  // lists that organisation once.
  const ids = new Set(activeMembers(call).map((member) => member.organizationId));
  return { organizations: [...ids].map((id) => organisationJson(call, organisationOf(call, id))) };
}

function createOrganisation(call: Call): object {
  const user = signedIn(call);
  const organisation: SimOrganisation = {
    id: call.world.newId('org'),
    name: readName(call.fields),
    timezone: readTimezone(call.fields),
  };
  call.world.organisations.set(organisation.id, organisation);
  const member = { id: call.world.newId('mem'), organizationId: organisation.id, userId: user.id };
  // The membership has to be stored before the answer is built, since organisationJson reads the
  // caller's role from it. An empty location list ties the owner to no particular location.
  call.world.members.set(member.id, { ...member, role: 'owner', locationIds: [], status: 'active', version: 1 });
  audit(call, {
    action: 'organization.create',
    organizationId: organisation.id,
    entity: { type: 'organization', id: organisation.id },
    payload: { name: organisation.name },
  });
  return { organization: organisationJson(call, organisation) };
}

/** Who was let into the whole organisation asks for all locations at once, everybody else for each granted one. */
function listLocations(call: Call): object {
  // A single location is answered as a list of one, so the client reads both cases alike.
  if (call.fields.sent('location_id'))
    return { locations: [locationJson(call.world, requireRight(call, 'view').location)] };
  const { id: organizationId } = organisationOf(call, call.fields.id('organization_id'));
  if (!hasRight(call, 'view', { organizationId })) forbid();
  return { locations: locationsOf(call.world, organizationId).map((location) => locationJson(call.world, location)) };
}

function createLocation(call: Call): object {
  const { id: organizationId } = organisationOf(call, call.fields.id('organization_id'));
  if (!hasRight(call, 'own', { organizationId })) forbid();
  // Optional texts that were not sent are stored as empty strings, so a location has no undefined
  // fields.
  const location: SimLocation = {
    id: call.world.newId('loc'),
    organizationId,
    name: readName(call.fields),
    timezone: readTimezone(call.fields),
    country: call.fields.optionalText('country', { max: 190 }) ?? '',
    city: call.fields.optionalText('city', { max: 190 }) ?? '',
    address: call.fields.optionalText('address', { max: 500 }) ?? '',
  };
  call.world.locations.set(location.id, location);
  auditLocation(call, location);
  return { location: locationJson(call.world, location) };
}

function updateLocation(call: Call): object {
  const { location } = requireRight(call, 'editLocation');
  // The whole change is read before anything is assigned, so a bad timezone can't leave a new name
  // behind. Address may be emptied, while timezone and city keep their old value when not sent.
  // Country stays as it was created.
  const change = {
    name: readName(call.fields),
    address: call.fields.text('address', { min: 0, max: 500 }),
    timezone: call.fields.sent('timezone') ? readTimezone(call.fields) : location.timezone,
    city: call.fields.optionalText('city', { max: 190 }) ?? location.city,
  };
  Object.assign(location, change);
  auditLocation(call, location);
  return { updated: true };
}

/**
 * Shared by create and update: the action name comes from the call, and the name logged is the one
 * after the change.
 */
function auditLocation(call: Call, { id, organizationId, name }: SimLocation): void {
  audit(call, {
    action: call.action,
    organizationId,
    locationId: id,
    entity: { type: 'location', id },
    payload: { name },
  });
}

function readName(fields: Fields): string {
  // The pattern asks for at least one visible character, so trimming can't leave an empty name.
  return fields.text('name', { max: 190, pattern: /\S/ }).trim();
}

function readTimezone(fields: Fields): string {
  const timezone = fields.text('timezone');
  try {
    // The constructor throws a RangeError for a zone it doesn't know, which leads to the refusal.
    // The result is the caller's own spelling, not the resolved one: "asia/omsk" stays in lower
    // case.
    return new Intl.DateTimeFormat('en', { timeZone: timezone }).resolvedOptions().timeZone && timezone;
  } catch {
    return refuse(422, 'invalid_timezone', 'Неизвестный часовой пояс.');
  }
}

/**
 * Suspended and revoked memberships are left out, so they neither list an organisation nor lend a
 * role in it.
 */
function activeMembers(call: Call) {
  const { id } = signedIn(call);
  return [...call.world.members.values()].filter((member) => member.userId === id && member.status === 'active');
}

function locationsOf(world: ServerWorld, organizationId: string): SimLocation[] {
  return [...world.locations.values()].filter((location) => location.organizationId === organizationId);
}

function organisationJson(call: Call, { id, name, timezone }: SimOrganisation): object {
  // With several roles owner wins, otherwise the first membership in map order.
  const roles = activeMembers(call).filter((member) => member.organizationId === id);
  return {
    id,
    name,
    timezone,
    role: (roles.find((member) => member.role === 'owner') ?? roles[0])?.role,
    location_count: locationsOf(call.world, id).length,
  };
}

function locationJson(world: ServerWorld, { id, name, timezone, country, city, address }: SimLocation): object {
  // Targets sit two levels down: two cabinets with two shelves of three targets each count as 12.
  const targets = [...world.cabinets.values()]
    .filter((cabinet) => cabinet.locationId === id)
    .flatMap((cabinet) => cabinet.shelves.flatMap((shelf) => shelf.targets));
  return {
    id,
    name,
    timezone,
    country,
    city,
    address,
    status: 'active',
    device_count: [...world.devices.values()].filter((device) => device.locationId === id).length,
    target_count: targets.length,
  };
}
