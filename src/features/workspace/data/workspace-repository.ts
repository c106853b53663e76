/*
 * Turns server calls into organisation and location records: each method sends a request, takes
 * the data out of the answer under the same action name and lets the record's fromJson read it.
 * Nothing is kept between calls, so the lists belong to the callers. Creating gives back the
 * record that the server answered with, while updating gives back nothing.
 */
import type { RangeServerCalls } from '@/core/api';
import { dataOf } from '@/core/api';
import { FormatError } from '@/core/errors';
import { RangeLocation, RangeOrganization } from '../domain';
import { listAt } from './answers';

export interface NewOrganization {
  readonly name: string;
  readonly timezone: string;
}

export interface NewLocation {
  readonly name: string;
  readonly timezone: string;
  readonly city: string;
  readonly address: string;
}

export interface LocationUpdate {
  readonly name: string;
  readonly address: string;
  readonly city?: string;
  readonly timezone?: string;
}

/** The server's organisations and locations. */
export class RangeWorkspaceRepository {
  private readonly server: RangeServerCalls;

  constructor(server: RangeServerCalls) {
    this.server = server;
  }

  async organizations(): Promise<RangeOrganization[]> {
    const answer = await this.server.authorizedGet('organization.list');
    // fromJson is handed over without its class, which works because it names the class itself and
    // does not use `this`.
    return listAt(dataOf(answer, 'organization.list'), 'organizations', RangeOrganization.fromJson);
  }

  /** All locations of an organisation, or the one that is named. */
  async locations(organizationId: string, locationId?: string): Promise<RangeLocation[]> {
    // Spreading undefined adds nothing, so without an id the query carries the organisation alone.
    const query = { organization_id: organizationId, ...(locationId && { location_id: locationId }) };
    const answer = await this.server.authorizedGet('location.list', query);
    return listAt(dataOf(answer, 'location.list'), 'locations', RangeLocation.fromJson);
  }

  /** Who creates an organisation owns it, whatever the answer says. */
  async createOrganization({ name, timezone }: NewOrganization): Promise<RangeOrganization> {
    const answer = await this.server.authorizedPost('organization.create', {
      name: name.trim(),
      timezone: timezone.trim(),
    });
    return RangeOrganization.fromJson(dataOf(answer, 'organization.create').organization).withRole('owner');
  }

  async createLocation(organizationId: string, location: NewLocation): Promise<RangeLocation> {
    const answer = await this.server.authorizedPost('location.create', {
      organization_id: organizationId,
      name: location.name.trim(),
      timezone: location.timezone.trim(),
      country: '',
      city: location.city.trim(),
      address: location.address.trim(),
    });
    return RangeLocation.fromJson(dataOf(answer, 'location.create').location);
  }

  /**
   * A city or time zone that is undefined is left out of the body, whereas an empty city is sent
   * as it is.
   */
  async updateLocation(organizationId: string, locationId: string, update: LocationUpdate): Promise<void> {
    const { name, address, timezone, city } = update;
    const answer = await this.server.authorizedPatch('location.update', {
      organization_id: organizationId,
      location_id: locationId,
      name,
      address,
      ...(timezone !== undefined && { timezone }),
      ...(city !== undefined && { city }),
    });
    // Only a true `updated` counts: with false, 'true' or no value at all the call fails, so a
    // normal return means that the server confirmed the change.
    if (dataOf(answer, 'location.update').updated !== true) {
      throw new FormatError('location.update was not acknowledged.');
    }
  }
}
