import { ed25519 } from '@noble/curves/ed25519.js';

/** A key or a signature that is not even well-formed verifies nothing. */
export function ed25519Verify(key: Uint8Array, message: Uint8Array, signature: Uint8Array): boolean {
  try {
    return ed25519.verify(signature, message, key);
  } catch {
    return false;
  }
}
