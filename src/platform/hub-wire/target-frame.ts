import { ByteWriter } from '@/core/bytes';
import { crc16 } from '@/core/crypto';
import { FormatError, requireInRange } from '@/core/errors';

export const consoleAddress = 0;
/** A target that was never given an address answers here. */
export const factoryAddress = 0;
export const broadcastAddress = 255;
const maxPayloadLength = 64;

const overheadLength = 10;
const replyBit = 0x80;

/** What stood on the bus is no frame: that is between the hub and its targets. */
export class DamagedFrame extends FormatError {}

/** One message on the bus between the hub and its targets. */
export class TargetFrame {
  readonly destination: number;
  readonly source: number;
  /** Chosen by the asking side and repeated in the reply. */
  readonly sequence: number;
  readonly command: number;
  readonly payload: Uint8Array;

  constructor(fields: {
    destination: number;
    source: number;
    sequence: number;
    command: number;
    payload?: Uint8Array;
  }) {
    this.destination = requireInRange(fields.destination, 0, 255, 'destination');
    this.source = requireInRange(fields.source, 0, 255, 'source');
    this.sequence = requireInRange(fields.sequence, 0, 255, 'sequence');
    this.command = requireInRange(fields.command, 0, 255, 'command');
    const payload = fields.payload ?? new Uint8Array();
    requireInRange(payload.length, 0, maxPayloadLength, 'payload.length');
    this.payload = payload.slice();
  }

  /** Of a reply: 0 when the target accepted the command. */
  get status(): number | undefined {
    return this.payload[0];
  }

  /** The answer of the target at `address`, which differs from the destination of a broadcast. */
  reply(payload: Uint8Array, address = this.destination): TargetFrame {
    return new TargetFrame({
      destination: this.source,
      source: address,
      sequence: this.sequence,
      command: this.command | replyBit,
      payload,
    });
  }
}

export const TargetFrameCodec = {
  encode(frame: TargetFrame): Uint8Array {
    const covered = new ByteWriter()
      .u8(1)
      .u8(frame.destination)
      .u8(frame.source)
      .u8(frame.sequence)
      .u8(frame.command)
      .u8(frame.payload.length)
      .bytes(frame.payload)
      .done();
    return new ByteWriter().u8(0xa5).u8(0x5a).bytes(covered).u16(crc16(covered)).done();
  },

  decode(bytes: Uint8Array): TargetFrame {
    if (bytes.length < overheadLength || bytes.length > overheadLength + maxPayloadLength) {
      throw new DamagedFrame('Invalid target frame length');
    }
    const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
    if (view.getUint16(0) !== 0xa55a) throw new DamagedFrame('Invalid target frame preamble');
    if (view.getUint8(2) !== 1) throw new DamagedFrame('Unsupported target protocol version');
    if (bytes.length !== view.getUint8(7) + overheadLength)
      throw new DamagedFrame('Target frame length field mismatch');
    const end = bytes.length - 2;
    if (view.getUint16(end, true) !== crc16(bytes.subarray(2, end)))
      throw new DamagedFrame('Target frame CRC mismatch');
    return new TargetFrame({
      destination: view.getUint8(3),
      source: view.getUint8(4),
      sequence: view.getUint8(5),
      command: view.getUint8(6),
      payload: bytes.subarray(8, end),
    });
  },

  responseMatches(request: TargetFrame, reply: TargetFrame): boolean {
    const fromAsked =
      request.destination === broadcastAddress
        ? reply.source >= 1 && reply.source < broadcastAddress
        : reply.source === request.destination;
    return (
      fromAsked &&
      reply.destination === request.source &&
      reply.sequence === request.sequence &&
      reply.command === (request.command | replyBit) &&
      reply.payload.length > 0
    );
  },
};
