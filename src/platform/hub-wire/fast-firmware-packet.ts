import { ByteReader, ByteWriter } from '@/core/bytes';

/** A piece of a hub firmware image that needs no answer. */
export interface FastFirmwarePacket {
  readonly offset: number;
  readonly data: Uint8Array;
}

export const fastFirmwareHeadLength = 4;

export const FastFirmwarePacket = {
  encode({ offset, data }: FastFirmwarePacket): Uint8Array {
    return new ByteWriter().u32(offset).bytes(data).done();
  },

  decode(value: Uint8Array): FastFirmwarePacket {
    const reader = new ByteReader(value);
    return { offset: reader.u32(), data: reader.bytes(reader.remaining) };
  },
};
