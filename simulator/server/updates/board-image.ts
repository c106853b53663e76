/*
 * Builds a made-up board image whose header, code and SHA-256 trailer agree with each other; the
 * same arguments give the same bytes.
 */
import { ByteWriter, utf8 } from '@/core/bytes';
import { sha256 } from '@/core/crypto';
import { filler } from './target-package';

const imageMagic = 0x96f3b83d;
const trailerMagic = 0x6907;
const sha256Entry = 0x10;
const headerSize = 32;

/** A bootloader image for a shot-counting board: header, code, and a trailer with the digest of both. */
export function boardImage(model: string, version: string, codeSize = 16384): Uint8Array {
  const [major = 0, minor = 0, patch = 0] = version.split('.').map(Number);
  // The name opens the code area and counts towards codeSize; filler supplies the rest, so
  // codeSize must be no smaller than the name.
  const name = utf8(`${model} ${version}\0`);
  const body = new ByteWriter()
    .u32(imageMagic)
    .u32(0)
    .u16(headerSize)
    .u16(0)
    .u32(codeSize)
    .u32(0)
    .u8(major)
    .u8(minor)
    .u16(patch)
    .u32(0)
    .u32(0)
    .bytes(name)
    .bytes(filler(codeSize - name.length, `${model} ${version}`))
    .done();
  const digest = sha256(body);
  // The trailer's own fields take 2 + 2 + 1 + 1 + 2 = 8 bytes, which with a 32-byte digest makes
  // 40.
  const trailerSize = 8 + digest.length;
  return new ByteWriter()
    .bytes(body)
    .u16(trailerMagic)
    .u16(trailerSize)
    .u8(sha256Entry)
    .u8(0)
    .u16(digest.length)
    .bytes(digest)
    .done();
}
