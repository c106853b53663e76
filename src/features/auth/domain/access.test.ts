/*
 * Checks the path from the server's JSON to a decision: role words are parsed, a user's grants are
 * gathered from several shapes of record, and the access policy answers over them. Grants and
 * rights are flattened into short strings, so that each table row can state its whole expected
 * result.
 */
import { describe, expect, it } from 'vitest';
import { RangeAccessPolicy, RangeRole, type RangeRoleGrant, RangeUser } from '.';

const person = { id: 'u1', email: 'a@b.test' };

function grantsOf(json: object): string[] {
  // A grant without a location ends in a bare slash: 'operator o1/' covers the whole organisation.
  const text = ({ role, organizationId, locationId = '' }: RangeRoleGrant) => `${role} ${organizationId}/${locationId}`;
  return RangeUser.fromJson({ ...person, ...json }).grants.map(text);
}

// Case and outer spaces do not matter, and Russian words are understood. An unknown word or a
// number gives undefined instead of throwing.
describe('a role word', () => {
  it.each([
    [' Admin ', 'administrator'],
    ['ТЕХНИК', 'technician'],
    ['chief', undefined],
    [1, undefined],
  ])('%j means %s', (word, role) => expect(RangeRole.tryParse(word)).toBe(role));
});

describe('the grants of a user', () => {
  // The rows spread this record and override single fields. With `role` undefined the `roles` list
  // is used: 'tech' becomes technician and the unknown 'chief' is dropped.
  const grant = { role: 'operator', organization_id: 'o1', location_id: 'l1' };

  it.each([
    ['one grant, wherever it is repeated', { grants: [grant], memberships: [grant] }, ['operator o1/l1']],
    [
      'a membership with several roles',
      { memberships: [{ ...grant, role: undefined, roles: ['operator', 'tech', 'chief'] }] },
      ['operator o1/l1', 'technician o1/l1'],
    ],
    ['a whole organisation when the location is blank', { grants: [{ ...grant, location_id: ' ' }] }, ['operator o1/']],
    ['nothing for a mere organisation record', { organizations: [{ id: 'o1', role: 'owner' }, 5] }, []],
  ])('are %s', (_, json, grants) => expect(grantsOf(json)).toEqual(grants));

  it('do not save a user without an id', () => {
    // A numeric id is not converted to text, and `user_id` does not stand in for it.
    expect(() => RangeUser.fromJson({ id: 42, user_id: 'u1', email: 'a@b.test' })).toThrow('are required');
  });

  it('survive storage', () => {
    const user = RangeUser.fromJson({ ...person, first_name: ' Анна ', grants: [grant] });
    expect(user.displayName).toBe('Анна');
    // `toJson` must write what `fromJson` reads, or a stored user would come back changed.
    expect(RangeUser.fromJson(user.toJson())).toEqual(user);
  });
});

describe('what a person may do', () => {
  // Refused rights are false and an absent scope is undefined, so the filter drops them; the rest
  // keep this order, which the expected strings must follow. A grant that leaked into 'o2' would
  // add 'another organisation'.
  const rights = (grant: object, location?: string) => {
    const user = RangeUser.fromJson({ ...person, grants: [{ organization_id: 'o1', ...grant }] });
    const policy = new RangeAccessPolicy(user);
    return [
      policy.canSeeLocation('o1', location) && 'see',
      policy.canOperateGames('o1', location) && 'games',
      policy.canConfigureEquipment('o1', location) && 'equipment',
      policy.canEditGameModes('o1', location) && 'modes',
      policy.may('settleGames', 'o1', location) && 'settle',
      policy.canManageLocations('o1') && 'locations',
      policy.statisticsScope('o1'),
      policy.canSeeLocation('o2', location) && 'another organisation',
    ]
      .filter(Boolean)
      .join(' ');
  };

  it.each([
    ['operator', 'l1', 'l1', 'see games'],
    ['operator', 'l1', 'l2', ''],
    ['operator', 'l1', undefined, ''],
    ['operator', undefined, 'l1', 'see games ownGames'],
    ['administrator', undefined, 'l1', 'see games modes settle location'],
    ['technician', undefined, 'l1', 'see equipment assignedLocations'],
    ['owner', 'l1', 'l2', 'see games equipment modes settle locations organization'],
  ])('as %s of %s at %s', (role, location_id, location, expected) => {
    // An operator bound to 'l1' gets nothing at 'l2', nor when no location is named, while an
    // owner's grant for 'l1' counts at 'l2' too. The statistics scope is asked without a location,
    // so 'ownGames' appears only for the operator whose grant names none.
    expect(rights({ role, location_id }, location)).toBe(expected);
  });
});
