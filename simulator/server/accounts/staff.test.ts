/*
 * Runs the staff, invitation and organisation actions through a client against the demo data. The
 * tests name fixed members, locations and tokens with their starting versions, so a change to that
 * data has to be carried over here. Where two people take part, the second signs in on the server
 * of the first and sees the changes made there.
 */
import { expect, it } from 'vitest';
import { ARENA, type Data, TestClient } from '../test-client';

const ORGANISATION = { organization_id: 'org_demo' };

/**
 * The default asks for the whole organisation, which suits an owner; an administrator has to pass
 * a location.
 */
async function staff(client: TestClient, scope: Record<string, string> = ORGANISATION): Promise<Data[]> {
  return (await client.call('member.list', scope)).members;
}

it('lists staff with what the caller may change', async () => {
  const owner = await TestClient.signedIn();
  const rows = await staff(owner);
  // The order matters: memberships come first, then invitations. The owner's row can't be managed,
  // not even by the owner.
  expect(rows.map((row) => [row.email, row.status, row.can_manage])).toEqual([
    ['owner@range.test', 'active', false],
    ['admin@range.test', 'active', true],
    ['tech@range.test', 'active', true],
    ['operator@range.test', 'active', true],
    ['suspended@range.test', 'suspended', true],
    ['invited@range.test', 'pending', true],
    ['late@range.test', 'expired', true],
  ]);
  const admin = await TestClient.signedIn('admin@range.test', owner.server);
  const manageable = (await staff(admin, ARENA)).filter((row) => row.can_manage);
  // Comparing sets ignores how many operators there are, yet still fails if no row is manageable
  // at all.
  expect(new Set(manageable.map((row) => row.role))).toEqual(new Set(['operator']));
});

it('changes a member in the version that the caller saw', async () => {
  const client = await TestClient.signedIn();
  // The update raises the version from 1 to 2. Suspending with the same object still expects 1 and
  // conflicts, while revoking passes because it overrides the version with 2.
  const change = { ...ORGANISATION, member_id: 'mem_operator', expected_version: 1 };
  const { member } = await client.call('member.update', { ...change, role: 'admin', location_id: 'loc_north' });
  expect(member).toMatchObject({ role: 'admin', version: 2, locations: [{ id: 'loc_north', name: 'Север' }] });
  await expect(client.call('member.suspend', change)).rejects.toMatchObject({ code: 'version_conflict' });
  await client.call('member.revoke', { ...change, expected_version: 2 });
  const operator = await TestClient.signedIn('operator@range.test', client.server);
  // Revoking takes the membership away, not the account: the operator can still sign in.
  expect((await operator.call('me')).memberships).toEqual([]);
});

it('keeps an administrator to operators of the own location', async () => {
  const client = await TestClient.signedIn('admin@range.test');
  const invite = { ...ORGANISATION, email: 'x@range.test', role: 'operator', client_request_id: 'i-1' };
  await client.call('member.invite', { ...invite, location_id: 'loc_arena', location_ids: ['loc_arena'] });
  // The first offer fails on the role, the second on a location outside the administrator's own.
  // Both reuse the request id of the accepted invitation and are still refused, because the rights
  // are checked before the id is looked at.
  for (const offer of [
    { role: 'technician', location_ids: ['loc_arena'] },
    { role: 'operator', location_ids: ['loc_arena', 'loc_north'] },
  ])
    await expect(client.call('member.invite', { ...invite, ...offer })).rejects.toMatchObject({ code: 'forbidden' });
  // The version is right here, so the refusal comes from the technician's role alone.
  const suspend = { ...ARENA, member_id: 'mem_tech', expected_version: 1 };
  await expect(client.call('member.suspend', suspend)).rejects.toMatchObject({ code: 'forbidden' });
});

it('extends an expired invitation by sending it again', async () => {
  const client = await TestClient.signedIn();
  const resend = { ...ORGANISATION, invitation_id: 'inv_expired', expected_version: 1, client_request_id: 'i-1' };
  const { invitation } = await client.call('invite.resend', resend);
  expect(invitation).toMatchObject({ status: 'pending', version: 2, send_count: 2 });
  // This token opens again because resending moved the expiry and kept the token; after the
  // revocation the same call gives 404.
  await client.call('invite.info', { token: 'demo-invite-0002' });
  await client.call('invite.revoke', { ...ORGANISATION, invitation_id: 'inv_expired', expected_version: 2 });
  await expect(client.call('invite.info', { token: 'demo-invite-0002' })).rejects.toMatchObject({ status: 404 });
});

it('opens a new organisation with its first location', async () => {
  const client = await TestClient.signedIn();
  const { organization } = await client.call('organization.create', { name: 'Новый', timezone: 'Asia/Omsk' });
  expect(organization).toMatchObject({ role: 'owner', location_count: 0 });
  const place = { organization_id: organization.id, name: 'Первая', timezone: 'Asia/Omsk', country: '' };
  const { location } = await client.call('location.create', { ...place, city: 'Омск', address: '' });
  // The new owner was given no location by name and still reaches the one just created.
  const { devices } = await client.call('device.list', { organization_id: organization.id, location_id: location.id });
  expect(devices).toEqual([]);
  await expect(client.call('organization.create', { name: 'Новый', timezone: 'Mars/Base' })).rejects.toMatchObject({
    code: 'invalid_timezone',
  });
});
