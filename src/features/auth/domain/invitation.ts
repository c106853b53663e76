/*
 * Turns the decoded answer about an invitation into a read-only object. `fromData` checks the
 * nesting, the role and the required texts, and throws a `FormatError` naming the member that does
 * not fit. The constructor then merges the two ways a location can arrive into one frozen list,
 * which is all that the summary getter reads.
 */
import { FormatError } from '@/core/errors';
import { isObject } from '@/core/json';
import { presentValue, textOrNothing } from '@/core/record';
import { count, locationsWord } from '@/core/text';
import { RangeRole } from './roles';
import { type Json, textOf } from './texts';

export interface RangeInvitationLocation {
  readonly id: string;
  readonly name: string;
}

/** What an invited person is offered. */
export class RangeInvitation {
  readonly email: string;
  readonly role: RangeRole;
  readonly organizationId: string;
  readonly organizationName: string;
  readonly locations: readonly RangeInvitationLocation[];

  /** The single location counts only when the list has none. */
  constructor(init: {
    email: string;
    role: RangeRole;
    organizationId: string;
    organizationName: string;
    locations?: readonly RangeInvitationLocation[];
    locationId?: string;
    locationName?: string;
  }) {
    this.email = presentValue(init.email, 'email');
    this.role = init.role;
    this.organizationId = presentValue(init.organizationId, 'organizationId');
    this.organizationName = presentValue(init.organizationName, 'organizationName');
    // Both sources pass the same filter, so a missing single location, filled in here as two empty
    // strings, drops out instead of becoming a nameless entry.
    const listed = usableLocations(init.locations ?? []);
    const single = usableLocations([{ id: init.locationId ?? '', name: init.locationName ?? '' }]);
    this.locations = Object.freeze(listed.length > 0 ? listed : single);
  }

  get locationSummary(): string | undefined {
    // Two or more locations give a counted phrase such as "2 точки", exactly one gives its name,
    // and none gives undefined.
    const [first, ...others] = this.locations;
    return others.length > 0 ? count(this.locations.length, ...locationsWord) : first?.name;
  }

  /** Reads the answer of "invite.info". */
  static fromData(data: Json): RangeInvitation {
    const invitation = objectOf(data.invitation, 'invitation');
    const organization = objectOf(invitation.organization, 'invitation.organization');
    // Null or missing is allowed, but a location that is present must have a filled id and name,
    // even when the list makes it redundant.
    const location = isAbsent(invitation.location) ? undefined : objectOf(invitation.location, 'invitation.location');
    const locations = readLocations(invitation.locations);
    const role = RangeRole.tryParse(invitation.role);
    if (!role) throw new FormatError('invitation.role is invalid.');
    return new RangeInvitation({
      role,
      email: filledText(invitation, 'email', 'invitation'),
      organizationId: filledText(organization, 'id', 'organization'),
      organizationName: filledText(organization, 'name', 'organization'),
      locations,
      locationId: location && filledText(location, 'id', 'location'),
      locationName: location && filledText(location, 'name', 'location'),
    });
  }
}

/**
 * Keeps the first entry of each id in the order of arrival and drops those without an id or a
 * name: ids 1, 2, 2 leave two entries.
 */
function usableLocations(locations: readonly RangeInvitationLocation[]): RangeInvitationLocation[] {
  const byId = new Map<string, RangeInvitationLocation>();
  for (const location of locations) {
    const id = textOrNothing(location.id);
    const name = textOrNothing(location.name);
    if (id && name && !byId.has(id)) byId.set(id, { id, name });
  }
  return [...byId.values()];
}

/**
 * Stricter than the filter above: one malformed entry rejects the whole invitation.
 */
function readLocations(value: unknown): RangeInvitationLocation[] {
  if (isAbsent(value)) return [];
  if (!Array.isArray(value)) throw new FormatError('invitation.locations must be a list.');
  return value.map((item) => {
    const location = objectOf(item, 'invitation.locations[]');
    return { id: filledText(location, 'id', 'location'), name: filledText(location, 'name', 'location') };
  });
}

function isAbsent(value: unknown): value is null | undefined {
  return value === null || value === undefined;
}

function objectOf(value: unknown, field: string): Json {
  if (!isObject(value)) throw new FormatError(`${field} must be an object.`);
  return value;
}

/**
 * Blank text counts as missing, since `textOf` asks for trimming and for empty text to be absent.
 */
function filledText(json: Json, key: string, owner: string): string {
  const text = textOf(json, key);
  if (!text) throw new FormatError(`${owner}.${key} must be a non-empty string.`);
  return text;
}
