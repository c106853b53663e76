/*
 * Tests accounts through the same calls a tablet makes, from sign-in and renewal to invitations
 * and deletion. Most tests build their own client, call actions by name and compare answers or
 * error codes. The `control` calls stand beside the service: they read the letters sent, confirm
 * an address in place of the person, and show the stored state. Steps within a test build on each
 * other, so their order matters.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { TestClient } from '../test-client';

/**
 * What `readClientInfo` demands of everyone who signs in or joins as a new user.
 */
const CLIENT = { device_name: 'Test tablet', platform: 'android', app_version: '1.0.0' };
const NAMES = { first_name: 'Ира', last_name: 'Новая', phone: '+79991234567', locale: 'ru' };

afterEach(() => void vi.useRealTimers());

it('signs in and names the grants of the user', async () => {
  const client = new TestClient();
  // Spaces and a capital letter are meant to be there: the account is found by its trimmed,
  // lower-case address.
  const { user } = await client.signIn(' Tech@range.test ');
  expect(user).toMatchObject({ id: 'usr_tech', email: 'tech@range.test' });
  const { memberships } = await client.call('me');
  expect(memberships).toEqual([
    { role: 'technician', organization_id: 'org_demo', location_id: 'loc_arena' },
    { role: 'technician', organization_id: 'org_demo', location_id: 'loc_north' },
  ]);
});

// A wrong password and an unknown address get the same answer. The third row has the right
// password, since confirmation is checked only after it.
it.each([
  ['owner@range.test', 'wrong password', 401, 'invalid_credentials'],
  ['nobody@range.test', 'range-dev-2025', 401, 'invalid_credentials'],
  ['new@range.test', 'range-dev-2025', 403, 'email_not_verified'],
])('refuses the sign-in of %s with "%s"', async (email, password, status, code) => {
  await expect(new TestClient().signIn(email, password)).rejects.toMatchObject({ status, code });
});

it('ends an access token after half an hour and renews it, with the spent token good for another minute', async () => {
  // Only `Date` is faked: lifetimes can be skipped while real timers keep the calls going.
  vi.useFakeTimers({ toFake: ['Date'] });
  const client = await TestClient.signedIn();
  const spent = client.refreshToken;
  // One minute past the half hour that an access token lasts.
  vi.setSystemTime(Date.now() + 31 * 60_000);
  await expect(client.call('me')).rejects.toMatchObject({ status: 401, code: 'invalid_session' });

  await client.renew();
  await client.call('me');
  vi.setSystemTime(Date.now() + 59_000);
  // Takes back the token that the first renewal spent, now 59 seconds ago.
  client.refreshToken = spent;
  await client.renew();
  await client.call('me');
  // 61 seconds after the first use. That it fails shows that the second use did not prolong the
  // minute.
  vi.setSystemTime(Date.now() + 2_000);
  client.refreshToken = spent;
  await expect(client.renew()).rejects.toMatchObject({ status: 401, code: 'invalid_refresh_token' });
});

it('keeps sessions over a restart but not over a sign-out, which succeeds with any token', async () => {
  const client = await TestClient.signedIn();
  // Does not take over `client.server`, so the token must hold without the memory of the server
  // that issued it.
  const restarted = new TestClient();
  restarted.token = client.token;
  await restarted.call('me');
  await restarted.call('auth.logout');
  await expect(restarted.call('me')).rejects.toMatchObject({ code: 'invalid_session' });
  // The session has already ended, and signing out must still succeed.
  await restarted.call('auth.logout');
  restarted.token = 'forged.token';
  await restarted.call('auth.logout');
  await expect(restarted.call('me')).rejects.toMatchObject({ code: 'invalid_session' });
});

it('registers an account that signs in once its address is confirmed', async () => {
  const client = new TestClient();
  const account = { email: 'Ira@range.test', password: 'long enough', ...NAMES };
  const answer = await client.call('auth.register', account);
  expect(answer).toMatchObject({ verification_required: true, email_sent: true });
  // An address counts as taken even before it is confirmed.
  await expect(client.call('auth.register', account)).rejects.toMatchObject({ code: 'email_taken' });
  // Registered as 'Ira', found as 'ira'. The password is right, so only the missing confirmation
  // stands in the way.
  await expect(client.signIn('ira@range.test', 'long enough')).rejects.toMatchObject({ code: 'email_not_verified' });

  const { mail } = await client.control('GET', 'mail');
  // The array must match in length too: one letter, and none for the refused second registration.
  expect(mail).toMatchObject([{ kind: 'verification', address: 'ira@range.test' }]);
  await client.control('POST', 'confirm', { email: 'ira@range.test' });
  await client.signIn('ira@range.test', 'long enough');
});

