import { publicId } from '@/core/record';

/** The location that an action concerns. */
export class RangeLocationScope {
  readonly organizationId: string;
  readonly locationId: string;

  constructor({ organizationId, locationId }: { organizationId: string; locationId: string }) {
    this.organizationId = publicId(organizationId, 'organizationId');
    this.locationId = publicId(locationId, 'locationId');
  }

  toParameters(): { organization_id: string; location_id: string } {
    return { organization_id: this.organizationId, location_id: this.locationId };
  }
}
