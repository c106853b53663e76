/*
 * Checks an ESP32-S3 application image from the outside in and then reads its version. Size and
 * magic come first, then `walkSegments` follows the segment headers to the end of the data and
 * gathers the checksum. From that end follows where the checksum byte and the SHA-256 must lie, so
 * the file's length has to match exactly. Last, `versionsIn` searches for the marker, and exactly
 * one distinct version must turn up.
 */
import { ByteReader } from '@/core/bytes';
import { sha256 } from '@/core/crypto';
import { FormatError } from '@/core/errors';
import { TargetCatalogVersion } from './target-catalog-version';

/**
 * The least size is a header, one segment header and a descriptor: 24 + 8 + 256 = 288. The fixed
 * header offsets read later therefore lie inside the image.
 */
const size = { min: 288, max: 3_145_728 };
const imageMagic = 0xe9;
const chipId = 9;
const headerSize = 24;
const segmentHeaderSize = 8;
const descriptorSize = 256;
const descriptorMagic = 0xabcd5432;
const blockSize = 16;
const digestSize = 32;
const checksumStart = 0xef;
const markersFrom = 32;
const longestVersion = 48;

/** Checks that an application image for the hub is whole and meant for it, and gives its version. */
export function validateTargetHubImage(
  image: Uint8Array,
  { hardware = 'esp32s3-n16r8', expectedVersion }: { hardware?: string; expectedVersion?: string } = {},
): string {
  if (image.length < size.min || image.length > size.max || image[0] !== imageMagic) {
    throw new FormatError('Ожидается загрузочный образ ESP32-S3');
  }
  const { end, checksum } = walkSegments(image);
  // The next multiple of 16 above `end`, so the checksum has room in the last byte before it. An
  // end of 1000 gives 1008 with the checksum at 1007; an end of 1008 gives 1024, a whole block
  // more.
  const digestAt = Math.floor((end + blockSize) / blockSize) * blockSize;
  if (image.length !== digestAt + digestSize || image[digestAt - 1] !== checksum) {
    throw new FormatError('Контрольная сумма образа ESP32-S3 не совпала');
  }
  if (sha256(image.subarray(0, digestAt)).some((byte, index) => byte !== image[digestAt + index])) {
    throw new FormatError('Встроенный SHA-256 образа ESP32-S3 не совпал');
  }
  // The checksum byte and the digest are left out of the search. The same version found twice
  // counts once, two different ones are refused.
  const [version, ...others] = versionsIn(image.subarray(0, digestAt - 1), `KELO_TARGET_HUB:${hardware}:`);
  if (others.length > 0) throw new FormatError('В образе неоднозначная версия Target Hub');
  if (version === undefined || (expectedVersion !== undefined && expectedVersion !== version)) {
    throw new FormatError('Модель или версия Target Hub не совпадает с каталогом');
  }
  return version;
}

/** Where the last segment ends, and the checksum over the data of all. */
function walkSegments(image: Uint8Array): { readonly end: number; readonly checksum: number } {
  const segments = image[1] ?? 0;
  const chip = new ByteReader(image.subarray(12)).u16();
  // Byte 23 tells that a SHA-256 is appended, which the caller counts on when it compares the last
  // 32 bytes.
  if (chip !== chipId || segments < 1 || segments > 16 || image[23] !== 1) {
    throw new FormatError('Неверный заголовок образа ESP32-S3');
  }
  let end = headerSize;
  let checksum = checksumStart;
  for (let segment = 0; segment < segments; segment++) {
    if (end + segmentHeaderSize > image.length) throw new FormatError('Образ ESP32-S3 обрезан');
    const length = new ByteReader(image.subarray(end + 4)).u32();
    end += segmentHeaderSize;
    if (length > image.length - end) throw new FormatError('Сегмент ESP32-S3 обрезан');
    const data = image.subarray(end, end + length);
    // The length is tested first, so the descriptor's magic is read only where there are bytes for
    // it.
    if (segment === 0 && (length < descriptorSize || new ByteReader(data).u32() !== descriptorMagic)) {
      throw new FormatError('В образе ESP32-S3 нет дескриптора приложения');
    }
    // Only segment data goes in, not the headers. Data of 0x01 and 0x02 turns the start value 0xEF
    // into 0xEE and then 0xEC.
    for (const byte of data) checksum ^= byte;
    end += length;
  }
  return { end, checksum };
}

/** The different versions that stand behind the marker, each closed by a zero. */
function versionsIn(image: Uint8Array, marker: string): ReadonlySet<string> {
  // One character for each byte, so `markersFrom` works as a byte offset: 24 + 8 = 32, where the
  // first segment's data begins.
  const text = new TextDecoder('latin1').decode(image);
  const versions = new Set<string>();
  for (let at = text.indexOf(marker, markersFrom); at !== -1; at = text.indexOf(marker, at + 1)) {
    const start = at + marker.length;
    const end = text.indexOf('\0', start);
    const version = text.slice(start, end);
    // Without a closing zero `end` is -1 and the slice merely loses its last character, so such a
    // text must not count.
    const isClosed = end !== -1 && version.length <= longestVersion;
    // `tryParse` trims for itself; the comparison here refuses a version with spaces around it.
    if (isClosed && version === version.trim() && TargetCatalogVersion.tryParse(version)) versions.add(version);
  }
  return versions;
}
