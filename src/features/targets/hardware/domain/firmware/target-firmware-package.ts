/*
 * Decodes a TFW1 package, which holds one firmware version built for two memory slots. `decode`
 * reads the header first and then the images in slot order, handing `readImage` the offset where
 * the one before ended. The images must therefore follow the header and each other without gaps
 * and fill the file to its end. Every failed check throws, and the package's constructor is
 * private, so a package exists only once all checks have passed.
 */
import { ByteReader } from '@/core/bytes';
import { crc32, sha256 } from '@/core/crypto';
import { FormatError } from '@/core/errors';

/** As a target's bootloader compares them: one byte for each number. */
export class TargetFirmwareVersion {
  readonly major: number;
  readonly minor: number;
  readonly patch: number;

  constructor(major: number, minor: number, patch: number) {
    this.major = major;
    this.minor = minor;
    this.patch = patch;
  }

  static fromPacked(packed: number): TargetFirmwareVersion {
    // 0x010203 becomes 1.2.3. Bits above the lowest 24 are dropped, so `readHeader` refuses a
    // greater value beforehand.
    return new TargetFirmwareVersion((packed >>> 16) & 0xff, (packed >>> 8) & 0xff, packed & 0xff);
  }

  get packed(): number {
    // 1.2.3 gives 65,536 + 512 + 3 = 66,051. Comparing by this sum needs each number to be at most
    // 255; a larger one would run into its neighbour.
    return this.major * 65_536 + this.minor * 256 + this.patch;
  }

  compareTo(other: TargetFirmwareVersion): number {
    return this.packed - other.packed;
  }

  equals(other: TargetFirmwareVersion): boolean {
    return this.packed === other.packed;
  }

  toString(): string {
    return `${this.major}.${this.minor}.${this.patch}`;
  }
}

/** The build for one of the two places in a target's memory. */
export interface TargetFirmwareImage {
  readonly slot: number;
  readonly loadAddress: number;
  readonly bytes: Uint8Array;
  readonly crc32: number;
}

const headerSize = 128;
const headerCrcOffset = 16;
const descriptorsOffset = 24;
/**
 * Five words of four bytes and a digest of 32. Two descriptors from offset 24 end at 24 + 2 * 52 =
 * 128, exactly the header's size.
 */
const descriptorSize = 52;
/**
 * The index is the slot number. A full first slot ends at 0x08003100 + 0x4F00 = 0x08008000, below
 * the start of the second.
 */
const loadAddresses = [0x08003100, 0x08008100];
const minImageSize = 8;
const slotSize = 0x4f00;
const stack = { lowest: 0x20000000, highest: 0x20002000 };

/** A verified firmware for targets, built once for each place where it may run. */
export class TargetFirmwarePackage {
  readonly version: TargetFirmwareVersion;
  readonly images: readonly TargetFirmwareImage[];

  private constructor(version: TargetFirmwareVersion, images: readonly TargetFirmwareImage[]) {
    this.version = version;
    this.images = Object.freeze([...images]);
  }

  /** Whatever is not whole to the last bit is refused, before anything goes to a target. */
  static decode(file: Uint8Array): TargetFirmwarePackage {
    const version = readHeader(file);
    const images: TargetFirmwareImage[] = [];
    let end = headerSize;
    for (const slot of loadAddresses.keys()) {
      const image = readImage(file, slot, end);
      images.push(image);
      // With a first image of 1000 bytes the second descriptor must state the offset 128 + 1000 =
      // 1128.
      end += image.bytes.length;
    }
    if (end !== file.length) throw new FormatError('TFW1: лишние данные после образов');
    return new TargetFirmwarePackage(version, images);
  }

  /**
   * A decoded package has slots 0 and 1; any other number throws.
   */
  imageForSlot(slot: number): TargetFirmwareImage {
    const image = this.images.find((one) => one.slot === slot);
    if (!image) throw new FormatError(`TFW1: slot ${slot} отсутствует`);
    return image;
  }
}

