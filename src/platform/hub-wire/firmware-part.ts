import { ByteReader, ByteWriter } from '@/core/bytes';

/** A piece of a firmware image and its place there. The fast channel of a hub takes it as it is. */
export interface FirmwarePart {
  readonly offset: number;
  readonly data: Uint8Array;
}

export const firmwarePartHeadLength = 4;

export const FirmwarePart = {
  encode({ offset, data }: FirmwarePart): Uint8Array {
    return new ByteWriter().u32(offset).bytes(data).done();
  },

  decode(value: Uint8Array): FirmwarePart {
    const reader = new ByteReader(value);
    return { offset: reader.u32(), data: reader.bytes(reader.remaining) };
  },
};
