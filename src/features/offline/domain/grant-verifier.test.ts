/*
 * Signs grants with a key pair made for this run and checks which of them the verifier takes. The
 * plain token, snapshot and holder fit together and pass; the refused cases start from them and
 * alter the claims, the header, the signature or the snapshot. A last group gives the verifier
 * unusable key sets.
 */
import { generateKeyPairSync, sign } from 'node:crypto';
import { describe, expect, it } from 'vitest';
import { sha256Hex } from '@/core/crypto';
import { canonicalJson } from '@/core/json';
import { Ed25519OfflineGrantVerifier } from './grant-verifier';
import { RangeOfflineScope } from './scope';

const { privateKey, publicKey } = generateKeyPairSync('ed25519');
/**
 * In a JWK, x is the public key as base64url without padding. The last key set below adds a "=" to
 * it and must be refused.
 */
const trusted = String(publicKey.export({ format: 'jwk' }).x);
const verifier = Ed25519OfflineGrantVerifier.fromBuildDefine(JSON.stringify({ ours: trusted }));

const place = { organization_id: 'org_1', location_id: 'loc_1' };
const device = { id: 'dev_1', serial_number: 'A1', display_name: 'Привод 1', offline_start_allowed: true };
const snapshot = {
  schema_version: 1,
  ...place,
  generated_at: '2025-01-15T09:00:00Z',
  devices: [device, { ...device, id: 'dev_2', serial_number: 'A2', offline_start_allowed: false }],
  game_modes: [],
};
/**
 * The ids match the holder below, and the digest is taken over the canonical JSON of the snapshot,
 * so altering either side alone breaks the match.
 */
const claims = {
  jti: 'ofg_abc',
  sub: 'usr_1',
  ...place,
  installation_id: 'tablet',
  nbf: 1_736_900_000,
  exp: 1_739_500_000,
  snapshot_sha256: sha256Hex(canonicalJson(snapshot)),
};
const holder = {
  userId: 'usr_1',
  installationId: 'tablet',
  scope: new RangeOfflineScope({ organizationId: 'org_1', locationId: 'loc_1' }),
};

const encoded = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');
/**
 * Changes go in before signing, so the signature fits them and a refusal must come from what the
 * token says.
 */
function token(changes: object = {}, header: object = {}): string {
  const content = `${encoded({ alg: 'EdDSA', kid: 'ours', ...header })}.${encoded({ ...claims, ...changes })}`;
  // Ed25519 does its own hashing, so Node's sign gets null for the digest.
  return `${content}.${sign(null, Buffer.from(content), privateKey).toString('base64url')}`;
}
/** A snapshot that was signed as it is. */
const signedSnapshot = (changes: object) => {
  // The digest is computed again over the altered snapshot. Without that these cases would fail at
  // the digest and never test the content.
  const altered = { ...snapshot, ...changes };
  return [token({ snapshot_sha256: sha256Hex(canonicalJson(altered)) }), altered] as const;
};

it('reads what the server has signed, whatever the order of the keys', () => {
  // The top-level keys arrive in reverse, yet the digest must still match: it depends on the
  // canonical form, not on the order received.
  const { grant, snapshot: read } = verifier.verify(
    token(),
    Object.fromEntries(Object.entries(snapshot).reverse()),
    holder,
  );
  // The claim is in seconds and an instant in microseconds: 1,739,500,000 times 1,000,000.
  expect(grant).toMatchObject({ id: 'ofg_abc', expiresAt: 1_739_500_000_000_000 });
  expect(read.devices.map(({ id }) => id)).toEqual(['dev_1', 'dev_2']);
  // dev_2 is still listed as a device, but its offline_start_allowed is false.
  expect([...read.startableDevices]).toEqual(['dev_1']);
});

describe('nothing is granted by', () => {
  // Splits at the last dot only, which leaves the genuine signature of the unchanged claims to put
  // behind changed ones.
  const [, signature] = token().split(/\.(?=[^.]*$)/);
  it.each([
    ['a grant of another user', token({ sub: 'usr_2' }), snapshot],
    ['a grant of another location', token({ location_id: 'loc_2' }), snapshot],
    ['a grant of another installation', token({ installation_id: 'other' }), snapshot],
    ['another snapshot than the signed one', token(), { ...snapshot, devices: [] }],
    ['an unknown key', token({}, { kid: 'theirs' }), snapshot],
    ['another algorithm', token({}, { alg: 'none' }), snapshot],
    ['a header with demands we do not know', token({}, { crit: ['exp'] }), snapshot],
    [
      'claims that were changed after signing',
      `${encoded({ alg: 'EdDSA', kid: 'ours' })}.${encoded({ ...claims, exp: 9e9 })}.${signature}`,
      snapshot,
    ],
    ['a token without a signature', `${token().split('.').slice(0, 2).join('.')}.`, snapshot],
    ['a token that is too long', token({ padding: 'x'.repeat(16_384) }), snapshot],
    ['something else', 'ofg_abc', snapshot],
    ['a signed snapshot of another location', ...signedSnapshot({ location_id: 'loc_2' })],
    ['a snapshot with two boards of one serial', ...signedSnapshot({ devices: [device, { ...device, id: 'dev_2' }] })],
  ])('%s', (_, given, content) => {
    expect(() => verifier.verify(given, content, holder)).toThrow();
  });
});

// One entry that is not a string spoils the whole set, even beside a good key.
it.each(['', '{}', '[]', '{"a":""}', '{"a":"AAAA"}', `{"a":"${trusted}","b":7}`, `{"a":"${trusted}="}`])(
  'takes no build whose keys are %s',
  (json) => {
    expect(() => Ed25519OfflineGrantVerifier.fromBuildDefine(json)).toThrow();
  },
);
