/*
 * Checks how the three records read JSON that is incomplete, padded with blanks or of the wrong
 * type, and that locations and organisations come back equal from toJson and fromJson. The base
 * objects hold valid required fields, and each case spreads its own over them, so that a case can
 * also spoil a required one.
 */
import { describe, expect, it } from 'vitest';
import { RangeLocation, RangeMember, RangeOrganization } from '.';

/**
 * The blanks around the name matter: the first case expects them to be gone. The same object
 * serves as an organisation and as an entry in a member's locations.
 */
const location = { id: 'l1', name: ' Арена ', timezone: 'Europe/Moscow' };
const member = { id: 'm1', email: 'a@b.test', role: 'operator', status: 'active' };

it.each([
  [
    { device_count: ' 12 ', status: ' ' },
    { name: 'Арена', deviceCount: 12, status: 'active', addressLine: '' },
  ],
  [
    { device_count: 12.5, city: 7, address: ' ул. 1 ' },
    { deviceCount: 0, city: undefined, addressLine: 'ул. 1' },
  ],
])('a location with %j keeps what can be read', (json, expected) => {
  const read = RangeLocation.fromJson({ ...location, ...json });
  // Compares only the fields that a case names.
  expect(read).toMatchObject(expected);
  // Unusable values are already replaced in the first reading, so the second must find nothing
  // left to change.
  expect(RangeLocation.fromJson(read.toJson())).toEqual(read);
});

it('an organisation keeps its role over the storage and is nothing without an id', () => {
  const organization = RangeOrganization.fromJson({ ...location, role: 'admin' });
  expect(organization.role).toBe('administrator');
  expect(RangeOrganization.fromJson(organization.toJson())).toEqual(organization);
  // The number 7 is not turned into a text: it counts as no id.
  expect(() => RangeOrganization.fromJson({ ...location, id: 7 })).toThrow('id is required.');
});

describe('a member', () => {
  // In the last case the ids are l1, l1, l2 and the names 'Арена', 'Арена', 'Север': two of each
  // remain, though the second id and the second name come from different entries.
  it.each([
    [{}, { kind: 'membership', version: 1, canManage: false, displayName: 'a@b.test' }],
    [
      { kind: 'Invitation', can_manage: '1', last_name: 'Зимин' },
      { kind: 'invitation', canManage: true, displayName: 'Зимин' },
    ],
    [
      { can_manage: 'TRUE', expires_at: 'soon', version: '3' },
      { canManage: false, expiresAt: undefined, version: 3 },
    ],
    [{ role: 'owner' }, { locationSummary: 'Все точки' }],
    [{ locations: [] }, { locationSummary: 'Точка не указана', locationId: undefined }],
    [
      { locations: [{}], location_id: 'l1', location_name: 'Арена' },
      { locationSummary: 'Арена', locationId: 'l1' },
    ],
    [
      { locations: [location, location, { id: 'l2' }, { name: 'Север' }] },
      { locationSummary: '2 точки', locationIds: ['l1', 'l2'] },
    ],
  ])('with %j', (json, expected) => expect(RangeMember.fromJson({ ...member, ...json })).toMatchObject(expected));

  it('needs a role that is known', () => {
    expect(() => RangeMember.fromJson({ role: 'chief' })).toThrow('Unknown member role.');
  });
});
