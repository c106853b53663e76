import { ByteReader, ByteWriter } from '@/core/bytes';
import { FormatError } from '@/core/errors';
import { FirmwarePart } from '../firmware-part';
import { accepted } from './commands';

/** A target keeps its application in two places: one runs while the other is written. */
export type FirmwareSlot = 0 | 1;

/** Three numbers, packed as 0x00MMmmpp where a word holds them. */
export interface FirmwareNumbers {
  readonly major: number;
  readonly minor: number;
  readonly patch: number;
}

const longestChunk = 56;
const noSlot = 255;

function isChunkSize(size: number): boolean {
  return size >= 8 && size <= longestChunk && size % 8 === 0;
}

function slotOf(value: number | undefined): FirmwareSlot | undefined {
  return value === 0 || value === 1 ? value : undefined;
}

/** Reply of GET_BOOT_INFO. */
export interface TargetBootInfo {
  readonly bootloader: FirmwareNumbers;
  readonly address: number;
  readonly chunkSize: number;
  readonly slotCapacity: number;
}

export const TargetBootInfo = {
  encode({ bootloader, address, chunkSize, slotCapacity }: TargetBootInfo): Uint8Array {
    const writer = new ByteWriter().u8(accepted).u8(bootloader.major).u8(bootloader.minor).u8(bootloader.patch);
    return writer.u8(address).u8(0).u8(0).u8(0).u16(chunkSize).u32(slotCapacity).done();
  },

  /** `address` is the one that was asked. */
  decode(payload: Uint8Array, address: number): TargetBootInfo {
    const [status, major = 0, minor = 0, patch = 0, from, fifth = 0, sixth = 0, seventh = 0] = payload;
    const isKnown = fifth <= 3 && (sixth <= 1 || sixth === noSlot) && seventh <= 3;
    if (payload.length !== 14 || status !== accepted || from !== address || !isKnown) {
      throw new FormatError('Invalid GET_BOOT_INFO response');
    }
    const reader = new ByteReader(payload.subarray(8));
    const sizes = { chunkSize: reader.u16(), slotCapacity: reader.u32() };
    if (!isChunkSize(sizes.chunkSize)) throw new FormatError('Invalid bootloader chunk size');
    return { bootloader: { major, minor, patch }, address, ...sizes };
  },
};

/** Reply of GET_BOOT_VERSIONS: the slot whose application the target starts, if it has one. */
export const TargetBootVersions = {
  encode(activeSlot: FirmwareSlot | undefined): Uint8Array {
    const payload = new Uint8Array(14);
    payload[1] = 1;
    payload[5] = activeSlot ?? noSlot;
    return payload;
  },

  decode(payload: Uint8Array): FirmwareSlot | undefined {
    const [status, version, , , , active = 0] = payload;
    const isKnown = (active <= 1 || active === noSlot) && (payload[6] ?? 0) <= 3 && (payload[13] ?? 0) <= 3;
    if (payload.length !== 14 || status !== accepted || version !== 1 || !isKnown) {
      throw new FormatError('Invalid GET_BOOT_VERSIONS response');
    }
    return slotOf(active);
  },
};

/** Request of FW_BEGIN, about the image as it is in the package. */
export interface FirmwareBeginRequest {
  readonly size: number;
  readonly crc32: number;
  /** Packed. */
  readonly version: number;
}

export const FirmwareBeginRequest = {
  encode({ size, crc32, version }: FirmwareBeginRequest): Uint8Array {
    return new ByteWriter().u32(size).u32(crc32).u32(version).done();
  },

  decode(payload: Uint8Array): FirmwareBeginRequest {
    const reader = new ByteReader(payload);
    const request = { size: reader.u32(), crc32: reader.u32(), version: reader.u32() };
    reader.end();
    return request;
  },
};

/** Its reply: where the target will write, and how much at once. */
export interface FirmwareBeginReply {
  readonly slot: FirmwareSlot;
  readonly chunkSize: number;
  readonly loadAddress: number;
}

export const FirmwareBeginReply = {
  encode({ slot, chunkSize, loadAddress }: FirmwareBeginReply): Uint8Array {
    return new ByteWriter().u8(accepted).u8(slot).u16(chunkSize).u32(loadAddress).done();
  },

  decode(payload: Uint8Array): FirmwareBeginReply {
    const slot = slotOf(payload[1]);
    if (payload.length !== 8 || payload[0] !== accepted || slot === undefined) {
      throw new FormatError('Invalid FW_BEGIN response');
    }
    const reader = new ByteReader(payload.subarray(2));
    const reply = { slot, chunkSize: reader.u16(), loadAddress: reader.u32() };
    if (!isChunkSize(reply.chunkSize)) throw new FormatError('Invalid FW_BEGIN chunk size');
    return reply;
  },
};

/** Request of FW_DATA, and its reply. */
export const FirmwareData = {
  ...FirmwarePart,

  /** The reply: where the target goes on. */
  encodeReply(nextOffset: number): Uint8Array {
    return new ByteWriter().u8(accepted).u32(nextOffset).done();
  },

  decodeReply(payload: Uint8Array): number {
    if (payload.length !== 5 || payload[0] !== accepted) throw new FormatError('Invalid FW_DATA response');
    return new ByteReader(payload.subarray(1)).u32();
  },
};

/** Reply of FW_END: the slot that is complete. Nothing when the reply is malformed. */
export const FirmwareEndReply = {
  encode: (slot: FirmwareSlot): Uint8Array => Uint8Array.of(accepted, slot),
  decode: (payload: Uint8Array): FirmwareSlot | undefined =>
    payload.length === 2 && payload[0] === accepted ? slotOf(payload[1]) : undefined,
};

/** Reply of GET_APPLICATION_VERSION: what runs, and from where. */
export interface RunningApplication {
  readonly version: FirmwareNumbers;
  readonly slot: FirmwareSlot;
}

export const RunningApplication = {
  encode({ version, slot }: RunningApplication): Uint8Array {
    return Uint8Array.of(accepted, 1, version.major, version.minor, version.patch, slot);
  },

  decode(payload: Uint8Array): RunningApplication | undefined {
    const [status, format, major = 0, minor = 0, patch = 0, from] = payload;
    const slot = slotOf(from);
    const isKnown = payload.length === 6 && status === accepted && format === 1;
    return isKnown && slot !== undefined ? { version: { major, minor, patch }, slot } : undefined;
  },
};
