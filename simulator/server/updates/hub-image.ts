/*
 * Builds a made-up hub image with one data segment, where the checksum and digest are computed
 * from the bytes before them.
 */
import { ByteWriter, utf8 } from '@/core/bytes';
import { sha256 } from '@/core/crypto';
import { filler } from './target-package';

const applicationDescriptor = 0xabcd5432;
const chipId = 9;
const blockSize = 16;

/** An application image for the target hub: one segment, its checksum block, then the digest of it all. */
export function hubImage(version: string, dataSize = 8192): Uint8Array {
  const marker = utf8(`KELO_TARGET_HUB:esp32s3-n16r8:${version}\0`);
  const start = new ByteWriter().u32(applicationDescriptor).bytes(new Uint8Array(252)).bytes(marker).done();
  const data = new ByteWriter()
    .bytes(start)
    .bytes(filler(dataSize - start.length, version))
    .done();

  const header = new Uint8Array(24);
  header[0] = 0xe9;
  header[1] = 1;
  header[12] = chipId;
  header[23] = 1;
  const segment = new ByteWriter().bytes(header).u32(0x3c000020).u32(data.length).bytes(data).done();

  // Adding 1 after rounding down leaves room for the checksum even when the length is already a
  // multiple of 16: 32 + 8192 = 8224 bytes grow to 8240.
  const checked = new Uint8Array((Math.floor(segment.length / blockSize) + 1) * blockSize);
  checked.set(segment);
  // Covers the segment's data only, while the digest below also covers header, padding and this
  // byte, so it must come last.
  checked[checked.length - 1] = data.reduce((sum, byte) => sum ^ byte, 0xef);
  return new ByteWriter().bytes(checked).bytes(sha256(checked)).done();
}
