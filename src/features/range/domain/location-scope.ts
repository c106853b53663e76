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

/** Names what one user does at one location: the owner of its games, evidence and timers. */
export function runtimeKey(userId: string, organizationId: string, locationId: string): string {
  return `${userId}:${organizationId}:${locationId}`;
}

/** Names the owner of the game on one lane; the lane is known by its board's id at the server. */
export function laneRuntimeKey(locationKey: string, deviceId: string): string {
  return `${locationKey}:lane:${deviceId}`;
}
