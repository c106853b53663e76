import { sha256 as digest } from '@noble/hashes/sha2.js';
import { hex, utf8 } from '@/core/bytes';

export type RandomBytes = (count: number) => Uint8Array;

export const secureRandom: RandomBytes = (count) => crypto.getRandomValues(new Uint8Array(count));

/** Synchronous, unlike the platform's own: ids are made in the middle of synchronous code. */
export function sha256(bytes: Uint8Array): Uint8Array {
  return digest(bytes);
}

export function sha256Hex(text: string): string {
  return hex(digest(utf8(text)));
}

/** Names a document of one scope without showing the ids in its key. */
export function scopeDigest(...parts: string[]): string {
  return sha256Hex(parts.join('\u0000'));
}

const crc32Table = Uint32Array.from({ length: 256 }, (_, byte) => {
  let value = byte;
  for (let bit = 0; bit < 8; bit += 1) value = value & 1 ? (value >>> 1) ^ 0xedb88320 : value >>> 1;
  return value;
});

export function crc32(bytes: Uint8Array): number {
  let crc = 0xffffffff;
  for (const byte of bytes) crc = (crc >>> 8) ^ (crc32Table[(crc ^ byte) & 0xff] ?? 0);
  return ~crc >>> 0;
}

/** CCITT-FALSE: polynomial 0x1021, initial value 0xFFFF. */
export function crc16(bytes: Uint8Array): number {
  let crc = 0xffff;
  for (const byte of bytes) {
    crc ^= byte << 8;
    for (let bit = 0; bit < 8; bit += 1) crc = crc & 0x8000 ? ((crc << 1) ^ 0x1021) & 0xffff : (crc << 1) & 0xffff;
  }
  return crc;
}
