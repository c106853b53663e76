/*
 * Builds a target package as a 128-byte header followed by two images of equal size, and supplies
 * the repeatable filler that the board and hub images use too.
 */
import { ByteWriter, utf8 } from '@/core/bytes';
import { crc32, sha256 } from '@/core/crypto';

const headerSize = 128;
const headerCrcOffset = 16;
const slots = [
  { slot: 0, loadAddress: 0x08003100 },
  { slot: 1, loadAddress: 0x08008100 },
] as const;

/** A firmware package for the RS-485 target boards: one image linked for each flash slot. */
export function targetPackage(version: string, imageSize = 2048): Uint8Array {
  const [major = 0, minor = 0, patch = 0] = version.split('.').map(Number);
  const images = slots.map(({ loadAddress }) => image(loadAddress, imageSize, version));
  // The fixed fields take 24 bytes and each slot's record 20 + 32 = 52, so 24 + 2 × 52 gives
  // exactly headerSize. A new field would break that sum.
  const header = new ByteWriter()
    .bytes(utf8('TFW1'))
    .u16(1)
    .u16(headerSize)
    .u32(headerSize + 2 * imageSize)
    .bytes(Uint8Array.of(patch, minor, major, 0))
    .u32(0)
    .u32(0b11);
  // Offsets count from the start of the package: with the default size the images begin at 128 and
  // 2176.
  let offset = headerSize;
  for (const [index, { slot, loadAddress }] of slots.entries()) {
    const bytes = images[index] ?? new Uint8Array();
    header.u32(slot).u32(loadAddress).u32(offset).u32(bytes.length).u32(crc32(bytes)).bytes(sha256(bytes));
    offset += bytes.length;
  }
  const head = header.done();
  // The CRC is computed while its own field still holds zero, then written over it in
  // little-endian order. A reader must zero those four bytes before checking.
  new DataView(head.buffer, head.byteOffset).setUint32(headerCrcOffset, crc32(head), true);
  return new ByteWriter()
    .bytes(head)
    .bytes(images[0] ?? head)
    .bytes(images[1] ?? head)
    .done();
}

function image(loadAddress: number, size: number, version: string): Uint8Array {
  const stackTop = 0x20002000;
  const thumbBit = 1;
  // The second word depends on the load address, 0x08003201 for slot 0, so the two images differ
  // although their filler is the same.
  const vectors = new ByteWriter()
    .u32(stackTop)
    .u32((loadAddress + 0x100) | thumbBit)
    .done();
  return new ByteWriter()
    .bytes(vectors)
    .bytes(filler(size - vectors.length, version))
    .done();
}

/** Bytes that look like code and differ from version to version. */
export function filler(length: number, seed: string): Uint8Array {
  let state = crc32(utf8(seed));
  return Uint8Array.from({ length }, () => {
    // Math.imul keeps the product to 32 bits and >>> 0 makes the state unsigned. The top byte is
    // used because the low bits of such a generator repeat quickly.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return state >>> 24;
  });
}
