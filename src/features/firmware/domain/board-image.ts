/*
 * Walks an image from front to back with a `ByteReader` and throws when something does not fit;
 * returning at all means success. The sizes in the header tell where the signed part ends,
 * `digestOf` reads the trailer that starts there, and its digest must equal the SHA-256 of all
 * bytes before it.
 */
import { ByteReader } from '@/core/bytes';
import { sha256 } from '@/core/crypto';
import { FormatError } from '@/core/errors';

const imageMagic = 0x96f3b83d;
const trailerMagics = { plain: 0x6907, protected: 0x6908 };
const sha256Entry = 0x10;

/**
 * Checks an image as the board's bootloader would: its header, its length and the digest in its trailer. A
 * damaged download must not reach a board.
 */
export function requireBoardImage(image: Uint8Array): void {
  const header = new ByteReader(image);
  if (header.u32() !== imageMagic) throw new FormatError('This is no board firmware.');
  header.u32(); // Load address
  const headerSize = header.u16();
  const protectedSize = header.u16();
  const bodySize = headerSize + header.u32();
  // A header of 32, a body of 1000 and 40 protected bytes put the plain trailer at offset 1072.
  const signedSize = bodySize + protectedSize;
  if (signedSize > image.length) throw new FormatError('The firmware image is cut off.');
  if (protectedSize > 0 && new ByteReader(image.subarray(bodySize)).u16() !== trailerMagics.protected) {
    throw new FormatError('The firmware image has a damaged trailer.');
  }
  const digest = digestOf(new ByteReader(image.subarray(signedSize)));
  const actual = sha256(image.subarray(0, signedSize));
  if (digest.length !== actual.length || digest.some((byte, index) => byte !== actual[index])) {
    throw new FormatError('The firmware image is damaged.');
  }
}

function digestOf(trailer: ByteReader): Uint8Array {
  if (trailer.u16() !== trailerMagics.plain) throw new FormatError('The firmware image has no trailer.');
  // The trailer's length includes its own 4 bytes of magic and length: 40 leaves 36, which one
  // entry of 4 + 32 bytes uses up.
  let left = trailer.u16() - 4;
  while (left > 0) {
    const type = trailer.u16() & 0xff;
    const value = trailer.bytes(trailer.u16());
    if (type === sha256Entry) return value;
    left -= 4 + value.length;
  }
  throw new FormatError('The firmware image has no digest.');
}