function readHeader(file: Uint8Array): TargetFirmwareVersion {
  if (file.length < headerSize) throw new FormatError('TFW1: пакет короче 128 байт');
  // The reader moves on with each call, so the order of the reads below is the layout: the version
  // lies at 12, the CRC at 16 and the image mask at 20.
  const fields = new ByteReader(file);
  if (String.fromCharCode(...fields.bytes(4)) !== 'TFW1') throw new FormatError('TFW1: неверный magic');
  const [format, size] = [fields.u16(), fields.u16()];
  if (format !== 1 || size !== headerSize) throw new FormatError('TFW1: неподдерживаемый формат');
  if (fields.u32() !== file.length) throw new FormatError('TFW1: размер пакета не совпадает');
  const version = fields.u32();
  if (version > 0xffffff) throw new FormatError('TFW1: неверная версия');
  const headerCrc = fields.u32();
  if (fields.u32() !== 0b11) throw new FormatError('TFW1: требуются образы A и B');
  // The CRC is reckoned with its own field as zeros. `slice` copies, so the file itself keeps its
  // bytes; the sum covers both descriptors too.
  const header = file.slice(0, headerSize);
  header.fill(0, headerCrcOffset, headerCrcOffset + 4);
  if (crc32(header) !== headerCrc) throw new FormatError('TFW1: CRC32 заголовка не совпал');
  return TargetFirmwareVersion.fromPacked(version);
}

function readImage(file: Uint8Array, slot: number, expectedOffset: number): TargetFirmwareImage {
  const fields = new ByteReader(file.subarray(descriptorsOffset + slot * descriptorSize));
  const slotWord = fields.u32();
  const [loadAddress, offset, size, crc] = [fields.u32(), fields.u32(), fields.u32(), fields.u32()];
  const isDescribed = slotWord === slot && loadAddress === loadAddresses[slot] && offset === expectedOffset;
  // The sum is an ordinary number and does not wrap at 32 bits, so a huge offset or size cannot
  // slip under the file's length.
  if (!isDescribed || size < minImageSize || size > slotSize || offset + size > file.length) {
    throw new FormatError(`TFW1: неверный descriptor slot ${slot}`);
  }
  // A copy, so later changes to the file's buffer do not reach the checked image.
  const bytes = file.slice(offset, offset + size);
  validateImage(bytes, slot);
  if (crc32(bytes) !== crc) throw new FormatError(`TFW1: CRC32 slot ${slot} не совпал`);
  // The digest stands right behind the five words read above, so it can be read only after them.
  const digest = fields.bytes(32);
  if (sha256(bytes).some((byte, index) => byte !== digest[index])) {
    throw new FormatError(`TFW1: SHA-256 slot ${slot} не совпал`);
  }
  return { slot, loadAddress, bytes, crc32: crc };
}

/** Checks that the image can start from this slot. */
export function validateImage(bytes: Uint8Array, slot: number): void {
  const loadAddress = loadAddresses[slot];
  if (loadAddress === undefined || bytes.length < minImageSize || bytes.length > slotSize) {
    throw new FormatError(`TFW1: недопустимый образ slot ${slot}`);
  }
  const vectors = new ByteReader(bytes);
  // A Cortex-M image begins with its vector table: first the initial stack pointer, then the
  // address of the reset handler.
  const [stackTop, resetHandler] = [vectors.u32(), vectors.u32()];
  if (stackTop < stack.lowest || stackTop > stack.highest) {
    throw new FormatError(`TFW1: неверный initial SP 0x${stackTop.toString(16)}`);
  }
  // The lowest bit marks Thumb code and must be set; without it comes the real address. 0x08003201
  // means 0x08003200, which fits slot 0 and is refused for slot 1, so an image built for the other
  // slot does not pass.
  const entry = resetHandler - 1;
  if (resetHandler % 2 === 0 || entry < loadAddress || entry >= loadAddress + slotSize) {
    throw new FormatError(`TFW1: неверный reset handler 0x${resetHandler.toString(16)}`);
  }
}

/** Flash memory is written eight bytes at a time; unwritten bytes read as 0xFF. */
export function paddedToDoubleword(bytes: Uint8Array): Uint8Array {
  // 13 bytes become 16, the last three 0xFF. A length that is already a multiple of eight stays,
  // and so does an empty array.
  const padded = new Uint8Array(Math.ceil(bytes.length / 8) * 8).fill(0xff);
  padded.set(bytes);
  return padded;
}
