/*
 * Holds an organisation together with the user's role in it, read from the server's JSON or from a
 * saved copy. A record is not changed in place: withRole makes a new one through the constructor,
 * which checks id, name and time zone again.
 */
import { Fields, workspaceFamily } from '@/core/json';
import { presentValue } from '@/core/record';
import { RangeRole } from '@/features/auth/domain';

/** An organisation that runs ranges, as the signed-in user sees it. */
export class RangeOrganization {
  readonly id: string;
  readonly name: string;
  readonly timezone: string;
  /** The user's own role in it. */
  readonly role?: RangeRole;
  readonly locationCount: number;

  constructor(init: { id: string; name: string; timezone: string; role?: RangeRole; locationCount?: number }) {
    this.id = presentValue(init.id, 'id');
    this.name = presentValue(init.name, 'name');
    this.timezone = presentValue(init.timezone, 'timezone');
    this.role = init.role;
    this.locationCount = init.locationCount ?? 0;
  }

  /**
   * A role that is not known is left undefined, whereas a member with such a role is refused.
   */
  static fromJson(json: unknown): RangeOrganization {
    const fields = new Fields(json, workspaceFamily, 'organization');
    return new RangeOrganization({
      id: fields.text('id'),
      name: fields.text('name'),
      timezone: fields.text('timezone'),
      role: RangeRole.tryParse(fields.raw('role')),
      locationCount: fields.intOr('location_count', 0),
    });
  }

  withRole(role: RangeRole): RangeOrganization {
    return new RangeOrganization({ ...this, role });
  }

  /**
   * What was read as 'admin' is written as 'administrator'; fromJson understands both, so the role
   * survives being saved.
   */
  toJson() {
    return {
      id: this.id,
      name: this.name,
      timezone: this.timezone,
      role: this.role ?? null,
      location_count: this.locationCount,
    };
  }
}
