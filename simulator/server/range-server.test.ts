/*
 * Checks the server from a client's side: the envelope, refusals, rights, repeated calls, and the
 * disturbances that its switches play. Every test makes its own client, and most sign in first.
 * Disturbances are set through the control interface, and the following calls show what the client
 * then meets.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { rangeWorld } from '../worlds';
import { ARENA, TestClient } from './test-client';

// The test of late answers installs fake timers; left in place, they would stall later tests that
// wait for real ones.
afterEach(() => void vi.useRealTimers());

/**
 * The fixed client_request_id makes a second call with these fields a repeat of the first, not a
 * new request.
 */
const bind = { ...ARENA, serial_number: 'PLX-0004', client_request_id: 'b-1' };

it('answers in the envelope, with a server time in milliseconds', async () => {
  const client = new TestClient();
  const response = await client.send('health');
  // Narrows the type, since send may also answer with the word for a lost connection.
  if (response === 'dropped') throw new Error('dropped');
  expect(response).toMatchObject({ status: 200, headers: { 'content-type': 'application/json' } });
  expect(JSON.parse(new TextDecoder().decode(response.body))).toMatchObject({
    ok: true,
    data: {},
    meta: { api_version: '1', server_time: expect.stringMatching(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/) },
  });
});

// The location exists in the fifth row but belongs to another organisation, and the answer is the
// same as for one that does not exist. The last row is one entry above the limit of 500 and is
// refused before any handler looks at the empty events.
it.each([
  ['no.such.action', {}, 404, 'unknown_action'],
  ['device.bind', { ...bind, serial_number: 7 }, 400, 'bad_request'],
  ['device.bind', { ...bind, client_request_id: 'with blank' }, 400, 'bad_request'],
  ['device.bind', { ...bind, location_id: 'loc_none' }, 404, 'location_not_found'],
  ['device.bind', { ...bind, organization_id: 'org_other', location_id: 'loc_arena' }, 404, 'location_not_found'],
  ['shots.batch', { ...ARENA, events: Array(501).fill({}) }, 413, 'batch_too_large'],
])('refuses %s with %o', async (action, fields, status, code) => {
  // Without a session even an unknown action would answer 401, because the token is checked before
  // the handler is looked up.
  const client = await TestClient.signedIn();
  await expect(client.call(action, fields)).rejects.toMatchObject({ status, code });
});

// The last column tells whether the call is allowed. The administrator is a member for one
// location only, so listing the whole organisation is refused, while the owner's empty list of
// locations covers it.
it.each([
  ['operator@range.test', 'device.resolve', ARENA, false],
  ['operator@range.test', 'device.list', ARENA, true],
  ['operator@range.test', 'device.list', { ...ARENA, location_id: 'loc_north' }, false],
  ['operator@range.test', 'device.maintenance.list', ARENA, false],
  ['tech@range.test', 'device.maintenance.list', ARENA, true],
  ['tech@range.test', 'audit.list', ARENA, false],
  ['admin@range.test', 'audit.list', ARENA, true],
  ['admin@range.test', 'location.list', { organization_id: 'org_demo' }, false],
  ['admin@range.test', 'location.list', ARENA, true],
  ['owner@range.test', 'location.list', { organization_id: 'org_demo' }, true],
])('%s and %s with %o: %s', async (email, action, fields, allowed) => {
  const client = await TestClient.signedIn(email);
  const call = client.call(action, fields);
  if (allowed) await call;
  else await expect(call).rejects.toMatchObject({ status: 403, code: 'forbidden' });
});

// Same request id, different display name: the server must not pass off the first answer as the
// answer to this content.
it('takes a repeat with other content for a conflict', async () => {
  const client = await TestClient.signedIn();
  await client.call('device.bind', bind);
  await expect(client.call('device.bind', { ...bind, display_name: 'Другой' })).rejects.toMatchObject({
    status: 409,
    code: 'idempotency_conflict',
  });
});

