import { expect, it } from 'vitest';
import { bytesOfHex, hex } from '@/core/bytes';
import { BoardLimitsChange, BoardLimitsRecord, ManagementPacket, ManagementReassembler, ShotRequest } from '.';

/** Written by hand from the profile, so that an error made in both directions shows. */
it.each([
  ['limits', BoardLimitsRecord, '0103 9467 053c00', { shots: 5, timeSeconds: 60, initialShots: 0 }],
  [
    'limits without initial shots',
    BoardLimitsRecord,
    '0102 2515 053c',
    { shots: 5, timeSeconds: 60, initialShots: null },
  ],
  ['5 shots in 60 seconds', BoardLimitsChange, '0104 7c59 01053c00', { limits: { shots: 5, timeSeconds: 60 } }],
  [
    'a request for shots',
    ShotRequest,
    '0114 a6e2 0300 0201 07000000 11000000 4000 000000000000',
    { do: 'read', number: 258, sessionId: 7, fromSequence: 17, count: 64 },
  ],
  [
    'a management packet',
    ManagementPacket,
    '0200 0011 0001 0701 a2 636f6666 1903e8 6464617461 43010203',
    { operation: 2, group: 1, sequence: 7, command: 1, fields: { off: 1000, data: Uint8Array.of(1, 2, 3) } },
  ],
] as const)('%s', (_name, codec, wire, value) => {
  const { encode, decode } = codec as { encode(value: unknown): Uint8Array; decode(bytes: Uint8Array): unknown };
  const bytes = wire.replaceAll(' ', '');
  expect(hex(encode(value))).toBe(bytes);
  expect(decode(bytesOfHex(bytes))).toMatchObject(value);
});

it('reads management packets in pieces, and maps without a length', () => {
  const whole = bytesOfHex('0300000c00010701bf62726300636f666618ffff');
  const reassembler = new ManagementReassembler();
  expect(reassembler.add(whole.subarray(0, 5))).toBeUndefined();
  expect(reassembler.add(whole.subarray(5))).toMatchObject({ sequence: 7, fields: { rc: 0, off: 255 } });
});
