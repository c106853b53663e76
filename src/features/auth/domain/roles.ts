/*
 * Recognises roles by English or Russian words and gathers the grants found in a user object.
 * `readGrants` walks the lists named in `grantLists`; each object there can yield a grant by
 * itself and more from its `roles` array, and `equals` then serves to remove repetitions.
 */
import { isObject } from '@/core/json';
import { presentValue, textOrNothing } from '@/core/record';
import { type Json, textOf } from './texts';

export type RangeRole = 'owner' | 'technician' | 'administrator' | 'operator';

/**
 * Words must be in lower case here, because `tryParse` lowers its input before comparing: " Admin
 * " becomes "admin" and gives `administrator`.
 */
const roleWords: Readonly<Record<RangeRole, readonly string[]>> = {
  owner: ['owner', 'владелец'],
  technician: ['technician', 'tech', 'техник'],
  administrator: ['administrator', 'admin', 'администратор'],
  operator: ['operator', 'оператор'],
};

export const RangeRole = {
  values: Object.keys(roleWords) as readonly RangeRole[],

  tryParse(value: unknown): RangeRole | undefined {
    if (typeof value !== 'string') return undefined;
    const word = value.trim().toLowerCase();
    return RangeRole.values.find((role) => roleWords[role].includes(word));
  },
} as const;

/** One role in one organisation: everywhere in it, or at one of its locations. */
export class RangeRoleGrant {
  readonly role: RangeRole;
  readonly organizationId: string;
  readonly locationId?: string;

  constructor(init: { role: RangeRole; organizationId: string; locationId?: string }) {
    this.role = init.role;
    this.organizationId = presentValue(init.organizationId, 'organizationId');
    this.locationId = textOrNothing(init.locationId);
  }

  /**
   * An unknown role or a missing organisation gives undefined, not an error, so one unreadable
   * item does not spoil the rest of the list.
   */
  static tryFromJson(json: Json): RangeRoleGrant | undefined {
    const role = RangeRole.tryParse(json.role);
    const organizationId = textOf(json, ...organizationKeys);
    return role && organizationId
      ? new RangeRoleGrant({ role, organizationId, locationId: textOf(json, ...locationKeys) })
      : undefined;
  }

  equals(other: RangeRoleGrant): boolean {
    return (
      this.role === other.role && this.organizationId === other.organizationId && this.locationId === other.locationId
    );
  }

  toJson() {
    return { role: this.role, organization_id: this.organizationId, location_id: this.locationId ?? null };
  }
}

/**
 * The order is a priority, as `textOf` takes the first key that is present. `toJson` writes
 * `organization_id`, so that key must stay readable.
 */
const organizationKeys = ['organization_public_id', 'organization_id', 'organizationId'];
const locationKeys = ['location_public_id', 'location_id', 'locationId'];

/** Members of a user object that may hold grants. */
export const grantLists = [
  'grants',
  'memberships',
  'organization_memberships',
  'location_memberships',
  'organizations',
] as const;

/** The grants of a user object, each once, in the order of their appearance. */
export function readGrants(user: Json): RangeRoleGrant[] {
  const items = grantLists.flatMap((key) => (Array.isArray(user[key]) ? user[key] : [])).filter(isObject);
  const grants = items.flatMap((item) => [...singleGrant(item), ...grantsOfMembership(item)]);
  // Only the earliest of equal grants stands at the index that `findIndex` returns: in A, B, A the
  // third finds index 0 and is dropped.
  return grants.filter((grant, index) => grants.findIndex((earlier) => earlier.equals(grant)) === index);
}

function singleGrant(json: Json): RangeRoleGrant[] {
  const grant = RangeRoleGrant.tryFromJson(json);
  return grant ? [grant] : [];
}

function grantsOfMembership(json: Json): RangeRoleGrant[] {
  // A plain `id` counts as the organisation only here, beside a `roles` array, and only as the
  // last choice: id "o1" with roles "owner" and "tech" gives two grants.
  const organizationId = textOf(json, ...organizationKeys, 'id');
  if (!organizationId || !Array.isArray(json.roles)) return [];
  const locationId = textOf(json, ...locationKeys);
  // `tryParse` refers to `RangeRole` and not to `this`, so it can be handed over unbound.
  return json.roles
    .map(RangeRole.tryParse)
    .filter((role) => role !== undefined)
    .map((role) => new RangeRoleGrant({ role, organizationId, locationId }));
}
