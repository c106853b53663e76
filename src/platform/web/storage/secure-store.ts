/*
 * Keeps string values in IndexedDB encrypted with one AES-GCM key, which lies in the same database
 * wrapped by an RSA-OAEP pair. A write fetches and unwraps that key, or makes it first, then
 * encrypts and stores; a read fetches key and value and goes the opposite way. The public methods
 * pass through the instance's queue, while other instances and windows share nothing with it but
 * the database. A failed decryption empties both object stores and looks to the caller like a
 * missing value.
 */
import { SerialQueue } from '@/core/async';
import { textOfUtf8, utf8 } from '@/core/bytes';
import type { SecureValueStore } from '@/platform/ports';
import { IndexedDatabase } from './indexed-database';

/** The key pair never leaves the browser's key storage; it wraps the key that encrypts the values. */
interface StoredKey {
  readonly pair: CryptoKeyPair;
  readonly wrapped: ArrayBuffer;
}

interface StoredValue {
  /**
   * Stored beside the data because decryption needs the same bytes again.
   */
  readonly iv: Uint8Array<ArrayBuffer>;
  readonly data: ArrayBuffer;
}

const keyName = 'master';
const wrapping = { name: 'RSA-OAEP' };
const valueCipher = { name: 'AES-GCM', length: 256 };

export class WebSecureStore implements SecureValueStore {
  private readonly database = new IndexedDatabase('kelo-secure', ['keys', 'values']);
  private readonly queue = new SerialQueue();

  read(key: string): Promise<string | undefined> {
    return this.queue.run(async () => {
      let master: IDBRequest<StoredKey | undefined> | undefined;
      // One transaction gives a key and a value that belong together. Requests run in order, so
      // the key's result is there once the value's is.
      const value: StoredValue | undefined = await this.database.transact('readonly', (store) => {
        master = store('keys').get(keyName);
        return store('values').get(key);
      });
      const wrapped = master?.result;
      if (!value || !wrapped) return undefined;
      // Unwrapping and decrypting are guarded together: a failure in either clears the other
      // values as well.
      return this.orBeginAnew(unwrap(wrapped).then((valueKey) => decrypt(valueKey, key, value)));
    });
  }

  write(key: string, value: string): Promise<void> {
    return this.queue.run(async () => {
      // The database commits as soon as anything else is awaited, so the value is encrypted before.
      const valueKey = (await this.storedKey()) ?? (await unwrap(await this.makeKey()));
      const encrypted = await encrypt(valueKey, key, value);
      await this.database.transact('readwrite', (store) => store('values').put(encrypted, key));
    });
  }

  delete(key: string): Promise<void> {
    return this.queue.run(() => this.database.transact('readwrite', (store) => store('values').delete(key)));
  }

  readAll(): Promise<Map<string, string>> {
    return this.queue.run(async () => (await this.orBeginAnew(this.decryptAll())) ?? new Map());
  }

  private async decryptAll(): Promise<Map<string, string>> {
    const valueKey = await this.storedKey();
    if (!valueKey) return new Map();
    const keys = await this.database.transact('readonly', (store) => store('values').getAllKeys());
    const values = await this.database.transact('readonly', (store) => store('values').getAll());
    // IndexedDB lists both keys and values by ascending key, so an index pairs them: with keys a
    // and b, values[1] is b's.
    const entry = async (key: string, at: number) => [key, await decrypt(valueKey, key, values[at])] as const;
    return new Map(await Promise.all(keys.map((key, at) => entry(String(key), at))));
  }

  /** Made with the first value: it takes longer than the rest of a start. */
  private async storedKey(): Promise<CryptoKey | undefined> {
    // Undefined means either that no key is stored or that it could not be unwrapped and the
    // stores are now empty; write makes a new key in both cases.
    const stored = await this.database.transact('readonly', (store) => store('keys').get(keyName));
    return stored && this.orBeginAnew(unwrap(stored));
  }

  /** What cannot be decrypted any more is lost: the store begins anew. Any other failure is the caller's. */
  private async orBeginAnew<T>(decryption: Promise<T>): Promise<T | undefined> {
    try {
      return await decryption;
    } catch (error) {
      // Web Crypto rejects with OperationError when a decryption fails, for example on a wrong key
      // or an altered GCM tag.
      if (!(error instanceof DOMException && error.name === 'OperationError')) throw error;
      // Key and values go in one transaction, so no value outlives the key that could open it.
      await this.database.transact('readwrite', (store) => {
        store('keys').clear();
        return store('values').clear();
      });
      return undefined;
    }
  }

  /** When another window was faster, its key counts. */
  private async makeKey(): Promise<StoredKey> {
    const made = await generateKey();
    await this.database.transact('readwrite', (store) => {
      // Overlapping readwrite transactions run one after another, so of two windows the second
      // counts 1 and puts nothing.
      const existing = store('keys').count(keyName);
      existing.onsuccess = () => {
        if (existing.result === 0) store('keys').put(made, keyName);
      };
      return existing;
    });
    // Read back instead of returning the pair just made, which may not be the one that was stored.
    return this.database.transact('readonly', (store) => store('keys').get(keyName));
  }
}

async function generateKey(): Promise<StoredKey> {
  const pair = await crypto.subtle.generateKey(
    { ...wrapping, modulusLength: 2048, publicExponent: new Uint8Array([1, 0, 1]), hash: 'SHA-256' },
    false,
    ['wrapKey', 'unwrapKey'],
  );
  // Extractable, because wrapKey refuses a key that is not; unwrap later yields one that cannot be
  // exported.
  const valueKey = await crypto.subtle.generateKey(valueCipher, true, ['encrypt', 'decrypt']);
  // The raw key has 32 bytes, well under the 190 that RSA-OAEP takes with 2048 bits and SHA-256
  // (256 - 2 * 32 - 2).
  return { pair, wrapped: await crypto.subtle.wrapKey('raw', valueKey, pair.publicKey, wrapping) };
}

function unwrap({ pair, wrapped }: StoredKey): Promise<CryptoKey> {
  return crypto.subtle.unwrapKey('raw', wrapped, pair.privateKey, wrapping, valueCipher, false, ['encrypt', 'decrypt']);
}

/** The entry's own key is authenticated with it, so that nobody can exchange two values. */
function cipher(key: string, iv: Uint8Array<ArrayBuffer>): AesGcmParams {
  return { name: valueCipher.name, iv, additionalData: new Uint8Array(utf8(key)) };
}

async function encrypt(valueKey: CryptoKey, key: string, value: string): Promise<StoredValue> {
  // Fresh for every encryption: GCM loses its protection when an iv repeats under the same key.
  const iv = crypto.getRandomValues(new Uint8Array(12));
  return { iv, data: await crypto.subtle.encrypt(cipher(key, iv), valueKey, new Uint8Array(utf8(value))) };
}

async function decrypt(valueKey: CryptoKey, key: string, { iv, data }: StoredValue): Promise<string> {
  return textOfUtf8(new Uint8Array(await crypto.subtle.decrypt(cipher(key, iv), valueKey, data)));
}
