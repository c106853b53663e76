import { RangeLocationScope } from '@/features/range/domain';

/** The location whose boards may play without the server. */
export class RangeOfflineScope extends RangeLocationScope {
  equals(other: RangeLocationScope): boolean {
    return this.organizationId === other.organizationId && this.locationId === other.locationId;
  }
}