it('resets a password once and ends every session of the account', async () => {
  const client = await TestClient.signedIn();
  await client.call('auth.passwordRequest', { email: 'owner@range.test' });
  // The token is known only from the letter, as it is to the person.
  const [{ token }] = (await client.control('GET', 'mail')).mail;
  const reset = { token, password: 'another password' };
  await client.call('auth.passwordReset', reset);
  // The client still holds its old access token; the reset alone has ended that session.
  await expect(client.call('me')).rejects.toMatchObject({ code: 'invalid_session' });
  // The first use removed the token, although its hour is not over.
  await expect(client.call('auth.passwordReset', reset)).rejects.toMatchObject({ code: 'reset_token_invalid' });
  await client.signIn('owner@range.test', 'another password');
  await client.call('me');
});

it('changes an address only by password and confirmation', async () => {
  const client = await TestClient.signedIn();
  const change = { email: 'olga@range.test', phone: '' };
  // Without `current_password` the check runs against an empty one and fails.
  await expect(client.call('account.profile.update', change)).rejects.toMatchObject({ code: 'invalid_password' });
  const changed = await client.call('account.profile.update', { ...change, current_password: 'range-dev-2025' });
  // The old address stays in force, and the new one only waits.
  expect(changed).toMatchObject({
    user: { email: 'owner@range.test', pending_email: 'olga@range.test' },
    email_change: { requested: true, email_sent: true },
  });
  // The same address again needs no password, because it is already the pending one. It does send
  // a second letter, hence the two below.
  await client.call('account.profile.update', change);
  expect((await client.control('GET', 'mail')).mail).toHaveLength(2);
  await client.control('POST', 'confirm', { email: 'olga@range.test' });
  expect((await client.call('me')).user).toMatchObject({ email: 'olga@range.test' });
});

it('lets an invited person in, once', async () => {
  const client = new TestClient();
  // An invitation that the server's data holds from the start.
  const token = 'demo-invite-0001';
  const { invitation } = await client.call('invite.info', { token });
  expect(invitation).toMatchObject({
    email: 'invited@range.test',
    organization: { id: 'org_demo', name: 'Демо-тир' },
    locations: [{ id: 'loc_arena', name: 'Арена' }],
  });
  const acceptance = { token, password: 'long enough', ...NAMES, ...CLIENT };
  const { tokens, accepted } = await client.call('invite.accept', acceptance);
  expect(accepted).toBe(true);
  // Accepting has already signed the person in, so no `signIn` is needed before `me`.
  client.token = tokens.access_token;
  expect((await client.call('me')).memberships).toMatchObject([{ role: 'operator', location_id: 'loc_arena' }]);
  // An accepted invitation can no longer be opened, not even to look at it.
  await expect(client.call('invite.info', { token })).rejects.toMatchObject({ code: 'invitation_not_found' });
});

it('sends an invited person with an account to the sign-in, and nobody else may use the invitation', async () => {
  const owner = await TestClient.signedIn();
  const offer = { organization_id: 'org_demo', location_ids: ['loc_north'], role: 'technician' };
  // This address already has an account, but an unconfirmed one, which decides the steps below.
  await owner.call('member.invite', { ...offer, email: 'new@range.test', client_request_id: 'i-1' });
  const [{ token, link }] = (await owner.control('GET', 'mail')).mail;
  expect([...new URL(link).searchParams.keys()]).toEqual(['action', 'token']);
  // The owner is signed in under another address. The refusal must not use up the invitation,
  // which is accepted further down.
  await expect(owner.call('invite.accept', { token })).rejects.toMatchObject({ status: 403 });

  // Shares the owner's server, as the invitation exists only there.
  const invited = new TestClient(owner.server);
  const acceptance = { token, password: 'long enough', ...NAMES, ...CLIENT };
  // Names and password are complete, so the refusal comes from the existing account and not from a
  // missing field.
  await expect(invited.call('invite.accept', acceptance)).rejects.toMatchObject({ code: 'login_required' });
  await owner.control('POST', 'confirm', { email: 'new@range.test' });
  await invited.signIn('new@range.test');
  // No tokens this time: who accepts while signed in keeps the session at hand.
  expect(await invited.call('invite.accept', { token })).toEqual({ accepted: true });
  expect((await invited.call('me')).memberships).toMatchObject([{ role: 'technician', location_id: 'loc_north' }]);
});

it('deletes an account by password and keeps no name of it', async () => {
  const client = await TestClient.signedIn('operator@range.test');
  const request = { confirm: true, expected_user_id: 'usr_operator', current_password: 'range-dev-2025' };
  // A wrong password must leave the account whole, or the next call would have no session to work
  // with.
  await expect(client.call('account.delete', { ...request, current_password: 'wrong' })).rejects.toMatchObject({
    code: 'invalid_password',
  });
  expect(await client.call('account.delete', request)).toEqual({ deleted: true });
  await expect(client.call('me')).rejects.toMatchObject({ code: 'invalid_session' });
  // Searches the whole state as text, so the surname would be found in whatever record still held
  // it.
  expect(JSON.stringify(await client.control('GET', 'state'))).not.toContain('Зимин');
});