it('carries a call out although its answer is lost', async () => {
  const client = await TestClient.signedIn();
  await client.control('POST', 'switches', { lose: { 'device.bind': 1 } });
  await expect(client.call('device.bind', bind)).rejects.toMatchObject({ code: 'dropped' });
  // One bind alone leads to version 2, as the next test shows, so the repeat did not bind a second
  // time.
  expect((await client.call('device.bind', bind)).device.binding_version).toBe(2);
});

it('plays failures before any effect, as often as asked', async () => {
  const client = await TestClient.signedIn();
  const failure = { status: 429, code: 'rate_limit_exceeded', details: { retry_after: 5 }, times: 1 };
  // The failure of device.bind is used up after one call. The one for me has no count and stays,
  // and having no code it comes as a page of HTML.
  await client.control('POST', 'switches', { fail: { 'device.bind': failure, me: { status: 502 } } });
  await expect(client.call('device.bind', bind)).rejects.toMatchObject({ status: 429, details: { retry_after: 5 } });
  expect((await client.call('device.bind', bind)).device.binding_version).toBe(2);
  expect(await client.send('me')).toMatchObject({ status: 502, headers: { 'content-type': /html/ } });
});

it('cuts the server off and brings it back', async () => {
  const client = await TestClient.signedIn();
  await client.control('POST', 'switches', { outage: true });
  expect(await client.send('me')).toBe('dropped');
  // The control path is answered even during an outage; otherwise nothing could end it.
  await client.control('POST', 'switches', { outage: null });
  await client.call('me');
});

it('ends access tokens, or whole sessions', async () => {
  const client = await TestClient.signedIn();
  // An expired access token can still be renewed; after a revocation the refresh token fails too,
  // and only a new sign-in helps.
  await client.control('POST', 'switches', { session: 'expire' });
  await expect(client.call('me')).rejects.toMatchObject({ code: 'invalid_session' });
  await client.renew();
  await client.call('me');
  await client.control('POST', 'switches', { session: 'revoke' });
  await expect(client.call('me')).rejects.toMatchObject({ code: 'invalid_session' });
  await expect(client.renew()).rejects.toMatchObject({ code: 'invalid_refresh_token' });
  await client.signIn('owner@range.test');
  await client.call('me');
});

it('answers late when told to', async () => {
  // Only these two are faked, so promises still settle by themselves.
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] });
  const client = await TestClient.signedIn();
  await client.control('POST', 'switches', { delay: { '*': 25_000 } });
  const answered = vi.fn();
  const call = client.call('me').then(answered);
  // One millisecond short of the delay nothing may have arrived; the next step completes the 25
  // seconds.
  await vi.advanceTimersByTimeAsync(24_999);
  expect(answered).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  await call;
  expect(answered).toHaveBeenCalled();
});

it('logs requests without their secrets', async () => {
  const client = await TestClient.signedIn();
  await client.renew();
  await client.call('no.such.action').catch(() => {});
  const { requests } = await client.control('GET', 'requests');
  expect(requests).toMatchObject([
    { action: 'auth.login', status: 200, fields: { email: 'owner@range.test', password: '<redacted>' } },
    { action: 'auth.refresh', status: 200 },
    { action: 'no.such.action', status: 404, code: 'unknown_action' },
  ]);
  // A piece of the token is enough to give it away, so the search is for its beginning and not for
  // the whole.
  expect(JSON.stringify(requests)).not.toContain(client.refreshToken?.slice(0, 20));
});

it('keeps worlds apart, and a reset brings the seed back', async () => {
  const one = await TestClient.signedIn('owner@range.test', rangeWorld('one').server);
  const two = await TestClient.signedIn('owner@range.test', rangeWorld('two').server);
  await one.call('device.bind', bind);
  // The seed has three boards here and the bind adds a fourth, in the first world only.
  expect((await one.call('device.list', ARENA)).devices).toHaveLength(4);
  expect((await two.call('device.list', ARENA)).devices).toHaveLength(3);

  // A session belongs to the world that issued it, so the other world's token is unknown here.
  one.token = two.token;
  await expect(one.call('me')).rejects.toMatchObject({ code: 'invalid_session' });
  await one.signIn('owner@range.test');
  await one.control('POST', 'reset');
  expect((await one.call('device.list', ARENA)).devices).toHaveLength(3);
});
