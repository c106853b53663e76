/*
 * Cuts a message into fragments that fit one write and reads such fragments back. Each carries a
 * 12-byte header with the transaction, the total length and its own offset, followed by at least
 * one byte of data. Encoding and decoding derive the first and last marks from the same function,
 * so a fragment whose marks disagree with its position is refused. Joining the fragments is left
 * to the caller.
 */
import { ByteReader, ByteWriter } from '@/core/bytes';
import { FormatError, requireInRange } from '@/core/errors';
import { byteEnum } from './byte-enum';

export type TargetEnvelopeKind =
  'hello' | 'helloOk' | 'rawRequest' | 'acknowledgement' | 'rawResult' | 'event' | 'fleetRequest' | 'fleetResult';

export const TargetEnvelopeKind = byteEnum<TargetEnvelopeKind>(
  {
    hello: 1,
    helloOk: 2,
    rawRequest: 16,
    acknowledgement: 17,
    rawResult: 18,
    event: 32,
    fleetRequest: 48,
    fleetResult: 49,
  },
  (value) => {
    throw new FormatError(`Unsupported Target Hub envelope kind 0x${value.toString(16)}`);
  },
);

/** A piece of a message that fits into one value of a characteristic. */
export interface TargetEnvelopeFragment {
  readonly kind: TargetEnvelopeKind;
  readonly flags: number;
  readonly transactionId: number;
  readonly totalLength: number;
  readonly offset: number;
  readonly data: Uint8Array;
}

export interface TargetEnvelopeMessage {
  readonly kind: TargetEnvelopeKind;
  readonly flags: number;
  readonly transactionId: number;
  readonly body: Uint8Array;
}

export const maxMessageLength = 128;
export const firstFragment = 1;
export const lastFragment = 2;
/**
 * Two bits that belong to the message as a whole. Encoding leaves them at 0; decoding lets them
 * through.
 */
export const messageFlags = 0x0c;

const magic = 0xb7;
const version = 1;
const headerLength = 12;

export const TargetEnvelopeCodec = {
  /** The fragments of one message in order, each at most `valueLimit` bytes long. */
  encode(body: Uint8Array, kind: TargetEnvelopeKind, transactionId: number, valueLimit: number): Uint8Array[] {
    requireInRange(body.length, 1, maxMessageLength, 'body.length');
    // Room for at least one data byte; with a capacity of 0 the loop below would never advance.
    requireInRange(valueLimit, headerLength + 1, Number.MAX_SAFE_INTEGER, 'valueLimit');
    const capacity = valueLimit - headerLength;
    const fragments: Uint8Array[] = [];
    for (let offset = 0; offset < body.length; offset += capacity) {
      // The end is clamped to the body, so the last piece may be shorter: 20 bytes at a capacity
      // of 8 give 8, 8 and 4.
      const data = body.subarray(offset, offset + capacity);
      fragments.push(
        new ByteWriter()
          .u8(magic)
          .u8(version)
          .u8(TargetEnvelopeKind.toWire(kind))
          .u8(placeFlags(offset, data.length, body.length))
          .u32(transactionId)
          .u16(body.length)
          .u16(offset)
          .bytes(data)
          .done(),
      );
    }
    return fragments;
  },

  decodeFragment(value: Uint8Array): TargetEnvelopeFragment {
    // A header without data is refused too, so each accepted fragment moves its message forward.
    if (value.length <= headerLength) throw new FormatError('Target Hub fragment is too short');
    const reader = new ByteReader(value);
    if (reader.u8() !== magic) throw new FormatError('Invalid Target Hub envelope magic');
    if (reader.u8() !== version) throw new FormatError('Unsupported Target Hub envelope version');
    const kind = reader.u8();
    const flags = reader.u8();
    // Only the four low bits are defined: two marks and two message flags.
    if (flags > 15) throw new FormatError('Invalid Target Hub envelope flags');
    const transactionId = reader.u32();
    const totalLength = reader.u16();
    const offset = reader.u16();
    const data = reader.bytes(reader.remaining);
    // An offset of 120 with 8 bytes just fits a total of 128; with 9 it would run past the end.
    // The reassembler relies on this when it copies into its buffer.
    const fits = totalLength >= 1 && totalLength <= maxMessageLength && offset + data.length <= totalLength;
    // The message flags are masked out first, as the position says nothing about them.
    if (!fits || (flags & ~messageFlags) !== placeFlags(offset, data.length, totalLength)) {
      throw new FormatError('Invalid Target Hub fragment bounds');
    }
    return { kind: TargetEnvelopeKind.fromWire(kind), flags, transactionId, totalLength, offset, data };
  },
};

/**
 * For 24 bytes in pieces of 8 this gives 1, 0 and 2. A message in one piece gets both marks, 3.
 */
function placeFlags(offset: number, length: number, totalLength: number): number {
  return (offset === 0 ? firstFragment : 0) | (offset + length === totalLength ? lastFragment : 0);
}
