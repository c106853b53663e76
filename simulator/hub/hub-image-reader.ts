import { ByteReader, hex } from '@/core/bytes';
import { sha256 } from '@/core/crypto';

const IMAGE_MAGIC = 0xe9;
const DIGEST_LENGTH = 32;
const MARKER = 'KELO_TARGET_HUB:esp32s3-n16r8:';

/** The version that a hub's bootloader finds in an image; nothing when it is damaged or not meant for the hub. */
export function hubImageVersion(image: Uint8Array): string | undefined {
  const end = image.length - DIGEST_LENGTH;
  if (end <= 0 || new ByteReader(image).u8() !== IMAGE_MAGIC) return undefined;
  if (hex(sha256(image.subarray(0, end))) !== hex(image.subarray(end))) return undefined;
  const text = new TextDecoder('latin1').decode(image.subarray(0, end));
  const at = text.indexOf(MARKER);
  return at < 0 ? undefined : text.slice(at + MARKER.length, text.indexOf('\0', at));
}
