/*
 * Plays offline use through against the simulated server: a client fetches a signed grant with a
 * snapshot, then uploads games played under it. The date stands still at one noon, and tests move
 * it to let a grant run out or a right change between play and upload. An operator is signed in
 * before each test, and further clients join that operator's server so that they share its world.
 * Expected refusals are checked by their code.
 */
import { createPublicKey, verify } from 'node:crypto';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { sha256Hex } from '@/core/crypto';
import { canonicalJson } from '@/core/json';
import { DEVELOPMENT_KEY_ID, developmentTrustedKeysJson } from '../../keys';
import { type Data, ARENA as scope, TestClient } from '../test-client';

const installation = { installation_id: 'installation-1', app_version: '1.0.0' };
const now = new Date('2025-06-04T12:00:00Z');
const day = 86_400_000;
let operator: TestClient;

beforeEach(async () => {
  // Only Date is faked. Real timers keep running, so awaited work that depends on them does not
  // hang.
  vi.useFakeTimers({ toFake: ['Date'], now });
  operator = await TestClient.signedIn('operator@range.test');
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Counts from the fixed noon, not from the moved clock: `at(3000)` is 12:00:03 even after
 * setSystemTime.
 */
const at = (ms: number) => new Date(now.getTime() + ms).toISOString();
const bootstrap = (client = operator) => client.call('offline.bootstrap', { ...scope, ...installation });
const decoded = (part = '') => JSON.parse(Buffer.from(part, 'base64url').toString());
/**
 * The token is header, claims and signature joined by dots; the grant id is the `jti` of the
 * middle part.
 */
const grantIdOf = (answer: Data): string => decoded(answer.grant.split('.')[1]).jti;

describe('the signed snapshot', () => {
  it('verifies with the published key and is bound to its holder', async () => {
    const { grant, snapshot } = await bootstrap();
    const [header, claims, signature] = grant.split('.');
    expect(decoded(header)).toEqual({ alg: 'EdDSA', kid: DEVELOPMENT_KEY_ID });
    const x = JSON.parse(developmentTrustedKeysJson())[DEVELOPMENT_KEY_ID];
    // The published JSON holds just the `x` value under the key id, so it is wrapped as an Ed25519
    // JWK for Node to load.
    const key = createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x }, format: 'jwk' });
    // The signature covers the encoded header and claims with the dot between them, not their
    // decoded JSON. Ed25519 does its own hashing, hence the null algorithm.
    expect(verify(null, Buffer.from(`${header}.${claims}`), key, Buffer.from(signature, 'base64url'))).toBe(true);
    // A grant id is 6 bytes of issue and 6 of seal, and 12 bytes give 16 base64url characters.
    // `exp` is in seconds, so 30 days add 2,592,000.
    expect(decoded(claims)).toMatchObject({
      jti: expect.stringMatching(/^ofg_[A-Za-z0-9_-]{16}$/),
      sub: 'usr_operator',
      ...scope,
      installation_id: 'installation-1',
      exp: now.getTime() / 1000 + 30 * 86_400,
      snapshot_sha256: sha256Hex(canonicalJson(snapshot)),
    });
  });

  it('allows boards that are busy just now', async () => {
    const lanes = [{ device_id: 'dev_1' }];
    const { game } = await operator.call('game.create', { ...scope, client_request_id: 'r', shot_limit: 5, lanes });
    await operator.call('game.start', { ...scope, game_id: game.id, client_event_id: 'e' });
    const { snapshot } = await bootstrap();
    // The running game makes dev_1 unready online, yet an offline start must stay allowed.
    // Matching an array also checks its length, so exactly three devices are expected.
    expect(snapshot.devices).toMatchObject([
      { id: 'dev_1', ready_for_game: false, offline_start_allowed: true },
      { id: 'dev_2' },
      { id: 'dev_3' },
    ]);
    expect(snapshot.game_modes).toHaveLength(3);
  });

  it('is refused where the user has no grant', async () => {
    // `location_id` must come after the spread to replace the arena's.
    const asked = operator.call('offline.bootstrap', { ...scope, ...installation, location_id: 'loc_north' });
    await expect(asked).rejects.toMatchObject({ code: 'forbidden' });
  });
});

