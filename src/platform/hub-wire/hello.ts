import { ByteReader, ByteWriter } from '@/core/bytes';
import { FormatError } from '@/core/errors';

/** What hub and console agree on for one session. A target's own capabilities use the same numbers for other things. */
export const hubCapabilities = {
  mandatory: 0x1f,
  fleet: 0x40,
  timeSync: 0x80,
  firmwareUpdate: 0x100,
  /** The hub restarts and confirms an update by itself. */
  unattendedUpdate: 0x1000,
  fastFirmware: 0x2000,
  sequentialDemo: 0x4000,
  demoTiming: 0x8000,
  exhibitionDemo: 0x10000,
  randomRangeDemo: 0x20000,
} as const;

export const offeredCapabilities = 0x3ffff;

export function hasCapabilities(flags: number, wanted: number): boolean {
  return (flags & wanted) === wanted;
}

export interface TargetHubHello {
  /** Random, never 0. */
  readonly nonce: bigint;
  readonly offeredFlags: number;
}

export const TargetHubHello = {
  encode({ nonce, offeredFlags }: TargetHubHello): Uint8Array {
    return new ByteWriter().i64(nonce).u32(offeredFlags).done();
  },

  decode(body: Uint8Array): TargetHubHello {
    const reader = new ByteReader(body);
    const hello = { nonce: BigInt.asUintN(64, reader.i64()), offeredFlags: reader.u32() };
    reader.end();
    return hello;
  },
};

export interface TargetHubHelloOk {
  readonly bootId: number;
  /** Never 0. */
  readonly sessionWord: number;
  readonly buildNumber: number;
  /** At least 20. */
  readonly limit: number;
  readonly sessionFlags: number;
}

export const TargetHubHelloOk = {
  encode(answer: TargetHubHelloOk): Uint8Array {
    return new ByteWriter()
      .u32(answer.bootId)
      .u32(answer.sessionWord)
      .u16(answer.buildNumber)
      .u16(answer.limit)
      .u32(answer.sessionFlags)
      .done();
  },

  decode(body: Uint8Array): TargetHubHelloOk {
    if (body.length !== 16) throw new FormatError('Invalid HELLO_OK length');
    const reader = new ByteReader(body);
    return {
      bootId: reader.u32(),
      sessionWord: reader.u32(),
      buildNumber: reader.u16(),
      limit: reader.u16(),
      sessionFlags: reader.u32(),
    };
  },
};
