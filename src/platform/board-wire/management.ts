/*
 * Turns management packets into bytes and back: a head of eight bytes, then the fields as CBOR.
 * Incoming reports go through `ManagementReassembler`, which collects them until the length in the
 * head is reached and then calls `ManagementPacket.decode`.
 */
import { ByteReader, ByteWriter } from '@/core/bytes';
import { type Cbor, decodeCbor, encodeCbor } from '@/core/bytes/cbor';
import { FormatError } from '@/core/errors';

export type ManagementFields = { readonly [name: string]: Cbor };

/** One packet of the simple management protocol. */
export interface ManagementPacket {
  readonly operation: number;
  readonly group: number;
  readonly command: number;
  /** An answer repeats that of its request. */
  readonly sequence: number;
  readonly fields: ManagementFields;
}

export const managementOperations = { read: 0, readAnswer: 1, write: 2, writeAnswer: 3 } as const;
export const managementCommands = {
  reset: { group: 0, command: 5 },
  imageState: { group: 1, command: 0 },
  imageUpload: { group: 1, command: 1 },
} as const;

/**
 * Operation, a zero byte, two bytes of payload length, two of group, then sequence and command.
 */
const headLength = 8;

export const ManagementPacket = {
  encode({ operation, group, command, sequence, fields }: ManagementPacket): Uint8Array {
    const payload = encodeCbor(fields);
    // Length and group go out high byte first. The second `u8` has to keep just the low eight
    // bits: a payload of 300 bytes is written as 1 and 44.
    const head = new ByteWriter()
      .u8(operation)
      .u8(0)
      .u8(payload.length >>> 8)
      .u8(payload.length);
    return head
      .u8(group >>> 8)
      .u8(group)
      .u8(sequence)
      .u8(command)
      .bytes(payload)
      .done();
  },

  decode(bytes: Uint8Array): ManagementPacket {
    const reader = new ByteReader(bytes);
    // Only the low three bits are the operation; 0x0b, for example, reads as 3, a write answer.
    const operation = reader.u8() & 7;
    reader.u8();
    const length = bigEndian(reader);
    const group = bigEndian(reader);
    const packet = { operation, group, sequence: reader.u8(), command: reader.u8() };
    const fields = decodeCbor(reader.bytes(length));
    reader.end();
    // Arrays and byte strings are objects to `typeof` as well, so they need checks of their own
    // before the cast below.
    if (typeof fields !== 'object' || fields === null || Array.isArray(fields) || fields instanceof Uint8Array) {
      throw new FormatError('A management packet without fields.');
    }
    return { ...packet, fields: fields as ManagementFields };
  },
};

function bigEndian(reader: ByteReader): number {
  return reader.u8() * 256 + reader.u8();
}

/** Puts packets together again that did not fit into one report. */
export class ManagementReassembler {
  private received = new Uint8Array();

  /**
   * Undefined means that more bytes are needed; the pieces must come in the order in which they
   * were sent.
   */
  add(value: Uint8Array): ManagementPacket | undefined {
    const bytes = new Uint8Array(this.received.length + value.length);
    bytes.set(this.received);
    bytes.set(value, this.received.length);
    this.received = bytes;
    if (bytes.length < headLength) return undefined;
    // The length in the head counts the payload alone: with 0 and 12 in these bytes the packet is
    // complete at 20.
    const length = headLength + (bytes[2] ?? 0) * 256 + (bytes[3] ?? 0);
    if (bytes.length < length) return undefined;
    // Emptied before decoding, so that a packet on which `decode` throws does not stay in front of
    // the next one.
    this.reset();
    return ManagementPacket.decode(bytes);
  }

  reset(): void {
    this.received = new Uint8Array();
  }
}
