import { bytesOfBase64url, textOfUtf8, utf8 } from '@/core/bytes';
import { sha256Hex } from '@/core/crypto';
import { ed25519Verify } from '@/core/crypto/signature';
import { FormatError, parseJson } from '@/core/errors';
import { canonicalJson, Fields, storedFamily } from '@/core/json';
import { instantFromMs } from '@/core/time/instant';
import type { RangeOfflineGrant, RangeVerifiedOfflineBootstrap } from './bootstrap';
import { RangeOfflineScope } from './scope';
import { readOfflineSnapshot } from './snapshot';
import { readTrustedKeys } from './trusted-keys';

const maxTokenLength = 16_384;
const grantIdPattern = /^ofg_[A-Za-z0-9_-]{1,16}$/;

interface OfflineGrantHolder {
  readonly userId: string;
  readonly scope: RangeOfflineScope;
  readonly installationId: string;
}

/** Checks that a grant was signed by the range server for its holder here, and that the snapshot is the signed one. */
export class Ed25519OfflineGrantVerifier {
  private readonly keys: ReadonlyMap<string, Uint8Array>;

  private constructor(keys: ReadonlyMap<string, Uint8Array>) {
    this.keys = keys;
  }

  /** Takes a JSON object of key ids and base64url public keys; a FormatError when it is empty or one is malformed. */
  static fromBuildDefine(trustedKeysJson: string): Ed25519OfflineGrantVerifier {
    return new Ed25519OfflineGrantVerifier(readTrustedKeys(trustedKeysJson));
  }

  /**
   * Time plays no part here: a location whose grant has expired still opens, to end games and to hand them over.
   * Throws a FormatError or an ArgumentError for whatever does not verify.
   */
  verify(token: string, snapshot: unknown, holder: OfflineGrantHolder): RangeVerifiedOfflineBootstrap {
    const grant = this.readGrant(token);
    const isHolders =
      grant.userId === holder.userId &&
      grant.installationId === holder.installationId &&
      grant.scope.equals(holder.scope);
    if (!isHolders) throw new FormatError('The grant belongs to another holder.');
    if (sha256Hex(canonicalJson(snapshot)) !== grant.snapshotSha256) {
      throw new FormatError('The snapshot is not the signed one.');
    }
    const read = readOfflineSnapshot(snapshot, holder.userId);
    if (!read.scope.equals(holder.scope)) throw new FormatError('The snapshot belongs to another location.');
    return { grant, snapshot: read };
  }

  private readGrant(token: string): RangeOfflineGrant {
    const [header, claims, signature, ...more] = token.length <= maxTokenLength ? token.split('.') : [];
    if (!header || !claims || !signature || more.length > 0) throw new FormatError('The grant is no compact token.');
    const key = this.keyNamedBy(decoded(header, 'header'));
    if (!ed25519Verify(key, utf8(`${header}.${claims}`), bytesOfBase64url(signature))) {
      throw new FormatError('The signature of the grant is wrong.');
    }
    return readClaims(decoded(claims, 'claims'));
  }

  private keyNamedBy(header: Fields): Uint8Array {
    const key = this.keys.get(header.text('kid'));
    if (header.text('alg') !== 'EdDSA' || header.raw('crit') !== undefined || !key) {
      throw new FormatError('The grant is not signed by a trusted key.');
    }
    return key;
  }
}

function decoded(part: string, name: string): Fields {
  return new Fields(parseJson(textOfUtf8(bytesOfBase64url(part))), storedFamily, name);
}

function readClaims(f: Fields): RangeOfflineGrant {
  const id = f.text('jti');
  if (!grantIdPattern.test(id)) throw new FormatError('jti is invalid.');
  return {
    id,
    userId: f.text('sub'),
    scope: new RangeOfflineScope({ organizationId: f.text('organization_id'), locationId: f.text('location_id') }),
    installationId: f.text('installation_id'),
    notBefore: instantFromMs(f.int('nbf') * 1000),
    expiresAt: instantFromMs(f.int('exp') * 1000),
    snapshotSha256: f.text('snapshot_sha256'),
  };
}