describe('an imported game', () => {
  // `game` is merged field by field into the default game, while `changes` replaces whole
  // top-level entries: passing `lanes` drops the default lane. The lane reports 3 shots but 2 rows
  // follow, so a test can tell the console's count from the rows.
  const upload = (grant_id: string, game: object = {}, changes: object = {}) => ({
    ...scope,
    ...installation,
    grant_id,
    game: {
      client_game_id: 'cgm_0123456789abcdef',
      client_request_id: 'offline-1',
      title: '20 выстрелов',
      game_mode_id: null,
      shot_limit: 20,
      time_limit_ms: null,
      finish_rule: 'first_limit',
      countdown_ms: 3000,
      finance: { price_amount_minor: 50_000, currency: 'RUB' },
      status: 'finished',
      created_at: at(0),
      started_at: at(3000),
      pause_accumulated_ms: 0,
      ended_at: at(60_000),
      end_reason: 'manual',
      ...game,
    },
    lanes: [
      { client_lane_id: 'cln_0123456789abcdef', device_id: 'dev_1', lane_number: 1, shot_limit: 20, shots_count: 3 },
    ],
    shots: [1, 2].map((index) => ({
      client_event_id: `shot-${index}`,
      game_lane_id: 'cln_0123456789abcdef',
      shot_index: index,
      shot_at: at(4000 + index * 1000),
    })),
    limit_allowance_adjustments: [
      {
        id: 'added-1',
        game_lane_id: 'cln_0123456789abcdef',
        shots_amount: 5,
        remaining_shots_before: 1,
        remaining_shots_after: 6,
        reason: 'operator_correction',
        occurred_at: at(5500),
      },
    ],
    ...changes,
  });
  const send = (body: Record<string, unknown>, client = operator) => client.call('offline.game.import', body);

  it('appears once with its price, counts, shots and corrections, also under its local ids', async () => {
    const grant = grantIdOf(await bootstrap());
    // 40 days is past the grant's 30, but the game began 3 seconds after the issue, and that is
    // what gets measured.
    vi.setSystemTime(now.getTime() + 40 * day);
    // Joins the same server, so the upload lands in the world that issued the grant.
    operator = await TestClient.signedIn('operator@range.test', operator.server);
    const first = await send(upload(grant));
    expect(await send(upload(grant))).toEqual({ ...first, duplicate: true });

    const detail = await operator.call('game.detail', { ...scope, game_id: first.game.id });
    expect(detail.game).toMatchObject({
      client_request_id: 'offline-1',
      shots_count: 3,
      extra_shots_granted: 5,
      started_at: at(3000),
      finance: { price_amount_minor: 50_000, payment_status: 'paid' },
      created_by: { id: 'usr_operator' },
    });
    // The hit names its shot by the console's event id, and the call below names the game by its
    // local id. Both are found only if the import recorded them.
    const hit = { client_event_id: 'h', target_id: 'tgt_1_1_1', shot_client_event_id: 'shot-1', event_at: at(5100) };
    await operator.call('target.hit.batch', { ...scope, game_id: 'cgm_0123456789abcdef', events: [hit] });
    const { shots } = await operator.call('stats.shots', { ...scope, game_id: first.game.id });
    expect(shots).toMatchObject([{ client_event_id: 'shot-1', hit: true }, { client_event_id: 'shot-2' }]);
  });

  it('takes a shot that also comes through the queue as known', async () => {
    const body = upload(grantIdOf(await bootstrap()));
    await send(body);
    // The rows are the very objects uploaded, so their digests equal those the import left behind.
    // Changed content would be a conflict instead.
    const batch = { ...scope, game_id: 'cgm_0123456789abcdef', events: body.shots };
    expect(await operator.call('shots.batch', batch)).toMatchObject({ inserted: 0, duplicate: true });
  });

  it('is refused with other data under a known id, and the log says why', async () => {
    const grant = grantIdOf(await bootstrap());
    await send(upload(grant));
    await expect(send(upload(grant, { title: 'Другая' }))).rejects.toMatchObject({
      code: 'offline_game_payload_conflict',
    });
    const rejected = operator.server.world.audit.filter(({ action }) => action === 'offline.game.import.rejected');
    // Exactly one entry must match: the accepted first upload is logged without the `.rejected`
    // suffix.
    expect(rejected).toMatchObject([{ payload: { machine_error_code: 'offline_game_payload_conflict' } }]);
  });

  // Each row gives game fields, top-level changes and the expected code. The grant holds from one
  // minute before its issue to 30 days after, so a start 31 days later or one day earlier falls
  // outside. The lane with the unknown board has no number either, but the device is read first
  // and causes the refusal.
  it.each([
    [
      'began after the grant ended',
      { created_at: at(31 * day), started_at: at(31 * day) },
      {},
      'offline_grant_expired',
    ],
    ['began before the grant', { created_at: at(-day), started_at: at(-day) }, {}, 'offline_grant_expired'],
    ['belongs to another installation', {}, { installation_id: 'other' }, 'offline_scope_mismatch'],
    ['has not ended', { status: 'running' }, {}, 'bad_request'],
    ['has a board that nobody knows', {}, { lanes: [{ client_lane_id: 'cln_1', device_id: '?' }] }, 'bad_request'],
  ])('is refused when it %s', async (_, game, changes, code) => {
    const games = operator.server.world.games.size;
    await expect(send(upload(grantIdOf(await bootstrap()), game, changes))).rejects.toMatchObject({ code });
    // An equal count shows that the refused game was not stored.
    expect(operator.server.world.games.size).toBe(games);
  });

  it('is refused under the grant of another user', async () => {
    const owner = await TestClient.signedIn('owner@range.test', operator.server);
    // The grant is the owner's but the operator uploads, so the seal is worked out over another
    // user id and does not match.
    await expect(send(upload(grantIdOf(await bootstrap(owner))))).rejects.toMatchObject({
      code: 'offline_scope_mismatch',
    });
  });

  // Each change ends the right to run games at the arena: by ending the active membership, by a
  // role without that right, or by moving the operator to another location.
  it.each([
    ['member.suspend', {}],
    ['member.revoke', {}],
    ['member.update', { role: 'technician', location_id: 'loc_arena' }],
    ['member.update', { role: 'operator', location_id: 'loc_north' }],
  ])('that began before its player lost the right comes into the books: %s %j', async (action, change) => {
    const grant = grantIdOf(await bootstrap());
    const owner = await TestClient.signedIn('owner@range.test', operator.server);
    // The change falls at 1 second. The default game, created at 0, is still accepted, while the
    // one created at 2 seconds is refused.
    vi.setSystemTime(now.getTime() + 1000);
    const member = { organization_id: 'org_demo', member_id: 'mem_operator', expected_version: 1 };
    await owner.call(action, { ...member, ...change });
    await expect(send(upload(grant))).resolves.toMatchObject({ duplicate: false });
    const later = upload(grant, { client_game_id: 'cgm_later', created_at: at(2000) }, { shots: [] });
    await expect(send(later)).rejects.toMatchObject({ code: 'forbidden' });
  });

  it('counts when it was created before a suspension, and not when after', async () => {
    const grant = grantIdOf(await bootstrap());
    const owner = await TestClient.signedIn('owner@range.test', operator.server);
    const member = { organization_id: 'org_demo', member_id: 'mem_operator' };
    vi.setSystemTime(now.getTime() + 1000);
    // The suspension raises the member's version from 1 to 2, which the restore must then name.
    await owner.call('member.suspend', { ...member, expected_version: 1 });
    await owner.call('member.restore', { ...member, expected_version: 2 });
    const later = { client_game_id: 'cgm_later', created_at: at(2000) };
    const shots = { shots: [] };
    // With the membership restored, the right check lets both games pass, so the revocation alone
    // decides.
    const restored = await TestClient.signedIn('operator@range.test', operator.server);
    // The restore does not lift the cutoff that the suspension set at 1 second. The game created
    // at 2 seconds lies after it and is refused; the one created at 0 lies before it and counts.
    await expect(send(upload(grant, later, shots), restored)).rejects.toMatchObject({ code: 'offline_grant_revoked' });
    await expect(send(upload(grant, {}, shots), restored)).resolves.toMatchObject({ duplicate: false });
  });
});
