import { createHmac, randomBytes, sign } from 'node:crypto';
import { DEVELOPMENT_KEY_ID, developmentKeys } from '../../keys';
import { type Call, type Scope, signedIn } from '../kernel';

export interface GrantHolder {
  readonly userId: string;
  readonly organizationId: string;
  readonly locationId: string;
  readonly installationId: string;
}

interface Validity {
  /** Milliseconds since 1970. */
  readonly issued: number;
  readonly notBefore: number;
  readonly expires: number;
}

const prefix = 'ofg_';
const validForMs = 30 * 86_400_000;
/** A console whose clock is a little behind may start a game at once. */
const clockToleranceMs = 60_000;
const sealedBytes = 6;

const encoded = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');

export function grantHolder(call: Call, { organizationId, locationId }: Scope): GrantHolder {
  const installationId = call.fields.text('installation_id', { max: 128 });
  return { userId: signedIn(call).id, organizationId, locationId, installationId };
}

/**
 * The id holds the instant of issue and a seal over its holder. So the server needs no table of grants, and games
 * played under one from before a restart can still be imported.
 */
export function newGrantId(holder: GrantHolder, now: number): string {
  const issue = Buffer.concat([Buffer.alloc(4), randomBytes(2)]);
  issue.writeUInt32BE(Math.floor(now / 1000));
  return prefix + Buffer.concat([issue, seal(issue, holder)]).toString('base64url');
}

function seal(issue: Buffer, holder: GrantHolder): Buffer {
  const { userId, organizationId, locationId, installationId } = holder;
  return createHmac('sha256', developmentKeys().sessionSecret)
    .update(JSON.stringify([issue.toString('hex'), userId, organizationId, locationId, installationId]))
    .digest()
    .subarray(0, sealedBytes);
}

/** When the grant holds; nothing when it was not issued to this holder. */
export function grantValidity(grantId: string, holder: GrantHolder): Validity | undefined {
  const bytes = Buffer.from(grantId.slice(prefix.length), 'base64url');
  const issue = bytes.subarray(0, -sealedBytes);
  const isOurs = grantId.startsWith(prefix) && issue.length === 6 && bytes.subarray(6).equals(seal(issue, holder));
  return isOurs ? validityFrom(issue.readUInt32BE() * 1000) : undefined;
}

function validityFrom(issued: number): Validity {
  return { issued, notBefore: issued - clockToleranceMs, expires: issued + validForMs };
}

/** The grant as a compact signed token, bound to the snapshot by its digest. */
export function signedGrant(grantId: string, holder: GrantHolder, snapshotSha256: string, now: number): string {
  const { issued, notBefore, expires } = validityFrom(Math.floor(now / 1000) * 1000);
  const claims = {
    jti: grantId,
    sub: holder.userId,
    organization_id: holder.organizationId,
    location_id: holder.locationId,
    installation_id: holder.installationId,
    iat: issued / 1000,
    nbf: notBefore / 1000,
    exp: expires / 1000,
    snapshot_sha256: snapshotSha256,
  };
  const content = `${encoded({ alg: 'EdDSA', kid: DEVELOPMENT_KEY_ID })}.${encoded(claims)}`;
  return `${content}.${sign(null, Buffer.from(content), developmentKeys().signingKey).toString('base64url')}`;
}

/** From now on the user starts no games offline; those created before still count. */
export function revokeGrants({ world, now }: Call, userId: string, organizationId: string): void {
  world.grantRevocations.push({ userId, organizationId, mode: 'cutoff', at: now });
}
