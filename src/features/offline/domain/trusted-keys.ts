import { bytesOfBase64url } from '@/core/bytes';
import { FormatError, parseJson } from '@/core/errors';
import { isObject } from '@/core/json/values';

const keyLength = 32;

/** The public keys in a JSON object of key ids and base64url texts; a FormatError when it is empty or one is malformed. */
export function readTrustedKeys(json: string): ReadonlyMap<string, Uint8Array> {
  const keys = parseJson(json);
  if (!isObject(keys) || Object.keys(keys).length === 0) throw new FormatError('There are no trusted keys.');
  return new Map(Object.entries(keys).map(([id, key]) => [id, publicKey(id, key)]));
}

/** Why a build with these keys cannot work without the server, for the operator; nothing when it can. */
export function trustedKeysError(json: string): string | undefined {
  if (json.trim() === '') {
    return 'В сборке нет ключей проверки. Обратитесь к администратору и установите корректную сборку Kelo Range.';
  }
  try {
    readTrustedKeys(json);
    return undefined;
  } catch {
    return 'Ключи проверки в этой сборке повреждены. Обратитесь к администратору.';
  }
}

function publicKey(id: string, key: unknown): Uint8Array {
  const bytes = typeof key === 'string' ? bytesOfBase64url(key) : undefined;
  if (!id || bytes?.length !== keyLength) throw new FormatError(`The trusted key "${id}" is malformed.`);
  return bytes;
}
