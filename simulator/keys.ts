import { createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject, randomBytes } from 'node:crypto';
import { linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

// Relative imports and built-ins only: the Vite configuration imports this file too.

export const DEVELOPMENT_KEY_ID = 'dev-1';

interface DevelopmentKeys {
  /** Ed25519; signs offline grants. The build trusts its public half. */
  readonly signingKey: KeyObject;
  /** Proves that a session token is ours, also after a restart. */
  readonly sessionSecret: Buffer;
}

let keys: DevelopmentKeys | undefined;

/** Made at the first start and kept outside the repository, where nobody can commit them. */
export function developmentKeys(): DevelopmentKeys {
  keys ??= readKeys(storedKeys());
  return keys;
}

/** The keys that a development build trusts: key id to base64url public key. */
export function developmentTrustedKeysJson(): string {
  const publicKey = createPublicKey(developmentKeys().signingKey).export({ format: 'jwk' });
  return JSON.stringify({ [DEVELOPMENT_KEY_ID]: publicKey.x });
}

function readKeys(stored: string): DevelopmentKeys {
  const { signing_key, session_secret } = JSON.parse(stored);
  return { signingKey: createPrivateKey(signing_key), sessionSecret: Buffer.from(session_secret, 'base64url') };
}

function storedKeys(): string {
  const folder = join(process.env.XDG_STATE_HOME || join(homedir(), '.local', 'state'), 'range-simulator');
  const file = join(folder, 'keys.json');
  try {
    return readFileSync(file, 'utf8');
  } catch {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    return createOnce(file, newKeys());
  }
}

/** Several test processes may start at once; the first one's keys stand. */
function createOnce(file: string, content: string): string {
  const draft = `${file}.${randomBytes(6).toString('hex')}`;
  writeFileSync(draft, content, { mode: 0o600 });
  try {
    linkSync(draft, file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  } finally {
    rmSync(draft);
  }
  return readFileSync(file, 'utf8');
}

function newKeys(): string {
  const { privateKey } = generateKeyPairSync('ed25519');
  return JSON.stringify({
    signing_key: privateKey.export({ format: 'pem', type: 'pkcs8' }),
    session_secret: randomBytes(32).toString('base64url'),
  });
}
